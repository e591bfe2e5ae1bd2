import { accessSync, constants, statSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { DetectorId } from '@/common/agents/agent-ids.pure';
import type { AgentDetection } from '@/common/agents/detection';
import { AGENT_TOOLS, agentTool } from '@/common/agents/tools';
import type { AgentTool } from '@/common/agents/tools/agent-tool';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { findOpencode } from '@/quarn/daemon/agents/opencode-bin';
import { announceChange } from '@/system/changes';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { ttlCache } from '@/system/ttl-cache';
import { askLoginShell, ensureLoginShellPath, envWithAgentPath } from './agent-path';
import { forgetSignIns, readSignIn } from './agent-sign-in';
import { resolveOnPath } from './exec-target.pure';
import { pathEntries, pathText } from './path-variable.pure';
import { PLAIN_OUTPUT_ENV, readVersion } from './plain-output.pure';
import { runAgentTool } from './run-agent-tool';

/**
 * Which agent tools this computer has, whether each really runs, and whether it is signed in. Pages ask
 * every few seconds while work goes on, so a tool is started again only when its file has changed or
 * its last answer is old, and one that hangs never holds up the others.
 *
 * Only the programs of these are ever tried, and only with `--version`: others open a screen when started.
 */
const AGENTS: readonly AgentTool[] = [
  ...Object.values(AGENT_TOOLS).filter(({ managed }) => !managed),
  ...Object.values(AGENT_TOOLS).filter(({ managed }) => managed),
];

const DETECTION_CACHE_TTL_MS = 5_000;
/** Some tools unpack themselves when they first start. */
const VERSION_TIMEOUT_MS = 20_000;
/** How long a list waits for a slow tool: longer while nothing is known of it yet, or when the user looks again. */
const FIRST_PATIENCE_MS = 2_000;
const LOOK_PATIENCE_MS = 5_000;
const PATIENCE_MS = 100;
const VERSION_TTL_MS = { works: 10 * 60_000, fails: 60_000 };

const records = ttlCache(DETECTION_CACHE_TTL_MS, (id: DetectorId) => {
  const { bin, managed } = agentTool(id)!;
  return managed ? detectManagedAgent(id, bin) : detect(id, bin);
});

/** All agents in a fixed order, the managed one last. Missing and broken tools are entries too. */
export async function detectAgents(): Promise<AgentDetection[]> {
  await ensureLoginShellPath();
  return Promise.all(AGENTS.map((agent) => recordInTime(agent)));
}

/**
 * The same for a user who has just installed a tool or signed in to it: nothing remembered answers, and a slow
 * tool is given more time.
 */
export async function detectAgentsAnew(): Promise<AgentDetection[]> {
  const before = new Map(shown);
  invalidateAgentDetectionCache();
  await Promise.race([askLoginShell(), sleep(FIRST_PATIENCE_MS, undefined, { ref: false })]);
  await ensureLoginShellPath();
  // Who asked meanwhile was answered without the folders that are new.
  records.forget();
  return Promise.all(AGENTS.map((agent) => recordInTime(agent, before.get(agent.id), LOOK_PATIENCE_MS)));
}

/** One agent, waited for until its state is certain. */
export async function detectAgent(id: string): Promise<AgentDetection | undefined> {
  const agent = AGENTS.find((one) => one.id === id);
  if (!agent) return undefined;
  await ensureLoginShellPath();
  return records.get(agent.id);
}

/** Whatever is asked next is read anew. */
export function invalidateAgentDetectionCache(): void {
  records.forget();
  shown.clear();
  versions.clear();
  forgetSignIns();
}

/** What the latest list said, for tools that don't answer in time. */
const shown = new Map<DetectorId, AgentDetection>();

async function recordInTime(
  { id, bin }: AgentTool,
  known = shown.get(id),
  patienceMs = known ? PATIENCE_MS : FIRST_PATIENCE_MS,
): Promise<AgentDetection> {
  const answered = new AbortController();
  const tooLate = sleep(patienceMs, undefined, answered).then(
    async () => known ?? (await usableBefore(id, bin)) ?? missing(id, bin),
  );
  tooLate.catch(() => {}); // Rejects when it is no longer needed.
  const found = records.get(id);
  const record = await Promise.race([found, tooLate]);
  answered.abort();
  shown.set(id, record);
  void found.then((now) => {
    shown.set(id, now);
    if (!known || stateOf(now) !== stateOf(known)) void keepUsable(now);
    if (stateOf(now) !== stateOf(known ?? record)) tellOfAgentTools();
  });
  return record;
}

/**
 * The version of each tool that could be used when it was last looked at, kept over restarts: on a busy computer a tool may take
 * long to answer, and work for it would go to the cloud meanwhile.
 */
const usableFile = () => brimletFile('agent-tools.json');

async function usableBefore(id: DetectorId, bin: string): Promise<AgentDetection | undefined> {
  const version = textOf(recordOf(await readJsonFile(usableFile()))[id]);
  return version === undefined ? undefined : { id, bin, installed: true, version, authed: 'unknown' };
}

const keepUsable = ({ id, installed, version, authed }: AgentDetection) =>
  updateJsonFile(usableFile(), (known) => ({
    ...recordOf(known),
    [id]: installed && authed !== false ? version : undefined,
  })).catch((error) => console.warn('Couldn’t keep what was found of an agent tool:', error));

/** What pages say of it. They trust a sign-in that nobody is sure of. */
const stateOf = ({ installed, version, authed }: AgentDetection) =>
  `${installed} ${version} ${authed !== false}`;

/** One was found, installed, connected or lost: whoever shows or chooses agents looks again. */
export const tellOfAgentTools = () => announceChange({ kind: 'agent-tools' }, { kind: 'team' });

async function detect(id: DetectorId, bin: string): Promise<AgentDetection> {
  const output = await versionOutput(bin);
  if (output === undefined) return missing(id, bin);
  return { id, bin, installed: true, version: readVersion(output), authed: await readSignIn(id) };
}

const missing = (id: DetectorId, bin: string): AgentDetection => ({
  id,
  bin,
  installed: false,
  authed: false,
});

/** What `--version` printed, by the file that printed it; nothing when it failed. */
const versions = new Map<string, { output: Promise<string | undefined>; until: number }>();

async function versionOutput(bin: string): Promise<string | undefined> {
  const env = envWithAgentPath();
  const file = findFile(bin, env);
  if (file === undefined) return undefined;
  const known = versions.get(file);
  if (known && known.until > Date.now()) return known.output;

  const run = runAgentTool(bin, ['--version'], {
    env: { ...env, ...PLAIN_OUTPUT_ENV },
    timeoutMs: VERSION_TIMEOUT_MS,
    maxChars: 10_000,
  });
  // A wrapper whose program was never installed is found, and still isn't there.
  const entry = { output: run.then(({ ok, stdout }) => (ok ? stdout : undefined)), until: Infinity };
  versions.set(file, entry);
  entry.until = Date.now() + VERSION_TTL_MS[(await entry.output) === undefined ? 'fails' : 'works'];
  return entry.output;
}

/** The file behind a command, named so that a replaced one has another name. Starts no process. */
function findFile(bin: string, env: NodeJS.Dict<string>): string | undefined {
  const paths =
    process.platform === 'win32'
      ? [resolveOnPath(bin, { env }) ?? '']
      : pathEntries(pathText(env)).map((folder) => join(folder, bin));
  for (const path of paths) {
    try {
      accessSync(path, constants.X_OK);
      const file = statSync(path);
      if (file.isFile()) return [path, file.ino, file.size, file.ctimeMs].join('\n');
    } catch {
      // Not here.
    }
  }
  return undefined;
}

/** Runs on the program that ships with the app. */
async function detectManagedAgent(id: DetectorId, bin: string): Promise<AgentDetection> {
  const program = await findOpencode();
  const { version } = program ?? {};
  return { id, bin, installed: program !== null, version, authed: await readSignIn(id) };
}
