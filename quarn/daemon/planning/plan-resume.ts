import { existsSync } from 'node:fs';
import { isClosed } from '@/common/tasks/task-status.pure';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { freeAbandoned } from './abandoned-steps';
import { allLivePlans, forgetLivePlan, type LivePlan, livePlans } from './live-plans';
import { type DispatchContext, insist, readTask, say } from './plan-context';
import { carryOn } from './plan-dispatch';
import { settlePlan } from './plan-state';
import { taskRunnerContext } from './runner-context';
import { isStoppedMovingOn, whileMovingOn } from './step-liveness';
import { isOver } from './step-order';

/** Three agents for each of many plans would all start the second the app opens. */
const MAX_RESUMED_PLANS = 2;

export interface ResumeOptions extends Pick<DispatchContext, 'startRun' | 'isStepRunning'> {
  now?: number;
  log?: (line: string) => void;
}

export interface ResumeResult {
  resumed: number;
  /** Steps. */
  started: number;
  dropped: number;
  /** Plans that wait for their owner or for the next launch. */
  deferred: number;
}

/**
 * Goes on with the plans that were under way when the app ended. Each passes the same gates as ever: approval, the owner's
 * stops, the files.
 */
export async function resumeLivePlans(
  daemon: DaemonParts,
  { now = Date.now(), log = console.log, ...replaced }: ResumeOptions = {},
): Promise<ResumeResult> {
  const { upstream } = daemon;
  const result: ResumeResult = { resumed: 0, started: 0, dropped: 0, deferred: 0 };
  const tell = (line: string) => log(`[Brimlet Code] ${line}`);
  const free = async (taskId: string) => {
    const isFree = await freeAbandoned(upstream, taskId).catch(() => false);
    // Where only the end of the plan was missing, its owner need not wait for that.
    if (isFree) settlePlan(daemon, taskId);
  };
  const fresh = livePlans(now);
  const stale = allLivePlans().filter((plan) => !fresh.includes(plan));
  for (const { taskId } of stale) {
    forgetLivePlan(taskId);
    await free(taskId);
  }
  result.dropped = stale.length;
  if (stale.length > 0) tell(`Dropped ${stale.length} plan(s) too old to resume automatically.`);

  /** Gives whether it is one of those that go on. */
  const resume = async ({ taskId, projectId, conversationId, cwd }: LivePlan): Promise<boolean> => {
    if (!existsSync(cwd)) {
      forgetLivePlan(taskId);
      result.dropped++;
      tell(`Not resuming task ${taskId}: its folder ${cwd} is not on this machine any more.`);
      return false;
    }
    const goOn = async () => {
      // A computer is often on before its network is.
      const { status, data: task } = await insist(() => readTask(upstream, taskId));
      if (status === 404 || isClosed(task?.status)) {
        // The owner deleted it, or took the work as it was.
        forgetLivePlan(taskId);
        result.dropped++;
        return false;
      }
      const runner = await taskRunnerContext(upstream, projectId, insist);
      // Nothing of this computer's runs yet, so whatever ended with the app is free at once.
      const place = { daemon, projectId, conversationId, cwd, abandonedAfterMs: 0 };
      const context = { ...place, ...runner, ...replaced };
      // Where only the end of the plan is missing, nothing was broken off.
      const steps = task?.subtasks ?? [];
      const isOpen = steps.length === 0 || !steps.every(isOver);
      if (isOpen && !isStoppedMovingOn(taskId)) {
        await say(
          context,
          taskId,
          "Brimlet was closed while this was running, so I'm picking it back up from where it stopped.",
        );
      }
      const { started } = await carryOn(taskId, context);
      if (isStoppedMovingOn(taskId)) await free(taskId);
      result.resumed++;
      result.started += started.length;
      return true;
    };
    try {
      // Whoever stops everything while the cloud is away means this plan, too.
      return await whileMovingOn({ parentTaskId: taskId, projectId, conversationId }, goOn);
    } catch (error) {
      tell(`Could not resume task ${taskId}: ${error}`);
      return false;
    }
  };

  const waiting = [...fresh];
  const resumeOne = async () => {
    for (let plan = waiting.shift(); plan; plan = waiting.shift()) if (await resume(plan)) return;
  };
  // None of them waits for another to find its folder and its team.
  await Promise.all(Array.from({ length: MAX_RESUMED_PLANS }, resumeOne));
  result.deferred = waiting.length;
  for (const { taskId } of waiting) await free(taskId);
  if (result.deferred > 0)
    tell(`${result.deferred} more interrupted plan(s) are waiting — open one, or they resume next launch.`);
  return result;
}
