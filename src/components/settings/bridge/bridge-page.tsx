'use client';

import { EmptyState, Tabs, TabsContent, TabsList, TabsTrigger } from '@/src/components/kit';
import { SettingsPage } from '@/src/components/settings/settings-frame';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { ActivityTab } from './activity-tab';
import { BrowserTab } from './browser-tab';
import { SecurityTab } from './security-tab';
import { StatusTab } from './status-tab';

/**
 * Shows the bridge settings as tabs inside the desktop app, and a short notice elsewhere. This
 * table is walked twice, once for the triggers and once for the contents, and `value` ties the two
 * together, so it must be unique. It is also what the caller's `tab` is matched against.
 */
const TABS = [
  { value: 'status', label: 'Status', Content: StatusTab },
  { value: 'browser', label: 'Browser', Content: BrowserTab },
  { value: 'activity', label: 'Activity', Content: ActivityTab },
  { value: 'security', label: 'Security', Content: SecurityTab },
];

/** Whether agents in the cloud reach this computer, what agents did on it, and what they may do. */
export function BridgePage({ tab }: { tab?: string }) {
  // While this is false no tab is mounted, so none of them starts to read from the desktop.
  const available = useQuarnAvailable();
  // A missing or unknown name opens Status: `security` gives Security, `foo` gives Status.
  // `defaultValue` counts only at mount, so it is the key on `Tabs` that makes a later change of
  // `tab` take effect.
  const first = TABS.some(({ value }) => value === tab) ? tab : 'status';
  return (
    <SettingsPage
      title="Brimlet Bridge"
      description="Connect your desktop to cloud AI agents via a secure WebSocket bridge."
    >
      {available ? (
        // The tray may ask for another tab of the page that is open.
        <Tabs key={tab} defaultValue={first}>
          <TabsList>
            {TABS.map(({ value, label }) => (
              <TabsTrigger key={value} value={value}>
                {label}
              </TabsTrigger>
            ))}
          </TabsList>
          {TABS.map(({ value, Content }) => (
            <TabsContent key={value} value={value} className="pt-6">
              <Content />
            </TabsContent>
          ))}
        </Tabs>
      ) : (
        <EmptyState title="Only in the desktop app">This page is about the computer you work on.</EmptyState>
      )}
    </SettingsPage>
  );
}
