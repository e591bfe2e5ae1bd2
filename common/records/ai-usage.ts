import {
  count,
  id,
  listIn,
  listOf,
  maybe,
  numeric,
  optionalText,
  type Read,
  record,
  text,
  textOr,
} from './schema';

/** What an organization's AI work came to. What nobody counted is null, which is not the same as none. */
const sums = {
  creditsSpent: numeric(),
  requests: numeric(),
  inputTokens: numeric(),
  outputTokens: numeric(),
  cachedInputTokens: numeric(),
};

const window = record({ interval: textOr('day') });

export const AiUsageSummary = record({
  totals: record({ ...sums, cacheHitRate: numeric(), blendedCreditsPerMillionTokens: numeric() }),
  /** The period of the same length before this one. */
  previous: maybe(record(sums)),
  series: listIn(record({ at: id(), ...sums })),
  window,
  groups: listIn(record({ key: textOr(''), ...sums })),
});

/** One measure, cut in one or two ways. */
export const AiUsageExploreResult = record({
  metric: textOr(''),
  group: textOr(''),
  subgroup: optionalText(),
  window,
  rows: listOf(
    record({
      key: textOr(''),
      subKey: optionalText(),
      series: listIn(record({ at: id(), value: count() })),
      sum: numeric(),
      shareOfTotal: numeric(),
      avg: numeric(),
      max: numeric(),
      min: numeric(),
      current: numeric(),
    }),
  ),
});

/** One turn of an agent that cost credits. */
const AiUsageLogRow = record({
  id: id(),
  at: textOr(''),
  model: textOr(''),
  surface: textOr(''),
  modelCalls: numeric(),
  creditsSpent: numeric(),
  inputTokens: numeric(),
  cachedInputTokens: numeric(),
  outputTokens: numeric(),
  reasoningTokens: numeric(),
  cacheHitRate: numeric(),
  latencyMs: numeric(),
  ttftMs: numeric(),
  finishReason: text(),
});

export const AiUsageLog = record({ rows: listOf(AiUsageLogRow), nextCursor: text() });

export type AiUsageSummary = Read<typeof AiUsageSummary>;
export type AiUsageExploreResult = Read<typeof AiUsageExploreResult>;
export type AiUsageLogRow = Read<typeof AiUsageLogRow>;
export type AiUsageLog = Read<typeof AiUsageLog>;
