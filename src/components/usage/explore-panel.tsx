'use client';

import { useState } from 'react';
import type { AiUsageExploreResult } from '@/common/records/ai-usage';
import { getAiUsageExplore } from '@/src/actions/usage';
import { cn, Select } from '@/src/components/kit';
import { colourOf, FoldedPanel, ModelLabel, NUMBER, ReadState, TABLE, TrendLine } from './chart-pieces';
import { linePoints } from './usage-charts.pure';
import {
  DIMENSIONS,
  formatCount,
  formatCredits,
  formatShare,
  keyLabel,
  labelOf,
  METRIC_CHOICES,
  usageRange,
  WINDOWS,
} from './usage-words.pure';
import { useUsageRead } from './use-usage-read';

/** Stands for an empty value, which a list can't offer. */
const NO_SPLIT = 'none';

/**
 * The choices live here, above the fold, so folding the panel keeps them. Its opening sets the
 * read going, and the result is handed whole to PivotTable.
 */
export function ExplorePanel({ organizationId }: { organizationId: string }) {
  const [open, setOpen] = useState(false);
  const [metric, setMetric] = useState('credits');
  const [group, setGroup] = useState('model');
  const [split, setSplit] = useState(NO_SPLIT);
  // This local name hides the browser's global window within the component.
  const [window, setWindow] = useState('30d');
  const subgroup = split === NO_SPLIT ? undefined : split;
  // Each choice that shapes the request is also in the key. A new option must be added to both, or
  // two different questions would share one key. While the panel is folded, or there is no
  // organization, the key is null.
  const { data, loading, failed, retry } = useUsageRead(
    open && organizationId ? `explore ${organizationId} ${metric} ${group} ${split} ${window}` : null,
    () => getAiUsageExplore(organizationId, { ...usageRange(window, 30), metric, group, subgroup }),
  );

  // Group and split must differ, since cutting by the same dimension twice says nothing more. The
  // split list can't offer the current group, but a new group may equal the current split, so that
  // case is handled here.
  const chooseGroup = (chosen: string) => {
    setGroup(chosen);
    // With group 'model' and split 'surface', choosing 'surface' as the group clears the split.
    // React batches both updates, so no render sees the same dimension in both places.
    if (chosen === split) setSplit(NO_SPLIT);
  };
  // Leaving out the current group keeps the second half of the same rule: a split equal to the
  // group can't be picked.
  const splits = [
    { value: NO_SPLIT, label: 'No split' },
    ...DIMENSIONS.filter(({ value }) => value !== group),
  ];
  return (
    <FoldedPanel
      title="Explore"
      description="Any metric, cut any two ways — with each row's shape over the window."
      open={open}
      onToggle={() => setOpen(!open)}
    >
      <div className="flex flex-wrap items-center gap-x-2 gap-y-2.5">
        <InlineSelect label="Show" value={metric} onChange={setMetric} options={METRIC_CHOICES} />
        <InlineSelect label="by" value={group} onChange={chooseGroup} options={DIMENSIONS} />
        <InlineSelect label="split by" value={split} onChange={setSplit} options={splits} />
        <InlineSelect label="over" value={window} onChange={setWindow} options={WINDOWS} />
      </div>
      <ReadState
        loading={loading}
        waiting="Working it out…"
        failure={failed ? "Couldn't run that just now." : null}
        onRetry={retry}
        empty={data?.rows.length ? null : { title: 'Nothing matched that in this window.' }}
      >
        {data ? <PivotTable {...data} /> : null}
      </ReadState>
    </FoldedPanel>
  );
}

/**
 * The visible word is hidden from screen readers because the select already carries it as its
 * aria-label; otherwise it would be read twice.
 */
function InlineSelect({
  label,
  ...select
}: {
  label: string;
  value: string;
  onChange: (value: string) => void;
  options: readonly { value: string; label: string }[];
}) {
  return (
    <span className="flex items-center gap-2">
      <span aria-hidden="true" className="text-muted-foreground">
        {label}
      </span>
      <Select aria-label={label} className="w-auto min-w-32" {...select} />
    </span>
  );
}

