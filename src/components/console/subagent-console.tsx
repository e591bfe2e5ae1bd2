'use client';

import { Radar } from 'lucide-react';
import dynamic from 'next/dynamic';
import { useEffect, useState } from 'react';
import type { ConsoleAgent } from '@/common/daemon/console';
import { plural } from '@/common/text/title-case.pure';
import { useTick } from '@/src/components/common/use-tick';
import {
  Button,
  cn,
  EmptyState,
  PageHeading,
  PanelFailed,
  panelFailure,
  Skeleton,
  Spinner,
  StatusPill,
  useFirstRows,
} from '@/src/components/kit';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { AppConsoleCard } from './app-console-card';
import { askOf, consoleHeadline, watchedOf, watchList } from './console.pure';
import { hudElapsed } from './guidance.pure';
import { PauseAll } from './pause-all';
import { PlanSection } from './plan-section';
import { RunIdentity } from './run-identity';
import { WatchedAgentPanel } from './watched-agent-panel';

/**
 * The inspector's code is split off and loaded when the dialog is first rendered, which is after
 * an app has been picked. The module exports it by name, so the import is mapped to the component.
 */
const AppInspectorDialog = dynamic(() =>
  import('@/src/components/apps/app-inspector-dialog').then((module) => module.AppInspectorDialog),
);

/**
 * How many apps useFirstRows is asked to show before the rest waits behind its own control.
 */
const APPS = 12;
const UNREAD = { message: 'What goes on in this project can’t be read right now.' };

