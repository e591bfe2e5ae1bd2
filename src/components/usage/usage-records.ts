/** What the cloud tells of an organization's AI work. */

interface Sums {
  creditsSpent: number;
  requests: number;
  inputTokens: number;
  outputTokens: number;
  /**
   * Optional in a bucket or group, but required in totals and previous, so readers of a series
   * must supply a zero themselves.
   */
  cachedInputTokens?: number;
}

export interface UsageBucket extends Sums {
  at: string;
}

export interface AiUsageSummary {
  totals: Required<Sums> & {
    /**
     * Null passes straight into a tile's value, whose type allows for it.
     */
    cacheHitRate: number | null;
    blendedCreditsPerMillionTokens: number | null;
  };
  /** The period of the same length before this one. */
  previous?: Required<Sums>;
  /**
   * One entry for each step of the chart, with its length named by window.interval.
   */
  series: UsageBucket[];
  window: { interval: string };
  groups: (Sums & { key: string })[];
}

interface UsagePoint {
  at: string;
  value: number;
}

export interface ExploreRow {
  key: string;
  /**
   * Present only when the rows are cut a second way; readers test it for undefined.
   */
  subKey?: string;
  series: UsagePoint[];
  sum: number;
  /**
   * A part of the whole, formatted as a share in the table.
   */
  shareOfTotal: number;
  avg: number;
  max: number;
  min: number;
  current: number;
}

export interface AiUsageExploreResult {
  metric: string;
  group: string;
  subgroup?: string;
  window: { interval: string };
  rows: ExploreRow[];
}

export interface AiUsageLogRow {
  id: string;
  at: string;
  model: string;
  surface: string;
  /**
   * Null is kept apart from zero here, as a known count of nothing is a different answer.
   */
  modelCalls: number | null;
  creditsSpent: number;
  inputTokens: number | null;
  cachedInputTokens: number | null;
  outputTokens: number | null;
  reasoningTokens: number | null;
  cacheHitRate: number | null;
  latencyMs: number | null;
  ttftMs: number | null;
  finishReason?: string;
}
