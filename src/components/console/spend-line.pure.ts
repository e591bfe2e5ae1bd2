/*
 * Makes one sentence of the token and cost totals, adding the cost only when at least one turn
 * stated it.
 */
import type { SpendTotals } from '@/common/agents/spend';
import { plural } from '@/common/text/title-case.pure';

/** Not every agent says what a turn cost. */
type Spend = Pick<SpendTotals, 'turns' | 'inputTokens' | 'outputTokens'> &
  Partial<Pick<SpendTotals, 'costCoverage'>> & { costUsd: number | null };

/**
 * 999 stays "999", 1500 becomes "2K" and 2,340,000 becomes "2.3M".
 */
function tokenCount(tokens: number): string {
  if (tokens >= 1_000_000) return `${(tokens / 1_000_000).toFixed(1)}M`;
  return tokens >= 1000 ? `${Math.round(tokens / 1000)}K` : String(tokens);
}

/** What the agents used since the app started; nothing before the first turn. */
export function spendLine(spend: Spend | null | undefined): string | null {
  if (!spend?.turns) return null;
  const tokens = tokenCount(spend.inputTokens + spend.outputTokens);
  const line = `Since you opened Brimlet: ${tokens} tokens over ${plural(spend.turns, 'turn')}`;
  // Missing coverage counts as nothing stated, so no cost is shown even if there is a number.
  const { stated = 0, total = 0 } = spend.costCoverage ?? {};
  if (typeof spend.costUsd !== 'number' || stated === 0) return line;
  // A cost of 0.004 would round to "$0.00" and look free.
  const cents = spend.costUsd > 0 && spend.costUsd < 0.01;
  const cost = cents ? '<$0.01' : `$${spend.costUsd.toFixed(2)}`;
  return `${line} · ${cost}${stated < total ? ` across ${stated} of ${total}` : ''}`;
}
