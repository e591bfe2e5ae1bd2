import type { ProjectTask, TaskDetail } from '@/common/records/project-task';
import type { LocalAppEntry } from '@/quarn/daemon/apps/app-workspace';
import { laneOfTask, writeToCloud } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { ensureAgentDocsWithContext } from '@/quarn/daemon/context/agent-docs';
import { taskRunnerAvailability } from '@/quarn/daemon/context/agents-here';
import { agentsNamed } from '@/quarn/daemon/context/who-runs.pure';
import { runStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import type { RunTurnOpts, TurnEnd } from '@/quarn/daemon/runs/turn-options';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { heldAmong, stopStep, wasStepStopped } from './owner-stops';
import { type DispatchContext, moveAndTell } from './plan-context';
import { whoRunsStep } from './planned-runners.pure';
import { stepBudget } from './step-budget.pure';
import { isStoppedStarting, markEnding, unmark, whileMovingOn } from './step-liveness';
import { buildStepPrompt } from './step-prompt';
import { claimsIn, type StepScope, stepScope } from './step-scope';
import {
  ownStepSession,
  rememberStepSession,
  resumableStepSession,
  stepSessionKey,
  takeStepSession,
} from './step-sessions';
import { failStep, handBack, settleStep } from './step-settlement';

const UNSIZED_CEILING_MS = 90 * 60_000;

export interface StepStart {
  step: ProjectTask;
  /** The plan it belongs to. */
  task: TaskDetail;
  context: DispatchContext;
  apps: readonly LocalAppEntry[];
  /** Nothing else of the task runs, so it may go on in the session of the step before. */
  alone: boolean;
  /** Looks at the plan again, once the step is over. */
  moveOn: () => Promise<unknown>;
  /** Lets the plan rest if nothing else of it runs, once the owner has stopped the step. */
  rest: () => Promise<unknown>;
}

/**
 * Starts the agent of one step. Resolves when that is handed off, not when the step is done; with false when the step
 * couldn't be taken.
 */
export async function startStep(start: StepStart): Promise<boolean> {
  const { step, task, context } = start;
  // First the row, which keeps every other look at the plan away from it, and tells the owner. One that still read "todo"
  // at the end of its run would be done again, and again.
  if (!(await moveAndTell(context, step.id, 'working', task.id))) {
    unmark(step.id);
    return false;
  }
  await launch(start).catch((error) => {
    console.error(`[Brimlet Code] Step ${step.id} could not be started:`, error);
    // Not waited for: the next look at the plan comes after this one.
    void endStep(start, { outcome: 'failed' });
  });
  return true;
}

async function launch(start: StepStart): Promise<void> {
  const { step, task, context, apps, alone } = start;
  const { upstream, outbox } = context.daemon;
  const { team } = context;
  const who = whoRunsStep(
    team,
    await taskRunnerAvailability(agentsNamed(team, [step.override.agentType])),
    step,
  );
  if (!who.ok) throw new Error(who.message);
  const { runner } = who;
  const scope = stepScope(step, context, apps);
  const session = stepSessionKey(task.id, step.role, scope.cwd);
  const resumeSessionId =
    ownStepSession(step.id, runner.agentType) ??
    (alone ? resumableStepSession(session, runner.agentType) : undefined);
  if (resumeSessionId) takeStepSession(step.id, runner.agentType, resumeSessionId);
  const { webAppId, cwd: localPath } = scope;
  const [told, about] = await Promise.all([
    buildStepPrompt(step, task, context, { ...scope, continues: resumeSessionId !== undefined }),
    webAppId && ensureAgentDocsWithContext(upstream, { projectId: context.projectId, webAppId, localPath }),
    // The row names its agent also when the app ends in the middle of the run.
    nameAgent(outbox, step.id, runner).answer,
  ]);
  if (isStoppedStarting(step.id) || heldAmong([step.id]).length > 0) {
    // Not waited for: what follows comes after this look at the plan.
    void endUnbegun(start);
    return;
  }
  const run = context.startRun ?? ((opts: RunTurnOpts) => runStructuredTurn(context.daemon, opts));
  void run({
    ...optionsOf(start, scope),
    ...runner,
    // Some kinds of app have a contract that has to be read first.
    ...(about && { appName: about.appName, appType: about.appType, framework: about.framework }),
    ...told,
    resumeSessionId,
    onSession(agentId, sessionId) {
      takeStepSession(step.id, agentId, sessionId);
      rememberStepSession(session, agentId, sessionId);
    },
    onFinished: (end) => {
      // Before the verdict: those who go on with the plan are told whose work they build on.
      if (end.ranOn && end.ranOn.agentType !== runner.agentType) nameAgent(outbox, step.id, end.ranOn);
      return endStep(start, end);
    },
  });
}

const nameAgent = (
  outbox: Outbox,
  stepId: string,
  { agentType, model: agentModel, effort: agentEffort }: Pick<RunTurnOpts, 'agentType' | 'model' | 'effort'>,
) =>
  writeToCloud(outbox, laneOfTask(stepId), {
    path: upstreamPath('project-tasks', stepId),
    method: 'PATCH',
    body: { agentType, agentModel: agentModel ?? null, agentEffort: agentEffort ?? null },
    changes: [{ kind: 'tasks', of: { taskId: stepId } }],
  });

function optionsOf(
  { step, task, context }: StepStart,
  scope: StepScope,
): Omit<RunTurnOpts, 'prompt' | 'agentType'> {
  return {
    // Its agent reports this row done; the run is named after it, too.
    subtaskId: step.id,
    projectTaskId: step.id,
    parentTaskId: task.id,
    conversationId: context.conversationId,
    projectId: context.projectId,
    ...scope,
    claims: claimsIn(scope.cwd, step),
    role: step.role ?? undefined,
    stepTitle: step.title,
    ceilingMs: stepBudget(step.estimate)?.ceilingMs ?? UNSIZED_CEILING_MS,
  };
}

/** Its owner has stopped the step while its agent was got ready. */
async function endUnbegun(start: StepStart): Promise<void> {
  const { step, task, context } = start;
  const place = { parentTaskId: task.id, projectId: context.projectId };
  markEnding(step.id, task.id);
  // What was written down of the stop may lie before the move to "working".
  if (heldAmong([step.id]).length > 0) await stopStep(context.daemon.outbox, step.id, place);
  await endStep(start, { outcome: 'cancelled' });
}

function endStep(start: StepStart, end: TurnEnd): Promise<void> {
  const { step, task, context } = start;
  const { projectId, conversationId } = context;
  // From here on nobody may take the step for dead, though it has no process.
  markEnding(step.id, task.id);
  const place = { parentTaskId: task.id, projectId, conversationId };
  return whileMovingOn(place, () => settleAndMoveOn(start, end));
}

async function settleAndMoveOn(
  { step, task, context, apps, moveOn, rest }: StepStart,
  end: TurnEnd,
): Promise<void> {
  const { outcome, checked, completionSummary } = end;
  try {
    // The owner's stop is neither the end of the step nor the start of the next one, unless they want it again already.
    if (outcome === 'cancelled' && wasStepStopped(step.id)) {
      await rest();
      return;
    }
    if (outcome === 'completed') await settleStep(step.id, task.id, context, completionSummary);
    if (outcome === 'failed') await failStep(step.id, task.id, context);
    if (checked?.gateFailed) await handBack(step.id, task.id, context, apps, checked.summary);
  } catch (error) {
    console.error(`[Brimlet Code] Step ${step.id} could not be settled:`, error);
  } finally {
    unmark(step.id);
  }
  await moveOn().catch((error) => {
    console.error(`[Brimlet Code] The plan ${task.id} could not go on:`, error);
  });
}
