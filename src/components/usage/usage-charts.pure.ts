/*
 * Turns usage figures into what the charts and tiles draw, with pure functions that keep no state
 * and leave their input untouched. Explore rows become a stack of layers over shared time buckets,
 * with a peak to scale them by. A summary becomes a list of tiles, each with its value, trend and
 * change against the previous period. The remaining helpers finish a tile when it is drawn: its
 * trend becomes line points, and its change becomes a signed percentage and a tone. Null stands
 * for a figure that isn't known or can't be compared, and is kept apart from zero until a trend
 * needs a number.
 */
import type { AiUsageExploreResult, AiUsageSummary } from '@/common/records/ai-usage';

/** What the charts of the usage page are drawn from. */

export type ChartTone = 'good' | 'bad' | 'flat';
/**
 * Says whether a rise is welcome. Spending is 'up-bad', and 'neutral' figures stay without a
 * judging colour whichever way they move.
 */
export type ChangeMeaning = 'up-bad' | 'up-good' | 'neutral';

/**
 * Each layer's values run parallel to buckets: values[i] belongs to buckets[i]. The peak is that
 * of the summed columns, not of a single layer, and is above zero so that it can be divided by.
 */
export interface Stack {
  buckets: string[];
  series: { key: string; values: number[]; total: number }[];
  peak: number;
}

const OWN_SERIES = 6;
export const OTHER_SERIES = 'Other';

/** One layer for each row, the largest first; past the sixth they are one. */
export function buildStack(
  rows: readonly Pick<AiUsageExploreResult['rows'][number], 'key' | 'subKey' | 'series'>[],
): Stack | null {
  // Null, rather than an empty stack, lets the caller choose another chart.
  if (rows.length === 0) return null;
  // Rows may cover different times, so the buckets are the union of them all. The sort is by text,
  // which is also the order in time as long as the timestamps share one format.
  const buckets = [...new Set(rows.flatMap(({ series }) => series.map(({ at }) => at)))].sort();
  const layers = new Map<string, number[]>();
  for (const { key, subKey, series } of rows) {
    const name = subKey === undefined ? key : `${key} · ${subKey}`;
    // Rows of the same name add up in one layer, and a bucket for which a row has no point stays
    // at zero.
    const values = layers.get(name) ?? buckets.map(() => 0);
    // The index is always found, because buckets was gathered from these same points.
    for (const { at, value } of series) values[buckets.indexOf(at)]! += value;
    layers.set(name, values);
  }
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
  const series = [...layers]
    .map(([key, values]) => ({ key, values, total: sum(values) }))
    .sort((a, b) => b.total - a.total);
  // The splice cuts series down to the six largest and returns the others. With eight layers, the
  // two smallest are merged.
  const rest = series.splice(OWN_SERIES);
  if (rest.length > 0) {
    // The merged layer is summed bucket by bucket, so the column heights stay the same. It is
    // added after the sort and therefore stays last, even when its total is larger than that of a
    // layer before it.
    const values = buckets.map((_, index) => sum(rest.map((layer) => layer.values[index]!)));
    series.push({ key: OTHER_SERIES, values, total: sum(values) });
  }
  const peak = Math.max(...buckets.map((_, index) => sum(series.map(({ values }) => values[index]!))));
  // A stack with no buckets or only zeros gets a peak of 1, so scaling by it never divides by
  // zero.
  return { buckets, series, peak: peak > 0 ? peak : 1 };
}

/** The points of a small line, in a box of 100 by 100; without a `scale` it fills its own height. */
export function linePoints(values: readonly number[], scale?: number): string {
  // For an empty list these are infinite, but the early return below comes before they are used.
  const [max, min] = [Math.max(...values), Math.min(...values)];
  // The vertical axis runs downward, so the largest value gets the smallest number. Unscaled, 2,
  // 4, 6 gives "0,100 50,50 100,0". With a scale of 10, the value 5 sits at 50, and values outside
  // 0 to 10 are held at the edges. An unscaled line of equal values runs through the middle.
  const height = (value: number): number => {
    if (scale !== undefined) return 100 - 100 * Math.min(Math.max(value / (scale > 0 ? scale : 1), 0), 1);
    return max > min ? 100 - ((value - min) / (max - min)) * 100 : 50;
  };
  const exact = (value: number) => Number(value.toFixed(2));
  const [first] = values;
  if (first === undefined) return '';
  // One value has no width, so it is drawn as a level line across the box. This also keeps the
  // step below from dividing by zero.
  if (values.length === 1) return `0,${exact(height(first))} 100,${exact(height(first))}`;
  const step = 100 / (values.length - 1);
  return values.map((value, index) => `${exact(index * step)},${exact(height(value))}`).join(' ');
}

