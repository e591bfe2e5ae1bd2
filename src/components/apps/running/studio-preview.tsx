'use client';

import { AppWindow, ExternalLink, Play, RotateCw, Square } from 'lucide-react';
import dynamic from 'next/dynamic';
import { type ReactNode, useEffect, useState } from 'react';
import { appServesAPage, resolveAppIframeUrl } from '@/common/apps/app-types.pure';
import { isReadyStatus } from '@/common/apps/deploy-status.pure';
import { framedAddress } from '@/common/apps/preview-address.pure';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import type { AppRecord } from '@/common/records/app';
import type { AppFolder } from '@/common/records/app-folder';
import type { Deployment } from '@/common/records/deployment';
import { AgentTryOut } from '@/src/components/apps/agent-try-out';
import type { AreaId } from '@/src/components/apps/lifecycle.pure';
import { ProductionHealthBadge } from '@/src/components/apps/production-health-badge';
import { openExternalUrl } from '@/src/components/common/open-links';
import { PointButton, PreviewAddress, usePointing } from '@/src/components/composer/use-pointing';
import { Button, cn, EmptyState, ErrorNote, IconButton, SegmentedTabs, Spinner } from '@/src/components/kit';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { PreviewFrame } from './preview-frame';
import { StartProblem } from './start-problem';
import type { ArrivingCode } from './use-app-folder';
import { type DevServerHandle, useDevServer } from './use-dev-server';
import { useIsNewerHere } from './use-is-newer-here';

/**
 * Loaded only when it is first drawn, so those who look at other kinds of apps don't fetch its
 * code. `dynamic` is handed the component itself, hence the step from the module to its named
 * export.
 */
const AnalysisPanel = dynamic(
  () => import('@/src/components/apps/analysis-panel').then((module) => module.AnalysisPanel),
  { loading: () => <Spinner label="Opening…" className="p-4" /> },
);

/**
 * “here” is the only site that isn't an environment an app is shipped to; the checks for it below
 * decide whether the address comes from the dev server or from a deployment.
 */
type Site = 'here' | ShipEnvironment;

/**
 * The order is that of the tabs. `as const` keeps the values literal, so that they can index
 * `online` and count as a `Site`.
 */
const SITES = [
  { value: 'here', label: 'This computer' },
  { value: 'preview', label: 'Preview' },
  { value: 'production', label: 'Production' },
] as const;

/** What one wants to look at where, the first that there is. */
const FIRST: Record<AreaId, readonly Site[]> = {
  build: ['here'],
  data: ['here'],
  review: ['here'],
  release: ['preview', 'here'],
  operate: ['production', 'preview', 'here'],
};

