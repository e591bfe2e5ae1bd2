import { stat } from 'node:fs/promises';
import { capabilityFor } from '@/common/agents/role-capabilities';
import { BY_OWNER, type RunArtifact, type RunStep } from '@/common/steps/run-records';
import { STOPPED } from '@/common/steps/talk.pure';
import type { RunError } from '@/quarn/daemon/agents/adapter-types';
import { keepSettingsSecret } from '@/quarn/daemon/apps/env-file';
import type { Handed } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { notifyAgentRequest, refreshConsoleFeed } from '@/quarn/daemon/server/local-work';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { emitTaskChanged } from '@/quarn/daemon/server/task-events';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { announceChange } from '@/system/changes';
import * as activeConversation from './active-conversation';
import { type ActiveRun, activeRuns, activeTraces, controls, endAgent, type RunControl } from './active-runs';
import { cancelAsksForRun } from './agent-asks';
import { ownFoldersOf, warmUp } from './agent-spawn';
import { makeConversationSink } from './conversation-sink';
import { autoSyncFolder } from './folder-sync';
import { notePlans } from './half-plans';
import { createJobRun, markJobStatus } from './job-runs';
import { type LiveTurn, tellEnd } from './live-turn';
import { settleFinishReason } from './run-errors.pure';
import { resolveRunAutonomy, runHeadline, runKeyFor } from './run-identity.pure';
import { withAgentRequestNotifications } from './run-notices.pure';
import { startTrace } from './subtask-trace';
import { TurnAgent } from './turn-attempts';
import { prepareBriefing, slotFor } from './turn-briefing';
import type {
  RunStructuredTurn,
  RunTurnOpts,
  StopStructuredTurn,
  TurnEnd,
  TurnSnapshot,
} from './turn-options';
import { type TurnServices, turnServices } from './turn-services';
import { closeTurnFolders, openTurnFolders, takeStock } from './turn-wrap-up';

interface Ending extends TurnEnd {
  error?: RunError;
}

/**
 * Every piece of work that an agent does on this computer goes through here: an answer in a conversation, a step of
 * a plan, a task on the computer. The turn stands in the registry from before its agent starts until nothing of it
 * is left.
 */
export const runStructuredTurn: RunStructuredTurn = async (daemon, opts, services = turnServices) => {
  const key = runKeyFor(opts);
  if (!key || activeRuns.has(key)) return undefined;
  const turn = register(daemon, services, key, opts);
  const job = recordJob(turn);
  let ending: Ending;
  try {
    ending = await work(turn);
  } catch (error) {
    console.error('[Brimlet Code] A turn failed:', error);
    const summary = 'Something in Brimlet went wrong during this turn. What was done stays; try again.';
    await tellEnd(turn, summary);
    ending = { outcome: 'failed', error: { code: 'failed', summary, detail: String(error) } };
  }
  return finish(turn, turn.control.stopped ? { outcome: 'cancelled' } : ending, job);
};

function register(daemon: DaemonParts, services: TurnServices, key: string, opts: RunTurnOpts): LiveTurn {
  const { projectId = '', cwd = '', role, prompt, request = prompt } = opts;
  const heldTo = opts.cliRole || role;
  const run = {
    projectId,
    projectTaskId: opts.projectTaskId,
    parentTaskId: opts.parentTaskId,
    taskId: opts.taskId,
    threadTaskId: opts.threadTaskId,
    subtaskId: opts.subtaskId,
    stepTitle: opts.stepTitle,
    conversationId: opts.conversationId,
    webAppId: opts.webAppId,
    cwd,
    role,
    projectChannelId: opts.projectChannelId,
    projectChannelMessageId: opts.projectChannelMessageId,
    agent: opts.agentType,
    model: opts.model,
    effort: opts.effort,
    headline: runHeadline(redact(request)),
    startedAt: Date.now(),
    autonomy: resolveRunAutonomy(heldTo ? capabilityFor(heldTo) : undefined, opts.autonomy),
    origin: opts.origin,
    ownFolders: ownFoldersOf(opts),
    claims: opts.claims ?? [],
    othersClaims: [...activeRuns.values()].flatMap(({ claims }) => claims),
  } as ActiveRun;
  // The records name who speaks from this entry, which changes with the agent.
  const records = opts.sink ?? makeConversationSink(daemon.outbox, opts.conversationId ?? '', run);
  const sink = withAgentRequestNotifications(records, opts, notifyAgentRequest);
  run.told = [];
  run.sink = {
    ...sink,
    createStep(step) {
      const stepId = sink.createStep(step);
      run.told.push({ type: step.type, status: step.status, stepId });
      return stepId;
    },
  };
  const control: RunControl = { abort: new AbortController() };
  for (const other of activeRuns.values()) other.othersClaims.push(...run.claims);
  activeRuns.set(key, run);
  controls.set(key, control);
  tellWork(run);
  const own = { before: [], delivered: new Map(), edited: new Set<string>() };
  return { daemon, services, key, opts, run, control, sink, ...own };
}

