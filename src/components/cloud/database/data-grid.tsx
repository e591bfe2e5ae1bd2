// biome-ignore-all lint/a11y/useSemanticElements: a table element can't leave out the rows that are out of view
// biome-ignore-all lint/a11y/useFocusableInteractive: the grid has the focus, and names the row that is meant
'use client';

import {
  type ClipboardEvent,
  createContext,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useCallback,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { CELL_PADDING } from '@/src/components/common/copied-text';
import { cn } from '@/src/components/kit';

export interface GridColumn {
  key: string;
  header: ReactNode;
  /** Of the whole name, for the tooltip. */
  title?: string;
  width?: number;
  fixed?: boolean;
  sorted?: 'ascending' | 'descending' | 'none';
  onSort?: () => void;
}

const ROW_HEIGHT = 33;
const HEADER_HEIGHT = 36;
/** Rows that are drawn, and read, together. */
export const BLOCK = 50;
const BLOCK_HEIGHT = BLOCK * ROW_HEIGHT;
/** How far out of view rows are drawn already. */
const MARGIN = BLOCK_HEIGHT / 4;
const WIDTH = 200;
const MIN_WIDTH = 80;

const Layout = createContext<{ id: string; widths: readonly number[]; current: number | null }>({
  id: '',
  widths: [],
  current: null,
});

/**
 * A table of any length, of which only what is in view exists. The arrow keys go through its rows; what else a row
 * offers names its key in `aria-keyshortcuts`.
 */
export function DataGrid({
  label,
  columns,
  total,
  added = 0,
  block,
  className,
}: {
  label: string;
  columns: readonly GridColumn[];
  total: number;
  /** How many rows were added from here. Each comes into view. */
  added?: number;
  /** Draws the rows from this one on, as many as a block has. */
  block: (from: number) => ReactNode;
  className?: string;
}) {
  const id = useId();
  const frame = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState({ first: 0, end: 0 });
  const [resized, setResized] = useState<Record<string, number>>({});
  const [current, setCurrent] = useState<number | null>(null);
  const widths = useMemo(
    () => columns.map(({ key, width = WIDTH }) => resized[key] ?? width),
    [columns, resized],
  );
  const layout = useMemo(() => ({ id, widths, current }), [id, widths, current]);
  /** Drawn anew only when another block comes into view, never for each step of a scroll. */
  const look = useCallback(() => {
    const { scrollTop = 0, clientHeight = 0 } = frame.current ?? {};
    const first = Math.max(0, Math.floor((scrollTop - MARGIN) / BLOCK_HEIGHT));
    const end = Math.floor((scrollTop + clientHeight + MARGIN) / BLOCK_HEIGHT);
    setShown((known) => (known.first === first && known.end === end ? known : { first, end }));
  }, []);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(look);
    if (frame.current) observer.observe(frame.current);
    look();
    return () => observer.disconnect();
  }, [look]);

  const last = Math.max(0, Math.ceil(total / BLOCK) - 1);
  const first = Math.min(last, shown.first);
  const count = Math.min(last, shown.end) - first + 1;
  const blocks = Array.from({ length: count }, (_, at) => (first + at) * BLOCK);

  const goTo = (row: number) => {
    const next = Math.min(Math.max(row, 0), total - 1);
    const box = frame.current;
    setCurrent(next);
    if (!box) return;
    const top = next * ROW_HEIGHT;
    const room = box.clientHeight - HEADER_HEIGHT - ROW_HEIGHT;
    if (top < box.scrollTop) box.scrollTop = top;
    else if (top > box.scrollTop + room) box.scrollTop = top - room;
  };
  /** What comes first in the new order is above, and the row that was meant is another one now. */
  const sortBy = ({ onSort }: GridColumn) => {
    if (frame.current) frame.current.scrollTop = 0;
    setCurrent(null);
    onSort?.();
  };
  const known = useRef({ total, added });
  useEffect(() => {
    if (total === known.current.total) return;
    const isSorted = columns.some(({ sorted = 'none' }) => sorted !== 'none');
    if (added !== known.current.added && !isSorted) goTo(total - 1);
    known.current = { total, added };
  });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget || total === 0) return;
    const page = Math.max(1, Math.floor(event.currentTarget.clientHeight / ROW_HEIGHT) - 2);
    const steps: Partial<Record<string, number>> = {
      ArrowDown: (current ?? -1) + 1,
      ArrowUp: (current ?? 1) - 1,
      PageDown: (current ?? 0) + page,
      PageUp: (current ?? 0) - page,
      Home: 0,
      End: total - 1,
    };
    const next = steps[event.key];
    if (next !== undefined) goTo(next);
    else {
      const row = document.getElementById(`${id}-${current}`);
      const button = row?.querySelector<HTMLButtonElement>(`[aria-keyshortcuts="${CSS.escape(event.key)}"]`);
      if (!button) return;
      button.click();
    }
    event.preventDefault();
  };

  return (
    <div
      ref={frame}
      role="grid"
      aria-label={label}
      aria-rowcount={total + 1}
      aria-colcount={columns.length}
      aria-activedescendant={current === null ? undefined : `${id}-${current}`}
      tabIndex={0}
      onScroll={look}
      onKeyDown={onKeyDown}
      onCopy={copyCells}
      className={cn(
        'group/grid min-h-0 overflow-auto rounded-lg border bg-surface text-sm outline-none focus-visible:border-primary focus-visible:ring-3 focus-visible:ring-primary/20',
        className,
      )}
    >
      <div className="w-max min-w-full">
        <div
          role="row"
          style={{ height: HEADER_HEIGHT }}
          // Past the last column there is room for a row's buttons.
          className="sticky top-0 z-10 flex border-b bg-surface pr-14"
        >
          {columns.map((column, at) => (
            <Header
              key={column.key}
              column={column}
              width={widths[at]!}
              onSort={column.onSort && (() => sortBy(column))}
              onResize={(width) => setResized((known) => ({ ...known, [column.key]: width }))}
            />
          ))}
        </div>
        <Layout value={layout}>
          <div className="relative" style={{ height: total * ROW_HEIGHT }}>
            {blocks.map((from) => (
              <div key={from} className="absolute inset-x-0" style={{ top: from * ROW_HEIGHT }}>
                {block(from)}
              </div>
            ))}
          </div>
        </Layout>
      </div>
    </div>
  );
}

