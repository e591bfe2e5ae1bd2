'use client';

import { Pencil, Plus, ShieldAlert, Trash2 } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { plural } from '@/common/text/title-case.pure';
import { Button, cn, ErrorNote, IconButton, RefreshButton, Spinner } from '@/src/components/kit';
import { formatCellValue, inWords } from './cell-format.pure';
import type { BusinessRecord } from './record-body.pure';

/**
 * A cell shows what `render` gives, or without it the field under `key` as formatCellValue writes
 * it. An empty `label` does more than blank the header: the column sticks to the right edge and is
 * left out when a row is named for its buttons.
 */
export interface ColumnSpec<Row = BusinessRecord> {
  /**
   * Has to be unique among the columns, as it is the React key of header and cell. With `render`
   * it need not be a field of the row, as with the `actions` column of RecordTab.
   */
  key: string;
  /** Made from the key when left out; an empty one leaves the header empty. */
  label?: string;
  /** In pixels. */
  width?: number;
  render?: (row: Row) => ReactNode;
  /** What it says, where that is no field of the record. */
  text?: (row: Row) => string;
}

/**
 * The list keeps no state of its own: the caller cuts the page, and a press goes back to it
 * through a callback. An optional handler that is left out takes its button with it.
 */
interface RecordListProps<Row> {
  title: string;
  columns: readonly ColumnSpec<Row>[];
  /** Those of the page that is shown. */
  rows: readonly Row[];
  /**
   * Counts the records of all pages, and decides whether there is a next one. With 26 records and
   * pages of 25, Next is open at offset 0, as 25 is less than 26, and closed at offset 25, as 50
   * is not.
   */
  total: number;
  offset: number;
  pageSize: number;
  loading: boolean;
  refreshing: boolean;
  error: string | null;
  awaitingApproval: boolean;
  rowId: (row: Row) => string | undefined;
  /**
   * Gets the offset of the first row, not the number of a page. Prev stops at 0: from offset 10
   * with pages of 25 it asks for 0, not for -15.
   */
  onPageChange: (offset: number) => void;
  onRefresh: () => void;
  onAdd?: () => void;
  addLabel?: string;
  onEdit?: (row: Row) => void;
  onDelete?: (row: Row) => void;
  emptyText?: string;
}

/** One page of a project's records of one kind. */
export function BusinessRecordList<Row extends object>(props: RecordListProps<Row>) {
  const { title, rows, total, offset, pageSize, loading, refreshing, error, awaitingApproval } = props;
  const { onAdd, addLabel = 'Add', onPageChange, onRefresh } = props;
  // Without rows, a list that is still loading or has failed can't tell its count, so neither the
  // badge nor the footer says one. With rows both stay, even through a reload or an error. A list
  // that was read and is empty does count: the footer says 0–0 of 0.
  const counted = rows.length > 0 || !(loading || error);
  return (
    <section aria-label={title} className="flex min-h-0 flex-col gap-3">
      <header className="flex items-center gap-2">
        <h2 className="font-semibold text-lg">{title}</h2>
        {counted ? (
          <span
            role="status"
            className="rounded-full bg-muted px-2 py-px text-muted-foreground text-xs tabular-nums"
          >
            {plural(total, 'row')}
          </span>
        ) : null}
        <RefreshButton className="ml-auto" refreshing={loading || refreshing} onClick={onRefresh}>
          Refresh
        </RefreshButton>
        {onAdd ? (
          <Button size="sm" onClick={onAdd}>
            <Plus aria-hidden="true" />
            {addLabel}
          </Button>
        ) : null}
      </header>
      {error && !(awaitingApproval && rows.length === 0) ? (
        <ErrorNote reason={error} onRetry={onRefresh} />
      ) : null}
      {rows.length > 0 ? <RecordTable {...props} /> : <NoRows {...props} />}
      <footer className="flex items-center gap-1.5 text-muted-foreground text-xs tabular-nums">
        <span className="mr-auto">
          {counted
            ? `Showing ${total === 0 ? 0 : offset + 1}–${Math.min(offset + rows.length, total)} of ${total}`
            : null}
        </span>
        <Button
          size="xs"
          variant="outline"
          disabled={offset === 0 || loading}
          onClick={() => onPageChange(Math.max(0, offset - pageSize))}
        >
          Prev
        </Button>
        <Button
          size="xs"
          variant="outline"
          disabled={offset + pageSize >= total || loading}
          onClick={() => onPageChange(offset + pageSize)}
        >
          Next
        </Button>
      </footer>
    </section>
  );
}

/** A list that couldn't be read isn't called empty: its error stands above. */
function NoRows({
  loading,
  awaitingApproval,
  error,
  emptyText = 'Nothing here yet.',
}: Pick<RecordListProps<object>, 'loading' | 'awaitingApproval' | 'error' | 'emptyText'>) {
  // Has to mirror the condition of the ErrorNote above: an approval error without rows is left out
  // there and told here, so changing one of the two would say it twice or not at all. It comes
  // before the spinner, so none shows here while another error stands.
  if (error && !awaitingApproval) return null;
  return (
    <div className="grid min-h-40 place-items-center rounded-lg border bg-surface p-8 text-center text-muted-foreground">
      {loading ? (
        <Spinner label="Loading…" />
      ) : awaitingApproval ? (
        <p role="status" className="flex items-center gap-2">
          <ShieldAlert aria-hidden="true" className="size-4 text-warning" />
          Approval requested to read this data.
        </p>
      ) : (
        <p className="max-w-md">{emptyText}</p>
      )}
    </div>
  );
}

