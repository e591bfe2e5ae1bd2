import { hasBrokenOff, isFinished } from '@/common/tasks/task-status.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { groupBy, timeOf } from '@/src/components/conversation/steps/work-log.pure';
import type { Turn } from './turns.pure';
import type { ThreadSubtask } from './types';

/** Where the steps of a plan fall among the turns of its conversation, and what each says about itself. */
export type TimelineEntry =
  | { kind: 'turn'; key: string; at: number; turn: Turn }
  /** `index`: its place in the whole plan, from 1. */
  | { kind: 'subtask'; key: string; at: number; subtask: ThreadSubtask; index: number };

/** Steps that are started together are written down one after the other, in any order. */
const TOGETHER_MS = 1_000;

export function buildTimeline(
  turns: readonly Turn[],
  subtasks: readonly ThreadSubtask[] = [],
  { activeSubtaskIds }: { activeSubtaskIds?: ReadonlySet<string> } = {},
): TimelineEntry[] {
  let clock = 0;
  const entries: TimelineEntry[] = turns.map((turn) => {
    const time = timeOf(turn.prompt ?? turn.outcome ?? turn.narration[0] ?? {});
    if (!Number.isNaN(time)) clock = time;
    return { kind: 'turn', key: `turn:${turn.id}`, at: clock, turn };
  });
  const begun: TimelineEntry[] = [];
  for (const [index, subtask] of subtasks.entries()) {
    const status = subtask.status.trim();
    const joins = subtask.startedAt || (status && status !== 'todo') || activeSubtaskIds?.has(subtask.id);
    if (!joins) continue;
    // What is done again stands below the wish for it.
    const time = readTime(subtask.resumedAt) || readTime(subtask.startedAt);
    const at = Number.isNaN(time) ? Number.POSITIVE_INFINITY : time;
    begun.push({ kind: 'subtask', key: `subtask:${subtask.id}`, at, subtask, index: index + 1 });
  }
  let last = Number.POSITIVE_INFINITY;
  for (const step of begun.toSorted((a, b) => (a.at === b.at ? 0 : b.at - a.at))) {
    if (last - step.at < TOGETHER_MS) step.at = last;
    last = step.at;
  }
  entries.push(...begun);
  return entries.sort((a, b) => (a.at === b.at ? 0 : a.at - b.at));
}

const NOT_STARTED = new Set(['todo', 'pending', 'backlog', 'blocked']);

export const canRemoveSubtask = ({ startedAt, status }: Pick<ThreadSubtask, 'startedAt' | 'status'>) =>
  !startedAt && NOT_STARTED.has(status);

export const stepsBySubtask = <S extends { subtask_id?: string | null }>(
  steps: readonly S[] = [],
): Map<string, S[]> =>
  groupBy(
    steps.filter((step) => step.subtask_id),
    (step) => step.subtask_id!,
  );

export interface SubtaskState {
  tone: 'working' | 'failed' | 'done' | 'stopped' | 'waiting';
  text: string | null;
}

/** How a step of the plan ended, or why it hasn't run. */
export function subtaskSay({
  status,
  startedAt,
  resultSummary,
}: Pick<ThreadSubtask, 'status' | 'startedAt' | 'resultSummary'>): SubtaskState {
  const result = resultSummary?.trim();
  if (status === 'working') return { tone: 'working', text: null };
  if (hasBrokenOff(status)) return { tone: 'failed', text: result || "Didn't finish." };
  if (status === 'checking') return { tone: 'done', text: result || 'Finished — being checked.' };
  if (isFinished(status)) return { tone: 'done', text: result || 'Finished.' };
  if (startedAt || result) return { tone: 'stopped', text: result || 'Stopped before it finished.' };
  return { tone: 'waiting', text: 'Not started yet.' };
}
