import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isManagedAgent, toDetectorId } from '@/common/agents/agent-ids.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { ensureCliFlags } from '@/quarn/cli/cli-flags';
import { startAgentTool } from '@/quarn/cli/run-agent-tool';
import type { AgentAdapter, RunError } from '@/quarn/daemon/agents/adapter-types';
import { meaningfulError, noAnswer } from '@/quarn/daemon/agents/agent-health.pure';
import { ensureAgentPermissions } from '@/quarn/daemon/agents/agent-permissions';
import { promptFor } from '@/quarn/daemon/agents/long-prompt';
import type { McpWiring } from '@/quarn/daemon/agents/mcp-wiring';
import { NO_OPENCODE_MESSAGE } from '@/quarn/daemon/agents/opencode-bin';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { endLeftovers, MARK, newMark } from '@/system/leftovers';
import { serialQueue } from '@/system/serial-queue';
import { withWayOut } from '@/system/way-out';
import { endAgent, isHalted } from './active-runs';
import { listAsks } from './agent-asks';
import { agentEnvironment, baseEnvironment, ownFoldersOf } from './agent-spawn';
import { AttemptOutput } from './attempt-output';
import { CEILING_MS, giveUpMessage, IDLE_LIMIT_MS, patienceWith, watchAttempt } from './attempt-watchdog';
import { type AttemptRecord, EventPump } from './event-pump';
import { chargedTask, type LiveTurn } from './live-turn';
import { startManaged } from './managed-turn';
import { tellTrouble } from './provider-trouble';
import { diagnose, errorCardBlock, formatRunErrorMessage } from './run-errors.pure';
import { noteTurnSpend, usedSince } from './spend-ledger';

/** One start of an agent: which tool, with which settings, to do what. */
export interface AttemptSettings {
  agentId: string;
  adapter: AgentAdapter;
  prompt: string;
  model?: string;
  effort?: string;
  /** To be continued. */
  resumeSessionId?: string;
  wiring?: McpWiring;
}

export interface AttemptResult
  extends Pick<AttemptRecord, 'sessionId' | 'hadOutput' | 'worked' | 'reply'>,
    Partial<Pick<AttemptRecord, 'finished'>> {
  /** -1 when no process ran, nothing when a signal ended it. */
  exitCode?: number;
  /** Why it failed. */
  error?: RunError;
  /** The same as a message for the owner, unless the owner has been told. */
  report?: string;
  /** How its process ended, where that says all there is. */
  ending?: string;
}

/** Runs one agent from its start until nothing is left of it. Every failure is a result. */
export async function runOnce(turn: LiveTurn, settings: AttemptSettings): Promise<AttemptResult> {
  const { agentId, adapter, wiring } = settings;
  const { opts, control } = turn;
  let { model } = settings;
  let credential: string | undefined;
  if (isManagedAgent(agentId)) {
    const managed = await startManaged(turn, model);
    if (!managed.ok) return notStarted({ code: 'not_entitled', summary: managed.refusal });
    model = managed.model;
    credential = managed.config;
  }
  if (adapter.requiresModel && !model) {
    const summary = 'This agent needs a model to run, and none is chosen. Choose one for it, then try again.';
    return notStarted({ code: 'unsupported', summary });
  }
  ensureAgentPermissions(agentId);
  const own = await baseEnvironment(ownFoldersOf(opts));
  const base = credential ? await withWayOut(own) : own;
  const program = adapter.findProgram ? (await adapter.findProgram())?.path : adapter.binary;
  if (!program) return notStarted({ code: 'broken_install', summary: NO_OPENCODE_MESSAGE });
  await ensureCliFlags(program, base);
  const appPort = opts.webAppId ? await turn.services.appPort?.(opts.webAppId) : undefined;
  const identity = { runKey: turn.key, agentType: adapter.id, model };
  const { prompt, cleanup } = await promptFor(adapter, settings.prompt, base);
  const args = adapter.buildArgs(prompt, {
    autonomy: turn.run.autonomy,
    resumeSessionId: settings.resumeSessionId,
    sessionId: adapter.newSessionId?.(),
    model,
    effort: settings.effort,
    mcpConfigPath: wiring?.configPath,
    otherFolders: opts.otherFolders?.map(({ folder }) => folder),
  });
  const mark = newMark();
  const free = {
    ...agentEnvironment(base, opts, identity, { wiring, credential, appPort }),
    [MARK]: mark,
  };
  const held = turn.run.autonomy === 'plan' ? await adapter.lookingOnly?.(free, true) : undefined;
  try {
    await inTurn('start', () => nextTurn());
    if (isHalted(control)) return { hadOutput: false, worked: false };
    const child = startAgentTool(program, withExtraArgs([...args, ...(held?.args ?? [])], turn, wiring), {
      cwd: opts.cwd || undefined,
      env: held?.env ?? free,
    });
    return await follow(turn, settings, { child, mark, prompt });
  } catch (error) {
    const text = messageOf(error);
    return notStarted(diagnose(agentId, text), `Could not start ${adapter.binary}: ${text}`);
  } finally {
    await cleanup();
  }
}

