'use client';

import { useState } from 'react';
import type { AiUsageLogRow } from '@/common/records/ai-usage';
import { durationLabel } from '@/common/text/duration.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { getAiUsageLogs } from '@/src/actions/usage';
import { cn, SegmentedChoice } from '@/src/components/kit';
import { FoldedPanel, ModelLabel, NUMBER, Pager, ReadState, TABLE, Unread } from './chart-pieces';
import { sumOf } from './usage-charts.pure';
import {
  ENDING_FILTERS,
  endingOf,
  formatCount,
  formatCredits,
  formatRate,
  productLabel,
  usageRange,
  WINDOWS,
} from './usage-words.pure';
import { useUsageRead } from './use-usage-read';

/** Stands for an empty value, which a choice can't have. */
const EVERY = 'every';
/**
 * The fallback to EVERY is undone in the read below, where EVERY becomes an undefined
 * finish_reason. A filter that skips this mapping would be sent as it stands.
 */
const FILTERS = ENDING_FILTERS.map(({ value, label, hint }) => ({
  value: value || EVERY,
  label: <span title={hint}>{label}</span>,
}));

/** Every turn of an agent that cost credits, the newest first. */
export function AiCallLogPanel({ organizationId }: { organizationId: string }) {
  const [open, setOpen] = useState(false);
  // Hides the browser's global window inside this component; here the name means the chosen
  // period.
  const [window, setWindow] = useState('7d');
  const [filter, setFilter] = useState(EVERY);
  /** Where each page begins that was reached; the last one is shown. */
  const [cursors, setCursors] = useState<(string | undefined)[]>([undefined]);
  // Undefined on the first page, which begins without a cursor.
  const cursor = cursors.at(-1);
  // The key names all that the request depends on: organization, period, filter and cursor. A new
  // parameter of the request belongs in the key too, or two different reads would share one name.
  // While the panel is folded the key is null.
  const { data, loading, failed, retry } = useUsageRead(
    open && organizationId ? `logs ${organizationId} ${window} ${filter} ${cursor}` : null,
    () =>
      getAiUsageLogs(organizationId, {
        ...usageRange(window, 7),
        cursor,
        finish_reason: filter === EVERY ? undefined : filter,
      }),
  );

  // Wraps the setter of a choice so that paging starts over with it. A cursor belongs to the list
  // it was handed out for, so it can't be kept for another period or filter. React batches both
  // updates of the event, so no render pairs the new choice with the old cursor.
  const choose = (set: (value: string) => void) => (value: string) => {
    set(value);
    setCursors([undefined]);
  };
  // Without a next cursor this page is the last, and its number becomes the total given to the
  // pager; until then the total is null.
  const next = data?.nextCursor;
  // The length of the stack is the page number. From [undefined], going on with cursor c1 gives
  // [undefined, c1] and page 2; going back cuts c1 off and gives page 1 again.
  const page = cursors.length;
  return (
    <FoldedPanel
      title="AI call"
      description="One row per agent turn — the model calls it made, what it cost, what it cached and how it ended."
      open={open}
      onToggle={() => setOpen(!open)}
    >
      <div className="flex flex-wrap gap-3">
        <SegmentedChoice
          size="sm"
          label="Period"
          value={window}
          onChange={choose(setWindow)}
          options={WINDOWS}
        />
        <SegmentedChoice
          size="sm"
          label="Ended"
          value={filter}
          onChange={choose(setFilter)}
          options={FILTERS}
        />
      </div>
      <ReadState
        loading={loading}
        waiting="Reading the log…"
        failure={failed ? <Unread what="the log" /> : null}
        onRetry={retry}
        empty={
          data?.rows.length
            ? null
            : {
                title:
                  filter === EVERY
                    ? 'No AI calls in this window.'
                    : 'No calls like that in this window — which is the answer you want.',
              }
        }
      >
        <AiCallTable rows={data?.rows ?? []} />
        <Pager
          page={page}
          totalPages={next ? null : page}
          busy={loading}
          onPrevious={() => setCursors(cursors.slice(0, -1))}
          onNext={() => next && setCursors([...cursors, next])}
        />
      </ReadState>
    </FoldedPanel>
  );
}

/**
 * The order has to match the cells in CallRow, which are written out by hand. Each name is also
 * the React key of its heading, so it must be unique.
 */
