import type { ActiveRunSummary } from '@/quarn/daemon/runs/active-runs';
import { stopStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { UpstreamLike } from '@/quarn/daemon/server/upstream';
import { moveTask } from './plan-context';
import { stateList } from './state-list';

/**
 * The steps that the owner stopped on this computer. Such a step is "todo" again, which is also what the planner starts:
 * without this list the next look at the plan, when any other step ends, would pick it straight back up.
 */
const stops = stateList('stopped-steps.json', (value): value is string => typeof value === 'string');

export function holdLocally(stepId: string): void {
  if (!stops.get().includes(stepId)) stops.set([...stops.get(), stepId]);
}

export function releaseLocally(stepId: string): void {
  if (stops.get().includes(stepId)) stops.set(stops.get().filter((id) => id !== stepId));
}

export const heldAmong = (stepIds: readonly string[]): string[] =>
  stepIds.filter((id) => stops.get().includes(id));

/** Ends a step's agent and keeps the step from starting again. Gives whether an agent was at work. */
export async function stopStep(
  upstream: UpstreamLike,
  stepId: string,
  place: { parentTaskId?: string; projectId?: string } = {},
): Promise<boolean> {
  holdLocally(stepId);
  const stopped = stopStructuredTurn(stepId);
  await recordStop(upstream, stepId, place);
  return stopped;
}

/** Writes down that the owner stopped a step, or all that ran of a plan. */
export async function recordStop(
  upstream: UpstreamLike,
  id: string,
  place: { parentTaskId?: string; projectId?: string },
): Promise<void> {
  const recorded = await upstream.call({ path: upstreamPath('project-tasks', id, 'stop'), method: 'POST' });
  // A backend that can't record a stop at least sees it not running.
  if (recorded.status === 404) await moveTask(upstream, id, 'todo');
  emitTaskChanged({ taskId: id, ...place });
}

/** Ends runs of any kind; those that do a step of a plan stay stopped. Gives how many were at work. */
export async function stopRuns(upstream: UpstreamLike, runs: readonly ActiveRunSummary[]): Promise<number> {
  const stopped = await Promise.all(
    runs.map(({ key, subtaskId, parentTaskId, projectId }) =>
      subtaskId ? stopStep(upstream, subtaskId, { parentTaskId, projectId }) : stopStructuredTurn(key),
    ),
  );
  return stopped.filter(Boolean).length;
}
