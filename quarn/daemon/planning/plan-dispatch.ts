import { Goal } from '@/common/records/goal';
import type { ProjectTask, TaskDetail } from '@/common/records/project-task';
import type { DispatchResult, HeldStep, HoldKind } from '@/common/tasks/held-step.pure';
import { isClosed } from '@/common/tasks/task-status.pure';
import type { LocalAppEntry } from '@/quarn/daemon/apps/app-workspace';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { resolvePmRunOn } from '@/quarn/daemon/context/agent-config.pure';
import { taskRunnerAvailability } from '@/quarn/daemon/context/agents-here';
import { agentsNamed, type WhoRuns } from '@/quarn/daemon/context/who-runs.pure';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { readRunsElsewhere } from '@/quarn/daemon/runs/runs-elsewhere';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { isInside } from '@/system/safe-path';
import { findAbandoned } from './abandoned-steps';
import { forgetLivePlan, rememberLivePlan } from './live-plans';
import { heldAmong, restPlan, stopStep } from './owner-stops';
import {
  type DispatchContext,
  getTask,
  insist,
  isCloudSilent,
  moveAndTell,
  moveTask,
  readTask,
  say,
  tryWhile,
} from './plan-context';
import { appsOfPlan } from './plan-folders';
import { closePlan, inTurn, takeBack } from './plan-state';
import {
  agentHoldReason,
  approvalMessage,
  dependencyReason,
  goalDispatchHoldReason,
  HOLD_REASONS,
  orderingMessage,
  stalledMessage,
  standstillMessage,
} from './plan-words.pure';
import { whoRunsStep } from './planned-runners.pure';
import { taskRunnerContext } from './runner-context';
import {
  defaultIsStepRunning,
  isOnTheWay,
  isStoppedMovingOn,
  letMoveOn,
  markStarting,
  whileMovingOn,
} from './step-liveness';
import {
  frees,
  isOver,
  phaseBlockers,
  phaseHoldReason,
  planCycles,
  standOf,
  unreachableSteps,
} from './step-order';
import { startStep } from './step-run';
import { claimsIn, stepScope } from './step-scope';
import { failStep } from './step-settlement';

/**
 * One look at a plan: which steps may start now, and why does each of the others wait? It is asked for when the owner
 * starts or retries something, whenever a step ends, and at launch. Nothing starts without the owner's approval, two steps
 * never edit the same files, a stopped step stays stopped, and a standstill is always said out loud, once.
 */

/** Runs of one task at a time. */
const MAX_PARALLEL = 3;

/** What the owner was last told about a task that stands still. */
const told = new Map<string, string>();
/** Tasks whose circle of steps was named. */
const warned = new Set<string>();

const NOTHING: DispatchResult = { started: [], held: [] };

/** However many ask at once, for a task one look follows another; so a step is started once. */
const lookInTurn = (taskId: string, context: DispatchContext): Promise<DispatchResult> =>
  inTurn(taskId, () => look(taskId, context));

/** Somebody wants the plan to go on, also when its owner has just stopped it. */
export function dispatchTask(taskId: string, context: DispatchContext): Promise<DispatchResult> {
  letMoveOn(taskId);
  return lookInTurn(taskId, context);
}

const isHeldUp = ({ started, held }: DispatchResult) =>
  started.length === 0 && held.some(({ kind }) => kind === 'unreachable');

/**
 * The same for a plan that goes on by itself: it doesn't stand still because the cloud was busy for a moment, but where its
 * owner has stopped it meanwhile, or accepted the task.
 */
export async function carryOn(taskId: string, context: DispatchContext): Promise<DispatchResult> {
  const { daemon, projectId, conversationId } = context;
  const attempt = async () => {
    const task = await getTask(daemon.upstream, taskId);
    if (isClosed(task?.status)) forgetLivePlan(taskId);
    else if (isStoppedMovingOn(taskId)) await rest(taskId, context);
    else {
      const outcome = await lookInTurn(taskId, context);
      if (!isStoppedMovingOn(taskId)) return outcome;
      const place = { parentTaskId: taskId, projectId };
      await Promise.all(outcome.started.map((id) => stopStep(daemon.outbox, id, place)));
    }
    return NOTHING;
  };
  const place = { parentTaskId: taskId, projectId, conversationId };
  const outcome = await whileMovingOn(place, () => tryWhile(isHeldUp, attempt));
  // Whoever was to see the next step begin would wait for ever.
  if (isHeldUp(outcome)) await sayOnce(taskId, 'unreachable', standstillMessage(outcome.held, []), context);
  return outcome;
}