/** Every agent of a project at work on this computer: what it does, on what, and one of them closely. */
export function SubagentConsole({
  projectId,
  embedded = false,
  first: firstWatched,
}: {
  projectId: string;
  embedded?: boolean;
  /** The run to look at from the start. */
  first?: string;
}) {
  // The one feed for the whole page. Its reload is also what the pause button, the watched panel
  // and the failure notice call when they need fresh data.
  const { data, error, loading, reload, setExpanded } = useConsoleFeed(projectId);
  useEffect(() => {
    // The feed is expanded for as long as this page is mounted, and the cleanup puts it back. The
    // effect depends on setExpanded, so a setter that changed with each render would switch the
    // feed off and on each time.
    setExpanded(true);
    return () => setExpanded(false);
  }, [setExpanded]);
  // Empty lists stand in until the first data arrives, so the hooks below run in the same order on
  // each render and need no checks of their own.
  const { apps, unattached, asks } = data ?? { apps: [], unattached: [], asks: [] };
  const live = watchList({ apps, unattached });
  // The tick is asked for only while an agent is live. All rows, cards and panels get this one
  // value, so their elapsed times move together.
  const now = useTick(live.length > 0);
  // The prop sets only the first choice; a later change to it doesn't move the panel to another
  // run.
  const [chosen, setChosen] = useState(firstWatched);
  const [inspected, setInspected] = useState<string | null>(null);
  // Worked out afresh from the feed on each render, so the panel shows the current state of the
  // run, not a copy from the time it was chosen.
  const watched = watchedOf(live, asks, chosen);
  // The effect below depends on this key and not on the run, so new objects from the feed don't
  // set it off while the run is the same. When nothing is watched, the last known key is kept.
  const watchedKey = watched?.run.runKey;
  // Nobody else takes its place while one reads.
  useEffect(() => setChosen((known) => watchedKey ?? known), [watchedKey]);
  // An app counts as up when it has a server, whether or not an agent works on it.
  const up = apps.filter(({ server }) => server).length;
  const [first, more] = useFirstRows(apps, APPS);
  // Where something goes on is on screen in any case.
  const busy = apps.filter((app) => (app.agent || app.server) && !first.includes(app));
  // A failed read takes over the page only when there are no apps to show; otherwise the last
  // known ones stay. The error itself is swapped for fixed words before it reaches the reader.
  const failure = apps.length === 0 ? panelFailure(error && UNREAD) : null;
  // Loading and failure are ruled out first, so the empty state appears only when the feed really
  // has nothing. An agent that works outside the apps is enough to prevent it.
  const isEmpty = !loading && !failure && apps.length + unattached.length === 0;

  const pause = live.length > 0 ? <PauseAll projectId={projectId} onPaused={reload} /> : null;
  // Built once for both kinds of header. The fixed height keeps the header from jumping while the
  // words are still missing.
  const headline = (
    <span className="flex h-5 min-w-0 items-center gap-2 text-muted-foreground">
      <span className="truncate">{data && !failure && !isEmpty ? consoleHeadline(data) : null}</span>
      {live.length > 0 ? <StatusPill tone="success" label={`${plural(live.length, 'agent')} live`} /> : null}
      {up > 0 ? <StatusPill label={`${plural(up, 'app')} up`} /> : null}
    </span>
  );

  // The watched panel is keyed by its run, so choosing another run mounts a new panel and nothing
  // kept in the old one carries over. The plan section shows only if the watched run belongs to a
  // task. Closing the inspector clears inspected, which takes the dialog off the page.
  return (
    <div className="flex h-full flex-col">
      {embedded ? (
        <header className="flex shrink-0 items-center justify-between gap-3 py-5 pr-14 pl-6">
          {headline}
          {pause}
        </header>
      ) : (
        <PageHeading title="Command center" description={headline} className="px-8 pb-4">
          {pause}
        </PageHeading>
      )}
      <div className="flex min-h-0 flex-1 border-t">
        <div className={cn('min-w-0 flex-1 space-y-6 overflow-y-auto py-5', embedded ? 'px-6' : 'px-8')}>
          {failure ? <PanelFailed failure={failure} onRetry={reload} /> : null}
          {loading ? (
            <>
              <Spinner label="Looking at what’s running…" />
              <Skeleton className="h-48" />
            </>
          ) : null}
          {isEmpty ? (
            <EmptyState icon={<Radar />} title={data?.note ?? 'Nothing to show yet'}>
              As soon as an agent works on this project, you can follow it here.
            </EmptyState>
          ) : null}
          {unattached.length > 0 ? (
            <section aria-label="Working on something that isn’t one app">
              <h2 className="mb-2 font-medium text-faint text-xs">Working on something that isn’t one app</h2>
              <ul className="divide-y rounded-lg border bg-raised">
                {unattached.map((run) => (
                  <RunRow
                    key={run.runKey}
                    run={run}
                    now={now}
                    watched={run === watched?.run}
                    onWatch={() => setChosen(run.runKey)}
                  />
                ))}
              </ul>
            </section>
          ) : null}
          {apps.length > 0 ? (
            <section
              aria-label="Apps"
              className="grid grid-cols-[repeat(auto-fit,minmax(min(27rem,100%),1fr))] gap-3"
            >
              <h2 className="sr-only">Apps</h2>
              {[...first, ...busy].map((app) => (
                <AppConsoleCard
                  key={app.appId}
                  projectId={projectId}
                  app={app}
                  now={now}
                  watched={app === watched?.app}
                  busy={live.length > 0}
                  onWatch={() => setChosen(app.agent?.runKey)}
                  onInspect={() => setInspected(app.appId)}
                />
              ))}
              {more}
            </section>
          ) : null}
          {watched?.run.taskId ? <PlanSection taskId={watched.run.taskId} now={now} /> : null}
        </div>
        {watched ? (
          <WatchedAgentPanel
            key={watched.run.runKey}
            {...watched}
            projectId={projectId}
            now={now}
            ask={askOf(asks, watched.run)}
            onChanged={reload}
          />
        ) : null}
      </div>
      {inspected ? (
        <AppInspectorDialog
          open
          appId={inspected}
          projectId={projectId}
          onOpenChange={() => setInspected(null)}
        />
      ) : null}
    </div>
  );
}

function RunRow({
  run,
  now,
  watched,
  onWatch,
}: {
  run: ConsoleAgent;
  now: number;
  /**
   * This marks the button as pressed for screen readers as well as by its look. Pressing it again
   * chooses the same run, so it doesn't end the watching.
   */
  watched: boolean;
  onWatch: () => void;
}) {
  return (
    <li className="flex items-center gap-3 px-4 py-3">
      <RunIdentity run={run} />
      <span className="ml-auto shrink-0 text-faint text-xs tabular-nums">
        {hudElapsed(run.startedAt, now)}
      </span>
      <Button size="xs" variant={watched ? 'secondary' : 'outline'} aria-pressed={watched} onClick={onWatch}>
        {watched ? 'Watching' : 'Watch'}
      </Button>
    </li>
  );
}
