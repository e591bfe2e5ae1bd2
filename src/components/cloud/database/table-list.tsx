/*
 * Draws the tables as a scrolling list of buttons, with a line of facts under each name and, for
 * most names, a button to delete. It holds no state: the selected name comes in from the caller,
 * and clicks go back through the two callbacks with the table's name just as it was given. The
 * view mode touches the facts alone: simple tells the rows, advanced adds the columns and the
 * size. A name whose lower-case form is in `PROTECTED_TABLES` gets no delete button.
 */
import { Trash2 } from 'lucide-react';
import { PROTECTED_TABLES } from '@/common/apps/project-database.pure';
import type { TableSummary } from '@/common/records/database';
import { plural } from '@/common/text/title-case.pure';
import type { TableViewMode } from '@/src/components/cloud/table-schema.pure';
import { cn, IconButton } from '@/src/components/kit';

/** Of which columns and size are told to those who know databases. */
const factsOf = ({ row_count, column_count, table_size }: TableSummary, mode: TableViewMode) =>
  [
    plural(row_count ?? 0, 'row'),
    ...(mode === 'advanced' ? [`${column_count ?? '—'} columns`, table_size] : []),
  ]
    .filter(Boolean)
    .join(' · ');

export function TableList({
  tables,
  mode,
  selected,
  onSelect,
  onDelete,
}: {
  tables: readonly TableSummary[];
  mode: TableViewMode;
  selected: string | undefined;
  onSelect: (name: string) => void;
  /**
   * Called at once on the click. The list neither asks for confirmation nor takes the row away; it
   * stays until `tables` comes without it.
   */
  onDelete: (name: string) => void;
}) {
  return (
    <ul aria-label="Tables" className="min-h-0 space-y-px overflow-y-auto">
      {tables.map((table) => {
        const name = table.table_name;
        // With nothing selected this is false for the row, and `isSelected || undefined` then
        // leaves `aria-current` out altogether.
        const isSelected = name === selected;
        return (
          <li key={name} className="group relative">
            <button
              type="button"
              aria-current={isSelected || undefined}
              onClick={() => onSelect(name)}
              className={cn(
                '-outline-offset-2 bm-focus block w-full rounded-md py-1.5 pr-8 pl-2.5 text-left hover:bg-accent',
                isSelected && 'bg-accent',
              )}
            >
              <span className="block truncate font-medium text-sm" title={name}>
                {name}
              </span>
              <span className="block truncate text-faint text-xs tabular-nums">{factsOf(table, mode)}</span>
            </button>
            {PROTECTED_TABLES.includes(name.toLowerCase()) ? null : (
              <IconButton
                size="xs"
                title="Delete table"
                label={`Delete table ${name}`}
                className="absolute top-2.5 right-1.5 opacity-0 hover:text-danger focus-visible:opacity-100 group-hover:opacity-100"
                onClick={() => onDelete(name)}
              >
                <Trash2 aria-hidden="true" />
              </IconButton>
            )}
          </li>
        );
      })}
    </ul>
  );
}