const outOfReach = ({ id, title }: Pick<HeldStep, 'id' | 'title'>): HeldStep => ({
  id,
  title,
  kind: 'unreachable',
  reason: HOLD_REASONS.unreachable,
});

async function look(taskId: string, context: DispatchContext): Promise<DispatchResult> {
  const answer = await readTask(context.daemon.upstream, taskId);
  if (!answer.ok) {
    return isCloudSilent(answer)
      ? { started: [], held: [outOfReach({ id: taskId, title: 'The plan' })] }
      : NOTHING;
  }
  const { data: known } = answer;
  const gate = await passGates(known, context);
  if (gate) {
    // Whatever waits for its owner is no plan to go on with at the next launch.
    if (gate.kind !== 'unreachable') forgetLivePlan(known.id);
    return { started: [], held: [gate] };
  }

  const apps = await appsOfPlan(known, context);
  // Who lives is asked before the rows are read: whoever ends from now on can't seem to have died without a verdict.
  const alive: Alive = new Map(known.subtasks.map(({ id }) => [id, livenessIn(context)(id)]));
  const task = (await getTask(context.daemon.upstream, taskId)) ?? known;
  const plan = await takeStock(task, alive, context, apps);
  const caught = planCycles(plan.steps);
  const isFaulty = caught.length > 0 && !warned.has(task.id);
  if (isFaulty) {
    warned.add(task.id);
    const steps = plan.steps.filter(({ id }) => caught.includes(id));
    const others = plan.steps.some((step) => !caught.includes(step.id) && !isOver(step));
    await say(context, task.id, orderingMessage(steps, others));
  }

  const { team } = context;
  const chosen = plan.steps.map(({ override }) => override.agentType);
  const here = await taskRunnerAvailability(agentsNamed(team, chosen));
  const { startable, held } = choose(plan, (step) => whoRunsStep(team, here, step));
  const { projectId, conversationId, cwd } = context;
  for (const { id } of startable) markStarting(id, { parentTaskId: task.id, projectId, conversationId });
  // Those that start together are told of each other.
  const subtasks = plan.steps.map((step) =>
    startable.includes(step) ? { ...step, status: 'working' } : step,
  );
  const alone = plan.running.size === 0;
  const taken = await Promise.all(
    startable.map((step, i) =>
      startStep({
        step,
        task: { ...task, subtasks },
        context,
        apps,
        alone: alone && i === 0,
        moveOn: () => moveOn(task.id, context),
        rest: () => rest(task.id, context),
      }),
    ),
  );
  const started = startable.flatMap(({ id }, i) => (taken[i] ? id : []));
  held.push(...startable.filter(({ id }) => !started.includes(id)).map(outOfReach));

  const isMoving = started.length > 0 || plan.running.size > 0;
  if (isMoving && task.status !== 'working' && !isClosed(task.status)) {
    await moveAndTell(context, task.id, 'working');
  }
  const stand = standOf(plan.steps);
  if (!isMoving && stand.isThrough) {
    told.delete(task.id);
    await closePlan({ ...task, subtasks: plan.steps }, stand, context, isFaulty);
    return NOTHING;
  }
  if (!isMoving) await takeBack(task, stand, context);

  if (plan.stalled.length > 0) {
    await Promise.all(plan.stalled.map(({ id }) => failStep(id, task.id, context, ['working'])));
    await say(context, task.id, stalledMessage(plan.stalled));
  }
  if (isMoving) {
    told.delete(task.id);
    const { agent, model, effort } = resolvePmRunOn(team);
    const runner = { agentType: agent ?? '', model, effort };
    rememberLivePlan({ taskId: task.id, projectId, conversationId, cwd, ...runner });
  } else if (!isHeldUp({ started, held })) {
    forgetLivePlan(task.id);
    const isStopped = held.some(({ kind }) => kind === 'stopped');
    if (isStopped && task.status === 'working') await restPlan(context, task.id);
    if (held.length > 0 && !isFaulty) {
      const signature = held
        .map(({ id, kind }) => `${id}:${kind}`)
        .sort()
        .join('|');
      const failed = plan.steps.filter(({ status }) => status === 'failed');
      await sayOnce(task.id, signature, standstillMessage(held, failed), context);
    }
  }
  return { started, held };
}

