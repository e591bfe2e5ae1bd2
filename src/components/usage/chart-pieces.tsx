'use client';

import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import {
  formatModelName,
  GENERIC_PROVIDER_IMAGE,
  getProviderImageFromGatewayModelId,
} from '@/common/agents/model-names.pure';
import { Button, cn, EmptyState, ErrorNote, FoldArrow, Spinner } from '@/src/components/kit';
import { bucketLabel } from './usage-words.pure';

/** Told apart in light and dark, also by people who see few colours: neighbours differ in lightness too. */
const SERIES_COLOURS = [
  'light-dark(oklch(0.55 0.19 262), oklch(0.66 0.16 262))',
  'light-dark(oklch(0.72 0.13 190), oklch(0.8 0.11 190))',
  'light-dark(oklch(0.5 0.15 310), oklch(0.64 0.15 310))',
  'light-dark(oklch(0.77 0.14 75), oklch(0.84 0.13 80))',
  'light-dark(oklch(0.55 0.13 152), oklch(0.66 0.13 152))',
  'light-dark(oklch(0.68 0.17 25), oklch(0.74 0.14 25))',
];
/**
 * Indexes 0 to 5 have a colour of their own; from 6 on all parts share the fallback and can't be
 * told apart by colour.
 */
export const colourOf = (index: number) => SERIES_COLOURS[index] ?? 'var(--bm-text-tertiary)';

/**
 * Hidden from screen readers, as the name stands beside it. Pass the index that the part has in
 * the chart, or the square and the column will differ in colour.
 */
export const ColourSquare = ({ index }: { index: number }) => (
  <span
    aria-hidden="true"
    className="inline-block size-2.5 shrink-0 rounded-[3px]"
    style={{ background: colourOf(index) }}
  />
);

/**
 * Values run parallel to the buckets of the chart: values[3] belongs to buckets[3]. Each part
 * needs a number for every bucket, since a gap would turn the total of that column into NaN.
 */
export interface ChartPart {
  key: string;
  values: readonly number[];
}

/**
 * Columns over time, each a stack of its parts. The pointer or the arrow keys choose a column, which then says what it
 * stands for.
 */
export function ColumnsChart({
  caption,
  buckets,
  interval,
  parts,
  format,
  labelFor = (key) => key,
  legend,
  height,
  peak,
  least,
  noteFor,
}: {
  caption: string;
  /**
   * In the order they are drawn, left to right. Each one is also a React key, so none may occur
   * twice.
   */
  buckets: readonly string[];
  interval: string;
  /**
   * The order sets both colour and place: the first part takes the first colour and lies at the
   * bottom of the stack.
   */
  parts: readonly ChartPart[];
  format: (value: number) => string;
  labelFor?: (key: string) => string;
  /** Instead of the plain names under the chart. */
  legend?: (key: string) => ReactNode;
  height: number;
  /** What a full column stands for; at least 1 when left out. */
  peak?: number;
  /** How much of the height, in percent, a column has at least, even one that stands for nothing. */
  least?: number;
  /** What else is worth knowing of a column. */
  noteFor?: (index: number) => string;
}) {
  // Null while no column is chosen; the slider then reports the last one to assistive technology,
  // but no tooltip is shown.
  const [chosen, setChosen] = useState<number | null>(null);
  // Unique for each chart, so several on one page are each named by their own caption.
  const captionId = useId();
  // One sum for each bucket: parts with the values [2, 0] and [3, 4] give [5, 4].
  const totals = buckets.map((_, index) => parts.reduce((sum, part) => sum + part.values[index]!, 0));
  // The floor of 1 keeps the heights from being divided by 0 when all totals are 0. A given peak
  // is taken as it is, so it has to be above 0.
  const full = peak ?? Math.max(1, ...totals);
  const last = buckets.length - 1;
  // Stops at both ends instead of wrapping round.
  const move = (to: number) => setChosen(Math.min(Math.max(to, 0), last));
  return (
    <figure className="min-w-0">
      <figcaption id={captionId} className="mb-3 text-muted-foreground text-xs">
        {caption}
      </figcaption>
      <div
        role="slider"
        tabIndex={0}
        aria-labelledby={captionId}
        aria-valuemin={0}
        aria-valuemax={last}
        aria-valuenow={chosen ?? last}
        aria-valuetext={`${bucketLabel(buckets[chosen ?? last] ?? '', interval)}: ${format(totals[chosen ?? last] ?? 0)}`}
        onKeyDown={({ key }) => {
          // With nothing chosen, the left arrow starts at the newest end and the right arrow at
          // the other: of 12 columns, 12 - 1 gives index 11 and -1 + 1 gives index 0.
          if (key === 'ArrowLeft') move((chosen ?? buckets.length) - 1);
          if (key === 'ArrowRight') move((chosen ?? -1) + 1);
          if (key === 'Escape') setChosen(null);
        }}
        onBlur={() => setChosen(null)}
        className="bm-focus relative flex gap-px rounded-sm"
        style={{ height }}
      >
        {buckets.map((at, index) => (
          <div
            key={at}
            onPointerEnter={() => setChosen(index)}
            onPointerLeave={() => setChosen((now) => (now === index ? null : now))}
            className={cn(
              'flex min-w-0 flex-1 flex-col-reverse gap-px rounded-sm px-px',
              index === chosen && 'bg-(--bm-fill-strong)',
            )}
          >
            {parts.map((part, place) =>
              part.values[index]! > 0 || least ? (
                <div
                  key={part.key}
                  className="min-h-0.5 shrink-0 rounded-[2px]"
                  style={{
                    height: `calc(${(part.values[index]! / full) * 100}% - 1px)`,
                    minHeight: least && `max(2px, ${least}%)`,
                    background: colourOf(place),
                  }}
                />
              ) : null,
            )}
          </div>
        ))}
        {chosen === null ? null : (
          <ChartTooltip
            title={bucketLabel(buckets[chosen]!, interval)}
            rows={parts.map((part, index) => ({ key: part.key, value: part.values[chosen]!, index }))}
            total={parts.length > 1 ? totals[chosen] : undefined}
            format={format}
            label={labelFor}
            note={noteFor?.(chosen)}
            index={chosen}
            count={buckets.length}
          />
        )}
      </div>
      <div className="mt-1.5 flex justify-between text-faint text-xs">
        <span>{bucketLabel(buckets[0] ?? '', interval)}</span>
        {last > 0 ? <span>{bucketLabel(buckets[last]!, interval)}</span> : null}
      </div>
      {parts.length > 1 || legend ? (
        <ul className="mt-3 flex flex-wrap gap-x-4 gap-y-1.5 text-xs">
          {parts.map(({ key }, index) => (
            <li key={key} className="flex items-center gap-1.5">
              <ColourSquare index={index} />
              {legend?.(key) ?? labelFor(key)}
            </li>
          ))}
        </ul>
      ) : null}
    </figure>
  );
}

