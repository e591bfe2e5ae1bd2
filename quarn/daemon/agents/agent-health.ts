import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { isManagedAgent } from '@/common/agents/agent-ids.pure';
import type { AgentHealth, HealthStage } from '@/common/agents/detection';
import { offeredAgent } from '@/common/agents/tools';
import { parseJson } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { detectAgent } from '@/quarn/cli/agent-detector';
import { agentPathEnv } from '@/quarn/cli/agent-path';
import { withBrimletPathAsync } from '@/quarn/cli/brimlet-path';
import { ensureCliFlags } from '@/quarn/cli/cli-flags';
import { runAgentTool, startAgentTool } from '@/quarn/cli/run-agent-tool';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { agentGitEnv, gitEnv, gitPath } from '@/quarn/daemon/shipping/git-bin';
import { brimletFile } from '@/system/home-paths';
import { killTree, runProcess } from '@/system/run-process';
import { withWayOut } from '@/system/way-out';
import type { AgentAdapter } from './adapter-types';
import { getAdapter } from './agent-adapters';
import {
  classify,
  fix,
  type HealthVerdict,
  installCommand,
  label,
  loginCommand,
  meaningfulError,
  noAnswer,
  providerRefusalIn,
  reinstallFix,
} from './agent-health.pure';
import { listAgentModels } from './agent-models';
import { eachLine } from './agent-output';
import {
  buildGatewayConfigContent,
  describeGatewayDenial,
  fetchGatewayCredential,
  settleGatewayTurn,
} from './gateway-credential';
import { findOpencode, NO_OPENCODE_MESSAGE } from './opencode-bin';

/**
 * Whether an agent can do its work here and now, found out by letting it: it is started as a turn starts
 * it, with a one-word task. Detection can't tell, because a tool can answer its version and be signed in,
 * and still fail every turn. The agent may only read, and works in a folder outside every project.
 */
const PING_PROMPT = 'Reply with exactly one word: ok. Do not use any tools. Do not explain.';
const TIMEOUT_MS = 60_000;
const VERSION_TIMEOUT_MS = 20_000;
const LAST_WORDS_MS = 2_000;
const MAX_ERROR_CHARS = 16_384;
/** Tools try again when a provider refuses; the same refusal twice is an answer. */
const REFUSALS_THAT_COUNT = 2;

/** Never rejects: every failure is a report. */
export async function checkAgentHealth(
  upstream: UpstreamLike,
  id: string,
  {
    timeoutMs = TIMEOUT_MS,
    untried = false,
  }: {
    timeoutMs?: number;
    /** Only whether it is there and starts: it is given no task, which costs time and some of its plan. */
    untried?: boolean;
  } = {},
): Promise<AgentHealth> {
  const started = Date.now();
  const stages: HealthStage[] = [];
  const detected = await detectAgent(id);
  const reached: Reached = (stage, ok) => stages.push({ stage, ok });
  const missing = detected?.installed ? undefined : await missingOrBroken(id);
  reached('installed', missing === undefined);
  const known = missing ?? (untried ? isInstalled(id) : undefined);
  const outcome = await (known ? Promise.resolve(known) : check(upstream, id, timeoutMs, reached)).catch(
    (error: Error): Outcome => ({
      code: 'failed',
      summary: `${label(id)} couldn't be tested.`,
      detail: error.message,
    }),
  );
  return {
    id,
    ok: outcome.code === 'ok',
    ...outcome,
    ...(detected?.version && { version: detected.version }),
    stages,
    durationMs: Date.now() - started,
    checkedAt: new Date().toISOString(),
  };
}

type Outcome = Omit<HealthVerdict, 'code'> & { code: HealthVerdict['code'] | 'ok' } & Pick<
    AgentHealth,
    'detail' | 'reply'
  >;
type Reached = (stage: HealthStage['stage'], ok: boolean) => unknown;

const adapterOf = (id: string) => getAdapter(offeredAgent(id) ?? id);

