'use client';

import { to } from '@/common/daemon/routes';
import { AppLog } from '@/common/records/deployment';
import { ErrorNote, PanelCaption, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { LogLines } from './build-status';

/**
 * Handed to useQuarnFetch as refreshMs, in milliseconds.
 */
const LOOK_MS = 5_000;
/**
 * LogLines also cuts what it draws to its own last 200 lines, so raising this number alone shows
 * nothing more.
 */
const LINES = 200;

/** What an app's builds and the published app itself printed lately. */
export function AppLogs({ projectId, appId }: { projectId: string; appId: string }) {
  const path = to('/projects/:projectId/logs', { projectId });
  const query = { webAppId: appId, lines: LINES };
  const { data, error, loading, reload } = useQuarnFetch(path, {
    reads: AppLog,
    query,
    refreshMs: LOOK_MS,
  });
  // Entries are tested before loading and error, so neither state replaces the log while data
  // holds lines.
  if (data?.entries.length) return <LogLines logs={data.entries} label="Logs" className="h-full" />;
  if (loading) return <Spinner label="Reading the logs…" />;
  if (error) return <ErrorNote reason={error.message || 'The logs couldn’t be read.'} onRetry={reload} />;
  // Reached with an empty list or no data, once nothing is loading or failing.
  return <PanelCaption>Nothing yet. What the published app prints appears here.</PanelCaption>;
}