/**
 * Placed inside the chart's relative box, in percent of its width. It ignores the pointer;
 * otherwise it would cover columns and take the hover away from them.
 */
function ChartTooltip({
  title,
  rows,
  total,
  format,
  label,
  note,
  index,
  count,
}: {
  title: string;
  /**
   * Here index is the part's place among the parts, which picks its colour; the index further down
   * is that of the column.
   */
  rows: { key: string; value: number; index: number }[];
  /**
   * Left out for a chart of one part, where it would repeat the only row.
   */
  total?: number;
  format: (value: number) => string;
  label: (key: string) => string;
  note?: string;
  index: number;
  count: number;
}) {
  if (rows.length === 0) return null;
  // The middle of the column. Of 12 columns, index 6 is at about 54 percent and opens to the
  // right; index 7 is at 62.5, past the limit of 55, and is shifted left by its own width to stay
  // within the chart.
  const left = count > 0 ? ((index + 0.5) / count) * 100 : 0;
  return (
    <div
      className={cn(
        'pointer-events-none absolute top-0 z-10 mx-2 min-w-55 rounded-lg bg-popover p-3 text-xs shadow-lg',
        left > 55 && '-translate-x-full -ml-2',
      )}
      style={{ left: `${left}%` }}
    >
      <p className="mb-1.5 font-medium">{title}</p>
      {rows.map((row) => (
        <p key={row.key} className="flex items-center gap-2 py-0.5">
          <ColourSquare index={row.index} />
          <span className="flex-1 truncate">{label(row.key)}</span>
          <span className="tabular-nums">{format(row.value)}</span>
        </p>
      ))}
      {total === undefined ? null : (
        <p className="mt-1.5 flex justify-between border-t pt-1.5 font-medium">
          Total <span className="tabular-nums">{format(total)}</span>
        </p>
      )}
      {note ? <p className="mt-1.5 text-muted-foreground">{note}</p> : null}
    </div>
  );
}

/** A line small enough to stand in a row of text. */
export function TrendLine({
  points,
  label,
  className,
}: {
  /**
   * Pairs of x and y in a box of 100 by 100, where y grows downwards as usual in SVG: a higher
   * value needs a smaller y.
   */
  points: string;
  /** For people who listen to the page; without one the line only repeats what is beside it. */
  label?: string;
  className: string;
}) {
  // The box is stretched to whatever size the class gives, without keeping its proportions. The
  // non-scaling stroke keeps the line equally thick all along in spite of that.
  const line = (
    <polyline
      points={points}
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinejoin="round"
      strokeLinecap="round"
      vectorEffect="non-scaling-stroke"
    />
  );
  // Overflow stays visible so that the stroke isn't cut in half where a point lies on the edge.
  const box = {
    viewBox: '0 0 100 100',
    preserveAspectRatio: 'none',
    className: cn('overflow-visible', className),
  };
  return label ? (
    <svg {...box} role="img" aria-label={label}>
      <title>{label}</title>
      {line}
    </svg>
  ) : (
    <svg {...box} aria-hidden="true">
      {line}
    </svg>
  );
}

/**
 * Shows a readable name and keeps the full id in the title, since the name may be cut off. An id
 * of nothing but spaces gives a dash.
 */