/** The app itself: as it runs on this computer, on its test site, or for its customers. */
export function StudioPreview({
  projectId,
  app,
  folder,
  code,
  area,
  deployments,
  working = false,
  quiet,
  onAsk,
  onRestored,
}: {
  projectId: string;
  app: AppRecord;
  folder: AppFolder | null;
  code: ArrivingCode;
  area: AreaId;
  deployments: readonly Deployment[] | null;
  /** An agent changes the app now. What it has half written doesn't run yet. */
  working?: boolean;
  /** Something else on the page is more likely what comes next than starting the app. */
  quiet: boolean;
  /** Asks the agent that works on the app. */
  onAsk: (text: string) => void;
  /** The app is as it was before. */
  onRestored: () => void;
}) {
  // A choice holds for the area in which it was made. Somebody who picks Production under
  // “release” and goes to “build” sees this computer there, and Production again on coming back,
  // unless another site was picked meanwhile.
  const [chosen, setChosen] = useState<{ area: AreaId; site: Site } | null>(null);
  const online = {
    preview: resolveAppIframeUrl(app, 'preview'),
    production: resolveAppIframeUrl(app, 'production'),
  };
  // A published site gets a tab only when it has an address. This computer is always listed, so
  // the list is never empty.
  const sites = SITES.filter(({ value }) => value === 'here' || online[value]);
  const isNewerHere = useIsNewerHere(folder, deployments);
  // When the code here is newer than what was published, a release begins with this computer,
  // since the test site would show the older state.
  const first: readonly Site[] = area === 'release' && isNewerHere ? ['here'] : FIRST[area];
  const wanted = chosen?.area === area ? [chosen.site] : first;
  // Takes the first wanted site that has a tab. Under “operate” with only a test site online,
  // Production is passed over and Preview is shown. A chosen site whose address has gone falls
  // back to this computer.
  const site = wanted.find((one) => sites.some(({ value }) => value === one)) ?? 'here';
  const isHere = site === 'here';
  // The app starts by itself only if all of this holds: one looks at this computer, its type has a
  // page, its folder has code, and no agent is in the middle of a change. The hook runs for the
  // other sites as well, without asking for a start.
  const dev = useDevServer(projectId, app, {
    autoStart: isHere && appServesAPage(app.type) && folder?.has_source === true && !working,
    folder: folder?.local_path,
  });
  // Empty only for this computer, while no server runs: the other sites can't be selected without
  // an address.
  const address = isHere ? dev.server?.url : online[site];
  // An agent has no page: its work is the conversation it has.
  const talks = app.type === 'ai-agent';
  // Two forms of one address: `framed` is what the frame loads and what pointing and reloading
  // work with, while `address` is what is shown and opened in the browser. Mixing them up would
  // have the frame reloaded under an address it wasn't loaded from.
  const framed = address && framedAddress(address, app.id);
  // `setFrame` is handed to the iframe as its ref, so `frame` is there only once the iframe is.
  // The rest is passed on to the point button.
  const { frame, setFrame, ...point } = usePointing(framed);
  // One that wasn't there yet is asked for again.
  const [shows, setShows] = useState(0);
  // Undefined for published sites, so that a change to the code here doesn't reload a page that
  // isn't made from it.
  const codeAt = isHere ? dev.server?.codeAt : undefined;
  /** The old page stands until the new one is there; one that shows none begins with the first. */
  const loadAnew = async (page: HTMLIFrameElement, url: string) => {
    // Outside the desktop there is no API and the result is undefined; a call that fails counts as
    // false. Both lead to the plain reload below.
    const stays = await quarnApi()
      ?.reloadPreview(url)
      .catch(() => false);
    // Assigning the address makes the frame load it again, even when it is the same one.
    if (!stays) page.src = url;
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: a frame that has just come shows the newest
  useEffect(() => {
    // Runs when `codeAt` changes, not when the frame or its address does: a frame that has just
    // been put in loads its page anyway, and would otherwise do so twice.
    if (codeAt && frame && framed) void loadAnew(frame, framed);
  }, [codeAt]);
  // An address stays when something new is published there.
  const build = deployments?.find((row) => row.environment === site && isReadyStatus(row.status))?.id;

  // The order of the cases matters. Scripts with code get their panel even if an address exists,
  // and an agent gets its conversation before its address could be framed. An agent that has run
  // here keeps that conversation after it stops, with a way to start it again. The key of
  // `PreviewFrame` joins address, deployment and `shows`, so a change in one of them puts in a new
  // frame; “Load it again” raises `shows` only when there is no frame to reload.
  return (
    <section aria-label="Preview" className="flex h-full min-h-0 min-w-0 flex-col">
      <div
        className={cn(
          'flex min-h-10 shrink-0 flex-wrap items-center gap-1 border-b px-3 py-1',
          !address && sites.length === 1 && 'hidden',
        )}
      >
        {sites.length > 1 ? (
          <SegmentedTabs
            size="sm"
            label="Environment"
            value={site}
            onChange={(next) => setChosen({ area, site: next })}
            options={sites}
            className="mr-2"
          />
        ) : null}
        <PreviewAddress listens={point.listens} address={address} />
        {site === 'production' ? <ProductionHealthBadge appId={app.id} /> : null}
        {/* In a narrow window they go to a line of their own, all together. */}
        <div className="ml-auto flex items-center gap-1 empty:hidden">
          {address && !talks ? (
            <>
              <PointButton {...point} />
              <Tool
                label="Load it again"
                icon={<RotateCw />}
                onClick={() => (frame && framed ? loadAnew(frame, framed) : setShows(shows + 1))}
              />
              <Tool
                label="Open in your browser"
                icon={<ExternalLink />}
                onClick={() => openExternalUrl(address)}
              />
            </>
          ) : null}
          {dev.server && isHere ? (
            <Tool label="Stop the app" icon={<Square />} disabled={dev.busy !== null} onClick={dev.stop} />
          ) : null}
        </div>
      </div>
      {app.type === 'python-script-flow' && folder?.has_source ? (
        // Scripts have no page either: one runs them and reads what they found out.
        <div className="min-h-0 flex-1 overflow-y-auto p-4">
          <AnalysisPanel key={app.id} appId={app.id} />
        </div>
      ) : talks && (address || (isHere && dev.hasRun)) ? (
        <AgentTryOut
          key={app.id}
          appId={app.id}
          name={app.name}
          stopped={
            address
              ? undefined
              : { why: dev.error, isStarting: dev.busy === 'starting', onRun: () => void dev.start() }
          }
        />
      ) : framed ? (
        <PreviewFrame
          ref={setFrame}
          key={`${address} ${build} ${shows}`}
          url={framed}
          title={app.name}
          className="min-h-0 flex-1"
        />
      ) : (
        <NotRunning
          projectId={projectId}
          app={app}
          folder={folder}
          code={code}
          quiet={quiet}
          dev={dev}
          onAsk={onAsk}
          onRestored={onRestored}
        />
      )}
    </section>
  );
}

/**
 * Gives the buttons of the bar one size; the label is the only text they have, as they show just
 * an icon.
 */
function Tool({
  label,
  icon,
  disabled,
  onClick,
}: {
  label: string;
  icon: ReactNode;
  disabled?: boolean;
  onClick: () => void;
}) {
  return (
    <IconButton size="tool" label={label} disabled={disabled} onClick={onClick}>
      {icon}
    </IconButton>
  );
}

/** So much of what a starting app prints is worth reading. */
const LAST_LINES = 8;

/**
 * Drawn only for this computer, since a published site without an address can't be selected. Its
 * props are taken from `StudioPreview`, so a prop added there is required here too unless it is
 * named in the `Omit`.
 */
function NotRunning({
  projectId,
  app,
  folder,
  code,
  quiet,
  dev,
  onAsk,
  onRestored,
}: Omit<Parameters<typeof StudioPreview>[0], 'area' | 'deployments' | 'working'> & { dev: DevServerHandle }) {
  // Until the state of the server is known, a button to run the app might be offered for one that
  // runs already.
  if (dev.loading) return null;
  // What prints already was started elsewhere.
  const starting = dev.busy === 'starting' || (dev.output !== '' && !dev.failure);
  // Trailing line breaks go first, or they would use up some of the eight lines. Of thirty printed
  // lines the last eight remain; with no output the result is an empty string and no box is drawn
  // below.
  const lines = dev.output.trimEnd().split('\n').slice(-LAST_LINES).join('\n');
  // An app that is starting is shown as such even if its folder isn't known to have code.
  // Otherwise this says how far the code has come: a spinner while it arrives, then the error, the
  // note that there is none yet, or both.
  if (!folder?.has_source && !starting) {
    return (
      <Middle>
        {code.arriving ? (
          <Spinner label={`Bringing ${app.name} to this computer…`} />
        ) : (
          <div className="flex w-full max-w-md flex-col items-center gap-4">
            {code.error ? <ErrorNote className="w-full" reason={code.error} onRetry={code.retry} /> : null}
            {code.isMissing ? (
              <EmptyState icon={<AppWindow />} title="Nothing to see yet">
                Once {app.name} has code, you run it here.
              </EmptyState>
            ) : null}
          </div>
        )}
      </Middle>
    );
  }
  // `StartProblem` draws nothing without a failure, so it can stand here in each state. While the
  // app starts, a spinner and the latest output take the place of the button, which keeps a second
  // start from being asked for.
  return (
    <Middle>
      <div className="flex w-full max-w-md flex-col items-center gap-4">
        <StartProblem
          projectId={projectId}
          onAsk={onAsk}
          onRestored={onRestored}
          failure={dev.failure}
          cwd={folder?.local_path ?? null}
        />
        {starting ? (
          <Spinner label={`Starting ${app.name}…`} />
        ) : (
          <Button variant={quiet ? 'outline' : 'default'} className="max-w-full" onClick={() => dev.start()}>
            <Play aria-hidden="true" />
            <span className="truncate">{dev.error ? 'Try again' : `Run ${app.name}`}</span>
          </Button>
        )}
        {starting && lines ? (
          <pre className="w-full overflow-hidden rounded-md bg-muted px-3 py-2 text-muted-foreground text-xs">
            {lines}
          </pre>
        ) : null}
      </div>
    </Middle>
  );
}

/**
 * `min-h-0` lets this shrink below the height of its content, so that a long log scrolls in here
 * instead of pushing the preview out of the window.
 */
const Middle = ({ children }: { children: ReactNode }) => (
  <div className="grid min-h-0 flex-1 place-items-center overflow-y-auto px-8 py-4">{children}</div>
);
