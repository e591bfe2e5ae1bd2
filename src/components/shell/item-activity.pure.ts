import type { ConsolePayload } from '@/common/daemon/console';
import { elapsedLabel } from '@/common/text/duration.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { sessionsOf } from '@/src/components/console/guidance.pure';

export interface ItemActivity {
  status: 'waiting' | 'working' | 'success';
  subtitle: string;
}

/** What is happening on a recent item right now; null when nothing is. */
export function itemActivity(
  { appId, taskId, href, title }: { appId?: string; taskId?: string; href?: string; title?: string },
  feed: ConsolePayload | null,
  now: number,
): ItemActivity | null {
  if (!feed || !(appId || taskId)) return null;
  const run = appId
    ? feed.apps.find((app) => app.appId === appId)?.agent
    : sessionsOf(feed).find((one) => one.taskId === taskId);
  // A question that was written down waits on the item's page, and its agent no longer works.
  const ask = feed.asks.find((one) => (run ? one.runKey === run.runKey : href && one.href === href));
  // Many a question goes by the name of its task, which stands there already.
  if (ask) return { status: 'waiting', subtitle: (ask.title !== title && ask.title) || 'Waiting on you' };
  if (run) {
    const elapsed = run.startedAt ? ` · ${elapsedLabel(now - run.startedAt)}` : '';
    return { status: 'working', subtitle: `Working${elapsed}` };
  }
  const done = appId && feed.handedOver.find((item) => item.appId === appId);
  const delivered = readTime(done ? done.deliveredAt : null);
  if (Number.isNaN(delivered)) return null;
  return { status: 'success', subtitle: `Finished · ${elapsedLabel(now - delivered)} ago` };
}
