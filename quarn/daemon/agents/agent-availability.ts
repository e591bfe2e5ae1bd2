import type { RunOutcome } from '@/common/steps/run-records';

/**
 * How each agent tool's last run ended. One that has just hit its limit is left alone for a while; one that is signed out
 * or broken will most likely fail again, which whoever plans should know. A restart forgets all of it.
 */
export interface AgentAvailability {
  agentId: string;
  state: 'resting' | 'trouble';
  /** Completes a sentence about the agent. */
  note: string;
}

interface LastRun {
  outcome: RunOutcome;
  code?: string;
  summary?: string;
  at: number;
}

const RATE_LIMIT_REST_MS = 30 * 60_000;
const FAILURE_MEMORY_MS = 60 * 60_000;
const LASTING: ReadonlySet<string | undefined> = new Set(['not_signed_in', 'not_entitled', 'broken_install']);

/** Whether an agent that fails like this will fail at the next request as well, whatever that is. */
export const isOutOfService = (code: string | undefined): boolean =>
  code === 'rate_limited' || LASTING.has(code);

const lastRuns = new Map<string, LastRun>();

export function noteAgentRun(
  agentId: string,
  outcome: RunOutcome,
  error?: { code?: string; summary?: string },
  now = Date.now(),
): void {
  if (agentId) lastRuns.set(agentId, { outcome, code: error?.code, summary: error?.summary, at: now });
}

export function agentAvailability(now = Date.now()): AgentAvailability[] {
  return [...lastRuns].flatMap(([agentId, { outcome, code, summary, at }]): AgentAvailability[] => {
    if (outcome !== 'failed') return [];
    const age = now - at;
    const ago = `${ageInWords(age)} ago`;
    if (code === 'rate_limited' && age < RATE_LIMIT_REST_MS) {
      return [{ agentId, state: 'resting', note: `hit its rate limit ${ago} — leave it a while` }];
    }
    if (!LASTING.has(code) || age >= FAILURE_MEMORY_MS) return [];
    return [{ agentId, state: 'trouble', note: summary ? `${summary} (${ago})` : `could not run ${ago}` }];
  });
}

function ageInWords(ms: number): string {
  const minutes = Math.max(1, Math.round(ms / 60_000));
  return minutes === 1 ? 'a minute' : `${minutes} minutes`;
}
