import type { Goal, GoalPart } from '@/common/records/goal';
import type { ProjectTask } from '@/common/records/project-task';
import { isFinished } from '@/common/tasks/task-status.pure';
import { isLeftAlone } from '@/common/tasks/task-vocabulary.pure';

export type PartState = 'done' | 'working' | 'waiting';

/** Whether the owner still wants it. */
export const isOpenGoal = ({ status }: Pick<Goal, 'status'>) =>
  status !== 'delivered' && status !== 'abandoned';

/** What a channel works towards, the one that was asked for first; once all is over, what it brought about last. */
export function goalsOfChannel<G extends Pick<Goal, 'id' | 'status' | 'channel_id'>>(
  newestFirst: readonly G[],
  channelId: string,
  askedFor?: string,
): G[] {
  const own = newestFirst.filter((goal) => goal.channel_id === channelId);
  const open = own.filter(isOpenGoal);
  if (open.length === 0) return own.filter(({ status }) => status === 'delivered').slice(0, 1);
  return open.sort((a, b) => Number(b.id === askedFor) - Number(a.id === askedFor));
}

export type GoalProgress = Pick<Goal, 'status' | 'currentPhase' | 'progress'>;

const partsOf = (goal: Pick<Goal, 'progress'>) => goal.progress ?? [];

/** How many of the things that were asked for have been checked. */
export function checkSentence(goal: Pick<Goal, 'progress'>): string | null {
  const criteria = partsOf(goal).flatMap((part) => part.criteria ?? []);
  const met = criteria.filter((criterion) => criterion.met === true).length;
  const failed = criteria.filter((criterion) => criterion.met === false).length;
  const all = criteria.length;
  if (all === 0) return null;
  if (failed === 1) return "1 thing you asked for isn't working yet.";
  if (failed > 1) return `${failed} things you asked for aren't working yet.`;
  if (met < all) return `${met} of ${all} things you asked for have been checked.`;
  return all === 1
    ? 'The one thing you asked for has been checked.'
    : `All ${all} things you asked for have been checked.`;
}

export function goalFraction({ taskDone, taskTotal }: Pick<Goal, 'taskDone' | 'taskTotal'>): number | null {
  return taskTotal ? Math.min(1, Math.max(0, (taskDone ?? 0) / taskTotal)) : null;
}

export type GoalNudge = { kind: 'start'; phase: string; text: string } | { kind: 'all-done'; text: string };

/** What the owner could do next for a goal on which nobody works. */
export function goalNudge(goal: GoalProgress): GoalNudge | null {
  const parts = partsOf(goal);
  if (!isOpenGoal(goal) || parts.length === 0 || parts.some(({ state }) => state === 'working')) return null;
  const next = parts.find(({ state }) => state !== 'done');
  if (!next) return { kind: 'all-done', text: 'Every part is done.' };
  return { kind: 'start', phase: next.name, text: `Ready to start ${next.name}.` };
}

/** Where a goal stands: "Pages — 2 of 5 done. Next: opening." */
export function goalSentence(goal: GoalProgress): string {
  if (goal.status === 'delivered') return 'All of it is done.';
  if (goal.status === 'abandoned') return 'Stopped.';
  const parts = partsOf(goal);
  // Once every part is done, none is the current one any more.
  const last = parts.every(({ state }) => state === 'done') ? parts.at(-1) : undefined;
  const current = parts.find(({ name }) => name === goal.currentPhase) ?? last;
  if (!current) return parts.length > 0 ? 'Ready to start.' : 'No parts planned yet.';
  const next = parts
    .filter(({ index, state }) => index > current.index && state !== 'done')
    .sort((a, b) => a.index - b.index)[0];
  const count = current.total === 0 ? 'not started yet' : `${current.done} of ${current.total} done`;
  return `${current.name} — ${count}.${next ? ` Next: ${insideSentence(next.name)}.` : ''}`;
}

/** "Opening day" becomes "opening day"; "API" stays. */
const insideSentence = (name: string) =>
  /^\p{L}\p{Lu}/u.test(name) ? name : name.charAt(0).toLowerCase() + name.slice(1);

/** The part that was finished between two looks at a goal. */
export function phaseJustFinished(
  before: Pick<Goal, 'progress'> | null | undefined,
  after: Pick<Goal, 'progress'>,
): GoalPart | null {
  const earlier = new Map(partsOf(before ?? {}).map((part) => [part.name, part.state]));
  const finished = ({ name, state, total }: GoalPart) =>
    state === 'done' && total > 0 && earlier.has(name) && earlier.get(name) !== 'done';
  return partsOf(after).find(finished) ?? null;
}

export type GoalTask = Pick<ProjectTask, 'id' | 'title' | 'status' | 'role' | 'work'> &
  Partial<Pick<ProjectTask, 'approvalState' | 'stoppedAt' | 'subtaskTotal' | 'category' | 'createdByKind'>>;

export interface GoalEvidence {
  tasks: readonly GoalTask[];
  artifacts: readonly unknown[];
}

export interface PartWithEvidence<E extends GoalEvidence = GoalEvidence> extends Omit<GoalPart, 'index'> {
  /** Missing where work was filed for a part that the goal doesn't name. */
  index: number | null;
  evidence: E | null;
}

export const isUnderWay = (task: Pick<GoalTask, 'status' | 'work'>) =>
  task.status === 'working' && !isLeftAlone(task);

/** A goal's parts with what was done for each, and parts of their own for work that fits none. */
export function joinEvidence<E extends GoalEvidence>(
  goal: Pick<Goal, 'progress'>,
  evidence: Readonly<Record<string, E>> | null | undefined,
): PartWithEvidence<E>[] {
  const rest = new Map(Object.entries(evidence ?? {}));
  const parts: PartWithEvidence<E>[] = partsOf(goal).map((part) => {
    const own = rest.get(part.name) ?? null;
    rest.delete(part.name);
    // The goal only knows that it was begun.
    const isLeft = part.state === 'working' && own && !own.tasks.some(isUnderWay);
    return { ...part, state: isLeft ? 'waiting' : part.state, evidence: own };
  });
  for (const [name, own] of rest) {
    const { tasks, artifacts } = own;
    if (tasks.length + artifacts.length === 0) continue;
    const done = tasks.filter(({ status }) => isFinished(status)).length;
    const working = tasks.some(isUnderWay);
    const state = done === tasks.length ? 'done' : working ? 'working' : 'waiting';
    parts.push({ name, index: null, state, total: tasks.length, done, evidence: own });
  }
  return parts;
}

/** The part worth looking at first: where something isn't right, else where work goes on. */
export function partToOpen(parts: readonly Pick<PartWithEvidence, 'name' | 'state' | 'criteria'>[]) {
  return (
    parts.find(({ criteria }) => criteria?.some(({ met }) => met === false)) ??
    parts.find(({ state }) => state === 'working') ??
    parts.find(({ state }) => state !== 'done')
  )?.name;
}
