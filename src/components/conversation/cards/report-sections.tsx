'use client';

import { ArrowDown, ArrowUp, Minus } from 'lucide-react';
import type { ReactNode } from 'react';
import { CopyButton, cn } from '@/src/components/kit';
import {
  cardAnything,
  cardFlag,
  cardNumber,
  cardNumbers,
  cardRecord,
  cardRecords,
  cardText,
  cardValue,
} from './card-data.pure';
import { CardCode, Pairs } from './card-kit';
import { DataTableSection } from './report-table';
import { reportTableFields } from './report-table.pure';

/** Every field that a section of any kind can have. */
export const readSection = {
  type: cardText,
  title: cardText,
  ...reportTableFields,
  columns: cardNumber,
  metrics: cardRecords({
    label: cardText,
    value: cardValue,
    unit: cardText,
    status: cardText,
    trend: cardText,
    trend_value: cardText,
  }),
  ordered: cardFlag,
  items: cardAnything,
  code: cardText,
  filename: cardText,
  line_numbers: cardFlag,
  highlights: cardNumbers,
  max_height: cardAnything,
  pairs: cardRecords({ key: cardText, value: cardValue, copyable: cardFlag }),
  data: cardAnything,
};
/**
 * Gives ReportSection its type. The sections themselves are read in the report card, through the
 * same field list.
 */
const read = cardRecord(readSection);
/**
 * One flat type for all kinds of section: the type field doesn't narrow it, so a table section
 * also has metrics and code, and bodyOf decides which fields count.
 */
export type ReportSection = ReturnType<typeof read>;

/**
 * Shared by metrics and list items. A status without an entry adds no class, so the text keeps its
 * usual colour.
 */
const STATUS_TEXT: Readonly<Record<string, string>> = {
  success: 'text-success',
  warning: 'text-warning',
  error: 'text-danger',
  info: 'text-link',
};

/** A length as agents give it: a number of pixels, or with its unit. */
const length = (value: unknown) =>
  typeof value === 'number' || (typeof value === 'string' && /^[\d.]+(?:px|r?em|%|vh|ch)$/.test(value))
    ? value
    : undefined;

/**
 * Puts the heading and the body of one section together, and leaves out both when there is no
 * body.
 */
export function DataSection({ section }: { section: ReportSection }): ReactNode {
  const { type, title } = section;
  // Called as a function and not rendered as a component: an element would be truthy even if it
  // came to render nothing, and the check below could not tell.
  const body = bodyOf(section);
  if (!body) return null;
  // A code section places its title itself, next to the filename, so it is left out here to avoid
  // showing it twice.
  return (
    <div className="space-y-1.5">
      {title && type !== 'code' ? <h3 className="font-medium text-xs">{title}</h3> : null}
      {body}
    </div>
  );
}

/**
 * Picks the body by the agent's word for the kind. Tables get the length function handed over, so
 * column widths follow the same rule as the heights of code and JSON.
 */
function bodyOf(section: ReportSection): ReactNode {
  switch (section.type) {
    case 'table':
      return <DataTableSection section={section} widthOf={length} />;
    case 'metrics':
      return <DataMetricsSection section={section} />;
    case 'list':
      return <DataListSection items={section.items} ordered={section.ordered} />;
    case 'code':
      return <DataCodeSection section={section} />;
    case 'key_value':
      return <Pairs pairs={section.pairs} />;
    case 'json_tree':
      return (
        <CardCode style={{ maxHeight: length(section.max_height) }}>
          {JSON.stringify(section.data, null, 2)}
        </CardCode>
      );
  }
  // A kind that isn't listed ends here, and DataSection then drops its title too.
  return null;
}

/**
 * Keeps the figures wide enough to read, however many columns an agent asks for.
 */
const MOST_COLUMNS = 6;

/**
 * No columns, or 0, means 3, and 8 is cut to 6. The minimum of 0 in minmax lets a column become
 * narrower than its content, so a long value can't push the grid out of the card.
 */
