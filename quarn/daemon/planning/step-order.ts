import type { ProjectTask } from '@/common/records/project-task';
import { phaseOf, phaseRank, type RolePhase } from '@/common/tasks/roles.pure';
import { anyStatusOf } from '@/common/tasks/task-status.pure';

export { phaseRank } from '@/common/tasks/roles.pure';

/**
 * In which order the steps of a plan may run: what the manager wrote into it, and the order of every software project.
 * All of it is derived anew from the rows; nothing is kept, so a retried step frees whatever waited for it. A plan that
 * makes no sense is never an error, and a long one never a deep call.
 */

export type OrderedStep = Pick<ProjectTask, 'id' | 'role' | 'status' | 'dependsOn'>;

/** What waited for the step may start. No word of an older version starts or ends anything. */
export const frees = anyStatusOf('ready', 'accepted', 'archived');
/** The step has ended, well or not. */
export const isOver = ({ status }: Pick<OrderedStep, 'status'>) => frees(status) || status === 'failed';

const PHASE_WORDS: Readonly<Record<RolePhase, string>> = {
  shape: 'the design and architecture are still being settled',
  build: 'the app is still being built',
  verify: 'testing hasn’t finished',
  harden: 'the last checks haven’t finished',
};

const byId = <S extends OrderedStep>(plan: readonly S[]) => new Map(plan.map((step) => [step.id, step]));

/** Whether one step waits for another, also by way of others. */
export function dependsOn(plan: readonly OrderedStep[], fromId: string, targetId: string): boolean {
  const steps = byId(plan);
  const seen = new Set<string>();
  const queue = [fromId];
  for (let next = queue.shift(); next !== undefined; next = queue.shift()) {
    if (seen.has(next)) continue;
    seen.add(next);
    const links = steps.get(next)?.dependsOn ?? [];
    if (links.includes(targetId)) return true;
    queue.push(...links);
  }
  return false;
}

/**
 * The unfinished steps of earlier phases. One that was written to come after this step doesn't count: the two would hold
 * each other for ever.
 */
export function phaseBlockers<S extends OrderedStep>(plan: readonly S[], step: OrderedStep): S[] {
  const rank = phaseRank(step.role);
  if (rank === null) return [];
  return plan.filter((other) => {
    const earlier = phaseRank(other.role);
    return (
      other.id !== step.id &&
      !frees(other.status) &&
      earlier !== null &&
      earlier < rank &&
      !dependsOn(plan, other.id, step.id)
    );
  });
}

/** Why a step waits for an earlier phase, in the owner's words. */
export function phaseHoldReason(blockers: readonly OrderedStep[]): string {
  // Nobody is at work on one that has failed.
  const open = blockers.filter(({ status }) => status !== 'failed');
  const phase = phaseOf(open[0]?.role);
  const still = phase ? PHASE_WORDS[phase] : 'earlier work hasn’t finished';
  const [words, { length }] = open.length > 0 ? [still, open] : ['earlier work has failed', blockers];
  return `waiting because ${words}${length > 1 ? ` (${length} steps)` : ''}`;
}

/** The steps that wait for one another in a circle. */
export function planCycles(plan: readonly OrderedStep[]): string[] {
  const steps = byId(plan);
  const found = new Set<string>();
  const explored = new Set<string>();
  for (const root of plan) {
    if (explored.has(root.id)) continue;
    /** The way from the root to here, each with the place of its next link. */
    const path = [{ id: root.id, next: 0 }];
    const onPath = new Set([root.id]);
    for (let top = path.at(-1); top; top = path.at(-1)) {
      const link = steps.get(top.id)?.dependsOn[top.next++];
      if (link === undefined) {
        explored.add(top.id);
        onPath.delete(top.id);
        path.pop();
      } else if (onPath.has(link)) {
        for (const { id } of path.slice(path.findIndex(({ id }) => id === link))) found.add(id);
      } else if (steps.has(link) && !explored.has(link)) {
        path.push({ id: link, next: 0 });
        onPath.add(link);
      }
    }
  }
  return idsIn(plan, found);
}

/** The steps that wait for something the plan doesn't hold. */
export function danglingDeps(plan: readonly OrderedStep[]): string[] {
  const steps = byId(plan);
  return plan.filter((step) => step.dependsOn.some((id) => !steps.has(id))).map(({ id }) => id);
}

/** The steps that nobody but a person can make startable: behind a failed one, a circle, or nothing at all. */
export function unreachableSteps(plan: readonly OrderedStep[]): string[] {
  const poisoned = new Set([
    ...planCycles(plan),
    ...danglingDeps(plan),
    ...plan.filter(({ status }) => status === 'failed').map(({ id }) => id),
  ]);
  for (let before = -1; before !== poisoned.size; ) {
    before = poisoned.size;
    for (const { id, status, dependsOn: links } of plan) {
      if (!frees(status) && links.some((link) => poisoned.has(link))) poisoned.add(id);
    }
  }
  return idsIn(
    plan.filter((step) => !isOver(step)),
    poisoned,
  );
}

/** Those and what a phase before them holds up for good, with all that waits for it. */
function stuckSteps(plan: readonly OrderedStep[]): string[] {
  const stuck = new Set(unreachableSteps(plan));
  const isLost = ({ id, status }: OrderedStep) => status === 'failed' || stuck.has(id);
  for (let before = -1; before !== stuck.size; ) {
    before = stuck.size;
    const lost = plan.filter(isLost).map(({ id }) => id);
    if (lost.length === 0) break;
    for (const step of plan) {
      if (isOver(step) || stuck.has(step.id)) continue;
      const isHeld =
        step.dependsOn.some((id) => lost.includes(id)) ||
        (step.status === 'todo' && phaseBlockers(plan, step).some(isLost));
      if (isHeld) stuck.add(step.id);
    }
  }
  return idsIn(plan, stuck);
}

/** Where a plan has come to while nobody works on it. */
export function standOf(plan: readonly OrderedStep[]): {
  /** Nothing of it can start any more. */
  isThrough: boolean;
  /** What its task is, then. */
  state: 'todo' | 'ready' | 'failed';
  failed: string[];
  /** They never started, and can't. */
  stuck: string[];
} {
  const failed = plan.filter(({ status }) => status === 'failed').map(({ id }) => id);
  const stuck = stuckSteps(plan);
  const isThrough = plan.length > 0 && plan.every((step) => isOver(step) || stuck.includes(step.id));
  const state = failed.length + stuck.length > 0 ? 'failed' : isThrough ? 'ready' : 'todo';
  return { isThrough, state, failed, stuck };
}

const idsIn = (plan: readonly OrderedStep[], ids: ReadonlySet<string>) =>
  plan.map(({ id }) => id).filter((id) => ids.has(id));