/** The program a turn of this agent would start. */
async function programOf({ findProgram, binary }: AgentAdapter): Promise<string> {
  return (await findProgram?.())?.path ?? binary;
}

async function check(
  upstream: UpstreamLike,
  id: string,
  timeoutMs: number,
  reached: Reached,
): Promise<Outcome> {
  const name = label(id);
  const adapter = adapterOf(id);
  if (!adapter) {
    reached('starts', false);
    return {
      code: 'unsupported',
      summary: `${name} can only be used in Native mode.`,
      fix: fix(
        "Brimlet can't render this agent's work as a conversation yet — open it in Native mode instead, or pick a different agent.",
      ),
    };
  }
  const model = adapter.requiresModel ? (await listAgentModels(upstream, id)).models?.[0]?.value : undefined;
  if (adapter.requiresModel && !model) {
    reached('starts', false);
    return {
      code: 'not_signed_in',
      summary: `${name} has no models configured.`,
      fix: fix(
        `Connect a provider to ${name} in a terminal, then test again — it can't run without one.`,
        `${adapter.binary} auth login`,
      ),
    };
  }
  const lent = isManagedAgent(id) && model ? await fetchGatewayCredential(upstream, model) : undefined;
  if (lent && !lent.ok) {
    reached('starts', false);
    const code = lent.code === 'not_connected' ? 'network_error' : 'not_entitled';
    return { code, summary: describeGatewayDenial(lent) };
  }
  const own = agentGitEnv(await withBrimletPathAsync());
  const env = lent ? await withWayOut(own) : own;
  if (lent && model) env.OPENCODE_CONFIG_CONTENT = buildGatewayConfigContent(lent, model);
  const program = await programOf(adapter);
  await ensureCliFlags(program, env);

  const ping = await pingAgent(adapter, program, { env, model, timeoutMs });
  if (lent && model) {
    const { costUsd } = ping;
    void settleGatewayTurn(upstream, { model, costUsd, turnId: randomUUID(), owner: lent.owner });
  }
  return report(id, ping, timeoutMs, reached);
}

/**
 * Detection only says that the tool didn't run in time. One that is there and fails needs another remedy
 * than a missing one, and one that only took long, as after an update, is none of both: that gives nothing.
 */
async function missingOrBroken(id: string): Promise<Outcome | undefined> {
  if (isManagedAgent(id)) {
    return (await findOpencode()) ? undefined : { code: 'broken_install', summary: NO_OPENCODE_MESSAGE };
  }
  const program = adapterOf(id)?.binary;
  if (program) {
    const { ok, error, stderr, stdout } = await runAgentTool(program, ['--version'], {
      env: await agentPathEnv(),
      timeoutMs: VERSION_TIMEOUT_MS,
    });
    if (ok) return undefined;
    if (error?.code !== 'ENOENT') return wouldNotStart(id, meaningfulError(stderr || stdout));
  }
  return {
    code: 'not_installed',
    summary: `${label(id)} isn't installed on this computer.`,
    fix: fix(`Install ${label(id)}, then test again.`, installCommand(id)),
  };
}

const isInstalled = (id: string): Outcome => ({ code: 'ok', summary: `${label(id)} is installed.` });

const wouldNotStart = (id: string, detail: string | undefined): Outcome => ({
  code: 'broken_install',
  summary: `${label(id)} is installed but wouldn't start.`,
  ...(detail && { detail }),
  fix: reinstallFix(id),
});

interface Ping {
  /** The program couldn't be started. */
  startError?: string;
  timedOut: boolean;
  exitCode: number | null;
  /** Something the adapter can read came back, so more than a process ran. */
  sawEvent: boolean;
  reply: string;
  errors: string;
  /** What the provider kept answering; whatever the tool said when it was ended doesn't matter. */
  refusal?: string;
  costUsd: number;
}