const DataMetricsSection = ({ section: { metrics, columns } }: { section: ReportSection }) => (
  <dl
    className="grid gap-2"
    style={{ gridTemplateColumns: `repeat(${Math.min(columns || 3, MOST_COLUMNS)}, minmax(0, 1fr))` }}
  >
    {metrics.map(({ at, label, value, unit, status, trend, trend_value: change }) => (
      <div key={at} className="rounded-md border bg-raised px-3 py-2">
        <dt className="text-muted-foreground text-xs">{label}</dt>
        <dd>
          <span className={cn('font-semibold text-xl tabular-nums', STATUS_TEXT[status])}>{value}</span>
          {unit ? <span className="ml-1 text-faint text-xs">{unit}</span> : null}
          {trend ? <Trend trend={trend} change={change} /> : null}
        </dd>
      </div>
    ))}
  </dl>
);

function Trend({ trend, change }: { trend: string; change: string }) {
  // Colour and arrow follow the direction alone. Any word other than up or down gets the neutral
  // dash, and the agent's word itself becomes the label of the icon.
  const [Icon, tone] =
    trend === 'up'
      ? [ArrowUp, 'text-success']
      : trend === 'down'
        ? [ArrowDown, 'text-danger']
        : [Minus, 'text-faint'];
  return (
    <span className={cn('flex items-center gap-0.5 text-xs tabular-nums', tone)}>
      <Icon role="img" aria-label={trend} className="size-3" />
      {change}
    </span>
  );
}

/**
 * Reads one level only. Children are passed through unread, because DataListSection calls itself
 * with them and each level is then read in its turn.
 */
const readItems = cardRecords(
  { text: cardText, detail: cardText, icon: cardText, status: cardText, children: cardAnything },
  'text',
);

/** Lists inside a list always have bullets. */
function DataListSection({ items, ordered = false }: { items: unknown; ordered?: boolean }) {
  // Nested lists are rendered without the ordered prop, so its default of false gives them bullets
  // even under a numbered list.
  const List = ordered ? 'ol' : 'ul';
  // The recursion ends at items whose children are no array or an empty one, which also avoids an
  // empty list inside an item.
  return (
    <List className={cn('space-y-1 pl-5 marker:text-faint', ordered ? 'list-decimal' : 'list-disc')}>
      {readItems(items).map(({ at, icon, status, detail, children, text: words }) => (
        <li key={at}>
          {icon ? `${icon} ` : ''}
          <span className={STATUS_TEXT[status]}>{words}</span>
          {detail ? <span className="text-muted-foreground"> — {detail}</span> : null}
          {Array.isArray(children) && children.length > 0 ? <DataListSection items={children} /> : null}
        </li>
      ))}
    </List>
  );
}

/**
 * With line numbers, the code is split into rows; otherwise it is shown as one text. The copy
 * button takes the code itself in both cases, so the numbers are never copied.
 */
function DataCodeSection({ section }: { section: ReportSection }) {
  // Highlights count from 1, like the numbers shown: 2 marks the line at index 1. They have an
  // effect only when lines are numbered, since only then is there a row to colour.
  const { title, filename, code, line_numbers: numbered, highlights, max_height } = section;
  // The filename stands in for a missing title, and moves to the right as a side note when there
  // are both. In the numbered rows, an empty line is drawn as a space so that it keeps its height.
  return (
    <>
      {title || filename ? (
        <h3 className="flex items-baseline justify-between gap-3 font-medium text-xs">
          {title || filename}
          {title && filename ? <span className="font-normal text-faint">{filename}</span> : null}
        </h3>
      ) : null}
      <div className="group/code relative">
        <CardCode style={{ maxHeight: length(max_height) }} className={cn(numbered && 'px-0')}>
          {numbered
            ? code.split('\n').map((line, index) => (
                <span
                  // biome-ignore lint/suspicious/noArrayIndexKey: a line is its place in the code
                  key={index}
                  className={cn('flex pr-3', highlights.includes(index + 1) && 'bg-(--bm-warning-dot)/14')}
                >
                  <span className="w-10 shrink-0 select-none pr-3 text-right text-faint">{index + 1}</span>
                  <span className="min-w-0 flex-1">{line || ' '}</span>
                </span>
              ))
            : code}
        </CardCode>
        <CopyButton
          iconOnly
          text={code}
          className="absolute top-1.5 right-1.5 bg-surface opacity-0 focus-visible:opacity-100 group-hover/code:opacity-100"
        />
      </div>
    </>
  );
}