/** Nothing when there was nothing to compare with. */
export function changeSince(current: number | null, previous: number | null | undefined): number | null {
  // The result is a fraction: 120 after 100 gives 0.2. A previous value of zero counts as nothing
  // to compare with, since no percentage can be taken of it.
  return current === null || !previous ? null : (current - previous) / previous;
}

/**
 * Precision falls as the size grows: 0.034 gives "+3.4%", 2.5 gives "+250%", and 12.345 is rounded
 * to whole hundreds as "+1200%". Only the plus is added by hand; a minus comes with the number.
 */
export function changeText(change: number): string {
  const percent = 100 * change;
  const size = Math.abs(percent);
  const text =
    size >= 1000 ? 100 * Math.round(percent / 100) : size >= 100 ? Math.round(percent) : percent.toFixed(1);
  return `${percent > 0 ? '+' : ''}${text}%`;
}

export function toneOf(change: number | null, meaning: ChangeMeaning): ChartTone {
  if (!change || meaning === 'neutral') return 'flat';
  // A change is good when its direction agrees with its meaning. For 'up-bad', a fall compares
  // false with false and is good, while a rise is bad.
  return change > 0 === (meaning === 'up-good') ? 'good' : 'bad';
}

/**
 * The kind picks the formatter, and trend holds plain numbers in bucket order, with unknown ones
 * already turned into zero.
 */
export interface Tile {
  label: string;
  value: number | null;
  kind: 'credits' | 'count' | 'rate';
  trend: number[];
  change: number | null;
  meaning: ChangeMeaning;
}

type Bucket = AiUsageSummary['series'][number];

/** Null while none of them is known. */
export const sumOf = (...counts: (number | null)[]): number | null =>
  counts.reduce((sum, count) => (count === null ? sum : (sum ?? 0) + count), null);

export const tokensOf = ({ inputTokens, outputTokens }: Pick<Bucket, 'inputTokens' | 'outputTokens'>) =>
  sumOf(inputTokens, outputTokens);

/**
 * The order here is the order on screen. The labels also serve as React keys there, so they must
 * stay distinct.
 */
export function tilesOf({ totals, previous, series }: AiUsageSummary): Tile[] {
  const trend = (value: (bucket: Bucket) => number | null) => series.map((bucket) => value(bucket) ?? 0);
  return [
    {
      label: 'Credits spent',
      value: totals.creditsSpent,
      kind: 'credits',
      trend: trend(({ creditsSpent }) => creditsSpent),
      change: changeSince(totals.creditsSpent, previous?.creditsSpent),
      meaning: 'up-bad',
    },
    {
      label: 'Requests',
      value: totals.requests,
      kind: 'count',
      trend: trend(({ requests }) => requests),
      change: changeSince(totals.requests, previous?.requests),
      meaning: 'neutral',
    },
    {
      label: 'Token volume',
      value: tokensOf(totals),
      kind: 'count',
      trend: trend(tokensOf),
      change: changeSince(tokensOf(totals), previous && tokensOf(previous)),
      meaning: 'neutral',
    },
    {
      label: 'Cache hit rate',
      value: totals.cacheHitRate,
      kind: 'rate',
      trend: trend(({ cachedInputTokens }) => cachedInputTokens),
      change: changeSince(totals.cachedInputTokens, previous?.cachedInputTokens),
      meaning: 'up-good',
    },
    {
      label: 'Credits / 1M tokens',
      value: totals.blendedCreditsPerMillionTokens,
      kind: 'credits',
      trend: trend((bucket) => {
        // Two credits for 500,000 tokens come to 4 per million. A bucket with zero or unknown
        // tokens returns early, which avoids the division, and the trend shows it as 0.
        const tokens = tokensOf(bucket);
        return tokens && ((bucket.creditsSpent ?? 0) / tokens) * 1_000_000;
      }),
      change: null,
      meaning: 'up-bad',
    },
  ];
}
