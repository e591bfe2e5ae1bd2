'use client';

import { useEffect, useState } from 'react';
import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import { plural } from '@/common/text/title-case.pure';
import {
  Button,
  ErrorNote,
  Mono,
  SegmentedChoice,
  Spinner,
  StatusPill,
  type Tone,
} from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useSharedRead } from '@/src/quarn-client/shared-read';

/**
 * The first is how many entries are asked of the desktop app, the second how many characters of an
 * entry's parameters are written out.
 */
const SHOWN = 200;
const PARAMS_SHOWN = 100;

type Filter = 'all' | BridgeActivityEntry['result'];

const FILTERS: { value: Filter; label: string }[] = [
  { value: 'all', label: 'All' },
  { value: 'success', label: 'Success' },
  { value: 'denied', label: 'Denied' },
  { value: 'error', label: 'Error' },
];

/**
 * Keyed by the result type, so a result added there must get a tone here before the code compiles.
 */
const TONES: Record<BridgeActivityEntry['result'], Tone> = {
  success: 'success',
  denied: 'warning',
  error: 'danger',
};

const DECISIONS = {
  allowed_once: 'allowed once',
  allowed_always: 'allowed always',
  // They said no, or nothing.
  denied: 'not allowed by you',
} as const;

/** What agents of the cloud did on this computer, or wanted to. */
export function ActivityTab() {
  const [filter, setFilter] = useState<Filter>('all');
  // Read again every five seconds, and whenever the desktop app reports activity. Outside that app
  // the list is empty rather than missing, so the page doesn't wait forever.
  const {
    data: entries,
    error,
    reload,
  } = useSharedRead<BridgeActivityEntry[]>(
    'bridge activity',
    async () => (await desktopApi()?.bridgeGetActivityLog(SHOWN)) ?? [],
    { about: null, refreshMs: 5000 },
  );
  // What the subscription returns is handed to React as the cleanup of this effect. Outside the
  // desktop app it is undefined, and there is nothing to clean up.
  useEffect(() => desktopApi()?.onBridgeActivity(reload), [reload]);

  // The error takes over only while there are no entries at all; a list that is already there
  // stays in view.
  if (!entries && error) return <ErrorNote reason="The activity log couldn’t be read." onRetry={reload} />;
  if (!entries) return <Spinner label="Loading..." />;
  // The last entry of the log comes first. `filter` has made a new array, which matters because
  // `reverse` works in place and would otherwise turn round the shared data.
  const shown = entries.filter(({ result }) => filter === 'all' || result === filter).reverse();
  // Waits for the log to be cleared before reading again, or the reading could still bring the old
  // entries.
  const clear = async () => {
    await desktopApi()?.bridgeClearActivityLog();
    reload();
  };

  // The footer depends on all entries, not on the shown ones, so the log can be cleared even when
  // the filter matches nothing. Its count is that of the shown entries, while clearing takes no
  // account of the filter.
  return (
    <section>
      <div className="mb-3 flex items-center justify-between">
        <h2 className="font-medium">Activity Log</h2>
        <SegmentedChoice label="Result" size="sm" value={filter} onChange={setFilter} options={FILTERS} />
      </div>
      <div className="rounded-lg border bg-raised">
        <ul className="h-100 divide-y overflow-y-auto">
          {shown.map((entry) => (
            <Entry key={`${entry.timestamp} ${entry.id ?? ''} ${entry.method}`} entry={entry} />
          ))}
          {shown.length === 0 ? (
            <li className="px-4 py-5 text-muted-foreground">No activity entries</li>
          ) : null}
        </ul>
        {entries.length > 0 ? (
          <footer className="flex items-center justify-between border-t px-4 py-2 text-muted-foreground text-xs">
            {plural(shown.length, 'entry', 'entries')}
            <Button size="xs" variant="outline" onClick={clear}>
              Clear Log
            </Button>
          </footer>
        ) : null}
      </div>
    </section>
  );
}

/**
 * One call: what was asked for, how it ended, and the decision if there was one. Error and
 * parameters may be cut short on screen, so both carry their full text as a title.
 */
function Entry({ entry }: { entry: BridgeActivityEntry }) {
  const { capability, method, result, approvalAction, error, timestamp, executionTimeMs } = entry;
  // Parameters without any content come out as '{}', and their line is then left out.
  const params = JSON.stringify(entry.params);
  // The duration is compared with undefined, so a call that took 0 ms still shows its time.
  return (
    <li className="flex items-start gap-4 px-4 py-2.5">
      <div className="min-w-0 flex-1">
        <div className="flex flex-wrap items-center gap-2">
          <Mono>
            {capability}.{method}
          </Mono>
          <StatusPill label={result} tone={TONES[result]} />
          {approvalAction ? <StatusPill label={DECISIONS[approvalAction]} /> : null}
        </div>
        {error ? (
          <p title={error} className="truncate text-danger text-xs">
            {error}
          </p>
        ) : null}
        {params === '{}' ? null : (
          // Which file it was about often stands at the end.
          <Mono title={params} className="block truncate text-muted-foreground">
            {params.slice(0, PARAMS_SHOWN)}
          </Mono>
        )}
      </div>
      <p className="shrink-0 text-right text-faint text-xs tabular-nums">
        {new Date(timestamp).toLocaleTimeString()}
        {executionTimeMs === undefined ? null : <span className="block">{executionTimeMs}ms</span>}
      </p>
    </li>
  );
}
