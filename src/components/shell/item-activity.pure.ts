import type { ConsolePayload } from '@/common/daemon/console';
import { elapsedLabel } from '@/common/text/duration.pure';
import { readTime } from '@/common/text/relative-time.pure';

export interface ItemActivity {
  status: 'waiting' | 'working' | 'success';
  subtitle: string;
}

/** What is happening on a recent item right now; null when nothing is. */
export function itemActivity(
  item: { appId?: string },
  feed: ConsolePayload | null,
  now: number,
): ItemActivity | null {
  if (!feed || !item.appId) return null;
  const app = feed.apps.find(({ appId }) => appId === item.appId);
  const run = app?.agent;
  const ask = run && feed.asks.find(({ runKey }) => runKey === run.runKey);
  if (ask) return { status: 'waiting', subtitle: ask.title || 'Waiting on you' };
  if (run) {
    const elapsed = run.startedAt ? ` · ${elapsedLabel(now - run.startedAt)}` : '';
    return { status: 'working', subtitle: `Working${elapsed}` };
  }
  const done = feed.handedOver.find(({ appId }) => appId === item.appId);
  const delivered = readTime(done?.deliveredAt);
  if (Number.isNaN(delivered)) return null;
  return { status: 'success', subtitle: `Finished · ${elapsedLabel(now - delivered)} ago` };
}