const CELL = 'px-3 first:pl-4 last:pr-4';
/** What is pressed stays in view, however wide the rest is, and covers that with the colour of its row. */
export const PRESSED_CELL =
  'sticky right-0 bg-surface group-hover:bg-linear-to-r group-hover:from-accent/60 group-hover:to-accent/60';

/** Not by pressing something in it, or by marking its text. */
const opensRow = ({ target, currentTarget }: MouseEvent) =>
  currentTarget.contains(target as Node) &&
  !(target as Element).closest('a, button, input') &&
  getSelection()?.isCollapsed !== false;

/**
 * Borders are on the cells, as rows of a table with separate borders draw none. React hands a
 * click up the component tree, even from a portal that a cell has opened: opensRow keeps that from
 * opening the row, and a press on the pencil from opening it twice.
 */
function RecordTable<Row extends object>({
  title,
  columns,
  rows,
  rowId,
  offset,
  onEdit,
  onDelete,
}: RecordListProps<Row>) {
  /** What stands first in its row, pictures and buttons aside. */
  const nameOf = (row: Row) => {
    // A picture's field can be text as well: were `cups/25.png` not left out here, the button
    // would be called after it and not `Delete Cup 25`. A column without any `label` stays in.
    const said = columns.filter(({ label }) => label !== '');
    const values = said.map(({ key, text }) => text?.(row) ?? (row as BusinessRecord)[key]);
    // Numbers and objects are passed over, so the first filled string counts. With none, trimming
    // leaves the buttons as plain `Edit` and `Delete`.
    return values.find((value) => value && typeof value === 'string') ?? '';
  };
  return (
    // Another page begins at its first row.
    <div key={offset} className="min-h-0 overflow-auto rounded-lg border bg-surface">
      <table aria-label={title} className="w-full border-separate border-spacing-0 text-left">
        <thead>
          <tr>
            {columns.map(({ key, label = inWords(key), width }) => (
              <th
                key={key}
                scope="col"
                style={width ? { width } : undefined}
                className={cn(
                  CELL,
                  'sticky top-0 z-10 h-9 whitespace-nowrap border-b bg-surface font-medium text-faint text-xs',
                  !label && [PRESSED_CELL, 'z-20'],
                )}
              >
                {label || <span className="sr-only">{inWords(key)}</span>}
              </th>
            ))}
            {onEdit || onDelete ? (
              <th scope="col" className={cn('sticky top-0 z-20 w-20 border-b', PRESSED_CELL)}>
                <span className="sr-only">Change</span>
              </th>
            ) : null}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, at) => (
            <tr
              key={rowId(row) ?? at}
              onClick={onEdit && ((event) => opensRow(event) && onEdit(row))}
              className={cn(
                'group hover:bg-accent/60 [&:not(:last-child)>td]:border-b',
                onEdit && 'cursor-pointer',
              )}
            >
              {columns.map((column) => (
                <td
                  key={column.key}
                  className={cn(CELL, 'h-11 max-w-80 py-1.5', column.label === '' && PRESSED_CELL)}
                >
                  {column.render ? column.render(row) : <Value value={(row as BusinessRecord)[column.key]} />}
                </td>
              ))}
              {onEdit || onDelete ? (
                <td className={cn(CELL, PRESSED_CELL, 'text-right')}>
                  <span className="inline-flex opacity-0 focus-within:opacity-100 group-hover:opacity-100">
                    {onEdit ? (
                      <IconButton size="xs" label={`Edit ${nameOf(row)}`.trim()} onClick={() => onEdit(row)}>
                        <Pencil aria-hidden="true" />
                      </IconButton>
                    ) : null}
                    {onDelete ? (
                      <IconButton
                        size="xs"
                        label={`Delete ${nameOf(row)}`.trim()}
                        className="hover:text-danger"
                        onClick={() => onDelete(row)}
                      >
                        <Trash2 aria-hidden="true" />
                      </IconButton>
                    ) : null}
                  </span>
                </td>
              ) : null}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function Value({ value }: { value: unknown }) {
  // `title` is shown in place of a `text` that ends in an ellipsis, so it has to hold the whole
  // value there: without one the cell would be blank.
  const { text, title, muted } = formatCellValue(value);
  return (
    // A block would begin a new line in the middle of a row that is copied as text.
    <span
      title={title}
      className={cn('inline-block max-w-full truncate align-bottom', muted && 'text-faint')}
    >
      {/* The cell itself ends a long text, and whoever copies it gets the whole. */}
      {text.endsWith('…') ? title : text}
    </span>
  );
}