const COLUMNS = ['When', 'Model', 'Product', 'Calls', 'Credits', 'Tokens', 'Cached', 'Time', 'Ended'];
/**
 * Headings to align right, matched by their exact name in COLUMNS. Their cells get the same
 * alignment from NUMBER, so a renamed or added number column needs both.
 */
const NUMBERS = new Set(['Calls', 'Credits', 'Tokens', 'Cached', 'Time']);

function AiCallTable({ rows }: { rows: readonly AiUsageLogRow[] }) {
  return (
    <div className="overflow-x-auto">
      <table className={cn(TABLE, 'min-w-240')}>
        <thead>
          <tr>
            {COLUMNS.map((name) => (
              <th key={name} scope="col" className={cn(NUMBERS.has(name) && 'text-right')}>
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody className="align-top">
          {rows.map((row) => (
            <CallRow key={row.id} {...row} />
          ))}
        </tbody>
      </table>
    </div>
  );
}

/**
 * The row is spread into the props, so the props object is the row itself and can be handed on
 * whole to tokensHint.
 */
function CallRow(row: AiUsageLogRow) {
  // Null means not known and is compared strictly, so a measured 0 is still shown as a value.
  const { modelCalls, cacheHitRate, latencyMs, ttftMs } = row;
  const ending = endingOf(row.finishReason);
  return (
    <tr>
      <td className="whitespace-nowrap">{timeOf(row.at)}</td>
      <td className="max-w-52">
        <ModelLabel model={row.model} />
      </td>
      <td>{productLabel(row.surface)}</td>
      <td className={NUMBER} title={callsHint(modelCalls)}>
        {formatCount(modelCalls)}
      </td>
      <td className={NUMBER}>{formatCredits(row.creditsSpent)}</td>
      <td className={cn(NUMBER, 'whitespace-nowrap')} title={tokensHint(row)}>
        {formatCount(allInput(row))} / {formatCount(row.outputTokens)}
      </td>
      <td
        className={NUMBER}
        title={
          cacheHitRate === null
            ? 'This call had no input tokens, so it has no cache rate.'
            : `${formatCount(row.cachedInputTokens ?? 0)} of its input was served from cache.`
        }
      >
        {formatRate(cacheHitRate)}
      </td>
      <td className={cn(NUMBER, 'whitespace-nowrap')}>
        {latencyMs === null ? '—' : durationLabel(latencyMs)}
        {ttftMs === null ? null : (
          <span className="block text-faint text-xs" title="Time until the first token came back.">
            {durationLabel(ttftMs)} to first token
          </span>
        )}
      </td>
      <td className={ending.tone} title={ending.hint}>
        {ending.label}
      </td>
    </tr>
  );
}

function timeOf(at: string): string {
  const date = new Date(readTime(at));
  // A date that can't be read would otherwise be printed as "Invalid Date".
  if (Number.isNaN(date.getTime())) return '—';
  const two = '2-digit' as const;
  return date.toLocaleString(undefined, {
    month: 'short',
    day: 'numeric',
    hour: two,
    minute: two,
    second: two,
  });
}

/**
 * Cached input is counted apart from inputTokens, so the whole input is both: 600 fresh and 400
 * cached tokens are 1000 in.
 */
const allInput = ({ inputTokens, cachedInputTokens }: AiUsageLogRow) => sumOf(inputTokens, cachedInputTokens);

function callsHint(calls: number | null): string {
  if (calls === null) return 'This turn was recorded before we counted its model calls.';
  // Only 1 takes the singular; 0 reads "0 model calls".
  return `${calls} model ${calls === 1 ? 'call' : 'calls'} in this turn.`;
}

/**
 * Input and output are stated for each row. The cache part needs a rate and a cached count above
 * 0, the thinking part a count above 0, so null and 0 both leave their part out.
 */
export function tokensHint(row: AiUsageLogRow): string {
  const { outputTokens, cacheHitRate, cachedInputTokens, reasoningTokens } = row;
  return [
    `${formatCount(allInput(row))} in`,
    `${formatCount(outputTokens)} out`,
    ...(cacheHitRate !== null && cachedInputTokens
      ? [`${formatRate(cacheHitRate)} of input from cache`]
      : []),
    ...(reasoningTokens ? [`${formatCount(reasoningTokens)} spent thinking`] : []),
  ].join(' · ');
}