/** After a step has ended: with the team as it is set up by then. */
async function moveOn(taskId: string, context: DispatchContext): Promise<void> {
  const runner = await taskRunnerContext(context.daemon.upstream, context.projectId, insist);
  await carryOn(taskId, { ...context, ...runner, announce: undefined, abandonedAfterMs: undefined });
}

/** After the owner has stopped a step: nobody works any more on a plan of which nothing else runs. */
const rest = (taskId: string, context: DispatchContext): Promise<void> =>
  inTurn(taskId, async () => {
    if (listActiveRuns().some(({ parentTaskId }) => parentTaskId === taskId)) return;
    forgetLivePlan(taskId);
    const task = await getTask(context.daemon.upstream, taskId);
    const working = task?.subtasks.filter(({ status }) => status === 'working').map(({ id }) => id) ?? [];
    const isStill = heldAmong(working).length === working.length;
    if (task?.status === 'working' && isStill) await restPlan(context, taskId);
  });

/** Whoever presses "Approve" or "Start" waits for the answer. */
const GATE_LIMIT_MS = 30_000;

/** Why nothing of the task may start at all, if so. */
async function passGates(task: TaskDetail, context: DispatchContext): Promise<HeldStep | undefined> {
  const { upstream } = context.daemon;
  const hold = (kind: HoldKind, reason: string) => ({ id: task.id, title: task.title, kind, reason });
  const gate = await upstream.call({
    path: upstreamPath('project-tasks', task.id, 'dispatch-check'),
    method: 'POST',
    changes: [],
    signal: AbortSignal.timeout(GATE_LIMIT_MS),
  });
  if (isCloudSilent(gate)) return outOfReach(task);
  if (!gate.ok) {
    await sayOnce(task.id, 'approval', approvalMessage(task), context);
    return hold('approval', HOLD_REASONS.approval);
  }
  // What is through starts nothing, and is handed over whatever has become of its goal meanwhile.
  if (!task.goalId || standOf(task.subtasks).isThrough) return undefined;
  const goal = await upstream.call({ path: upstreamPath('project-goals', task.goalId), reads: Goal });
  const reason = goalDispatchHoldReason(task, goal.data);
  if (!reason) return undefined;
  if (isCloudSilent(goal)) return hold('unreachable', reason);
  const held = hold('goal', reason);
  await sayOnce(task.id, reason, standstillMessage([held], []), context);
  return held;
}

/** Once for each reason, unless the owner has just asked. */
async function sayOnce(taskId: string, signature: string, text: string, context: DispatchContext) {
  if (context.announce === 'never') return;
  if (context.announce !== 'always' && told.get(taskId) === signature) return;
  told.set(taskId, signature);
  await say(context, taskId, text);
}

interface Stock {
  steps: ProjectTask[];
  /** Ids of those with an agent at work, or on its way. */
  running: ReadonlySet<string>;
  /** Their agent is gone and left no verdict. */
  stalled: ProjectTask[];
  /** They can't start by themselves any more. */
  stranded: ReadonlySet<string>;
  stopped: ReadonlySet<string>;
  /** The files and folders that are taken. */
  claims: Set<string>;
  claimsOf(step: ProjectTask): string[];
}

const livenessIn = ({ isStepRunning = defaultIsStepRunning }: DispatchContext) => isStepRunning;

/** By step; null where it can't be told. */
type Alive = ReadonlyMap<string, boolean | null>;

