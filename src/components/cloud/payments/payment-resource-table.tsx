/*
 * Draws payment records of one kind as a table, or a short note if there are none. The kind picks
 * the columns from PAYMENT_COLUMNS, and paymentCell turns each raw field into text, so no
 * formatting is decided here. It keeps no state and requests nothing; rows come from the caller.
 */
import { CreditCard } from 'lucide-react';
import { cn, EmptyState } from '@/src/components/kit';
import { StatusBadge } from '@/src/components/records/status-badge';
import { PAYMENT_COLUMNS, type PaymentRecord, type PaymentResource, paymentCell } from './payment-rows.pure';

export function PaymentResourceTable({
  resource,
  rows,
}: {
  resource: PaymentResource;
  /**
   * Fields are untyped, so a row may lack any of them, the id included. React keys therefore fall
   * back to the row's position.
   */
  rows: readonly PaymentRecord[];
}) {
  // The kind itself goes into the title: 'invoices' gives "No invoices yet".
  if (rows.length === 0)
    return (
      <EmptyState icon={<CreditCard />} title={`No ${resource} yet`}>
        Stripe data for the selected mode will appear here.
      </EmptyState>
    );
  const columns = PAYMENT_COLUMNS[resource];
  return (
    <div className="overflow-x-auto rounded-lg border bg-surface">
      <table aria-label={resource} className="w-full text-left text-sm">
        <thead>
          <tr className="border-b text-faint text-xs">
            {columns.map((column) => (
              <th key={column} scope="col" className="px-4 py-2 font-medium capitalize">
                {column.replaceAll('_', ' ')}
              </th>
            ))}
          </tr>
        </thead>
        <tbody className="divide-y">
          {rows.map((row, at) => (
            <tr key={String(row.id ?? at)} className="hover:bg-accent/60">
              {columns.map((column) => {
                // Computed once and used twice: as the cell's content and as its tooltip, since
                // long values are cut off at the cell's width. The status column passes the same
                // text to its badge.
                const text = paymentCell(column, row);
                return (
                  <td
                    key={column}
                    title={text}
                    className={cn(
                      'max-w-64 truncate px-4 py-2',
                      column === 'id' && 'max-w-40 font-mono text-xs',
                      column.startsWith('amount') && 'tabular-nums',
                    )}
                  >
                    {column === 'status' ? <StatusBadge status={text} /> : text}
                  </td>
                );
              })}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