/** Somebody begins or has ended: whoever shows that, or their task, says otherwise from now on. */
function tellWork({ projectId, projectTaskId, parentTaskId, plans = [], ...run }: ActiveRun): void {
  const { conversationId, projectChannelId: channelId, taskId } = run;
  announceChange({ kind: 'runs', of: { projectId, conversationId, channelId, taskId } });
  refreshConsoleFeed();
  if (projectTaskId) emitTaskChanged({ taskId: projectTaskId, parentTaskId, projectId });
  for (const taskId of plans) emitTaskChanged({ taskId, projectId });
}

async function work(turn: LiveTurn): Promise<Ending> {
  const { opts, control, sink } = turn;
  const main = slotFor(opts, 'main');
  if (!main) {
    return refuse(
      turn,
      `No agent could run this turn: Brimlet knows none called "${opts.agentType}". Choose another agent, then try again.`,
    );
  }
  if (opts.cwd && !(await isFolder(opts.cwd))) {
    return refuse(
      turn,
      `There is no folder ${opts.cwd} on this computer any more. Put it back and try again, or ask anew in another folder.`,
    );
  }
  const others = opts.otherFolders?.map(({ folder }) => folder) ?? [];
  for (const folder of [opts.cwd, ...others]) if (folder) keepSettingsSecret(folder);
  void warmUp(main.adapter).catch(() => {});
  const [agent] = await Promise.all([
    prepareBriefing(turn).then((briefing) => TurnAgent.choose(turn, main, briefing)),
    openTurnFolders(turn),
    openTrace(turn),
    sink.onRunStart?.(),
  ]);
  if (control.stopped) return { outcome: 'cancelled' };

  const { error, report, reply } = await agent.work().finally(() => takeStock(turn));
  if (control.stopped) return { outcome: 'cancelled' };
  if (report) await tellEnd(turn, report);
  if (error) return { outcome: 'failed', error, completionSummary: reply };
  return { outcome: 'completed', completionSummary: reply, ...(await closeTurnFolders(turn, agent)) };
}

async function refuse(turn: LiveTurn, summary: string): Promise<Ending> {
  await tellEnd(turn, summary);
  return { outcome: 'failed', error: { code: 'unsupported', summary } };
}

const isFolder = (path: string) =>
  stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  );

async function openTrace({ daemon, opts, run }: LiveTurn): Promise<void> {
  const { subtaskId, conversationId } = opts;
  if (!subtaskId) return;
  const { agent: agentType, model: agentModel, effort: agentEffort } = run;
  const attempt = { subtaskId, agentType, agentModel, agentEffort, conversationId };
  const trace = await startTrace(daemon.outbox, attempt);
  if (!trace) return;
  activeTraces.set(subtaskId, trace);
  // From here on, what an earlier attempt did is told from what this one does.
  tellWork(run);
}

function recordJob({ daemon, key, opts, run }: LiveTurn): Handed {
  const { projectId, conversationId, taskId, webAppId, cwd } = opts;
  const start = { runKey: key, projectId, conversationId, taskId, webAppId, agentType: run.agent, cwd };
  return createJobRun(daemon.outbox, { ...start, optsSnapshot: snapshotOf(opts) });
}

function snapshotOf(opts: RunTurnOpts): TurnSnapshot {
  const { sink, onFinished, onSession, roles, roleConfig, mainAgentConfig, backupAgentConfig, ...rest } =
    opts;
  return rest;
}

const JOB_STATUS = { completed: 'completed', failed: 'failed', cancelled: 'interrupted' } as const;

