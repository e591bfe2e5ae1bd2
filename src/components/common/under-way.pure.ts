import type { ConsolePayload } from '@/common/daemon/console';

/** Ids of tasks and apps, one after another: as texts they stay equal while nothing changes. */
export interface UnderWay {
  /** An agent works on them now: a task may have ended long before. */
  working: string;
  /** They wait for the user. */
  waiting: string;
}

export function underWay(feed: ConsolePayload | null): UnderWay {
  const { apps = [], unattached = [], asks = [], attention = [] } = feed ?? {};
  const runs = [
    ...apps.flatMap(({ appId, agent }) => (agent ? [{ appId, ...agent }] : [])),
    ...unattached.map((run) => ({ appId: '', ...run })),
  ];
  const isAsking = ({ runKey }: { runKey: string }) => asks.some((ask) => ask.runKey === runKey);
  const waiting = [
    ...runs.filter(isAsking).flatMap(({ appId, taskId }) => [appId, taskId]),
    // Questions that agents wrote down as they ended name the page of their task.
    ...asks.map(({ href }) => href),
    ...attention.map(({ taskId }) => taskId),
  ];
  const working = runs.flatMap(({ appId, taskId }) => [appId, taskId]);
  return { working: working.join(' '), waiting: waiting.join(' ') };
}

export function stateNow({ working, waiting }: UnderWay, id: string): 'waiting' | 'working' | null {
  if (waiting.includes(id)) return 'waiting';
  return working.includes(id) ? 'working' : null;
}
