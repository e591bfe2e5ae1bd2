'use client';

import type { ReactNode } from 'react';
import { customerName } from '@/common/business/customer-name.pure';
import { to } from '@/common/daemon/routes';
import { Customer, Order } from '@/common/records/commerce';
import { shortDate } from '@/common/text/relative-time.pure';
import { Button, ErrorNote, Modal, Spinner } from '@/src/components/kit';
import { BusinessActionRow, type RecordAction } from '@/src/components/records/action-row';
import { formatCellValue } from '@/src/components/records/cell-format.pure';
import { formatMoney } from '@/src/components/records/money.pure';
import type { BusinessRecord } from '@/src/components/records/record-body.pure';
import { StatusBadge } from '@/src/components/records/status-badge';
import { useRecords } from '@/src/components/records/use-records';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { currencyOf, formerCustomer } from './commerce-records';
import { DetailRow } from './detail-row';
import { ADJUSTMENTS, addressText } from './order-form.pure';

/** One order as it was placed, and where it stands. */
export function OrderDetail({
  projectId,
  orderId,
  onClose,
  onEdit,
  onChanged,
}: {
  /**
   * Part of both paths: the one of the order itself and the one of the customers that OrderFacts
   * reads.
   */
  projectId: string;
  orderId: string;
  onClose: () => void;
  onEdit: (order: Order) => void;
  /**
   * Called after one of the steps in the footer is done, so that whoever opened the dialog can
   * refresh what it shows.
   */
  onChanged: () => void;
}) {
  const call = useQuarnAction();
  const path = to('/projects/:projectId/orders/:recordId', { projectId, recordId: orderId });
  const { data: order, error, reload } = useQuarnFetch(path, { reads: Order });
  // Makes one button of the footer. It writes to the same path that the order was read from, and
  // its body names just the field that the step changes.
  const step = (key: string, label: string, body: Record<string, unknown>): RecordAction => ({
    key,
    label,
    run: () => call({ path, method: 'PATCH', body }),
  });
  // A paid order loses the first step, and a completed or cancelled one loses the second, so an
  // order that is paid and completed has none. Before the order is read both are built, but the
  // footer isn't drawn until there is an order.
  const steps = [
    ...(order?.payment_status === 'paid' ? [] : [step('paid', 'Mark as paid', { payment_status: 'paid' })]),
    ...(['completed', 'cancelled'].includes(order?.status ?? '')
      ? []
      : [step('completed', 'Mark as completed', { status: 'completed' })]),
  ];
  // The order and an error can show together: if a reload fails while the order is still held, the
  // note goes below the facts. The spinner shows as long as there is neither.
  return (
    <Modal
      title={order ? `Order ${order.order_number ?? ''}`.trim() : 'Order'}
      width="normal"
      onClose={onClose}
      footer={
        order ? (
          <>
            <BusinessActionRow
              className="mr-auto"
              actions={steps}
              onDone={() => {
                // Reads the order again for this dialog, which also works out the remaining steps
                // anew; the call after it is for the caller's own view.
                reload();
                onChanged();
              }}
            />
            <Button size="sm" onClick={() => onEdit(order)}>
              Edit
            </Button>
          </>
        ) : null
      }
    >
      {order ? <OrderFacts projectId={projectId} order={order} /> : null}
      {error ? <ErrorNote className={order ? 'mt-4' : ''} reason={error.message} onRetry={reload} /> : null}
      {order || error ? null : <Spinner label="Loading the order…" />}
    </Modal>
  );
}

/**
 * Mounted once the order has been read, so nothing here has to deal with a missing one. The
 * customer is looked up separately, as the order is matched to it by customer_id.
 */
function OrderFacts({ projectId, order }: { projectId: string; order: Order }) {
  const { all: customers, isRead } = useRecords(
    to('/projects/:projectId/customers', { projectId }),
    Customer,
  );
  const customer = customers.find(({ id }) => id === order.customer_id);
  const money = (amount: unknown) => formatMoney(amount, currencyOf(order.currency));
  const address = (value: unknown) => addressText(value as BusinessRecord | null);
  // A day is the same one wherever it is read.
  const day = (value: unknown) => (value ? shortDate(new Date(`${String(value).slice(0, 10)}T00:00`)) : '');
  // Rows without a value are dropped when these are drawn, so an empty text, null or false simply
  // leaves a line out. The customer relies on that: while the customers are still being read,
  // isRead keeps the row away, and the fallback for a former customer appears once the list is
  // there without a match. The casts to string check nothing at run time.
  const facts: [string, ReactNode][] = [
    ['Status', <StatusBadge key="status" status={order.status} />],
    ['Payment', <StatusBadge key="payment" status={order.payment_status} />],
    ['Placed', formatCellValue(order.created_at).text],
    ['Kind', order.mode === 'test' ? 'Test order' : ''],
    ['Customer', customer ? customerName(customer) : order.customer_id && isRead && formerCustomer(order)],
    ['Due', day(order.due_date)],
    ['Expires', day(order.expires_at)],
    ['Discount code', order.discount_code as string],
    ['Shipping', order.shipping_method as string],
    ['Ship to', address(order.shipping_address)],
    ['Bill to', address(order.billing_address)],
    ['Customer’s note', order.customer_notes as string],
    ['Internal note', order.internal_notes as string],
  ];
  // Each line shows its quantity times its unit price less its own discount: 3 at 500 with 200 off
  // come to 1300, in minor units. The subtotal, adjustments and total are the stored ones and are
  // not added up here. An adjustment of zero is left out, and a discount is stored as a positive
  // number, hence the minus sign put before it. The sort_order serves as key, so it has to differ
  // between the lines of an order.
  return (
    <div className="space-y-5">
      <dl>
        {facts
          .filter(([, value]) => value)
          .map(([label, value]) => (
            <DetailRow key={label} label={label} value={value} />
          ))}
      </dl>
      <dl className="rounded-md border bg-surface px-3 py-2">
        {order.line_items.map((line) => (
          <DetailRow
            key={line.sort_order}
            label={`${line.quantity} × ${line.name}`}
            value={money(line.quantity * (line.unit_price ?? 0) - (line.discount_amount ?? 0))}
          />
        ))}
        <DetailRow label="Subtotal" value={money(order.subtotal)} />
        {Object.entries(ADJUSTMENTS).map(([key, label]) =>
          order[key] ? (
            <DetailRow
              key={key}
              label={label}
              value={`${key === 'discount_amount' ? '−' : ''}${money(order[key])}`}
            />
          ) : null,
        )}
        <DetailRow strong label="Total" value={money(order.total_amount)} />
      </dl>
    </div>
  );
}
