'use client';

import { Info } from 'lucide-react';
import Link from 'next/link';
import { useState } from 'react';
import type { ConsoleApp } from '@/common/daemon/console';
import { AppSummaryNote, hasSummary } from '@/src/components/apps/app-summary';
import { AppThumb } from '@/src/components/common/app-thumb';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import { Button, cn, FoldSummary, IconButton, SegmentedTabs } from '@/src/components/kit';
import { type AppView, appStatusLine, viewAddress, viewsOf } from './console.pure';
import { hudElapsed } from './guidance.pure';
import { RunIdentity } from './run-identity';

/**
 * The wording of the tabs. Being a Record over AppView, it makes the type check fail when a view
 * is added without a label here.
 */
const VIEW: Record<AppView, string> = { local: 'Local', preview: 'Preview', live: 'Live' };

/** An app of the project: whether somebody is on it, where it runs, and how it looks there. */
export function AppConsoleCard({
  projectId,
  app,
  now,
  watched,
  busy,
  onWatch,
  onInspect,
}: {
  projectId: string;
  app: ConsoleApp;
  /**
   * The time that the agent's startedAt is measured against. The card keeps no timer, so the
   * elapsed time moves on only when the caller renders it with a newer value.
   */
  now: number;
  /**
   * Marks the border, and turns the button from "Watch" to a pressed "Watching". The button exists
   * only while the app has an agent.
   */
  watched: boolean;
  /** Agents are at work: that none is on this app has a reason. */
  busy: boolean;
  /**
   * Called for a press in either state. The card doesn't change `watched` itself, so the caller
   * decides what a second press does.
   */
  onWatch: () => void;
  onInspect: () => void;
}) {
  const { name, type, agent, idleReason, server } = app;
  // In the fixed order local, preview, live, with those left out that have nothing to show. The
  // tabs appear only from two views on, as a single one leaves nothing to choose.
  const views = viewsOf(app);
  // Null until a tab is pressed. The choice stays stored when its view goes away, so the card
  // returns to it once that view is back.
  const [chosen, setChosen] = useState<AppView | null>(null);
  // A stored choice counts only while its view exists. With 'preview' chosen and ['local', 'live']
  // left, the card shows 'local'. With no views at all it is 'local' too, for which the status
  // line says "not running".
  const view = chosen && views.includes(chosen) ? chosen : (views[0] ?? 'local');
  // Can be null although the view is on offer: viewsOf looks at previewUrl and liveUrl, while the
  // address comes from the embed URLs, and an app type that serves no page has none.
  const address = viewAddress(app, view);
  return (
    <article
      aria-label={name}
      className={cn('@container flex gap-4 rounded-lg border bg-raised p-3', watched && 'border-primary/60')}
    >
      <AppThumb
        address={address}
        name={name}
        type={type}
        className="h-25 w-40 @max-[26rem]:h-15 @max-[26rem]:w-24"
      />
      <div className="flex min-w-0 flex-1 flex-col">
        <header className="flex h-6 items-center gap-2">
          <h3 className="min-w-0 flex-1 truncate font-medium text-base">
            <Link
              href={quarnAppHref(app.appId, { projectId })}
              title={`Open ${name}`}
              className="bm-focus rounded-sm hover:underline"
            >
              {name}
            </Link>
          </h3>
          {views.length > 1 ? (
            <SegmentedTabs
              size="sm"
              label="Where"
              value={view}
              onChange={setChosen}
              options={views.map((value) => ({ value, label: VIEW[value] }))}
            />
          ) : null}
          <IconButton size="xs" label={`All about ${name}`} onClick={onInspect}>
            <Info aria-hidden="true" />
          </IconButton>
        </header>
        <p className="truncate text-muted-foreground text-xs">{appStatusLine(app, view)}</p>
        {hasSummary(type) ? <AppSummaryNote projectId={projectId} app={app} /> : null}
        {server?.output ? (
          <details className="group text-xs">
            <FoldSummary className="text-faint hover:text-foreground">Output</FoldSummary>
            <pre className="mt-1 max-h-40 overflow-auto rounded-md bg-muted p-2 font-mono text-2xs">
              {server.output}
            </pre>
          </details>
        ) : null}
        {/* Where there is no room beside it, who works has a line of its own. */}
        <footer className="mt-auto flex flex-wrap items-center gap-x-3 gap-y-1 pt-2">
          {agent ? (
            <>
              <RunIdentity compact run={agent} />
              <span className="ml-auto flex shrink-0 items-center gap-3">
                <span className="text-faint text-xs tabular-nums">{hudElapsed(agent.startedAt, now)}</span>
                <Button
                  size="xs"
                  variant={watched ? 'secondary' : 'outline'}
                  aria-pressed={watched}
                  onClick={onWatch}
                >
                  {watched ? 'Watching' : 'Watch'}
                </Button>
              </span>
            </>
          ) : (
            <p className="text-faint text-xs">{(busy && idleReason) || 'Nobody is on it.'}</p>
          )}
        </footer>
      </div>
    </article>
  );
}
