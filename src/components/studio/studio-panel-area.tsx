'use client';

import dynamic from 'next/dynamic';
import { type ReactNode, useEffect, useRef } from 'react';
import type { AppRecord } from '@/common/records/app';
import { AppChecksPanel } from '@/src/components/apps/app-checks-panel';
import { AppEnvPanel } from '@/src/components/apps/app-env-panel';
import { AppTaskNotes } from '@/src/components/apps/app-task-notes';
import { DomainsPanel } from '@/src/components/apps/domains-panel';
import type { LifecycleArea, PanelId, SharedPanelId } from '@/src/components/apps/lifecycle.pure';
import { AppLogs } from '@/src/components/apps/published/app-logs';
import { RestorePoints } from '@/src/components/apps/restore-points';
import { AppServer } from '@/src/components/apps/running/app-server';
import { VersionsPanel } from '@/src/components/apps/versions-panel';
import { JobSchedulePanel } from '@/src/components/cloud/job-schedule-panel';
import { LocalEnvPanel } from '@/src/components/cloud/local-env-panel';
import { cn, SegmentedTabs, Spinner } from '@/src/components/kit';
import { isFocusFree } from '@/src/components/kit/use-return-focus';
import type { PublishStep } from './publish-state.pure';

/**
 * Renders the lower part of the studio: the tabs of one lifecycle area and the panel chosen among
 * them. StudioPanelArea resolves the wanted panel against the area's own list, then calls the
 * matching function in PANELS with the studio props it was given. Several panels are loaded
 * through next/dynamic when they are first rendered, and share one spinner until their code is
 * there. The panel called preview draws nothing here, so the section then shrinks to its tabs; for
 * other panels heightOf decides how much room they take from the app above.
 */
const opening = () => <Spinner label="Opening…" />;
/**
 * The loader picks the named export out of the module, because next/dynamic wants the component
 * itself or a module with a default export.
 */
const CodePanel = dynamic(
  () => import('@/src/components/apps/code-panel/code-panel').then((module) => module.CodePanel),
  { loading: opening },
);
const SharedPanel = dynamic(() => import('./shared-panel').then((module) => module.SharedPanel), {
  loading: opening,
});
const DeploymentHistoryPanel = dynamic(
  () =>
    import('@/src/components/cloud/deployment-history-panel').then((module) => module.DeploymentHistoryPanel),
  { loading: opening },
);
const ApiExplorer = dynamic(
  () => import('@/src/components/apps/api-explorer').then((module) => module.ApiExplorer),
  { loading: opening },
);
const ReportPanel = dynamic(
  () => import('@/src/components/apps/report-panel').then((module) => module.ReportPanel),
  { loading: opening },
);
const WalkthroughPanel = dynamic(
  () => import('@/src/components/apps/walkthrough-panel').then((module) => module.WalkthroughPanel),
  { loading: opening },
);
const AgentCapabilitiesPanel = dynamic(
  () =>
    import('@/src/components/apps/agent-capabilities-panel').then((module) => module.AgentCapabilitiesPanel),
  { loading: opening },
);
const AgentChannelsPanel = dynamic(
  () => import('@/src/components/apps/agent-channels-panel').then((module) => module.AgentChannelsPanel),
  { loading: opening },
);
const AppPhone = dynamic(
  () => import('@/src/components/apps/running/app-phone').then((module) => module.AppPhone),
  { loading: opening },
);
const MobilePublishWizard = dynamic(
  () =>
    import('@/src/components/apps/mobile-publish/mobile-publish-wizard').then(
      (module) => module.MobilePublishWizard,
    ),
  { loading: opening },
);
const DesktopInstallers = dynamic(
  () => import('@/src/components/apps/desktop-installers').then((module) => module.DesktopInstallers),
  { loading: opening },
);
const DesignOptions = dynamic(
  () => import('@/src/components/apps/design-options').then((module) => module.DesignOptions),
  { loading: opening },
);

/**
 * What the functions in PANELS may draw on. Each takes only the fields it needs, and a new field
 * has to be passed by whoever renders StudioPanelArea.
 */
