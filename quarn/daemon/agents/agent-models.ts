/*
 * Answers which models an agent can run, from one of three sources: the cloud for managed agents,
 * the tool's own command where LISTERS has one, and otherwise the models seen on earlier runs. For
 * a command, run() gives plain text or undefined, the lister's parser turns the text into options,
 * and a list that isn't empty is cached for five minutes. When a command gives no list, models is
 * null and the diagnostic says why.
 */
import { type DetectorId, isManagedAgent } from '@/common/agents/agent-ids.pure';
import { type AgentModelOption, type AgentModels, NO_MODELS } from '@/common/agents/detection';
import { AGENT_TOOLS, agentTool } from '@/common/agents/tools';
import { stripAnsi } from '@/common/text/terminal-text.pure';
import { isRecent } from '@/common/time-limit';
import { agentPathEnv } from '@/quarn/cli/agent-path';
import { PLAIN_OUTPUT_ENV } from '@/quarn/cli/plain-output.pure';
import { runAgentTool } from '@/quarn/cli/run-agent-tool';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { parseCodexCatalog, parseLabeledLines, parseTokenLines } from './agent-models.pure';
import { gatewayModels } from './gateway-model';
import { observedModels } from './observed-models';
import { findOpencode, opencodePath } from './opencode-bin';

/** How a tool is asked for the models it can run for this user, on this computer. */
interface ModelLister {
  args: string[];
  parse: (output: string) => AgentModelOption[];
  maxChars?: number;
}

/** Null for tools that have no such command. */
const LISTERS: Readonly<Record<DetectorId, ModelLister | null>> = {
  claude: null,
  // Its catalogue carries the instructions of every model.
  codex: { args: ['debug', 'models'], parse: parseCodexCatalog, maxChars: 16 * 1024 ** 2 },
  opencode: { args: ['models'], parse: parseTokenLines },
  // The cloud says what is on offer.
  brimlet_code: null,
  cursor: { args: ['models'], parse: parseLabeledLines },
  copilot: null,
};

const TTL_MS = 5 * 60_000;
const LIST_TIMEOUT_MS = 15_000;
/**
 * Output over the limit counts as a failed run, since a cut list could end in half an id.
 */
const MAX_LIST_CHARS = 1024 ** 2;

/**
 * Keyed by agent id. A forced call that fails leaves the old entry in place, so a later unforced
 * call still gets that list until its five minutes are over.
 */
const cache = new Map<string, { at: number; models: AgentModelOption[] }>();

const found = (models: AgentModelOption[]): AgentModels => ({ models, diagnostic: null });
const without = (diagnostic: string): AgentModels => ({ models: null, diagnostic });

/** What the agent can run. Never rejects. */
export async function listAgentModels(
  upstream: UpstreamLike,
  agentId: string,
  { force = false }: { force?: boolean } = {},
): Promise<AgentModels> {
  if (isManagedAgent(agentId)) return managedModels(upstream);
  const lister = LISTERS[agentId as DetectorId];
  const program = agentTool(agentId)?.bin;
  // An id that LISTERS doesn't know gives undefined and goes this way too.
  if (!lister || !program) return modelsSeen(agentId);
  const known = cache.get(agentId);
  if (!force && known && isRecent(known.at, TTL_MS)) return found(known.models);

  const command = [program, ...lister.args].join(' ');
  const output = await run(program, lister);
  // An empty answer is still a string and goes on to the parser; only undefined means that the run
  // failed.
  if (output === undefined) return without(`${command} failed to run`);
  const models = lister.parse(output);
  if (models.length === 0) return without(unreadable(output));
  cache.set(agentId, { at: Date.now(), models });
  return found(models);
}

function unreadable(output: string): string {
  // Takes up to three lines and cuts them to 200 characters after joining, so the diagnostic stays
  // one short line.
  const start = output.trim().split(/\r?\n/).slice(0, 3).join(' ⏎ ').slice(0, 200);
  return start === '' ? NO_MODELS : `parsed 0 models from ${output.length} bytes; starts: ${start}`;
}

async function managedModels(upstream: UpstreamLike): Promise<AgentModels> {
  const models = (await gatewayModels(upstream)).map(({ value, label, tier, isFree, priceNote }) => {
    const description = isFree === true ? 'Free' : priceNote;
    return {
      value,
      label,
      group: tier === 'smart' ? 'Smart' : 'Standard',
      ...(description && { description }),
    };
  });
  // An empty catalogue becomes null too, but without a diagnostic.
  return { models: models.length > 0 ? models : null, diagnostic: null };
}

async function modelsSeen(agentId: string): Promise<AgentModels> {
  const seen = (await observedModels(agentId))?.models ?? [];
  // With nothing seen, the tool's fixed choices aren't offered either.
  if (seen.length === 0) return without('no lister: this CLI publishes no model list');
  // Choices it takes though they name no model, so that no run ever reports them.
  const always = agentTool(agentId)?.models ?? [];
  // Fixed choices come first and replace a seen model of the same name: with auto fixed, the seen
  // models b and auto give auto, then b.
  return found([
    ...always.map(({ value, label, hint }) => ({ value, label, ...(hint && { description: hint }) })),
    ...seen
      .filter((model) => !always.some(({ value }) => value === model))
      .map((model) => ({ value: model, label: model, description: 'seen on a recent run' })),
  ]);
}

async function run(
  program: string,
  { args, maxChars = MAX_LIST_CHARS }: ModelLister,
): Promise<string | undefined> {
  // The same copy that turns run on: another one may know other providers.
  const isOpencode = program === AGENT_TOOLS.opencode.bin;
  // The call to opencodePath() below isn't awaited, so the search has to be over before it.
  if (isOpencode) await findOpencode();
  const result = await runAgentTool(isOpencode ? opencodePath() : program, args, {
    env: { ...(await agentPathEnv()), ...PLAIN_OUTPUT_ENV },
    timeoutMs: LIST_TIMEOUT_MS,
    maxChars,
  });
  if (result.ok && !result.truncated) return stripAnsi(result.stdout);
  // Empty parts are dropped, and the exit code is named only when none is left: exit code 1 with
  // "Please log in" on stderr logs just that sentence.
  const why = [
    result.error?.code ?? (result.timedOut ? 'timed out' : undefined),
    result.signal && `signal ${result.signal}`,
    result.truncated && 'answer too long',
    stripAnsi(result.stderr).trim().split('\n')[0],
  ].filter(Boolean);
  console.warn(
    `[agent-models] ${program} ${args.join(' ')} failed: ${why.join(' — ') || `exit code ${result.code}`}`,
  );
  return undefined;
}
