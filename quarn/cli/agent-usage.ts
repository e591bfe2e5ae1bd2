import type { DetectorId } from '@/common/agents/agent-ids.pure';
import type { AgentUsage, AgentUsageStatus } from '@/common/agents/detection';
import { isRecent } from '@/common/time-limit';
import { agentPathEnv } from './agent-path';
import { PLAIN_OUTPUT_ENV } from './plain-output.pure';
import { runAgentTool } from './run-agent-tool';
import { readClaudeUsage } from './usage-claude';
import { readCodexUsage } from './usage-codex';
import { cursorUsageFromAbout } from './usage-mappers.pure';

/**
 * How much of the user's plan with each agent is used, which the agents themselves show only in their
 * own screens. A fact about this computer: it never goes to the cloud. Reading never fails, it answers
 * with a status instead.
 */

const SNAPSHOT_TTL_MS = 60_000;

interface ReadOptions {
  /** Only when the user has just asked for this agent's usage: the system may show a dialog. */
  allowKeychain?: boolean;
  /** Ask again, however fresh the last answer is. */
  force?: boolean;
}

const snapshots = new Map<string, { at: number; usage: AgentUsage }>();
const reading = new Map<string, Promise<AgentUsage>>();

export function readAgentUsage(
  id: string,
  { allowKeychain = false, force = false }: ReadOptions = {},
): Promise<AgentUsage> {
  const key = allowKeychain ? withKeychain(id) : id;
  if (!force) {
    // What was read with permission serves everyone; not so the other way round.
    const usage = fresh(key) ?? fresh(withKeychain(id));
    if (usage) return Promise.resolve(usage);
    const running = reading.get(key);
    if (running) return running;
  }
  const started: Promise<AgentUsage> = read(id, allowKeychain)
    .catch(() => fixed(id, 'unavailable', "Brimlet couldn't read this agent's usage just now."))
    .then((usage) => {
      // One that was asked anew meanwhile has a newer answer, or will have.
      if (reading.get(key) !== started) return usage;
      reading.delete(key);
      // Missing permission says how the question was put, not what the account holds.
      if (usage.status !== 'needs_permission') snapshots.set(key, { at: Date.now(), usage });
      return usage;
    });
  reading.set(key, started);
  return started;
}

/** Never shows a dialog. */
export function readAllAgentUsage(
  ids: readonly string[],
  { force }: { force?: boolean } = {},
): Promise<AgentUsage[]> {
  return Promise.all(ids.map((id) => readAgentUsage(id, { force })));
}

async function read(id: string, allowKeychain: boolean): Promise<AgentUsage> {
  const reader = READERS[id as DetectorId] ?? NOT_REPORTED;
  return typeof reader === 'string' ? fixed(id, 'unsupported', reader) : reader(allowKeychain);
}

const NOT_REPORTED = "This agent doesn't report usage limits.";

/** A sentence for those that can't say. */
const READERS: Readonly<Record<DetectorId, string | ((allowKeychain: boolean) => Promise<AgentUsage>)>> = {
  claude: readClaudeUsage,
  codex: readCodexUsage,
  cursor: readCursorUsage,
  opencode: 'OpenCode uses your configured providers, so each limit lives with that provider.',
  copilot:
    'Copilot counts premium requests against your seat — the balance is on github.com. Brimlet tracks what this machine spent.',
  brimlet_code: NOT_REPORTED,
};

async function readCursorUsage(): Promise<AgentUsage> {
  const { ok, stdout } = await runAgentTool('cursor-agent', ['about', '--format', 'json'], {
    env: { ...(await agentPathEnv()), ...PLAIN_OUTPUT_ENV },
    timeoutMs: 5_000,
    maxChars: 1024 * 1024,
  });
  try {
    return cursorUsageFromAbout(ok ? JSON.parse(stdout) : undefined);
  } catch {
    return cursorUsageFromAbout(undefined);
  }
}

function fixed(id: string, status: AgentUsageStatus, message: string): AgentUsage {
  return { id, status, windows: [], fetchedAt: new Date().toISOString(), message };
}

const withKeychain = (id: string) => `${id}:keychain`;

function fresh(key: string): AgentUsage | undefined {
  const snapshot = snapshots.get(key);
  return snapshot && isRecent(snapshot.at, SNAPSHOT_TTL_MS) ? snapshot.usage : undefined;
}