async function finish(turn: LiveTurn, ending: Ending, job: Handed): Promise<TurnEnd> {
  const { daemon, key, opts, run, control, sink } = turn;
  const { error, ...end } = ending;
  const { outcome, completionSummary } = end;
  const isCancelled = outcome === 'cancelled';
  if (control.left) {
    activeRuns.delete(key);
    return end;
  }
  // What was done shows where it broke off; tasks and steps of a plan have a state of their own.
  if (isCancelled && !turn.worked && !opts.subtaskId && !opts.taskId) await tellEnd(turn, STOPPED);
  if (turn.managed) {
    const reason = settleFinishReason({ stopped: control.stopped, errorText: error, code: 0 });
    void turn.managed.settle(reason);
  }
  const trace = opts.subtaskId ? activeTraces.get(opts.subtaskId) : undefined;
  const why = isCancelled
    ? 'Stopped by the owner.'
    : [error?.summary, error?.detail].filter(Boolean).join('\n');
  // Handed over together, and before the code is sent: whatever happens from here on, the turn has ended.
  await Promise.all([
    sink.onRunEnd?.(outcome, outcome === 'failed' ? error?.summary : undefined),
    markJobStatus(daemon.outbox, job, key, JOB_STATUS[outcome], why || undefined),
    trace?.finish(outcome === 'completed' ? 'passed' : 'failed', completionSummary ?? (why || null)),
    isCancelled ? undefined : autoSyncFolder(turn, 'push'),
  ]);
  if (run.agent) turn.services.noteAgentRun?.(run.agent, outcome, error);

  if (opts.subtaskId && activeTraces.get(opts.subtaskId) === trace) activeTraces.delete(opts.subtaskId);
  if (!opts.subtaskId) notePlans(run.plans ?? [], outcome === 'completed');
  if (activeRuns.get(key) === run) activeRuns.delete(key);
  if (controls.get(key) === control) controls.delete(key);
  cancelAsksForRun(key);
  // Begun before anybody hears that this turn is over: they would think that nobody works on it any more.
  const followed = follow(turn, end);
  tellWork(run);
  const of = { projectId: run.projectId || undefined };
  announceChange({ kind: 'app-files', of }, { kind: 'app-folders', of });
  await followed;
  return end;
}

async function follow({ key, opts, run }: LiveTurn, end: TurnEnd): Promise<void> {
  try {
    const { agent: agentType = opts.agentType, model, effort, filed } = run;
    await opts.onFinished?.({ ...end, ranOn: { agentType, model, effort }, filed });
  } catch (fault) {
    console.error(`[Brimlet Code] What follows the run ${key} failed:`, fault);
  }
}

/** Ends a run with everything its agent started. */
export const stopStructuredTurn: StopStructuredTurn = (key) => {
  const control = controls.get(key);
  if (!control) return false;
  control.stopped = true;
  control.abort.abort();
  void endAgent(control);
  cancelAsksForRun(key);
  refreshConsoleFeed();
  return true;
};

/** Ends all runs without a word, because Brimlet is closed. The next start says so, and plans go on from there. */
export function leaveAllTurns(): void {
  for (const [key, control] of controls) {
    control.left = true;
    stopStructuredTurn(key);
  }
}

/** Ends everything that runs for a project; gives how many runs that were. */
export function stopRunsForProject(projectId: string): number {
  const keys = [...activeRuns].filter(([, run]) => run.projectId === projectId).map(([key]) => key);
  return keys.filter(stopStructuredTurn).length;
}

/**
 * Records what a route did for a run, such as a deploy, where that run reports; outside any run, in the conversation that
 * the project last had open. Gives the step of a run.
 */
export async function recordRunStep(
  outbox: Outbox,
  key: string | undefined,
  projectId: string | undefined,
  step: RunStep,
): Promise<string | null | undefined> {
  const sink = key ? activeRuns.get(key)?.sink : undefined;
  if (sink) return sink.createStep({ messageId: sink.lastMessageId?.(), ...step });
  activeConversation.recordProjectStep(outbox, projectId, { ...step, agent: BY_OWNER });
  return undefined;
}

/** The same for what the owner is given with it, such as the page on which they sign in to an app. */
export async function recordRunArtifact(
  outbox: Outbox,
  key: string | undefined,
  projectId: string | undefined,
  artifact: RunArtifact,
): Promise<void> {
  const sink = key ? activeRuns.get(key)?.sink : undefined;
  if (sink) await sink.createArtifact(artifact);
  else activeConversation.recordProjectArtifact(outbox, projectId, artifact);
}
