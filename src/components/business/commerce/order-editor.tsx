'use client';

import { Plus, Trash2 } from 'lucide-react';
import { type ReactNode, useEffect, useId, useState } from 'react';
import { to } from '@/common/daemon/routes';
import { Customer, Order, type OrderMode, Product } from '@/common/records/commerce';
import { changesTo, useDialogChanges, withEdits } from '@/src/components/common/use-changes';
import { Button, IconButton, Input } from '@/src/components/kit';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import { amountText, formatMoney } from '@/src/components/records/money.pure';
import type { FieldSpec } from '@/src/components/records/record-body.pure';
import { RecordFields } from '@/src/components/records/record-fields';
import { useRecords } from '@/src/components/records/use-records';
import { useWrite } from '@/src/components/records/use-write';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { currencyOf, customerChoices, formerCustomer } from './commerce-records';
import { DetailRow } from './detail-row';
import {
  ADJUSTMENTS,
  addressFields,
  emptyLine,
  type LineForm,
  linesIn,
  type OrderForm,
  orderBody,
  orderForm,
  orderProblem,
  orderTotals,
  productIn,
  sumProblem,
  withPriceOf,
} from './order-form.pure';
import { asChoices, ORDER_STATUSES, ORDER_TYPES, PAYMENT_STATUSES } from './order-words';
import { ToggleRow } from './toggle-row';

/**
 * The customers are passed in because they are read at run time, while the other choices are
 * fixed. Each key is also the key in the form's values, from which orderBody picks what it sends;
 * a select without required, such as the customer, may stay empty and is then sent as null.
 */
const detailsWith = (customers: FieldSpec['options']): FieldSpec[] => [
  { key: 'order_number', required: true, placeholder: '1001' },
  {
    key: 'customer_id',
    label: 'Customer',
    type: 'select',
    options: customers,
  },
  { key: 'status', type: 'select', required: true, options: asChoices(ORDER_STATUSES) },
  {
    key: 'payment_status',
    label: 'Payment',
    type: 'select',
    required: true,
    options: asChoices(PAYMENT_STATUSES),
  },
  { key: 'order_type', label: 'Type', type: 'select', required: true, options: asChoices(ORDER_TYPES) },
  { key: 'currency', type: 'currency', placeholder: 'usd' },
];

/**
 * These keys match the lists TEXTS and DATES in the order form. A field added just here could be
 * typed in, but orderBody would not send it.
 */
const MORE: FieldSpec[] = [
  { key: 'shipping_method', placeholder: 'Standard' },
  { key: 'discount_code' },
  { key: 'due_date', type: 'date' },
  { key: 'expires_at', label: 'Expires', type: 'date' },
  { key: 'customer_notes', label: 'Customer’s note', type: 'textarea' },
  { key: 'internal_notes', label: 'Internal note', type: 'textarea' },
];

/**
 * Made from the same table that the totals, the checks and the order's detail go through, so the
 * amounts keep one order and one set of labels everywhere.
 */
const AMOUNTS: FieldSpec[] = Object.entries(ADJUSTMENTS).map(([key, label]) => ({
  key,
  label,
  placeholder: amountText(0),
}));

/**
 * Without an order this creates one, lines included; with an order it edits everything but the
 * lines. Fields write into one form object, the totals are worked out from it on each render, and
 * saving turns it into a request body.
 */