export function ModelLabel({ model, icon = true }: { model: string; icon?: boolean }) {
  const id = model.trim();
  if (!id) return '—';
  return (
    <span title={id} className="inline-flex min-w-0 max-w-full items-center gap-1.5">
      {icon ? (
        // biome-ignore lint/performance/noImgElement: a small picture of the app itself
        <img
          src={getProviderImageFromGatewayModelId(id)}
          alt=""
          className="size-3.5 shrink-0 rounded-[3px]"
          onError={({ currentTarget }) => {
            // The src property reads back as an absolute address, hence the comparison by its end.
            // Without the check, a fallback picture that fails too would be set again and again,
            // each time raising another error.
            if (!currentTarget.src.endsWith(GENERIC_PROVIDER_IMAGE))
              currentTarget.src = GENERIC_PROVIDER_IMAGE;
          }}
        />
      ) : null}
      <span className="truncate">{formatModelName(id)}</span>
    </span>
  );
}

export function Pager({
  page,
  totalPages,
  onPrevious,
  onNext,
  busy,
}: {
  /**
   * Counted from 1.
   */
  page: number;
  /** Null while nobody knows how many there are. */
  totalPages: number | null;
  onPrevious: () => void;
  onNext: () => void;
  busy: boolean;
}) {
  // A single page needs no pager. With an unknown total it stays, as there may be more, and on
  // page 2 of 2 it stays for the way back.
  if (page === 1 && totalPages !== null && totalPages <= 1) return null;
  return (
    <nav
      aria-label="Pages"
      className="flex items-center justify-end gap-2 pt-3 text-muted-foreground text-xs"
    >
      <span className="mr-1">{totalPages === null ? `Page ${page}` : `Page ${page} of ${totalPages}`}</span>
      <Button size="xs" variant="outline" disabled={busy || page <= 1} onClick={onPrevious}>
        <ChevronLeft aria-hidden="true" />
        Previous
      </Button>
      <Button
        size="xs"
        variant="outline"
        disabled={busy || (totalPages !== null && page >= totalPages)}
        onClick={onNext}
      >
        Next
        <ChevronRight aria-hidden="true" />
      </Button>
    </nav>
  );
}

export const PANEL = 'rounded-lg border bg-raised';

/** A panel that is read only once somebody opens it. */
export function FoldedPanel({
  title,
  description,
  open,
  onToggle,
  children,
}: {
  title: string;
  description: string;
  /**
   * Held by the caller, so what is chosen there outlives folding. The children are unmounted when
   * the panel folds and lose any state of their own.
   */
  open: boolean;
  onToggle: () => void;
  children: ReactNode;
}) {
  return (
    <section aria-label={title} className={PANEL}>
      <button
        type="button"
        aria-expanded={open}
        onClick={onToggle}
        className="bm-focus flex w-full items-center gap-4 rounded-lg px-5 py-4 text-left hover:bg-accent"
      >
        <span className="min-w-0 flex-1">
          <span className="block font-medium text-base">{title}</span>
          <span className="block text-muted-foreground">{description}</span>
        </span>
        <FoldArrow open={open} className="size-4 shrink-0 text-faint" />
      </button>
      {open ? <div className="space-y-5 border-t px-5 py-4">{children}</div> : null}
    </section>
  );
}

/** One read of a panel: under way, failed, without a result, or what there is. */
export function ReadState({
  loading,
  waiting,
  failure,
  onRetry,
  empty,
  children,
}: {
  loading: boolean;
  waiting: string;
  /**
   * Anything falsy, such as null, means that the read didn't fail.
   */
  failure: ReactNode;
  onRetry: () => void;
  /** What is said when there is nothing to show. */
  empty: { title: string; hint?: string } | null;
  children: ReactNode;
}) {
  // The order decides: loading comes before a failure, a failure before an empty result. So a
  // retry that sets loading replaces the old error with the spinner, and a failed read isn't
  // mistaken for one without rows.
  if (loading) return <Spinner label={waiting} className="py-8" />;
  if (failure) {
    return (
      <div className="py-6">
        <ErrorNote reason={failure} />
        <Button size="sm" variant="outline" className="mt-3" onClick={onRetry}>
          Try again
        </Button>
      </div>
    );
  }
  // Null means there is something to show; the caller decides that, as the children aren't looked
  // at.
  return empty ? <EmptyState title={empty.title}>{empty.hint}</EmptyState> : children;
}

/** What of the usage couldn't be read: "the log". */
export const Unread = ({ what }: { what: string }) => (
  <>
    Couldn't read {what} just now.
    <br />
    This is on our side — your spend is still recorded.
  </>
);

/**
 * Styles the cells from the table down, so rows need no classes for borders and spacing.
 */
export const TABLE =
  'w-full text-left [&_td]:border-t [&_td]:py-2 [&_td]:pr-4 [&_th]:pr-4 [&_th]:pb-2 [&_th]:font-medium [&_th]:text-faint [&_th]:text-xs';
/**
 * Digits of equal width keep the figures of a column lined up.
 */
export const NUMBER = 'text-right tabular-nums';
