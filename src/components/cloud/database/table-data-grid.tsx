'use client';

import { ArrowDown, ArrowUp, ChevronsUpDown, Pencil, Trash2 } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { to } from '@/common/daemon/routes';
import { type TableColumn, TableRows } from '@/common/records/database';
import {
  copiedNumber,
  isKey,
  rowIdOf,
  type TableRow,
  type TableViewMode,
  tableColumnLabel,
} from '@/src/components/cloud/table-schema.pure';
import { EmptyState, ErrorNote, IconButton, Spinner, StatusPill } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { StoredValue } from './cell-text';
import { BLOCK, DataGrid, type GridColumn, GridRow } from './data-grid';
import { useReloadOn } from './use-reload-on';

/**
 * The order asked of the daemon. Where null stands in its place, the request names no order at
 * all.
 */
interface Sort {
  column: string;
  direction: 'asc' | 'desc';
}

interface RowsProps {
  projectId: string;
  table: string;
  columns: readonly TableColumn[];
  mode: TableViewMode;
  /** How often the database was changed from here. */
  changes: number;
  /** How many rows were added from here. */
  added: number;
  /**
   * Gets the whole row as it was read, because the editor needs its values and the deletion its
   * id.
   */
  onEdit: (row: TableRow) => void;
  onDelete: (row: TableRow) => void;
}

const SORT_MARK = { ascending: ArrowUp, descending: ArrowDown, none: ChevronsUpDown };

/** All rows of a table. They are read as they come into view. */
export function TableDataGrid(props: RowsProps) {
  const { columns, mode, table } = props;
  const [sort, setSort] = useState<Sort | null>(null);
  // This read from offset 0 gives the total, which sets the grid's length. The rows themselves are
  // drawn by Block, which reads its own part.
  const { data, error, loading, reload } = useRows(props, sort, 0);
  // The number column grows with the total: 250 rows have 3 digits and give 28 + 8 × 3 = 52, while
  // 12345 rows have 5 and give 68. Below three digits it stays at 52.
  const digits = String(data?.total ?? 0).length;
  // Keeps the same array until the columns, mode, order or digits change, so other renders don't
  // hand the grid new column definitions.
  const shown = useMemo(
    () => [
      { key: '#', header: '#', width: 28 + 8 * Math.max(3, digits), fixed: true },
      ...columns.map((column): GridColumn => {
        const name = column.column_name;
        const isSorted = sort?.column === name;
        const sorted = isSorted ? (sort.direction === 'asc' ? 'ascending' : 'descending') : 'none';
        const Mark = SORT_MARK[sorted];
        // Each click on a header goes one step further: ascending, descending, then no order.
        // Another column begins with ascending, and its click replaces the old order, as there is
        // only one.
        const next: Sort | null = !isSorted
          ? { column: name, direction: 'asc' }
          : sort.direction === 'asc'
            ? { column: name, direction: 'desc' }
            : null;
        return {
          // A column of the database may be named like that of the numbers.
          key: `c ${name}`,
          title: [name, column.data_type].filter(Boolean).join(' · '),
          sorted,
          onSort: () => setSort(next),
          header: (
            <>
              <span className="truncate text-muted-foreground">{tableColumnLabel(column, mode)}</span>
              {mode === 'advanced' && isKey(column) ? <StatusPill tone="accent" label="PK" /> : null}
              {mode === 'advanced' ? (
                <span className="min-w-0 flex-1 truncate font-normal">{column.data_type}</span>
              ) : null}
              <Mark
                aria-hidden="true"
                className={isSorted ? 'size-3 shrink-0' : 'size-3 shrink-0 opacity-40'}
              />
            </>
          ),
        };
      }),
    ],
    [columns, mode, sort, digits],
  );
  // Spinner and full error stand only where no rows were ever read. Later failures appear above
  // the grid, which stays.
  if (loading && !data) return <Spinner className="p-4" label="Reading the rows…" />;
  if (error && !data) return <ErrorNote reason={error.message} onRetry={reload} />;
  return (
    <>
      {error ? <ErrorNote className="mb-2" reason={error.message} onRetry={reload} /> : null}
      {data && data.total > 0 ? (
        <DataGrid
          label={table}
          columns={shown}
          total={data.total}
          added={props.added}
          className="flex-1"
          block={(from) => (
            <Block {...props} sort={sort} from={from} count={Math.min(BLOCK, data.total - from)} />
          )}
        />
      ) : (
        <EmptyState title="No rows yet">Your apps fill this table, or you add a row yourself.</EmptyState>
      )}
    </>
  );
}