/** Cells are copied as from any table, so that a spreadsheet or a letter takes them as such. Of several rows all cells count. */
function copyCells(event: ClipboardEvent<HTMLElement>) {
  const selection = getSelection();
  if (!selection?.rangeCount) return;
  const range = selection.getRangeAt(0);
  const isChosen = (part: Element) => {
    if (!range.intersectsNode(part)) return false;
    const [begins, ends] = [part.contains(range.startContainer), part.contains(range.endContainer)];
    const inside = range.cloneRange();
    if (!begins) inside.setStart(part, 0);
    if (!ends) inside.setEnd(part, part.childNodes.length);
    // Three clicks mark a cell up to the beginning of the next one, which isn't meant.
    return (!begins && !ends) || inside.toString() !== '';
  };
  const rows = [...event.currentTarget.querySelectorAll('[role=row]')].filter(isChosen);
  const cells = rows.map((row) =>
    [...row.querySelectorAll('[role=columnheader], [role=gridcell]')].filter(
      (cell) => rows.length > 1 || isChosen(cell),
    ),
  );
  const [first, second] = cells.flat();
  // A part of one value is copied as it is.
  const isWhole = second || range.toString().trim() === first?.textContent.trim();
  if (!first || !isWhole || (!second && wholeText(first) === first.textContent)) return;
  const texts = cells.map((row) => row.map((cell) => wholeText(cell).replace(/\s+/g, ' ')));
  event.clipboardData.setData('text/plain', texts.map((row) => row.join('\t')).join('\n'));
  if (second) event.clipboardData.setData('text/html', tableOf(texts));
  event.preventDefault();
}