/**
 * Metric, group and interval are taken from the result rather than from the pickers, so captions
 * and formats describe the rows that are shown.
 */
function PivotTable({ metric, group, subgroup, window: { interval }, rows }: AiUsageExploreResult) {
  // One peak over all rows makes their lines comparable: with a peak of 40, a row that tops out at
  // 10 reaches a quarter of the height. The leading 0 keeps the result finite when no row has a
  // point.
  const peak = Math.max(0, ...rows.flatMap(({ series }) => series.map(({ value }) => value)));
  // A metric that isn't in the list is formatted as credits, which matches the caption's fallback
  // label.
  const isCount = METRIC_CHOICES.find(({ value }) => value === metric)?.kind === 'count';
  const format = isCount ? formatCount : formatCredits;
  const groupLabel = labelOf(DIMENSIONS, group);
  const and = subgroup ? ` and ${labelOf(DIMENSIONS, subgroup).toLowerCase()}` : '';
  // The test is for undefined, not for emptiness, so an empty subKey still counts as a second cut
  // and gets its own label.
  const nameOf = ({ key, subKey }: AiUsageExploreResult['rows'][number]) =>
    keyLabel(key, group) + (subKey === undefined ? '' : ` · ${keyLabel(subKey, subgroup)}`);
  // Built from the raw keys rather than the labels, so two rows whose labels happen to read alike
  // keep separate React keys. It also serves as the cell's tooltip.
  const idOf = ({ key, subKey }: AiUsageExploreResult['rows'][number]) =>
    subKey === undefined ? key : `${key} · ${subKey}`;
  // The number cells must stay in the order of the header list: Total, Share, Avg, Max, Latest.
  // ModelLabel is used only for an unsplit model row, because it takes a bare model key and has no
  // place for the second one.
  return (
    <div className="overflow-x-auto">
      <table className={cn(TABLE, 'min-w-180')}>
        <caption className="mb-3 text-left text-muted-foreground text-xs">
          {labelOf(METRIC_CHOICES, metric, 'Credits')} by {groupLabel.toLowerCase()}
          {and} · per {interval}, all rows on one scale
        </caption>
        <thead>
          <tr>
            <th scope="col">{groupLabel}</th>
            <th scope="col" className="w-30">
              Per {interval}
            </th>
            {['Total', 'Share', 'Avg', 'Max', 'Latest'].map((name) => (
              <th key={name} scope="col" className="text-right">
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row) => (
            <tr key={idOf(row)}>
              <td className="max-w-72">
                {group === 'model' && row.subKey === undefined ? (
                  <ModelLabel model={row.key} />
                ) : (
                  <span className="block truncate" title={idOf(row)}>
                    {nameOf(row)}
                  </span>
                )}
              </td>
              <td style={{ color: colourOf(0) }}>
                {row.series.length === 0 ? (
                  '—'
                ) : (
                  <TrendLine
                    className="h-6 w-28"
                    label={`${nameOf(row)}: ${format(row.min)} to ${format(row.max)} per ${interval}`}
                    points={linePoints(
                      row.series.map(({ value }) => value),
                      peak,
                    )}
                  />
                )}
              </td>
              <td className={NUMBER}>{format(row.sum)}</td>
              <td className={NUMBER}>{formatShare(row.shareOfTotal)}</td>
              <td className={NUMBER}>{format(row.avg)}</td>
              <td className={NUMBER}>{format(row.max)}</td>
              <td className={NUMBER}>{format(row.current)}</td>
            </tr>
          ))}
        </tbody>
      </table>
      <p className="mt-3 text-faint text-xs">
        Avg and Max are per {interval} across the whole window — a {interval} a row never ran counts as zero.
      </p>
    </div>
  );
}
