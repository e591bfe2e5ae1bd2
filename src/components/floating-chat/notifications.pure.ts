import { beginningOf } from '@/common/text/text-clamp.pure';
import { plural } from '@/common/text/title-case.pure';

/** What happened in a window while one looked elsewhere. */
export interface ChatNotification {
  id: string;
  /** Anything else is plain news. */
  type: 'task_complete' | 'task_failed' | (string & {});
  text: string;
  timestamp: string;
  read: boolean;
  meta?: { stepCount?: number; artifactCount?: number };
}

export const shorten = (text: string, most: number) =>
  text.length > most ? `${beginningOf(text, most)}...` : text;

/** What a task tells when it comes to a status; nothing for one that it only passes. */
export function newsOfStatus(status: string, title: string): Pick<ChatNotification, 'type' | 'text'> | null {
  if (status === 'completed') return { type: 'task_complete', text: title };
  if (status === 'failed') return { type: 'task_failed', text: title };
  return status === 'waiting_human' ? { type: 'waiting', text: `Waiting for you: ${title}` } : null;
}

/** "4 steps", "1 artifact"; nothing of what there is none of. */
export function countsOf({ type, meta }: Pick<ChatNotification, 'type' | 'meta'>) {
  const told = type === 'task_complete' || type === 'task_failed';
  const count = (value: number | undefined, one: string) => (told && value ? plural(value, one) : null);
  return { steps: count(meta?.stepCount, 'step'), artifacts: count(meta?.artifactCount, 'artifact') };
}

const dayOf = (time: Date) => time.toDateString();
const monthAndDay = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' });

/** By day, in the order in which the days first come up. */
export function byDay(
  notifications: readonly ChatNotification[],
  now = new Date(),
): { day: string; notifications: ChatNotification[] }[] {
  const yesterday = new Date(now);
  yesterday.setDate(now.getDate() - 1);
  const names = new Map([
    [dayOf(yesterday), 'Yesterday'],
    [dayOf(now), 'Today'],
  ]);
  const days = new Map<string, ChatNotification[]>();
  for (const notification of notifications) {
    const time = new Date(notification.timestamp);
    const day = names.get(dayOf(time)) ?? monthAndDay.format(time);
    days.set(day, [...(days.get(day) ?? []), notification]);
  }
  return [...days].map(([day, own]) => ({ day, notifications: own }));
}
