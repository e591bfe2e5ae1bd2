import { setTimeout as sleep } from 'node:timers/promises';
import { AiAgentTask } from '@/common/records/ai-agent-task';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { endStoppedElsewhere, getTask } from '@/quarn/daemon/planning/project-task-runner';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { isEndWanted } from '@/quarn/daemon/runs/job-runs';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { stopTurnUnder, turnsToCome } from './turn-start';

/**
 * What is stopped elsewhere ends here. The cloud can't call a computer about its runs, so it is asked as long as there are
 * any: for those that the owner has stopped on another computer, and for tasks and steps that anybody has.
 */

const LOOK_MS = 2_500;
/** Each agent is asked about by itself: where many are at work, they are less often, and still soon enough for who waits. */
const lookAfterMs = () => LOOK_MS * Math.min(Math.max(1, activeRuns.size / 4), 3);

/** Gives how to leave it. */
export function heedStopsElsewhere(upstream: UpstreamLike): () => void {
  const leaving = new AbortController();
  const wait = () => sleep(lookAfterMs(), undefined, { ref: false, signal: leaving.signal });
  void (async () => {
    for (;;) {
      await wait();
      if (activeRuns.size > 0) await endWhatWasStopped(upstream).catch(() => {});
    }
  })().catch(() => {});
  return () => leaving.abort();
}

async function endWhatWasStopped(upstream: UpstreamLike): Promise<void> {
  const keys = new Set([...activeRuns.keys(), ...turnsToCome()]);
  await Promise.all([...keys].map((key) => endIfStopped(upstream, key).catch(() => {})));
}

async function endIfStopped(upstream: UpstreamLike, key: string): Promise<void> {
  const run = activeRuns.get(key);
  const answers = [isEndWanted(upstream, key), run ? isStoppedInCloud(upstream, run) : false];
  // Another one may have begun under that name meanwhile.
  if (!(await Promise.all(answers)).includes(true) || activeRuns.get(key) !== run) return;
  if (run?.subtaskId) endStoppedElsewhere(run.subtaskId);
  else stopTurnUnder(key);
}

/** Tasks that were seen at work: until its first word has reached the cloud, one that is tried again still reads as it ended. */
const seenAtWork = new WeakSet<ActiveRun>();

async function isStoppedInCloud(upstream: UpstreamLike, run: ActiveRun): Promise<boolean> {
  if (run.subtaskId) {
    const step = await getTask(upstream, run.subtaskId);
    return step?.status === 'todo' && step.stoppedAt !== null;
  }
  if (!run.taskId) return false;
  const path = `/v1${upstreamPath('ai-agent-tasks', run.taskId)}`;
  const status = (await upstream.call({ path, absolute: true, reads: AiAgentTask })).data?.status;
  if (status === 'in_progress') seenAtWork.add(run);
  return status === 'cancelled' && seenAtWork.has(run);
}