export function OrderEditor({
  projectId,
  order: opened,
  mode,
  defaultCurrency,
  onClose,
  onSaved,
}: {
  projectId: string;
  order: Order | null;
  /** Of a new order. */
  mode: OrderMode;
  defaultCurrency?: string;
  onClose: () => void;
  onSaved: () => void;
}) {
  const call = useQuarnAction();
  // A new order has nothing to read, so null is passed in place of a path. Until the read is done,
  // the order that was handed in is shown.
  const { data: latest } = useQuarnFetch(
    opened && to('/projects/:projectId/orders/:recordId', { projectId, recordId: opened.id }),
    { reads: Order },
  );
  // Others may change it while it is being edited.
  const order = latest ?? opened;
  const { all: customers, isRead } = useRecords(
    to('/projects/:projectId/customers', { projectId }),
    Customer,
  );
  const { all: products } = useRecords(to('/projects/:projectId/products', { projectId }), Product);
  // Whoever hasn't set up their business yet sells in the currency of their products.
  const currency = defaultCurrency || products[0]?.price_currency || 'usd';
  // A new order is filed under a name made of its mode and project, so a test order and a live one
  // don't share what was typed; an existing order gets null. The edits are kept apart from the
  // shown form because update replays them on a fresh copy.
  const {
    shown: form,
    edits,
    change: edit,
    set: change,
    clear,
  } = useDialogChanges(order ? null : `new ${mode} order ${projectId}`, orderForm(order, currency));
  const { busy, problem, write, refuse } = useWrite();
  const { values, shipping, billing, sameAddress, lines } = form;
  // A change of currency reprices the lines in the same edit, so the form never holds the new
  // currency with the old prices. Say a line has its product's own price in usd and the order
  // turns to eur: a product of the same name and sku in eur takes its place, and without one the
  // price is emptied and sumProblem asks for it. A price that somebody typed stays.
  const changeValue = (key: string, value: string) =>
    edit((known) => ({
      ...known,
      values: { ...known.values, [key]: value },
      ...(key === 'currency' && { lines: linesIn(value, known.lines, products) }),
    }));

  const place = () => {
    const path = to('/projects/:projectId/orders', { projectId });
    // With null for the order, orderBody adds the mode, the lines and the sums, which an update
    // leaves out.
    return call({ path, method: 'POST', body: orderBody(form, null, mode) });
  };
  const update = async (recordId: string) => {
    const path = to('/projects/:projectId/orders/:recordId', { projectId, recordId });
    // An address is stored as one: what others changed of it since stays.
    const now = await call({ reads: Order, path });
    // Without the stored order there is nothing to compare with, so the failed read is returned as
    // the result and nothing is written.
    if (!now.ok) return now;
    const stored = orderForm(now.data, currency);
    // Both bodies start from the order just read, and one of them has the user's edits on top, so
    // their difference is what the user changed. If somebody else has rewritten the internal note
    // meanwhile and this user sets the status, both bodies hold the new note and just the status
    // is sent. Comparing with the order as it was opened would send the old note back.
    const body = changesTo(orderBody(stored, now.data), orderBody(withEdits(stored, edits), now.data));
    return call({ path, method: 'PATCH', body });
  };
  // Checks the form before any request. If the write fails, the function stops there: the dialog
  // stays open and the typed values are kept.
  const save = async () => {
    const missing = orderProblem(form, order);
    if (missing) return refuse(missing);
    const done = await write(() => (order ? update(order.id) : place()), 'Couldn’t save this order.');
    if (!done) return;
    // Has to wait for the write to succeed, since it discards the edits. It may be undefined,
    // hence the optional call.
    clear?.();
    onSaved();
    onClose();
  };
  // Turning on the shared address hides the billing fields without emptying them: orderBody sends
  // the shipping address for both, and what was typed as billing is back when the switch is turned
  // off. Cancelling discards the edits, as a successful save does.
  return (
    <EditorDialog
      title={
        order
          ? `Edit order ${order.order_number ?? ''}`.trim()
          : mode === 'test'
            ? 'New test order'
            : 'New order'
      }
      about={order?.id}
      width="wide"
      busy={busy}
      problem={problem}
      submitLabel={order ? 'Save changes' : 'Create order'}
      onSubmit={save}
      onClose={onClose}
      onCancel={clear}
    >
      <div className="space-y-6">
        <RecordFields
          className="sm:grid-cols-3"
          fields={detailsWith(customerChoices(customers, values.customer_id, isRead, formerCustomer(order)))}
          values={values}
          onChange={changeValue}
        />
        {order ? null : (
          <LineItems
            projectId={projectId}
            currency={values.currency ?? ''}
            lines={lines}
            onChange={(next) => change({ lines: next })}
          />
        )}
        <Section title="Amounts">
          <div className="grid gap-6 md:grid-cols-[1fr_18rem]">
            <RecordFields fields={AMOUNTS} values={values} onChange={changeValue} />
            <Totals form={form} order={order} />
          </div>
        </Section>
        <Section title="Delivery and notes">
          <RecordFields fields={MORE} values={values} onChange={changeValue} />
        </Section>
        <Section title="Shipping address">
          <RecordFields
            className="sm:grid-cols-3"
            fields={addressFields(shipping)}
            values={shipping}
            onChange={(key, value) => change({ shipping: { ...shipping, [key]: value } })}
          />
          <div className="mt-3.5">
            <ToggleRow
              label="Bill to the same address"
              on={sameAddress}
              onChange={(same) => change({ sameAddress: same })}
            />
          </div>
        </Section>
        {sameAddress ? null : (
          <Section title="Billing address">
            <RecordFields
              className="sm:grid-cols-3"
              fields={addressFields(billing)}
              values={billing}
              onChange={(key, value) => change({ billing: { ...billing, [key]: value } })}
            />
          </Section>
        )}
      </div>
    </EditorDialog>
  );
}

