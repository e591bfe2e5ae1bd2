/** What turns on this computer have cost, as far as their agents said it. */
export interface SpendTotals {
  costUsd: number;
  /** Of how many turns the dollars are the sum. */
  costCoverage: { stated: number; total: number };
  inputTokens: number;
  outputTokens: number;
  cachedInputTokens: number;
  premiumRequests: number;
  turns: number;
}

export interface SpendSummary extends SpendTotals {
  byAgent: ({ agentId: string } & SpendTotals)[];
  /** When the first of them was, in milliseconds since the epoch. */
  since?: number;
}
