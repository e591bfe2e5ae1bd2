import { stateList } from '@/system/state-list';

/**
 * Tasks whose plan may be only half there: it is being written, or whoever wrote it last failed, was stopped or ended with
 * the app. Such a plan never starts by itself.
 */
const half = stateList('half-plans.json', (value): value is string => typeof value === 'string');

export const isHalfPlanned = (taskId: string) => half.get().includes(taskId);

export function notePlans(taskIds: readonly string[], isWhole: boolean): void {
  const changed = taskIds.filter((id) => isHalfPlanned(id) === isWhole);
  if (changed.length === 0) return;
  const others = half.get().filter((id) => !changed.includes(id));
  half.set(isWhole ? others : [...others, ...changed]);
}