function Section({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) {
  return (
    <section aria-label={title} className="border-t pt-4">
      <header className="mb-3 flex items-center justify-between">
        <h3 className="font-medium">{title}</h3>
        {action}
      </header>
      {children}
    </section>
  );
}

function Totals({ form, order }: { form: OrderForm; order: Order | null }) {
  // Worked out by the same function that orderBody uses, so what is shown here is what is sent. A
  // subtotal of 2000 with 300 off, 150 tax and 500 shipping makes 2350. The tax includes that of
  // the lines and can therefore be higher than the amount typed in the tax field.
  const { subtotal, adjustments, total_amount } = orderTotals(form, order);
  // orderTotals counts an unreadable amount as 0, so its sums would look plausible but be wrong.
  // While there is a problem the total is passed as null and the reason stands below. The subtotal
  // of a placed order is stored, not typed, and stays visible.
  const unclear = sumProblem(form);
  const money = (amount: number | null) => formatMoney(amount, currencyOf(form.values.currency?.trim()));
  return (
    <div className="self-end rounded-md border bg-surface px-3 py-2">
      <dl>
        <DetailRow label="Subtotal" value={money(unclear && !order ? null : subtotal)} />
        {Object.entries(ADJUSTMENTS).map(([key, label]) => {
          const amount = adjustments[key as keyof typeof adjustments];
          const sign = key === 'discount_amount' ? '−' : '';
          return amount ? <DetailRow key={key} label={label} value={sign + money(amount)} /> : null;
        })}
        <DetailRow strong label="Total" value={money(unclear ? null : total_amount)} />
      </dl>
      {unclear ? <p className="pb-1 text-muted-foreground text-xs">{unclear}</p> : null}
    </div>
  );
}

/**
 * Shared by the header and the rows so that they line up: five columns for the labelled fields and
 * a narrow one for the remove button. A new field needs a width here, a label in the header and a
 * cell in the row.
 */
const COLUMNS = 'grid grid-cols-[1fr_4.5rem_6.5rem_6.5rem_6.5rem_1.5rem] items-center gap-2';

/** What is ordered. Naming one of the shop's products fills in its price. */
function LineItems({
  projectId,
  currency,
  lines,
  onChange,
}: {
  projectId: string;
  currency: string;
  /**
   * Owned by OrderEditor. Nothing here alters the list in place; each change hands over a whole
   * new one.
   */
  lines: readonly LineForm[];
  onChange: (lines: readonly LineForm[]) => void;
}) {
  const { all: products } = useRecords(to('/projects/:projectId/products', { projectId }), Product);
  // Ties each item field to the one datalist below, with an id that no other element on the page
  // shares.
  const names = useId();
  /** Whoever has asked for a row writes in it next. */
  const [added, setAdded] = useState('');
  // Finds the line by its key and not by its position, so removing a row doesn't redirect an edit
  // to its neighbour.
  const edit = (key: string, changes: Partial<LineForm>) =>
    onChange(lines.map((line) => (line.key === key ? { ...line, ...changes } : line)));
  /** Two products of one name are told apart by their numbers. */
  const labelOf = ({ name, sku }: Product): string => {
    // A datalist gives back nothing but text, so the label is all there is to recognize a product
    // by. Two products named Mug with the numbers A1 and B2 become “Mug (A1)” and “Mug (B2)”; one
    // without a number keeps its bare name.
    const isAlone = products.filter((each) => each.name === name).length === 1;
    return isAlone || !sku ? name : `${name} (${sku})`;
  };
  // Several products can still share a label, for example one sold in two currencies under the
  // same number. The one in the order's currency is taken, or else the first; no match gives
  // undefined.
  const productOf = (isMeant: (label: string) => boolean) =>
    productIn(
      currency,
      products.filter((each) => isMeant(labelOf(each))),
    );
  // Runs on each keystroke in the item field. An exact label goes before one that differs in case,
  // so products named “Mug” and “mug” both stay within reach.
  const named = (line: LineForm, text: string): LineForm => {
    const product =
      productOf((label) => label === text) ??
      // Typed in a hurry, it would cost nothing.
      productOf((label) => label.toLowerCase() === text.toLowerCase());
    // Free text is allowed. The link to a product goes, along with its number and currency, while
    // price, quantity, discount and tax stay as they are.
    if (!product) return { ...line, name: text, product_id: '', sku: '', sold_in: '' };
    // The line takes the product's name and not the label, so a number in brackets that served to
    // tell two apart isn't stored as part of the name.
    const chosen = { ...line, name: product.name, product_id: product.id, sku: String(product.sku ?? '') };
    // Replaces the price if the product is sold in the order's currency. Otherwise a price that is
    // already there stays, unless it is just the product's own figure, which would be wrong in
    // this currency.
    return withPriceOf(product, chosen, currency);
  };
  // Some may have been named before the products were read.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the products are a reason
  useEffect(() => {
    // A line with a price is left alone, since somebody has already decided what it costs.
    const isLate = ({ name, product_id, price }: LineForm) => name && !product_id && !price;
    // Checking first avoids reporting a change to the parent when no line is affected.
    if (products.length > 0 && lines.some(isLate))
      onChange(lines.map((line) => (isLate(line) ? named(line, line.name) : line)));
  }, [products]);
  // Keeps the text exactly as typed, so a half-written amount like “12.” isn't rewritten under the
  // cursor. It is turned into numbers when the totals, the checks and the body are worked out.
  const cell = (line: LineForm, field: keyof LineForm, label: string, placeholder = amountText(0)) => (
    <Input
      aria-label={label}
      placeholder={placeholder}
      inputMode="decimal"
      value={line[field]}
      onChange={({ target }) => edit(line.key, { [field]: target.value })}
    />
  );
  // The key is remembered before the row exists, so the row finds itself marked when it first
  // appears and takes the focus. At the start the remembered key is empty and matches no line, so
  // opening the dialog doesn't move the focus here.
  const add = () => {
    const line = emptyLine(crypto.randomUUID());
    setAdded(line.key);
    onChange([...lines, line]);
  };
  return (
    <Section
      title="Line items"
      action={
        <Button size="xs" variant="outline" onClick={add}>
          <Plus aria-hidden="true" />
          Add item
        </Button>
      }
    >
      <datalist id={names}>
        {products.map((product) => (
          <option key={product.id} value={labelOf(product)} />
        ))}
      </datalist>
      <div className="space-y-2">
        <div aria-hidden="true" className={`${COLUMNS} text-faint text-xs`}>
          {['Item', 'Quantity', 'Unit price', 'Discount', 'Tax'].map((label) => (
            <span key={label}>{label}</span>
          ))}
        </div>
        {lines.map((line) => (
          <div key={line.key} className={COLUMNS}>
            <Input
              autoFocus={line.key === added}
              aria-label="Item"
              list={names}
              placeholder="A product, or anything else"
              value={line.name}
              onChange={({ target }) => edit(line.key, named(line, target.value))}
              onKeyDown={(event) => {
                if (event.key !== 'Enter') return;
                // It chooses from a list here. What an order holds can't be changed once that is placed.
                event.preventDefault();
                // The quantity field, because it directly follows this one in the row. Putting
                // something between them or wrapping either would make the cast wrong and the
                // focus go astray.
                const next = event.currentTarget.nextElementSibling as HTMLInputElement;
                next.focus();
                // Selects the preset 1, so that typing replaces it: without this, typing 5 could
                // give 15 or 51.
                next.select();
              }}
            />
            {cell(line, 'quantity', 'Quantity', '1')}
            {cell(line, 'price', 'Unit price')}
            {cell(line, 'discount', 'Item discount')}
            {cell(line, 'tax', 'Item tax')}
            <IconButton
              size="xs"
              label={`Remove item ${line.name}`.trim()}
              disabled={lines.length === 1}
              onClick={() => onChange(lines.filter(({ key }) => key !== line.key))}
            >
              <Trash2 aria-hidden="true" />
            </IconButton>
          </div>
        ))}
      </div>
    </Section>
  );
}
