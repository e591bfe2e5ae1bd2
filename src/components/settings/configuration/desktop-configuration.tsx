'use client';

import { Accessibility, Mic, MonitorUp, ShieldQuestion } from 'lucide-react';
import Link from 'next/link';
import { useEffect } from 'react';
import { readDesktopPermissions, saveDesktopConfig } from '@/src/actions/desktop-configuration';
import { useKeptChanges } from '@/src/components/common/use-changes';
import { Button, ErrorNote, StatusPill, Switch } from '@/src/components/kit';
import { buttonVariants } from '@/src/components/kit/button';
import { SettingsGroup, SettingsRow } from '@/src/components/settings/settings-frame';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useDesktopRead } from '@/src/quarn-client/use-desktop-read';
import {
  type AreaProps,
  ConfigurationPage,
  keptAs,
  SettingsSaveBar,
  useSettingsSaving,
} from './configuration-page';

/**
 * The entries are the key in the stored controls, the value that holds where nothing is stored
 * under it, the label and the hint. The keys stay literal types through "as const", which lets
 * them index the controls. They also serve as the id that joins a label to its switch.
 */
const CONTROLS = [
  ['mouseControl', true, 'Mouse', 'Move the pointer, click, drag and scroll'],
  ['keyboardControl', true, 'Keyboard', 'Type and press keys in any application'],
  ['screenCapture', true, 'Screen', 'See what is on your displays'],
  [
    'confirmBeforeActions',
    false,
    'Ask before every action',
    'Each click and key press waits for your yes. What the bridge asks about waits anyway',
  ],
] as const;

/**
 * The name looks up the answer of the system, and the pane is what openPrivacySettings gets. The
 * two are spelled differently for the screen, screenRecording and screen_recording, so one can't
 * stand in for the other.
 */
const PERMISSIONS = [
  {
    name: 'accessibility',
    icon: Accessibility,
    label: 'Accessibility',
    description: 'Required for mouse clicks, keyboard typing, and desktop control',
    pane: 'accessibility',
  },
  {
    name: 'screenRecording',
    icon: MonitorUp,
    label: 'Screen Recording',
    description: 'Required for taking screenshots and seeing the desktop',
    pane: 'screen_recording',
  },
  {
    name: 'microphone',
    icon: Mic,
    label: 'Microphone',
    description: 'Optional for voice commands and audio processing',
    pane: 'microphone',
  },
];

/**
 * The form is mounted once there is a view, so it can read the stored controls without asking
 * whether they have arrived.
 */
export function DesktopConfigurationPage() {
  return (
    <ConfigurationPage
      title="Mouse, keyboard and screen"
      description="What agents may do with the desktop of this computer."
      area="desktop"
    >
      {(props) => <DesktopForm {...props} />}
    </ConfigurationPage>
  );
}

function DesktopForm({ owner, view, onView }: AreaProps) {
  // The switches show the stored controls with the unsaved changes laid over them. The changes are
  // kept under a name with area, user and project in it, so those of one project don't turn up in
  // another. With no changes, edits is null.
  const {
    shown: controls,
    set,
    forget,
    edits,
  } = useKeptChanges(keptAs('desktop', owner), view.desktop.controls);
  const saving = useSettingsSaving('desktop');
  const save = () =>
    saving.save(async () => {
      // All controls shown are sent, not just the changed ones. The answer is the configuration as
      // it holds now, and it becomes the view of the page.
      onView(await saveDesktopConfig({ ...owner, payload: { controls } }));
      // Reached after the save has succeeded. If saving throws, this line is skipped and the
      // changes stay on the page for another try.
      forget();
    });
  return (
    <>
      <SettingsGroup title="What agents may use">
        {CONTROLS.map(([key, standard, label, hint]) => (
          <SettingsRow key={key} label={label} hint={hint} htmlFor={key}>
            <Switch
              id={key}
              checked={controls[key] ?? standard}
              onCheckedChange={(on) => set({ [key]: on })}
            />
          </SettingsRow>
        ))}
      </SettingsGroup>
      <SettingsSaveBar saving={saving} changed={edits !== null} onSave={save} />
      <Permissions />
      <SettingsGroup>
        <SettingsRow label="Try it" hint="Whether agents can see the screen and move the mouse here">
          <Link href="/ai-agent" className={buttonVariants({ size: 'sm', variant: 'outline' })}>
            Test the desktop
          </Link>
        </SettingsRow>
      </SettingsGroup>
    </>
  );
}

/** What the system lets Brimlet do, where it asks at all. */
function Permissions() {
  // The name of this read has no user or project in it, because the permissions belong to the
  // computer and are the same for all of them.
  const {
    data: granted,
    error,
    reload,
  } = useDesktopRead('system permissions', readDesktopPermissions, { about: null });
  // Coming back from the system's settings gives this window the focus, and the pills are then
  // read again without a click. The same function must be passed when the listener is removed, so
  // the effect runs again whenever reload changes.
  useEffect(() => {
    // They are granted in another window.
    window.addEventListener('focus', reload);
    return () => window.removeEventListener('focus', reload);
  }, [reload]);
  // While the first answer is awaited the whole group is left out, rather than showing permissions
  // as not granted.
  if (!granted && !error) return null;
  // An error takes the place of the group when there is nothing to show. Permissions that were
  // read before stay on screen if a later read fails.
  if (!granted) return <ErrorNote reason="Failed to load configuration" onRetry={reload} />;
  // The button stands beside permissions that aren't granted. Where the desktop interface is
  // absent, pressing it does nothing.
  return (
    <SettingsGroup title="Permissions of the system">
      {PERMISSIONS.map(({ name, icon: Icon = ShieldQuestion, label, description, pane }) => (
        <SettingsRow
          key={name}
          label={
            <span className="flex items-center gap-2">
              <Icon aria-hidden="true" className="size-4 text-faint" />
              {label}
            </span>
          }
          hint={description}
        >
          <StatusPill
            label={granted[name] ? 'Granted' : 'Not granted'}
            tone={granted[name] ? 'success' : 'neutral'}
          />
          {granted[name] ? null : (
            <Button size="sm" variant="outline" onClick={() => void desktopApi()?.openPrivacySettings(pane)}>
              Open settings
            </Button>
          )}
        </SettingsRow>
      ))}
    </SettingsGroup>
  );
}
