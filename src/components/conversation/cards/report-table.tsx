'use client';

import { ChevronDown, ChevronUp } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import { isRecord } from '@/common/daemon/json.pure';
import { Button, cn, SearchField, StatusPill } from '@/src/components/kit';
import { cardText } from './card-data.pure';
import { CardCellText, CardLink, CardTable, InlineCode, TONES } from './card-kit';
import { arrangeRows, linkText, type ReportTable, sortBy, type TableSort } from './report-table.pure';

/**
 * Background by the status of a row. A status that isn't listed leaves the row plain.
 */
const ROW: Readonly<Record<string, string>> = {
  success: 'bg-(--bm-success-dot)/8',
  warning: 'bg-(--bm-warning-dot)/10',
  error: 'bg-(--bm-danger-dot)/8',
  info: 'bg-primary-soft',
};
/**
 * Left has no entry because it needs no class. Right also gets digits of equal width, so figures
 * line up under each other.
 */
const ALIGN: Readonly<Record<string, string>> = { center: 'text-center', right: 'text-right tabular-nums' };
const SHOWN = 10;

/**
 * Rows pass through search, then sorting, then the cut to the first few. Search, order and
 * expansion are state of this table alone, so two tables in one report don't affect each other.
 */
export function DataTableSection({
  section: { headers, rows, sortable, searchable, max_visible_rows },
  widthOf,
}: {
  section: ReportTable;
  /**
   * Handed in by report-sections, which already imports this file: importing the function from
   * there would make the two depend on each other.
   */
  widthOf: (value: unknown) => string | number | undefined;
}) {
  // A limit of 0 counts as none given and also becomes 10.
  const most = max_visible_rows || SHOWN;
  const [search, setSearch] = useState('');
  const [sort, setSort] = useState<TableSort | null>(null);
  const [expanded, setExpanded] = useState(false);
  // Expanding the table changes none of these inputs, so the rows aren't searched and sorted again
  // for it. A table that isn't searchable passes an empty search.
  const found = useMemo(
    () => arrangeRows(rows, searchable ? search : '', sort),
    [rows, searchable, search, sort],
  );
  // Cut last, so the first rows are those of the whole sorted result. Of 25 rows with a limit of
  // 10, 10 are shown and the button offers 15 more; a search that leaves 8 removes the button.
  const shown = expanded ? found : found.slice(0, most);
  const Chevron = sort?.descending ? ChevronDown : ChevronUp;
  return (
    <>
      {searchable ? (
        <SearchField
          lens
          label="Search the table"
          placeholder="Search..."
          value={search}
          onChange={setSearch}
        />
      ) : null}
      <CardTable>
        <thead>
          <tr>
            {headers.map(({ at, key, label, align, width, sortable: own }) => {
              // Nothing is chosen at first, and the rows keep the agent's order. The first press
              // on a column sorts upwards, the next downwards, and further presses alternate
              // without returning to the original order.
              const chosen = sort?.key === key;
              // A column becomes a button if the table is sortable and the column doesn't say
              // false itself; one that says nothing follows the table.
              return (
                <th
                  key={at}
                  scope="col"
                  aria-sort={chosen ? (sort.descending ? 'descending' : 'ascending') : undefined}
                  className={ALIGN[align]}
                  style={{ width: widthOf(width) }}
                >
                  {sortable && own !== false ? (
                    <button
                      type="button"
                      onClick={() => setSort(sortBy(key, sort))}
                      className="bm-focus inline-flex cursor-pointer items-center gap-1 rounded-sm hover:text-foreground"
                    >
                      {label}
                      {chosen ? <Chevron aria-hidden="true" className="size-3" /> : null}
                    </button>
                  ) : (
                    label
                  )}
                </th>
              );
            })}
          </tr>
        </thead>
        <tbody>
          {shown.map(({ at, cells, status }) => (
            <tr key={at} className={ROW[status]}>
              {headers.map((header) => (
                <td key={header.at} className={ALIGN[header.align]}>
                  <DataCellValue value={Object.hasOwn(cells, header.key) ? cells[header.key] : null} />
                </td>
              ))}
            </tr>
          ))}
          {shown.length === 0 ? (
            <tr>
              <td colSpan={headers.length} className="text-center text-faint">
                No data
              </td>
            </tr>
          ) : null}
        </tbody>
      </CardTable>
      {found.length > most ? (
        <Button size="xs" variant="ghost" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
          {expanded ? 'Show less' : `Show ${found.length - most} more rows`}
        </Button>
      ) : null}
    </>
  );
}

function DataCellValue({ value }: { value: unknown }): ReactNode {
  // Covers a row that lacks the column as well, since the caller passes null for it. The values 0,
  // false and empty text are no gaps and go on.
  if (value === null || value === undefined) return <span className="text-faint">—</span>;
  // Has to be put into words, because React renders nothing for a bare true or false.
  if (typeof value === 'boolean')
    return <span className={cn(value ? 'text-success' : 'text-faint')}>{value ? 'Yes' : 'No'}</span>;
  if (typeof value !== 'object') return <CardCellText text={String(value)} />;
  // What is no record becomes an empty one, matches no case and ends as JSON.
  const cell = isRecord(value) ? value : {};
  // A link takes its words from linkText, which search and sorting use too, so people can find it
  // by what they see.
  switch (cell.type) {
    case 'badge':
      return <StatusPill tone={TONES[cardText(cell.color)]} label={cardText(cell.value)} />;
    case 'link':
      return <CardLink url={cardText(cell.url)}>{linkText(cell)}</CardLink>;
    case 'code':
      return <InlineCode>{cardText(cell.value)}</InlineCode>;
  }
  // An object of an unlisted type is shown whole, so its content isn't lost.
  return <CardCellText text={JSON.stringify(value)} />;
}
