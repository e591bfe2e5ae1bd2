import { cn } from '@/src/components/kit';

const MOST_CELLS = 20_000;
/** Also with the sign of a currency, or with a word that can't be parted from it. */
const isNumber = (cell: string) =>
  /^[-+]?(?:\p{L}*\p{Sc}\s?|\S+\u00a0)?[\d.,\s]*\d(?:\s?[%\p{Sc}]|\u00a0\S+)?$/u.test(cell);

/** The cells of a table, its first row as the heading. A large one shows its beginning and says so. */
export function SheetTable({ rows, cut = false }: { rows: readonly string[][]; cut?: boolean }) {
  const [head, ...body] = rows;
  if (!head) return <p className="p-6 text-center text-muted-foreground">This table is empty.</p>;
  const columns = Math.min(100, Math.max(...rows.slice(0, 200).map((row) => row.length)));
  const shown = body.slice(0, Math.max(50, Math.floor(MOST_CELLS / columns)));
  const cells = Array.from({ length: columns }, (_, column) => column);
  return (
    <>
      <table className="min-w-full border-separate border-spacing-0 text-left text-xs tabular-nums">
        <thead className="sticky top-0">
          <tr>
            {cells.map((column) => (
              <th
                key={column}
                className={cn(
                  CELL,
                  'bg-(--bm-surface-sunken) font-medium',
                  isNumber(body[0]?.[column] ?? '') && 'text-right',
                )}
              >
                {head[column] || ' '}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {shown.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a file as it was read
            <tr key={index}>
              {cells.map((column) => (
                <td key={column} className={cn(CELL, isNumber(row[column] ?? '') && 'text-right')}>
                  {row[column]}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
      {cut || shown.length < body.length ? (
        <p className="sticky left-0 px-3 py-2 text-muted-foreground text-xs">
          These are the first {shown.length} rows. Open the file in its own app to see the rest.
        </p>
      ) : null}
    </>
  );
}

const CELL = 'max-w-80 truncate border-r border-b px-2.5 py-1 last:border-r-0';