interface StudioPanelProps {
  projectId: string;
  app: AppRecord;
  /**
   * Called by the tabs, and by the phone panel when it wants to open the code.
   */
  onPanel: (panel: PanelId) => void;
  isAdvanced: boolean;
  /** What the panel about publishing shows. */
  publish: ReactNode;
  /** Where the app's code lies on this computer. */
  cwd: string | null;
  /** Brings it here. */
  onBring: () => void;
  /** It is another one now. */
  onRestored: () => void;
  /** Asks the agent that works on the app for something. */
  onAsk: (text: string) => void;
}

/**
 * Makes the PANELS entry for one shared panel id. The entries made this way render the same
 * component in the same place without a key, so going from database to auth changes the panel prop
 * of a mounted SharedPanel instead of mounting a new one.
 */
const shared =
  (panel: SharedPanelId) =>
  ({ projectId, isAdvanced }: StudioPanelProps) => (
    <SharedPanel projectId={projectId} panel={panel} isAdvanced={isAdvanced} />
  );

/**
 * The Record type makes the compiler ask for an entry whenever a PanelId is added. The entries are
 * called as plain functions during StudioPanelArea's render, not mounted as components, so none
 * may use hooks directly: the hook order would change with the panel.
 */
const PANELS: Record<PanelId, (studio: StudioPanelProps) => ReactNode> = {
  // The app itself, above.
  preview: () => null,
  code: ({ projectId, app, cwd, onBring }) => (
    <CodePanel projectId={projectId} appId={app.id} localPath={cwd} label={app.name} onLinkFolder={onBring} />
  ),
  // The key mounts a fresh panel for another app, so state held for one app isn't shown for the
  // next. Other entries with this key rely on the same rule.
  server: ({ projectId, app }) => <AppServer key={app.id} projectId={projectId} app={app} />,
  // Opening the files goes through onPanel, so the parent's choice of panel stays the only one and
  // nothing is switched locally.
  phone: ({ projectId, app, cwd, onBring, onPanel }) => (
    <AppPhone
      key={app.id}
      projectId={projectId}
      app={app}
      cwd={cwd}
      onBring={onBring}
      onOpenFiles={() => onPanel('code')}
    />
  ),
  notes: ({ projectId, app }) => <AppTaskNotes projectId={projectId} appId={app.id} />,

  database: shared('database'),
  auth: shared('auth'),
  storage: shared('storage'),
  connections: shared('connections'),
  payments: shared('payments'),
  gateway: shared('gateway'),
  functions: shared('functions'),

  capabilities: ({ app, onAsk }) => <AgentCapabilitiesPanel key={app.id} appId={app.id} onAsk={onAsk} />,
  channels: ({ app, onAsk }) => <AgentChannelsPanel key={app.id} app={app} onAsk={onAsk} />,
  requests: ({ projectId, app }) => (
    <ApiExplorer key={app.id} projectId={projectId} appId={app.id} besidePreview />
  ),
  walkthrough: ({ app }) => <WalkthroughPanel key={app.id} appId={app.id} />,
  options: ({ app }) => <DesignOptions key={app.id} appId={app.id} />,
  reports: ({ app }) => <ReportPanel key={app.id} appId={app.id} />,
  checks: ({ app }) => <AppChecksPanel key={app.id} appId={app.id} name={app.name} />,

  phones: ({ projectId, app }) => <MobilePublishWizard key={app.id} app={app} projectId={projectId} />,
  installers: ({ app, onAsk }) => <DesktopInstallers key={app.id} app={app} onAsk={onAsk} />,
  // The parent hands this in ready-made, which keeps the state of publishing outside this area; it
  // isn't lost when another panel is opened.
  deploy: ({ publish }) => publish,
  // Restore points belong to a folder on this computer, so without a cwd only the versions are
  // listed.
  versions: ({ projectId, app, cwd, onRestored }) => (
    <>
      <VersionsPanel projectId={projectId} appId={app.id} />
      {cwd ? <RestorePoints cwd={cwd} onRestored={onRestored} /> : null}
    </>
  ),
  domains: ({ projectId, app }) => <DomainsPanel projectId={projectId} appId={app.id} />,
  deployments: ({ projectId, app }) => (
    <DeploymentHistoryPanel projectId={projectId} webAppId={app.id} mode="advanced" />
  ),

  logs: ({ projectId, app }) => <AppLogs projectId={projectId} appId={app.id} />,
  schedule: ({ app }) => <JobSchedulePanel appId={app.id} appName={app.name} />,
  // One key on the wrapper is enough to mount both environment panels anew when the app changes.
  environment: ({ projectId, app }) => (
    <div key={app.id} className="grid items-start gap-4 2xl:grid-cols-2">
      <AppEnvPanel projectId={projectId} webAppId={app.id} />
      <LocalEnvPanel webAppId={app.id} />
    </div>
  ),
};

