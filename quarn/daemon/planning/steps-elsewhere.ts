import { listOf } from '@/common/records/schema';
import { StepAttempt } from '@/common/records/step-attempt';
import { readTime } from '@/common/text/relative-time.pure';
import { cloudCache } from '@/quarn/daemon/cloud/cloud-cache';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { activeRuns, isRunActive } from '@/quarn/daemon/runs/active-runs';
import { LOST_AFTER_MS, untilEnded, type WorkingRun } from '@/quarn/daemon/runs/runs-elsewhere';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { readAttempts } from './abandoned-steps';

/**
 * The steps of a plan that other computers do, also those of other people: an account is told of its own runs alone, but
 * whoever does a step opens an attempt at it.
 */

const nameOf = ({ subtask_id, attempt }: StepAttempt) => `${subtask_id} ${attempt}`;
/** Attempts of computers that didn't answer when they were to end. */
const unanswered = new Set<string>();

const isElsewhere = (attempt: StepAttempt) =>
  attempt.status === 'running' &&
  !isRunActive(attempt.subtask_id) &&
  !unanswered.has(nameOf(attempt)) &&
  !(Date.now() - readTime(attempt.started_at) > LOST_AFTER_MS);

const plans = cloudCache(4_000, async (upstream, taskId) => {
  // What this computer is at reads "running" as well, and would pass for another one's once it has ended here.
  const own = new Set(activeRuns.keys());
  const attempts = (await readAttempts(upstream, taskId)) ?? [];
  return attempts.filter((attempt) => !own.has(attempt.subtask_id) && isElsewhere(attempt));
});

/** For showing: asked again at most every few seconds. */
export async function stepsElsewhere(upstream: UpstreamLike, taskId: string): Promise<WorkingRun[]> {
  const attempts = await plans.get(upstream, taskId);
  return attempts.filter(isElsewhere).map((attempt) => ({
    subtaskId: attempt.subtask_id,
    parentTaskId: taskId,
    agent: attempt.agent_type ?? undefined,
    startedAt: readTime(attempt.started_at),
  }));
}

/** Whether another computer may be at a step, as it is now. */
export async function mayBeElsewhere(upstream: UpstreamLike, stepId: string): Promise<boolean> {
  const path = upstreamPath('project-subtasks', stepId, 'runs');
  const attempts = await upstream.call({ path, reads: listOf(StepAttempt) });
  return !attempts.ok || attempts.data.some(isElsewhere);
}

/** Waits for the end of a step that was stopped here. Gives whether another computer was at it. */
export async function endOfStepElsewhere(
  upstream: UpstreamLike,
  taskId: string,
  stepId: string,
): Promise<boolean> {
  const read = async () =>
    ((await readAttempts(upstream, taskId)) ?? []).filter(
      (attempt) => attempt.subtask_id === stepId && isElsewhere(attempt),
    );
  const wasAt = await read();
  if (wasAt.length === 0) return false;
  await untilEnded(
    async () => (await read()).length > 0,
    () => {
      for (const attempt of wasAt) unanswered.add(nameOf(attempt));
    },
  );
  plans.forget();
  return true;
}
