'use client';

import { ArrowRight } from 'lucide-react';
import Link from 'next/link';
import { kindNamed } from '@/common/apps/app-kinds';
import type { ConsoleApp } from '@/common/daemon/console';
import { to } from '@/common/daemon/routes';
import { quarnAppHref } from '@/src/components/common/page-links.pure';
import { Chip, InlineStatus, Skeleton } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { type AppSummary, analysisSummary, serviceSummary } from './app-summary.pure';

/**
 * Chips beyond this number are counted, not shown.
 */
const MOST_CHIPS = 3;

/** Whether an app has something to say in place of a picture. */
export const hasSummary = (type: string | null) =>
  type === 'python-script-flow' || (kindNamed(type)?.isApi ?? false);

/** What an app without a page does, and what came of it last; null while that is read. Nothing of it changes by the second. */
export function useAppSummary(
  projectId: string,
  { appId, type, status }: { appId: string; type: string | null; status: string | undefined },
): AppSummary | null {
  // Decides which of two sources is read: the runs of an analysis, or the API catalog of the
  // project.
  const isAnalysis = type === 'python-script-flow';
  // Hooks must run in the same order on each render, so both reads are called and the one that
  // doesn't apply gets false in place of a path.
  const runs = useQuarnFetch(isAnalysis && to('/apps/:appId/analysis/runs', { appId }));
  // Narrowed to this app and the local environment, which is why the first service in the answer
  // is taken as its own.
  const catalog = useQuarnFetch(!isAnalysis && to('/projects/:projectId/api-catalog', { projectId }), {
    query: { appId, environment: 'local' },
  });
  // Relies on the read that was given false not counting as loading. Otherwise the summary would
  // stay null.
  if (runs.loading || catalog.loading) return null;
  // Only the first run is used, as the latest. No data after loading means that the read failed,
  // while an empty list of runs means that the app has not run yet.
  if (isAnalysis) return analysisSummary(runs.data?.runs[0], runs.data === null);
  return serviceSummary(catalog.data?.services[0], { status, failed: catalog.data === null });
}

/**
 * The summary as a note in text with a link, where the thumbnail draws the same data as a picture.
 */
export function AppSummaryNote({ projectId, app }: { projectId: string; app: ConsoleApp }) {
  const { appId, type } = app;
  const { apps } = useProjectApps(projectId);
  // The status is taken from the project's list of apps. Until the app is found there it is
  // undefined, and a service is then described by whether it has operations.
  const status = apps.find(({ id }) => id === appId)?.status;
  const summary = useAppSummary(projectId, { appId, type, status });
  const isAnalysis = type === 'python-script-flow';
  if (!summary) return <Reading label={isAnalysis ? 'Reading analysis results' : 'Reading API reference'} />;
  // An API opens at its requests. An analysis gets no panel in its link.
  const panel = isAnalysis ? undefined : 'requests';
  return <Note href={quarnAppHref(appId, { projectId, panel })} summary={summary} />;
}

/**
 * Stands in while the summary is null. The grey bars say nothing to a screen reader, so the role
 * and label do.
 */
function Reading({ label }: { label: string }) {
  return (
    <div role="status" aria-label={label} className="mt-2 space-y-1.5">
      <Skeleton className="h-3 w-1/3" />
      <Skeleton className="h-3 w-full" />
      <Skeleton className="h-3 w-2/3" />
    </div>
  );
}

function Note({ href, summary }: { href: string; summary: AppSummary }) {
  const { state, description, chips, facts, action } = summary;
  return (
    <div className="mt-1.5 space-y-1.5">
      <InlineStatus className="text-xs" status={state.status} label={state.label} />
      {facts ? <p className="text-muted-foreground text-xs">{facts}</p> : null}
      <p className="line-clamp-2 text-muted-foreground text-xs">{description}</p>
      <SummaryChips chips={chips} />
      <Link
        href={href}
        className="bm-focus inline-flex items-center gap-1 rounded-sm text-link text-xs hover:underline"
      >
        {action} <ArrowRight aria-hidden="true" className="size-3" />
      </Link>
    </div>
  );
}

/**
 * Five chips show as three and "+2". The full text is in each chip's title, and as the text is
 * also the key, the list must hold no repeats.
 */
export function SummaryChips({ chips }: Pick<AppSummary, 'chips'>) {
  if (chips.length === 0) return null;
  return (
    <p className="flex flex-wrap items-center gap-1">
      {chips.slice(0, MOST_CHIPS).map((chip) => (
        <Chip key={chip} title={chip}>
          {chip}
        </Chip>
      ))}
      {chips.length > MOST_CHIPS ? (
        <span className="text-faint text-xs">+{chips.length - MOST_CHIPS}</span>
      ) : null}
    </p>
  );
}