function tableOf(texts: readonly (readonly string[])[]): string {
  const table = document.createElement('table');
  table.setAttribute('cellpadding', CELL_PADDING);
  for (const row of texts) {
    const line = table.insertRow();
    for (const text of row) line.insertCell().textContent = text;
  }
  return table.outerHTML;
}

/** Of a long value a cell shows the beginning, and has the rest as its tooltip. */
function wholeText(cell: Element): string {
  const copied = cell.querySelector<HTMLElement>('[data-copied]')?.dataset.copied;
  if (copied !== undefined) return copied;
  const shown = cell.textContent;
  const whole = cell.querySelector<HTMLElement>('[title]')?.title ?? '';
  return shown.endsWith('…') && whole.startsWith(shown.slice(0, -1)) ? whole : shown;
}

function Header({
  column: { header, title, fixed, sorted },
  width,
  onSort,
  onResize,
}: {
  column: GridColumn;
  width: number;
  onSort?: () => void;
  onResize: (width: number) => void;
}) {
  const [dragged, setDragged] = useState<{ at: number; width: number } | null>(null);
  const move = (event: PointerEvent) => {
    if (dragged) onResize(Math.max(MIN_WIDTH, dragged.width + event.clientX - dragged.at));
  };
  return (
    <div
      role="columnheader"
      aria-sort={sorted}
      style={{ width }}
      className="relative flex shrink-0 items-center font-medium text-faint text-xs"
    >
      {onSort ? (
        <button
          type="button"
          title={title}
          onClick={onSort}
          className="-outline-offset-2 bm-focus flex h-full min-w-0 flex-1 items-center gap-1.5 px-3 text-left hover:text-foreground"
        >
          {header}
        </button>
      ) : (
        <span title={title} className="flex min-w-0 flex-1 items-center gap-1.5 px-3">
          {header}
        </span>
      )}
      {fixed ? null : (
        <span
          aria-hidden="true"
          data-resize
          onPointerDown={(event) => {
            event.currentTarget.setPointerCapture(event.pointerId);
            setDragged({ at: event.clientX, width });
          }}
          onPointerMove={move}
          onPointerUp={() => setDragged(null)}
          onPointerCancel={() => setDragged(null)}
          className={cn(
            'absolute inset-y-0 right-0 w-1.5 cursor-col-resize touch-none hover:bg-primary/40',
            dragged && 'bg-primary hover:bg-primary',
          )}
        />
      )}
    </div>
  );
}

/** One row: a cell for each column, and what can be done with it, which shows while it is pointed at. */
export function GridRow({
  index,
  cells,
  actions,
}: {
  index: number;
  cells: readonly ReactNode[];
  actions?: ReactNode;
}) {
  const { id, widths, current } = useContext(Layout);
  return (
    <div
      id={`${id}-${index}`}
      role="row"
      aria-rowindex={index + 2}
      style={{ height: ROW_HEIGHT }}
      className={cn(
        'group/row flex items-center border-b hover:bg-accent/60',
        current === index && 'group-focus-visible/grid:bg-primary-soft',
      )}
    >
      {cells.map((cell, at) => (
        <div
          // biome-ignore lint/suspicious/noArrayIndexKey: a cell is its place in the row
          key={at}
          role="gridcell"
          style={{ width: widths[at] }}
          className="shrink-0 truncate px-3"
        >
          {cell}
        </div>
      ))}
      {actions ? (
        <span className="sticky right-1 ml-auto inline-flex rounded-md bg-raised opacity-0 shadow-sm focus-within:opacity-100 group-hover/row:opacity-100">
          {actions}
        </span>
      ) : null}
    </div>
  );
}