/** Starting a process holds everything up for some milliseconds, so that several starts wait for one another. */
const inTurn = serialQueue();

/** Codex takes its servers in front of everything else, and a closing "-" stands for the prompt. */
function withExtraArgs(args: readonly string[], { opts }: LiveTurn, wiring?: McpWiring): string[] {
  const own = opts.roleConfig?.advanced?.extraArgs ?? [];
  const at = args.at(-1) === '-' ? args.length - 1 : args.length;
  return [...(wiring?.extraArgs ?? []), ...args.slice(0, at), ...own, ...args.slice(at)];
}

function notStarted(error: RunError, report?: string): AttemptResult {
  const title = "Couldn't start this turn";
  const told = report ?? `${title}.${errorCardBlock(title, formatRunErrorMessage(error))}`;
  return { exitCode: -1, hadOutput: false, worked: false, error, report: told };
}

/** Reads and watches an agent until it has ended, and accounts for it. */
async function follow(
  turn: LiveTurn,
  { agentId, adapter, wiring, resumeSessionId }: AttemptSettings,
  { child, mark, prompt }: { child: ChildProcessWithoutNullStreams; mark: string; prompt: string },
): Promise<AttemptResult> {
  const { control, opts } = turn;
  const started = Date.now();
  control.proc = child;
  control.ending = undefined;
  const ended = new Promise<{ code: number | null; startError?: Error }>((done) => {
    child.once('exit', (code) => done({ code }));
    child.once('error', (startError) => done({ code: -1, startError }));
  });
  child.stdin.on('error', () => {}); // It may end without reading its input.
  child.stdin.end(adapter.promptTransport === 'stdin' ? prompt : undefined);

  const pump = new EventPump(turn, agentId, wiring?.servers);
  const output = new AttemptOutput(child, adapter, (event) => {
    if (event.usage && isManagedAgent(agentId)) void turn.managed?.spend(turn, event.usage);
    return pump.take(event);
  });
  const watched = {
    bytesRead: () => output.bytesRead(),
    isWaiting: () => listAsks({ all: true }).some(({ runKey }) => runKey === turn.key),
    isDone: () => pump.record.finished,
    patienceMs: () => (output.refusal ? patienceWith(diagnose(agentId, output.refusal)) : undefined),
  };
  const limits = { idleMs: IDLE_LIMIT_MS, ceilingMs: opts.ceilingMs ?? CEILING_MS };
  let gaveUp: string | undefined;
  let wasDone = false;
  const stopWatching = watchAttempt(watched, limits, (why) => {
    if (isHalted(control)) return;
    if (why === 'refused') void pump.take({ errorText: output.refusal });
    else if (why !== 'done') {
      control.timedOut = why;
      gaveUp = giveUpMessage(why, limits);
    }
    wasDone = why === 'done';
    // Given the time, it would also end what it runs for its owner.
    void endAgent(control, wasDone ? 0 : undefined);
  });

  const endTrouble = tellTrouble(turn, agentId, output);

  const { code, startError } = await ended;
  stopWatching();
  // What the agent left running after a good end, such as a dev server, is to stay; of any other nothing is.
  if ((code !== 0 && !wasDone) || isHalted(control)) {
    await endAgent(control);
    await endLeftovers(mark);
  }
  await output.finish(pump.isBehind);
  await endTrouble();
  control.proc = undefined;

  const { record } = pump;
  const clean = code === 0 && !record.errorText && !isHalted(control);
  await pump.settle(control.stopped ? 'cancelled' : clean || record.finished ? 'completed' : 'failed');
  const used =
    adapter.sumsUpSession && record.sessionId
      ? usedSince(record.sessionId, record.usage, record.sessionId === resumeSessionId)
      : record.usage;
  noteTurnSpend({ ...used, agentId, taskId: chargedTask(opts), at: Date.now() });
  if (isManagedAgent(agentId)) {
    const { firstWordAt } = record;
    turn.managed?.took(Date.now() - started, firstWordAt && firstWordAt - started);
  }

  const { sessionId, hadOutput, worked, finished, reply } = record;
  const result = { sessionId, hadOutput, worked, finished, reply, exitCode: code ?? undefined };
  if (startError) {
    console.error(`[Brimlet Code] Could not start ${adapter.binary}: ${redact(startError.message)}`);
    const report = `Could not run ${adapter.binary}: ${startError.message}. Is its CLI installed and on PATH?`;
    return { ...result, error: diagnose(agentId, startError.message), report };
  }
  if (gaveUp) return { ...result, error: { code: 'timed_out', summary: gaveUp }, report: gaveUp };
  if (control.creditStopped) {
    return { ...result, error: { code: 'not_entitled', summary: 'The credits are used up.' } };
  }
  if (control.stopped || (clean && (hadOutput || worked))) return result;
  if (clean) return { ...result, ...reported(noAnswer(toDetectorId(agentId))) };
  return { ...result, ...failureOf(agentId, record, code, child.signalCode, output.stderr) };
}

