'use client';

import { TrendingDown, TrendingUp } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { AiUsageSummary } from '@/common/records/ai-usage';
import { getAiUsageExplore, getAiUsageSummary } from '@/src/actions/usage';
import { cn, SegmentedChoice } from '@/src/components/kit';
import {
  ColourSquare,
  ColumnsChart,
  ModelLabel,
  NUMBER,
  PANEL,
  ReadState,
  TABLE,
  TrendLine,
  Unread,
} from './chart-pieces';
import {
  buildStack,
  changeText,
  linePoints,
  OTHER_SERIES,
  type Stack,
  type Tile,
  tilesOf,
  tokensOf,
  toneOf,
} from './usage-charts.pure';
import {
  DIMENSIONS,
  formatCount,
  formatCredits,
  formatRate,
  formatShare,
  keyLabel,
  labelOf,
  usageRange,
  WINDOWS,
} from './usage-words.pure';
import { useUsageRead } from './use-usage-read';

/** What the organization's AI work has cost, on what, and how that compares with the period before. */
export function UsageStatsPanel({
  organizationId,
  children,
}: {
  /**
   * Part of the keys of both reads below.
   */
  organizationId: string;
  /** What stands below. It comes with the first figures, which would push it away. */
  children: ReactNode;
}) {
  // Both reads are built from this one period, so the tiles and the stacked chart cover the same
  // length of time.
  const [window, setWindow] = useState('30d');
  // Only the first two entries of DIMENSIONS are offered for this, so the order of that list
  // matters to this panel.
  const [grouping, setGrouping] = useState('surface');
  // The period and grouping are in the key because the request depends on both. An empty
  // organization id makes the key falsy, and each read below then gets null in its place.
  const key = organizationId && `stats ${organizationId} ${window} ${grouping}`;
  const {
    data: summary,
    loading,
    failed,
    retry,
  } = useUsageRead(key || null, () =>
    getAiUsageSummary(organizationId, { ...usageRange(window, 30), group_by: grouping }),
  );
  // The page also does without it.
  const { data: stack } = useUsageRead(key ? `${key} stacked` : null, async () => {
    // The same period and grouping as the summary, with the metric fixed to credits, so the layers
    // split the same spending that the tiles count.
    const asked = { ...usageRange(window, 30), metric: 'credits', group: grouping };
    // No rows give null, and Stats then draws the plain credits chart from the summary. The same
    // happens until this read has arrived, so the figures never wait for it.
    return buildStack((await getAiUsageExplore(organizationId, asked)).rows);
  });

  // Once set, this stays set. Choosing another period starts a new read, but the panels below stay
  // mounted and keep their own choices.
  const [wasRead, setRead] = useState(false);
  // Setting state during render is allowed in React for a component's own state, and it renders
  // again at once. The wasRead test is what stops it from looping. A failed read counts as well,
  // so the panels below still appear when the figures can't be read.
  if (!wasRead && !loading && key) setRead(true);

  // Emptiness is judged by the number of requests, not by credits, so a period whose requests cost
  // nothing still shows its charts.
  return (
    <>
      <section aria-label="Usage Stats" className={cn(PANEL, 'px-5 py-4')}>
        <header className="mb-5 flex flex-wrap items-center gap-3">
          <div className="min-w-0 flex-1 basis-56">
            <h2 className="font-medium text-base">Usage Stats</h2>
            <p className="text-muted-foreground">One pool, every product that spends it.</p>
          </div>
          <SegmentedChoice size="sm" label="Period" value={window} onChange={setWindow} options={WINDOWS} />
          <SegmentedChoice
            size="sm"
            label="Grouped by"
            value={grouping}
            onChange={setGrouping}
            options={DIMENSIONS.slice(0, 2)}
          />
        </header>
        <ReadState
          loading={loading}
          waiting="Reading your usage…"
          failure={failed ? <Unread what="your usage" /> : null}
          onRetry={retry}
          empty={
            summary?.totals.requests
              ? null
              : { title: 'No AI usage in this window.', hint: 'Run an agent and it will appear here.' }
          }
        >
          {summary ? <Stats summary={summary} stack={stack} grouping={grouping} /> : null}
        </ReadState>
      </section>
      {wasRead ? children : null}
    </>
  );
}