/** The rows from one on. What was there stays until the new ones are read. */
function useRows(
  { projectId, table, changes }: RowsProps,
  sort: Sort | null,
  offset: number,
  enabled = true,
) {
  // The order is added to the query only if there is one. Block and the grid itself build the same
  // query for offset 0.
  const read = useQuarnFetch(to('/projects/:projectId/db/tables/:table/records', { projectId, table }), {
    reads: TableRows,
    enabled,
    query: { limit: BLOCK, offset, ...(sort && { sort: sort.column, direction: sort.direction }) },
  });
  const { data, reload } = read;
  const [last, setLast] = useState(data);
  // Set during the render, which React allows for a component's own state. The comparison ends it:
  // the next pass finds both equal and sets nothing.
  if (data && data !== last) setLast(data);
  useReloadOn(changes, reload);
  // After a change of order data can be missing for a while; the last rows then fill the gap,
  // still in their old order.
  return { ...read, data: data ?? last };
}

/** Whoever drags through thousands of rows wants to see those where they stop. */
const SETTLED_MS = 80;

function Block({
  sort,
  from,
  count,
  ...props
}: RowsProps & { sort: Sort | null; from: number; count: number }) {
  // The first block reads at once. The others wait until they have stayed mounted for SETTLED_MS.
  const [settled, settle] = useState(from === 0);
  // setTimeout hands true on to settle. A block that is scrolled away earlier clears its timer and
  // so never sends a request.
  useEffect(() => {
    const timer = setTimeout(settle, SETTLED_MS, true);
    return () => clearTimeout(timer);
  }, []);
  const { data } = useRows(props, sort, from, settled);
  const { columns, mode, onEdit, onDelete } = props;
  // Draws count rows whether or not they are read. Those still missing show only their number, so
  // each place in the grid is taken from the start. The last block is shorter, as count ends at
  // the total.
  return Array.from({ length: count }, (_, at) => {
    const row = data?.rows[at];
    const index = from + at;
    const number = <span className="text-faint text-xs tabular-nums">{index + 1}</span>;
    if (!row) return <GridRow key={index} index={index} cells={[number]} />;
    // Editing and deleting both address a row by its id, so the two actions are disabled without
    // one.
    const hasId = rowIdOf(row) !== undefined;
    return (
      <GridRow
        key={index}
        index={index}
        cells={[
          number,
          ...columns.map((column) => {
            const value = row[column.column_name];
            const copied = copiedNumber(value, column);
            return <StoredValue key={column.column_name} value={value} mode={mode} copied={copied} />;
          }),
        ]}
        actions={
          <>
            <RowAction label="Edit row" shortcut="Enter" disabled={!hasId} onClick={() => onEdit(row)}>
              <Pencil aria-hidden="true" />
            </RowAction>
            <RowAction label="Delete row" shortcut="Delete" disabled={!hasId} onClick={() => onDelete(row)}>
              <Trash2 aria-hidden="true" />
            </RowAction>
          </>
        }
      />
    );
  });
}

function RowAction({
  label,
  shortcut,
  disabled,
  onClick,
  children,
}: {
  label: string;
  shortcut: string;
  disabled: boolean;
  onClick: () => void;
  children: React.ReactNode;
}) {
  // The title sits on the span because a disabled button may not show its own. The button is left
  // out of the Tab order, and aria-keyshortcuts only announces the key; it doesn't handle it.
  return (
    <span title={disabled ? 'Row has no id' : label}>
      <IconButton
        size="xs"
        tabIndex={-1}
        label={label}
        aria-keyshortcuts={shortcut}
        disabled={disabled}
        onClick={onClick}
      >
        {children}
      </IconButton>
    </span>
  );
}
