/*
 * Shows the columns of one table as a read-only list in a dialog. It reads nothing itself: the
 * caller passes in columns it already has, and the rows keep their order. A missing or empty type
 * or default appears as a dash, and an empty list as one line that says so.
 */
import type { TableColumn } from '@/common/records/database';
import { isNullable } from '@/src/components/cloud/table-schema.pure';
import { Modal, Mono } from '@/src/components/kit';

/**
 * The cells of each row are written out by hand in this order, so a new header needs a new cell.
 * The line for an empty list takes its width from the length.
 */
const HEADERS = ['Column', 'Type', 'Nullable', 'Default'];

export function SchemaDialog({
  table,
  columns,
  onClose,
}: {
  table: string;
  columns: readonly TableColumn[];
  onClose: () => void;
}) {
  return (
    <Modal title={`Schema · ${table}`} width="wide" onClose={onClose}>
      <table className="w-full text-left text-sm">
        <thead>
          <tr className="border-b text-faint text-xs">
            {HEADERS.map((header) => (
              <th key={header} scope="col" className="py-2 pr-4 font-medium">
                {header}
              </th>
            ))}
          </tr>
        </thead>
        <tbody className="divide-y">
          {columns.map((column) => (
            <tr key={column.column_name} className="align-top [&>td]:py-2 [&>td]:pr-4">
              <td>
                <Mono>{column.column_name}</Mono>
              </td>
              <td>{column.data_type || '—'}</td>
              <td>{isNullable(column) ? 'yes' : 'no'}</td>
              <td className="break-all">
                <Mono>{column.column_default || '—'}</Mono>
              </td>
            </tr>
          ))}
          {columns.length === 0 ? (
            <tr>
              <td colSpan={HEADERS.length} className="py-6 text-center text-muted-foreground">
                No schema available.
              </td>
            </tr>
          ) : null}
        </tbody>
      </table>
    </Modal>
  );
}
