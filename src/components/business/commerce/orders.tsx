'use client';

import { useState } from 'react';
import { customerName } from '@/common/business/customer-name.pure';
import { to } from '@/common/daemon/routes';
import { Customer, Order } from '@/common/records/commerce';
import { searchText } from '@/common/text/search-text.pure';
import { useBusinessConfig } from '@/src/components/business/use-business-config';
import { SearchField } from '@/src/components/kit';
import { formatMoney } from '@/src/components/records/money.pure';
import { ChoiceField } from '@/src/components/records/record-fields';
import { BusinessRecordList, type ColumnSpec } from '@/src/components/records/record-list';
import { statusColumn } from '@/src/components/records/status-badge';
import { usePage, useRecords } from '@/src/components/records/use-records';
import { currencyOf, formerCustomer } from './commerce-records';
import { OrderDetail } from './order-detail';
import { OrderEditor } from './order-editor';
import { ORDER_STATUSES } from './order-words';

const MODES = [
  { value: 'live', label: 'Live orders' },
  { value: 'test', label: 'Test orders' },
  { value: 'all', label: 'Live + test' },
];
/**
 * The empty value stands for no filter: OrdersTab then leaves the status out of its query.
 */
const STATUSES = [
  { value: '', label: 'Any status' },
  ...ORDER_STATUSES.map((value) => ({ value, label: value.replaceAll('_', ' ') })),
];

/**
 * A filter that matches nothing takes precedence over the mode. The hint about test orders is
 * given only for live orders without a filter, where an empty list may just mean that the orders
 * are elsewhere.
 */
function emptyText(filtered: boolean, mode: string): string {
  if (filtered) return 'No orders match these filters.';
  return mode === 'live'
    ? "No live orders yet. Switch to test orders if you're still setting up."
    : 'No orders yet.';
}

/**
 * Status and mode go along with the request for orders, while the search text is applied here to
 * what came back. Changing either of the first two therefore asks for other records, and typing in
 * the search field only narrows those at hand.
 */
export function OrdersTab({ projectId }: { projectId: string }) {
  const [search, setSearch] = useState('');
  const [status, setStatus] = useState('');
  // “all” is good for filtering only. The editor has to be given one kind, and gets “test” when
  // test orders are chosen and “live” otherwise.
  const [mode, setMode] = useState('live');
  const { data: config } = useBusinessConfig(projectId);
  const { all: customers, isRead: areCustomersRead } = useRecords(
    projectId && to('/projects/:projectId/customers', { projectId }),
    Customer,
  );
  // Spreading an empty status adds no key, so only a chosen one is part of the query. The mode is
  // part of it in each case, also as “all”.
  const { all, reading, reload } = useRecords(
    projectId && to('/projects/:projectId/orders', { projectId }),
    Order,
    {
      ...(status && { status }),
      mode,
    },
  );
  // An empty text is contained in every other, so without a search all orders match. Trimming
  // makes a search of mere spaces count as none, here and for the empty message.
  const wanted = searchText(search.trim());
  const customerOf = (order: Order) => customers.find(({ id }) => id === order.customer_id);
  // The name in the customer's record is preferred, as in the table. The name kept on the order is
  // searched only when no record is found. Missing texts count as empty.
  const matching = all.filter((order) => {
    const customer = customerOf(order);
    return [order.order_number, customer ? customerName(customer) : order.customer_name].some((text) =>
      searchText(text ?? '').includes(wanted),
    );
  });
  // Pages are made from the matching orders, not from all that were read.
  const page = usePage(matching);
  const [shown, setShown] = useState<Order | null>(null);
  // Null means that the editor is closed, and an object that it is open. The order inside is null
  // for a new one, so the two cases need the wrapper to be told apart.
  const [edited, setEdited] = useState<{ order: Order | null } | null>(null);
  // Wraps a setter so that the list also returns to its first page. Someone on page 3 who narrows
  // the list to a few orders would otherwise be on a page that no longer exists. The comma in <T,>
  // keeps TSX from reading it as a tag.
  const filter =
    <T,>(set: (value: T) => void) =>
    (value: T) => {
      set(value);
      page.onPageChange(0);
    };

  const columns: ColumnSpec<Order>[] = [
    {
      key: 'order_number',
      label: 'Order #',
      render: ({ order_number }) => <span className="font-medium">{order_number ?? '—'}</span>,
    },
    {
      key: 'customer_id',
      label: 'Customer',
      render: (order) => {
        const customer = customerOf(order);
        if (customer) return customerName(customer);
        // While customers are still being read, a missing record proves nothing, so the cell stays
        // empty instead of calling a customer a former one for a moment.
        if (order.customer_id && !areCustomersRead) return null;
        // An order with a customer's id but no record had a customer who is gone; one without an
        // id gets a dash.
        return <span className="text-faint">{order.customer_id ? formerCustomer(order) : '—'}</span>;
      },
    },
    statusColumn(),
    statusColumn('payment_status', 'Payment'),
    {
      key: 'total_amount',
      label: 'Total',
      render: ({ total_amount, currency }) => (
        <span className="tabular-nums">{formatMoney(total_amount, currencyOf(currency))}</span>
      ),
    },
  ];
  return (
    <div className="flex min-h-0 flex-col gap-4">
      <div className="flex items-center gap-2">
        <SearchField
          lens
          label="Search orders"
          placeholder="Search order number or customer"
          value={search}
          onChange={filter(setSearch)}
          className="w-72 [&_svg]:size-3.5"
        />
        <ChoiceField
          aria-label="Filter by status"
          className="w-36"
          value={status}
          onChange={filter(setStatus)}
          options={STATUSES}
        />
        <ChoiceField
          aria-label="Filter by payment mode"
          title="Stripe test and live orders share one dataset"
          className="w-36"
          value={mode}
          onChange={filter(setMode)}
          options={MODES}
        />
      </div>
      <BusinessRecordList
        {...reading}
        {...page}
        title="Orders"
        columns={columns}
        rowId={({ id }) => id}
        emptyText={emptyText(Boolean(wanted || status), mode)}
        addLabel="New order"
        onAdd={() => setEdited({ order: null })}
        onEdit={setShown}
      />
      {shown ? (
        <OrderDetail
          projectId={projectId}
          orderId={shown.id}
          onClose={() => setShown(null)}
          onChanged={reload}
          onEdit={(order) => {
            // The detail gives way to the editor, which gets the order that the detail hands over
            // and not the row from the list.
            setShown(null);
            setEdited({ order });
          }}
        />
      ) : null}
      {edited ? (
        <OrderEditor
          projectId={projectId}
          order={edited.order}
          mode={mode === 'test' ? 'test' : 'live'}
          defaultCurrency={config?.currency ?? undefined}
          onClose={() => setEdited(null)}
          onSaved={reload}
        />
      ) : null}
    </div>
  );
}