function Stats({
  summary,
  stack,
  grouping,
}: {
  summary: AiUsageSummary;
  /**
   * Null here is an ordinary case, not an error: the plain chart is drawn from the summary
   * instead.
   */
  stack: Stack | null;
  grouping: string;
}) {
  // The interval comes with the answer, so the captions name the step the figures were really
  // gathered in.
  const { interval } = summary.window;
  const buckets = summary.series.map(({ at }) => at);
  const by = labelOf(DIMENSIONS, grouping).toLowerCase();
  // Cached input may be absent from a bucket, so it becomes zero. Each list stays as long as
  // buckets, which the charts need in order to line up.
  const values = (key: 'creditsSpent' | 'requests' | 'inputTokens' | 'outputTokens' | 'cachedInputTokens') =>
    summary.series.map((bucket) => bucket[key] ?? 0);
  // The merged layer is no key of the grouping, so it keeps its own name instead of going through
  // keyLabel.
  const nameOf = (key: string) => (key === OTHER_SERIES ? OTHER_SERIES : keyLabel(key, grouping));
  // The stacked chart takes its buckets and peak from the stack, not from the summary, since its
  // values are indexed by the stack's own buckets. The two must not be mixed.
  return (
    <div className="space-y-8">
      <dl className="grid grid-cols-[repeat(auto-fit,minmax(9rem,1fr))] overflow-hidden rounded-lg border">
        {tilesOf(summary).map((tile) => (
          <StatTile key={tile.label} {...tile} />
        ))}
      </dl>
      {stack ? (
        <ColumnsChart
          caption={`Credits spent per ${interval}, by ${by}`}
          buckets={stack.buckets}
          interval={interval}
          parts={stack.series}
          peak={stack.peak}
          format={formatCredits}
          labelFor={nameOf}
          legend={(key) =>
            grouping === 'model' && key !== OTHER_SERIES ? (
              <ModelLabel model={key} icon={false} />
            ) : (
              nameOf(key)
            )
          }
          height={176}
        />
      ) : (
        <ColumnsChart
          caption={`Credits spent per ${interval}`}
          buckets={buckets}
          interval={interval}
          parts={[{ key: 'Credits', values: values('creditsSpent') }]}
          format={formatCredits}
          noteFor={(index) => {
            // The index is that of the column, and it fits the summary because this chart's
            // buckets and values both come from that same series.
            const bucket = summary.series[index]!;
            return `${formatCount(bucket.requests)} requests · ${formatCount(tokensOf(bucket))} tokens`;
          }}
          height={160}
          least={2}
        />
      )}
      <div className="grid gap-8 lg:grid-cols-2">
        <ColumnsChart
          caption={`Tokens per ${interval}`}
          buckets={buckets}
          interval={interval}
          parts={[
            { key: 'Cached input', values: values('cachedInputTokens') },
            { key: 'Input', values: values('inputTokens') },
            { key: 'Output', values: values('outputTokens') },
          ]}
          format={formatCount}
          height={128}
        />
        <ColumnsChart
          caption={`Requests per ${interval}`}
          buckets={buckets}
          interval={interval}
          parts={[{ key: 'Requests', values: values('requests') }]}
          format={formatCount}
          height={128}
        />
      </div>
      <BreakdownTable groups={summary.groups} grouping={grouping} />
    </div>
  );
}

/**
 * Keyed by a tile's kind; a new kind needs a formatter here. Each one must accept null, since a
 * tile's value may be unknown.
 */
const FORMATS = { credits: formatCredits, count: formatCount, rate: formatRate };
/**
 * The same class colours the trend line and the change beside it, so the two can't disagree.
 */
const TONES = { good: 'text-success', bad: 'text-danger', flat: 'text-faint' };

function StatTile({ label, value, kind, trend, change, meaning }: Tile) {
  // Without a change to judge the tone is flat, so the line is still drawn, only faint.
  const tone = TONES[toneOf(change, meaning)];
  const Direction = change !== null && change > 0 ? TrendingUp : TrendingDown;
  // The negative margins push the right and bottom borders of the outer tiles under the edge of
  // the clipped grid. Tiles then have single lines between them however they wrap, with no double
  // line at the rim. The change and its note are left out together when there is nothing to
  // compare with.
  return (
    <div className="-mr-px -mb-px min-w-0 border-r border-b px-4 py-3">
      <dt className="truncate text-muted-foreground text-xs" title={label}>
        {label}
      </dt>
      <dd>
        <span className="mt-0.5 block truncate font-semibold text-xl tabular-nums">
          {FORMATS[kind](value)}
        </span>
        <span className="mt-1.5 flex h-7 items-center gap-2.5 text-xs">
          <TrendLine points={linePoints(trend)} className={cn('h-7 min-w-0 max-w-13.5 flex-1', tone)} />
          {change === null ? null : (
            <span className={cn('flex items-center gap-1 tabular-nums', tone)}>
              <Direction aria-hidden="true" className="size-3.5 shrink-0" />
              {changeText(change)}
            </span>
          )}
        </span>
        {change === null ? null : (
          <span className="mt-1 block truncate text-faint text-xs">vs prev period</span>
        )}
      </dd>
    </div>
  );
}

/**
 * The rows keep the order in which the groups came; nothing is sorted here.
 */
function BreakdownTable({ groups, grouping }: { groups: AiUsageSummary['groups']; grouping: string }) {
  const label = labelOf(DIMENSIONS, grouping, 'Breakdown');
  // Shares are taken of the listed groups, not of the summary's total, so they add up to one
  // within the table. Groups of 30 and 10 credits give 0.75 and 0.25.
  const sum = groups.reduce((total, { creditsSpent }) => total + (creditsSpent ?? 0), 0);
  // A group that spent nothing skips the division and gives 0, which also covers the case where
  // the sum is 0 and the result would be NaN. The fields left over in each group are passed on as
  // tokens, from which tokensOf takes input and output.
  return (
    <div className="overflow-x-auto">
      <table className={cn(TABLE, 'min-w-130')}>
        <caption className="mb-3 text-left text-muted-foreground text-xs">By {label.toLowerCase()}</caption>
        <thead>
          <tr>
            <th scope="col">{label}</th>
            {['Credits', 'Share', 'Requests', 'Tokens'].map((name) => (
              <th key={name} scope="col" className="text-right">
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {groups.map(({ key, creditsSpent, requests, ...tokens }, index) => (
            <tr key={key}>
              <td>
                <span className="flex items-center gap-2">
                  <ColourSquare index={index} />
                  {grouping === 'model' ? <ModelLabel model={key} /> : keyLabel(key, grouping)}
                </span>
              </td>
              <td className={NUMBER}>{formatCredits(creditsSpent)}</td>
              <td className={NUMBER}>{formatShare(creditsSpent && creditsSpent / sum)}</td>
              <td className={NUMBER}>{formatCount(requests)}</td>
              <td className={NUMBER}>{formatCount(tokensOf(tokens))}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
