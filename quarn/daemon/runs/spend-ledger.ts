import type { SpendSummary, SpendTotals } from '@/common/agents/spend';
import type { ParsedUsage } from '@/quarn/daemon/agents/adapter-types';

/**
 * What the turns on this computer have cost since the app started, for the owner to read. It never bills:
 * dollars, tokens and premium requests stay apart, and nothing is estimated where a tool stated no figure.
 */
export interface TurnSpend extends Omit<ParsedUsage, 'reasoningTokens'> {
  agentId: string;
  taskId?: string;
  at: number;
}

/** Adds what was stated to a sum, leaving out what never was. */
export function addUsage(sum: ParsedUsage, more: ParsedUsage): void {
  for (const [figure, value] of Object.entries(more) as [keyof ParsedUsage, number | undefined][]) {
    if (value !== undefined) sum[figure] = (sum[figure] ?? 0) + value;
  }
}

const sums = new Map<string, ParsedUsage>();

/**
 * What is new in the sum that a session states after each of its turns. Nothing is known of a turn whose session was begun
 * before the app was.
 */
export function usedSince(sessionId: string, sum: ParsedUsage, isContinued: boolean): ParsedUsage {
  const before = sums.get(sessionId);
  if (sum.inputTokens === undefined) return sum;
  sums.set(sessionId, sum);
  if (!before) return isContinued ? {} : sum;
  const used: ParsedUsage = { ...sum };
  for (const [figure, value] of Object.entries(before) as [keyof ParsedUsage, number][])
    used[figure] = (sum[figure] ?? 0) - value;
  // Older versions state each turn by itself: a sum never gets smaller.
  const isSum = used.inputTokens !== 0 && Object.values(used).every((value) => value >= 0);
  return isSum ? used : sum;
}

const MAX_TURNS = 2_000;
const ledger: TurnSpend[] = [];

export function noteTurnSpend(turn: TurnSpend): void {
  if (turn.costUsd === undefined && !turn.inputTokens && !turn.outputTokens && !turn.premiumRequests) return;
  ledger.push(turn);
  if (ledger.length > MAX_TURNS) ledger.splice(0, ledger.length - MAX_TURNS);
}

/** Everything, or what one task cost. */
export function summarizeSpend({ taskId }: { taskId?: string } = {}): SpendSummary {
  const turns = taskId ? ledger.filter((turn) => turn.taskId === taskId) : ledger;
  const byAgent = [...new Set(turns.map((turn) => turn.agentId))]
    .map((agentId) => ({ agentId, ...sum(turns.filter((turn) => turn.agentId === agentId)) }))
    .sort((a, b) => b.turns - a.turns);
  return { ...sum(turns), byAgent, since: turns[0]?.at };
}

export const recentSpend = (limit = 50): TurnSpend[] => ledger.slice(-limit).reverse();

function sum(turns: readonly TurnSpend[]): SpendTotals {
  const add = (figure: (turn: TurnSpend) => number | undefined) =>
    turns.reduce((total, turn) => total + (figure(turn) ?? 0), 0);
  return {
    costUsd: add((turn) => turn.costUsd),
    costCoverage: { stated: turns.filter((turn) => turn.costUsd !== undefined).length, total: turns.length },
    inputTokens: add((turn) => turn.inputTokens),
    outputTokens: add((turn) => turn.outputTokens),
    cachedInputTokens: add((turn) => turn.cachedInputTokens),
    premiumRequests: add((turn) => turn.premiumRequests),
    turns: turns.length,
  };
}