/** One panel of the chosen area, below the app itself. */
export function StudioPanelArea({
  area,
  panel: chosen,
  step,
  ...studio
}: StudioPanelProps & {
  area: LifecycleArea;
  /**
   * The wanted panel, which need not belong to the area. If it doesn't, the area's first panel is
   * shown, so an area must have at least one.
   */
  panel: PanelId;
  /** What comes next on the app's way online. */
  step: PublishStep | null | undefined;
}) {
  // The rest object holds the StudioPanelProps without area, panel and step, and goes to the
  // PANELS entry as it is.
  const { app, onPanel } = studio;
  // Points at the section, whose tabIndex of -1 lets code focus it while the Tab key passes it by.
  const frame = useRef<HTMLElement>(null);
  // Another app may lack the panel that was open.
  const { id: panel, label } = area.panels.find(({ id }) => id === chosen) ?? area.panels[0]!;
  // Whatever was pressed to come here may be gone, or rest; the keyboard goes on from here.
  // biome-ignore lint/correctness/useExhaustiveDependencies: both take buttons away
  useEffect(() => {
    // Runs after mounting and whenever the panel or the step changes. Focus is moved only if
    // isFocusFree allows it, and not for preview, whose body is hidden. preventScroll keeps the
    // page from jumping to the section.
    if (panel !== 'preview' && isFocusFree()) frame.current?.focus({ preventScroll: true });
  }, [panel, step]);
  // For preview the section is named after the area, because no panel is to be seen in it. Its
  // body is hidden as well as empty, since the padding would otherwise leave a gap under the tabs.
  // An area with a single panel gets no tabs.
  return (
    <section
      ref={frame}
      tabIndex={-1}
      aria-label={panel === 'preview' ? area.label : label}
      className={cn(
        'flex flex-col border-t bg-background outline-none',
        panel === 'preview' ? 'shrink-0' : ['min-h-50', heightOf(area, panel, app)],
      )}
    >
      {area.panels.length > 1 ? (
        <div className={cn('shrink-0 px-4', panel === 'preview' ? 'py-2' : 'pt-3 pb-2')}>
          <SegmentedTabs
            size="sm"
            label={area.label}
            value={panel}
            onChange={onPanel}
            options={area.panels.map(({ id, label: name }) => ({ value: id, label: name }))}
          />
        </div>
      ) : null}
      <div className={cn('min-h-0 flex-1 overflow-y-auto px-4 pt-2 pb-4', panel === 'preview' && 'hidden')}>
        {PANELS[panel](studio)}
      </div>
    </section>
  );
}

/**
 * Panels that get the larger height in whatever area they are opened.
 */
const TALL: readonly PanelId[] = ['code', 'phone', 'phones', 'installers'];

/**
 * What is reviewed or written is in the panel. The app above is for comparison, and a service shows nothing there; what it
 * needs at least, the panel gives it.
 */
function heightOf({ id }: LifecycleArea, panel: PanelId, { type }: AppRecord): string {
  // This has to come before the general rule for review, which would otherwise answer first with
  // 60%. The max() keeps a floor of 18rem, 288px at a 16px root: in a parent 800px high the result
  // is 600px, in one of 300px it is 288px instead of 225px.
  if (id === 'review' && type === 'api') return 'h-[max(75%,18rem)]';
  // The area or the panel alone can ask for more room: code in build gets 60% through TALL, while
  // logs in operate gets 40%. In a parent 600px high, 40% would be 240px, so the floor of 288px
  // applies.
  return id === 'review' || id === 'data' || TALL.includes(panel)
    ? 'h-[max(60%,18rem)]'
    : 'h-[max(40%,18rem)]';
}