async function takeStock(
  task: TaskDetail,
  alive: Alive,
  context: DispatchContext,
  apps: readonly LocalAppEntry[],
): Promise<Stock> {
  const unknown = task.subtasks.filter(
    ({ id, status }) => status === 'working' && alive.get(id) === null && !isOnTheWay(id),
  );
  const abandoned = await findAbandoned(context.daemon.upstream, task.id, unknown, context.abandonedAfterMs);
  const steps = await Promise.all(
    task.subtasks.map(async (step) => {
      if (abandoned.has(step.id)) {
        await moveTask(context.daemon.upstream, step.id, 'todo');
        return { ...step, status: 'todo' };
      }
      // Asked anew: whoever lived then may be the one that has failed since.
      if (step.status !== 'failed' || !livenessIn(context)(step.id)) return step;
      // A new attempt is at work: the verdict on the old one no longer holds.
      await moveTask(context.daemon.upstream, step.id, 'working');
      return { ...step, status: 'working' };
    }),
  );
  const isWorking = ({ status }: ProjectTask) => status === 'working';
  const claimsOf = (step: ProjectTask) => claimsIn(stepScope(step, context, apps).cwd, step);
  // Its owner wants it again before the agent that they stopped has ended.
  const isEnding = ({ id, status }: ProjectTask) => status === 'todo' && isOnTheWay(id);
  const running = steps.filter((step) => alive.get(step.id) ?? (isWorking(step) || isEnding(step)));
  return {
    steps,
    running: new Set(running.map(({ id }) => id)),
    stalled: await withoutAgent(
      context.daemon.upstream,
      steps.filter((step) => isWorking(step) && alive.get(step.id) === false),
    ),
    stranded: new Set(unreachableSteps(steps)),
    stopped: new Set([
      ...heldAmong(steps.map(({ id }) => id)),
      ...steps.filter(({ stoppedAt }) => stoppedAt).map(({ id }) => id),
    ]),
    // A step that died may have left its files half edited.
    claims: new Set(steps.filter((step) => isWorking(step) || alive.get(step.id)).flatMap(claimsOf)),
    claimsOf,
  };
}

/** Those that no other computer has taken up since this one had them. */
async function withoutAgent(upstream: UpstreamLike, steps: ProjectTask[]): Promise<ProjectTask[]> {
  if (steps.length === 0) return steps;
  const elsewhere = await readRunsElsewhere(upstream).catch(() => undefined);
  if (!elsewhere) return [];
  return steps.filter(({ id }) => !elsewhere.some(({ subtaskId }) => subtaskId === id));
}

/** Goes through the plan in order: what may start takes its files and a place. */
function choose(
  { steps, running, stranded, stopped, claims, claimsOf }: Stock,
  whoRuns: (step: ProjectTask) => WhoRuns,
) {
  const done = new Set(steps.filter(({ status }) => frees(status)).map(({ id }) => id));
  const startable: ProjectTask[] = [];
  const held: HeldStep[] = [];
  const isTaken = (file: string) =>
    [...claims].some((claimed) => isInside(claimed, file) || isInside(file, claimed));
  for (const step of steps) {
    const { id, title, status } = step;
    if (status !== 'todo') continue;
    const hold = (kind: HoldKind, reason: string) => held.push({ id, title, kind, reason });
    const waitsFor = step.dependsOn.filter((other) => !done.has(other)).length;
    const blockers = phaseBlockers(steps, step);
    const files = claimsOf(step);
    const who = whoRuns(step);
    if (stopped.has(id)) hold('stopped', HOLD_REASONS.stopped);
    else if (running.has(id)) hold('queue', HOLD_REASONS.queue);
    else if (waitsFor > 0 && stranded.has(id)) hold('stranded', HOLD_REASONS.stranded);
    else if (waitsFor > 0) hold('dependency', dependencyReason(waitsFor));
    else if (blockers.length > 0) hold('phase', phaseHoldReason(blockers));
    else if (!who.ok) hold('agent', agentHoldReason(who.remedy));
    else if (files.some(isTaken)) hold('files', HOLD_REASONS.files);
    else if (running.size + startable.length >= MAX_PARALLEL) hold('queue', HOLD_REASONS.queue);
    else {
      startable.push(step);
      for (const file of files) claims.add(file);
    }
  }
  return { startable, held };
}
