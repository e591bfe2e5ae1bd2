/*
 * Adds up rows of model usage and splits them by time or by field. buckets and groupedByField each
 * yield plain lists of rows, sumUp turns such a list into Sums, and METRICS picks one figure from
 * those. spanOf settles the interval that buckets works with. No state is kept between calls.
 */
import type { Row } from './rows';

/** Sums and series over what the cloud models of an organization were used for. */

export interface Sums {
  creditsSpent: number;
  requests: number;
  inputTokens: number;
  outputTokens: number;
  cachedInputTokens: number;
}

const value = (row: Row, field: string) => Number(row[field] ?? 0);

/**
 * Credits are rounded to six decimals to drop floating-point residue: 0.1 and 0.2 give 0.3, not
 * 0.30000000000000004.
 */
export function sumUp(rows: Row[]): Sums {
  const sum = (field: string) => rows.reduce((total, row) => total + value(row, field), 0);
  return {
    creditsSpent: Math.round(sum('creditsSpent') * 1e6) / 1e6,
    requests: rows.length,
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    cachedInputTokens: sum('cachedInputTokens'),
  };
}

/**
 * Null means there was no input at all, unlike 0; 100 input and 300 cached tokens give 0.75.
 */
export function cacheHitRate(sums: Pick<Sums, 'inputTokens' | 'cachedInputTokens'>): number | null {
  const all = sums.inputTokens + sums.cachedInputTokens;
  return all === 0 ? null : sums.cachedInputTokens / all;
}

export const METRICS: Record<string, (sums: Sums) => number> = {
  credits: (sums) => sums.creditsSpent,
  requests: (sums) => sums.requests,
  input_tokens: (sums) => sums.inputTokens,
  output_tokens: (sums) => sums.outputTokens,
};

export const USAGE_GROUPS: Record<string, string> = {
  model: 'model',
  surface: 'surface',
  finish_reason: 'finishReason',
};

const HOUR = 3_600_000;

export interface Span {
  from: number;
  to: number;
  interval: 'hour' | 'day';
}

/**
 * Without a valid interval the length decides: exactly 48 hours still gives hours.
 */
export function spanOf(from: number, to: number, interval?: string): Span {
  const fits = interval === 'hour' || interval === 'day';
  return { from, to, interval: fits ? interval : to - from <= 48 * HOUR ? 'hour' : 'day' };
}

/** The rows of each hour or day of the span, oldest first, the empty ones too. */
export function buckets(rows: Row[], { from, to, interval }: Span): { at: string; rows: Row[] }[] {
  const size = interval === 'hour' ? HOUR : 24 * HOUR;
  // Rounds down to a whole UTC hour or day, so a span from 10:20 starts at 10:00.
  const first = Math.floor(from / size) * size;
  const count = Math.min(Math.max(Math.ceil((to - first) / size), 1), 2000);
  const made = Array.from({ length: count }, (_, index) => ({
    at: new Date(first + index * size).toISOString(),
    rows: [] as Row[],
  }));
  // Rows outside the buckets find no entry at their index and are left out.
  for (const row of rows) made[Math.floor((Date.parse(row.created_at) - first) / size)]?.rows.push(row);
  return made;
}

export function groupedByField(rows: Row[], field: string): Map<string, Row[]> {
  const groups = new Map<string, Row[]>();
  for (const row of rows) {
    const key = String(row[field] ?? 'unknown');
    groups.set(key, [...(groups.get(key) ?? []), row]);
  }
  return groups;
}