async function pingAgent(
  adapter: AgentAdapter,
  program: string,
  options: { env: NodeJS.Dict<string>; model?: string; timeoutMs: number },
): Promise<Ping> {
  const ping: Ping = { timedOut: false, exitCode: null, sawEvent: false, reply: '', errors: '', costUsd: 0 };
  const addError = (text: string) => {
    ping.errors = `${ping.errors}\n${text}`.slice(-MAX_ERROR_CHARS);
  };
  const args = adapter.buildArgs(PING_PROMPT, { autonomy: 'plan', model: options.model });
  let child: ReturnType<typeof startAgentTool>;
  try {
    child = startAgentTool(program, args, { cwd: await scratchDir(), env: options.env });
  } catch (error) {
    return { ...ping, startError: messageOf(error) };
  }

  let refusals = 0;
  const countRefusal = (output: unknown) => {
    const refusal = providerRefusalIn(output);
    if (!refusal) return;
    addError(refusal);
    if (++refusals < REFUSALS_THAT_COUNT) return;
    ping.refusal ??= refusal;
    void killTree(child, 500);
  };
  const timer = setTimeout(() => {
    ping.timedOut = true;
    void killTree(child, 500);
  }, options.timeoutMs);
  const ended = new Promise<void>((done) => {
    child.once('error', (error) => {
      ping.startError = error.message;
      done();
    });
    child.once('exit', (code) => {
      ping.exitCode = code;
      done();
    });
  });
  child.stdin.on('error', () => {});
  child.stdin.end(adapter.promptTransport === 'stdin' ? PING_PROMPT : undefined);
  const reading = Promise.allSettled([
    eachLine(child.stdout, (line) => {
      const value = parseJson(line);
      if (value === undefined) return;
      ping.sawEvent = true;
      const event = adapter.parseEvent(value);
      ping.reply += event.assistantText ?? '';
      ping.costUsd += event.usage?.costUsd ?? 0;
      if (event.errorText?.trim()) addError(event.errorText);
      countRefusal(value);
    }),
    eachLine(child.stderr, (line) => {
      addError(line);
      countRefusal(line);
    }),
  ]);
  await ended;
  clearTimeout(timer);
  // What it leaves running can hold its outputs open for ever.
  if (!ping.startError) await Promise.race([reading, sleep(LAST_WORDS_MS)]);
  return ping;
}

function report(id: string, ping: Ping, timeoutMs: number, reached: Reached): Outcome {
  const name = label(id);
  if (ping.startError !== undefined) {
    reached('starts', false);
    return wouldNotStart(id, ping.startError);
  }
  const reply = ping.reply.trim();
  reached('starts', ping.sawEvent || ping.exitCode === 0);
  reached('answers', reply !== '');
  if (reply !== '')
    return { code: 'ok', summary: `${name} is connected and answering.`, reply: reply.slice(0, 200) };

  const text = ping.refusal ?? meaningfulError(ping.errors);
  const detail = text === '' ? {} : { detail: text.slice(0, 600) };
  const verdict = classify(id, text);
  if (ping.timedOut && verdict.code === 'failed') {
    return {
      code: 'timed_out',
      summary: `${name} didn't answer within ${Math.round(timeoutMs / 1_000)}s.`,
      ...detail,
      fix: fix(
        'It may be waiting on a login prompt or a network call. Run it once in a terminal to see what it asks for.',
        loginCommand(id),
      ),
    };
  }
  if (ping.exitCode === 0 && text === '') return noAnswer(id);
  return { ...verdict, ...detail };
}

/**
 * A repository of its own, since turns always run in one and some tools refuse to start elsewhere. Tools obey the settings
 * they find in a folder, so it lies where neither other users nor confined programs can put any.
 */
async function scratchDir(): Promise<string> {
  const folder = brimletFile('agent-health');
  mkdirSync(folder, { recursive: true });
  // Also where it is one: an earlier start may have broken off.
  await runProcess(gitPath(), ['init'], { cwd: folder, env: gitEnv(), timeoutMs: 10_000 });
  return folder;
}
