import type { ActiveRunSummary } from '@/common/daemon/active-run';
import { laneOfTask, lasting } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { isRunActive, listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { endRunsElsewhere, type RunElsewhere, readRunsElsewhere } from '@/quarn/daemon/runs/runs-elsewhere';
import { stopStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { CloudParts } from '@/quarn/daemon/server/types';
import { stateList } from '@/system/state-list';
import { type DispatchContext, moveTask } from './plan-context';
import { isOnTheWay, startingSteps, stopMovingOn, stopStarting } from './step-liveness';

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

/** Those whose stop the cloud has, and at which nobody here is: one that reads "working" is wanted again elsewhere. */
export const stopsOnRecord = (outbox: Outbox): string[] =>
  stops.get().filter((id) => !isRunActive(id) && !isOnTheWay(id) && !outbox.isWaiting(laneOfTask(id)));

/** Their agents end, because their owner has stopped them on another computer. There it is written down. */
const stoppedElsewhere = new Set<string>();

export function endStoppedElsewhere(stepId: string): void {
  stoppedElsewhere.add(stepId);
  stopStructuredTurn(stepId);
}

/** Whether the owner has stopped a step whose agent has just ended. Those of other computers are asked about once. */
export const wasStepStopped = (stepId: string): boolean =>
  stoppedElsewhere.delete(stepId) || heldAmong([stepId]).length > 0;

/** Ends a step's agent and keeps the step from starting again. Gives whether an agent was at work, or about to be. */
export async function stopStep(
  outbox: Outbox,
  stepId: string,
  place: { parentTaskId?: string; projectId?: string } = {},
): Promise<boolean> {
  holdLocally(stepId);
  const stopped = stopStarting(stepId) || stopStructuredTurn(stepId);
  await stopOfStep(outbox, laneOfTask(stepId), stepId).answer;
  emitTaskChanged({ taskId: stepId, ...place });
  return stopped;
}

/** Writes down that nobody works on a plan any more, because the owner has stopped all that ran of it. */
export async function restPlan({ daemon, projectId }: DispatchContext, taskId: string): Promise<void> {
  await restOfPlan(daemon.outbox, laneOfTask(taskId), taskId).answer;
  emitTaskChanged({ taskId, projectId });
}

const NOTHING_TO_DO: UpstreamResult = { ok: true, status: 200, data: undefined };

/** While it waits, the owner may want the step to run after all. */
const stopOfStep = lasting<string>('stop of a step', async (stepId, cloud) =>
  heldAmong([stepId]).length > 0 ? recordStop(cloud, stepId) : NOTHING_TO_DO,
);

const restOfPlan = lasting<string>('rest of a plan', async (taskId, cloud) =>
  listActiveRuns().some(({ parentTaskId }) => parentTaskId === taskId)
    ? NOTHING_TO_DO
    : recordStop(cloud, taskId),
);

async function recordStop(cloud: UpstreamLike, id: string): Promise<UpstreamResult> {
  const recorded = await cloud.call({
    path: upstreamPath('project-tasks', id, 'stop'),
    method: 'POST',
    changes: [{ kind: 'tasks', of: { taskId: id } }],
  });
  // A backend that can't record a stop at least sees it not running.
  return recorded.status === 404 ? moveTask(cloud, id, 'todo') : recorded;
}

/** Where something goes on that can be stopped. */
type Going = Partial<Pick<ActiveRunSummary, 'projectId' | 'conversationId' | 'webAppId'>>;

/** Ends runs of any kind, also those about to begin; steps of a plan stay stopped. Gives how many there were. */
export async function stopRuns(outbox: Outbox, isMeant: (going: Going) => boolean): Promise<number> {
  const plans = stopMovingOn(isMeant);
  const stopped = await Promise.all(
    [...startingSteps(), ...listActiveRuns()]
      .filter(isMeant)
      .map(({ key, subtaskId, parentTaskId, projectId }) =>
        subtaskId ? stopStep(outbox, subtaskId, { parentTaskId, projectId }) : stopStructuredTurn(key),
      ),
  );
  // A step that was about to begin belongs to a plan that moved on.
  return stopped.filter(Boolean).length || plans;
}

/** The same on all of the owner's computers. `talks`: those that are meant, as far as they are known. */
export async function stopRunsEverywhere(
  { upstream, outbox }: CloudParts,
  isMeant: (going: Going) => boolean,
  talks: readonly string[] | Promise<readonly string[]> = [],
): Promise<number> {
  const here = await stopRuns(outbox, isMeant);
  const elsewhere = (await readRunsElsewhere(upstream, await talks).catch(() => [])).filter(isMeant);
  const stop = ({ subtaskId, parentTaskId, projectId }: RunElsewhere) =>
    subtaskId && stopStep(outbox, subtaskId, { parentTaskId, projectId });
  await Promise.all(elsewhere.map(stop));
  return here + (await endRunsElsewhere(upstream, elsewhere));
}