const cardFor = (error: RunError) =>
  errorCardBlock("Couldn't finish this turn", formatRunErrorMessage(error));

const reported = (error: RunError) => ({ error, report: `Couldn't finish this turn.${cardFor(error)}` });

/** OpenCode, when it can't make out what went wrong; its log is what it complains into. */
const SEE_LOG = /Check server logs/;

function failureOf(
  agentId: string,
  record: AttemptRecord,
  code: number | null,
  signal: NodeJS.Signals | null,
  stderr: string,
): Pick<AttemptResult, 'error' | 'report' | 'ending'> {
  // An answer that was closed is whole, whatever happened while the tool tidied up.
  if (record.finished && record.worked && !record.errorText) return {};
  // A tool that was killed had no time to say why.
  const complaint = code === null ? '' : meaningfulError(stderr);
  const { errorText = '' } = record;
  const words = SEE_LOG.test(errorText) ? complaint || errorText : errorText || complaint;
  const error = words ? diagnose(agentId, words) : undefined;
  const card = error ? cardFor(error) : '';
  const how = code === null ? `ended by ${signal ?? 'a signal'}` : `exit code ${code}`;
  const lead = errorText
    ? "Couldn't finish this turn."
    : record.worked
      ? stoppedHalfway(how)
      : `The agent process ended without producing any output (${how})`;
  return { error: error ?? { code: 'failed', summary: lead }, report: lead + card, ending: how };
}

const stoppedHalfway = (how: string) =>
  `The agent stopped before it had finished (${how}). What it had done stays; retry picks it back up.`;

/** The same end of an agent that said nothing, but left something changed. */
export function asStoppedHalfway(result: AttemptResult): AttemptResult {
  if (!result.ending) return result;
  const summary = stoppedHalfway(result.ending);
  return { ...result, error: { code: 'failed', summary }, report: summary };
}
