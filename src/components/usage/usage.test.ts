/*
 * Pins down the numbers and words of the usage charts and of the hint in the call log. The cases
 * call plain functions with small made-up data and compare whole results, so nothing is rendered
 * or fetched. They run from stacking series, through changes and tiles, to the points of small
 * lines and the token hint. The cases share no data, so their order doesn't matter.
 */
import { expect, test } from 'vitest';
import type { AiUsageLogRow, AiUsageSummary } from '@/common/records/ai-usage';
import { tokensHint } from './call-log-panel';
import { buildStack, changeSince, changeText, linePoints, tilesOf, toneOf } from './usage-charts.pure';

test('stacks the six largest series and joins the rest, over every bucket that any of them has', () => {
  // Values fall from 8 to 1 and take turns between two days, so the two smallest, 2 and 1, land on
  // different days.
  const rows = [8, 7, 6, 5, 4, 3, 2, 1].map((value, index) => ({
    key: `model-${index}`,
    series: [{ at: index % 2 ? '2026-01-02' : '2026-01-01', value }],
  }));
  const stack = buildStack(rows)!;
  expect(stack.buckets).toEqual(['2026-01-01', '2026-01-02']);
  expect(stack.series.map(({ key }) => key).slice(-2)).toEqual(['model-5', 'Other']);
  // The joined series keeps its days apart: 2 on the first, 1 on the second.
  expect(stack.series.at(-1)).toEqual({ key: 'Other', values: [2, 1], total: 3 });
  // The peak is the highest whole stack, here the first day with 20; the second has 7 + 5 + 3 + 1
  // = 16.
  expect(stack.peak).toBe(8 + 6 + 4 + 2);
  expect(buildStack(rows.slice(0, 6))!.series.some(({ key }) => key === 'Other')).toBe(false);
  // With nothing but zeros the peak is 1, which leaves a scale that can be divided by.
  expect(buildStack([{ key: 'a', subKey: 'b', series: [{ at: 'x', value: 0 }] }])).toEqual({
    buckets: ['x'],
    peak: 1,
    series: [{ key: 'a · b', values: [0], total: 0 }],
  });
});

test('tells how much more or less than before, and whether that is good', () => {
  // The key 0 moves to the front, as whole-number keys do, but in keys and values alike, so the
  // pairs still match.
  const texts = { 0.1234: '+12.3%', '-0.5': '-50.0%', 1.5: '+150%', 12.34: '+1200%', 0: '0.0%' };
  expect(Object.keys(texts).map((change) => changeText(Number(change)))).toEqual(Object.values(texts));
  // Without an earlier value, or with zero, there is nothing to compare with.
  expect([changeSince(2, 1), changeSince(1, 0), changeSince(1, undefined)]).toEqual([1, null, null]);
  expect([toneOf(1, 'up-bad'), toneOf(-1, 'up-bad'), toneOf(1, 'up-good'), toneOf(1, 'neutral')]).toEqual([
    'bad',
    'good',
    'good',
    'flat',
  ]);
  const none = { creditsSpent: 0, requests: 0, inputTokens: 0, outputTokens: 0, cachedInputTokens: 0 };
  const summary: AiUsageSummary = {
    totals: { ...none, inputTokens: 6, cacheHitRate: null, blendedCreditsPerMillionTokens: null },
    previous: { ...none, outputTokens: 3 },
    series: [
      { at: 'a', ...none },
      { at: 'b', ...none, creditsSpent: 1, outputTokens: 2 },
    ],
    window: { interval: 'day' },
    groups: [],
  };
  // This tile adds input and output: 6 now against 3 before is a change of 1, or twice as much.
  expect(tilesOf(summary)[2]).toMatchObject({ value: 6, change: 1 });
  // One credit for two tokens makes 500,000 for a million; a day without tokens counts as 0.
  expect(tilesOf(summary)[4]).toMatchObject({ value: null, trend: [0, 500_000], change: null });
});

test('draws small lines over their own height, or all on one scale', () => {
  // Heights count from the top, so the largest value lies at 0 and the smallest at 100.
  expect(linePoints([0, 5, 10])).toBe('0,100 50,50 100,0');
  expect([linePoints([3]), linePoints([3, 3])]).toEqual(['0,50 100,50', '0,50 100,50']);
  // On a scale of 10, a 1 lies at 90, and a 20 stops at the upper edge.
  expect([linePoints([1], 10), linePoints([0, 20], 10)]).toEqual(['0,90 100,90', '0,100 100,0']);
});

test('tells of a turn only what was measured', () => {
  // Cached input is counted apart from the other, so 100 + 300 makes the 400 of the hint, and 300
  // of 400 the 75%.
  const row = { inputTokens: 100, cachedInputTokens: 300, outputTokens: 20 } as AiUsageLogRow;
  expect(tokensHint({ ...row, cacheHitRate: 0.75, reasoningTokens: 7 })).toBe(
    '400 in · 20 out · 75% of input from cache · 7 spent thinking',
  );
  expect(tokensHint({ ...row, cacheHitRate: null, reasoningTokens: 0 })).toBe('400 in · 20 out');
});
