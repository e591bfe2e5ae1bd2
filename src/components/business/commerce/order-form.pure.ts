import { isSameJson } from '@/common/daemon/json-changes.pure';
import type { LineItem, Order, OrderMode, Product } from '@/common/records/commerce';
import { textForm } from '@/src/components/records/cell-format.pure';
import {
  amountProblem,
  amountText,
  currencyProblem,
  toCount,
  toMinorUnits,
  wholeAmount,
} from '@/src/components/records/money.pure';
import type { BusinessRecord, FieldSpec, Values } from '@/src/components/records/record-body.pure';
import { currencyOf } from './commerce-records';

/** What an order costs besides its goods, by the field that holds it. */
export const ADJUSTMENTS = {
  discount_amount: 'Discount',
  tax_amount: 'Tax',
  shipping_amount: 'Shipping',
  tip_amount: 'Tip',
} as const;

const ADDRESS_FIELDS: readonly FieldSpec[] = [
  { key: 'line1', label: 'Address' },
  { key: 'line2', label: 'Apartment, floor' },
  { key: 'city' },
  { key: 'state', label: 'State or region' },
  { key: 'postal_code', label: 'Postal code' },
  { key: 'country' },
];

/** What an address consists of. An agent may have given it other parts, such as a street, and nobody would find the house. */
export function addressFields(address: object | null | undefined): readonly FieldSpec[] {
  const others = Object.keys(address ?? {}).filter(
    (key) => !ADDRESS_FIELDS.some((field) => field.key === key),
  );
  return [...ADDRESS_FIELDS, ...others.map((key) => ({ key }))];
}

/** An address in one line, in the order in which it was written where that has other parts. */
export function addressText(address: BusinessRecord | null | undefined): string {
  const fields = addressFields(address).map(({ key }) => key);
  const keys = fields.length > ADDRESS_FIELDS.length ? Object.keys(address ?? {}) : fields;
  return keys
    .map((key) => textForm(address?.[key]).trim())
    .filter(Boolean)
    .join(', ');
}

/** One line of an order as it is typed. */
export interface LineForm {
  key: string;
  name: string;
  product_id: string;
  /** The currency in which its product has a price. */
  sold_in: string;
  sku: string;
  price: string;
  quantity: string;
  discount: string;
  tax: string;
}

export interface OrderForm {
  /** Everything that is one field, by its name in the record; amounts in major units. */
  values: Values;
  shipping: Values;
  billing: Values;
  sameAddress: boolean;
  lines: readonly LineForm[];
}

const TEXTS = ['discount_code', 'shipping_method', 'customer_notes', 'internal_notes'];
const WORDS = ['order_number', 'order_type', 'status', 'payment_status', 'currency', 'customer_id'];
const DATES = ['due_date', 'expires_at'];

export const emptyLine = (key: string): LineForm => ({
  key,
  name: '',
  product_id: '',
  sold_in: '',
  sku: '',
  price: '',
  quantity: '1',
  discount: '',
  tax: '',
});

/** A line with what its product costs. Nobody knows that in another currency than the product's. */
export function withPriceOf(
  { price_amount, price_currency }: Product,
  line: LineForm,
  currency: string,
): LineForm {
  const own = currencyOf(price_currency);
  const price = amountText(price_amount);
  const isOwn = own === currencyOf(currency.trim());
  const known = line.price === price ? '' : line.price;
  return { ...line, price: isOwn ? price : known, sold_in: price && own };
}

/** What is sold in two currencies may be two products of one name: the one that is meant in an order. */
export const productIn = (currency: string, alike: readonly Product[]) =>
  alike.find(({ price_currency }) => currencyOf(price_currency) === currencyOf(currency.trim())) ?? alike[0];

/** The lines once the order is in another currency. What somebody has typed as a price stays. */
export const linesIn = (currency: string, lines: readonly LineForm[], products: readonly Product[]) =>
  lines.map((line) => {
    const chosen = products.find(({ id }) => id === line.product_id);
    const isTyped = line.price !== '' && line.price !== amountText(chosen?.price_amount);
    if (!chosen || isTyped) return line;
    const alike = products.filter(({ name, sku }) => name === chosen.name && sku === chosen.sku);
    const product = productIn(currency, [chosen, ...alike]) ?? chosen;
    return withPriceOf(product, { ...line, product_id: product.id }, currency);
  });

const pick = (keys: readonly string[], read: (key: string) => string) =>
  Object.fromEntries(keys.map((key) => [key, read(key)]));

export function orderForm(order: Order | null, currency: string): OrderForm {
  const address = (value: unknown) => {
    const stored = { ...(value as BusinessRecord | null) };
    const fields = addressFields(stored).map(({ key }) => key);
    return pick([...new Set([...Object.keys(stored), ...fields])], (key) => textForm(stored[key]));
  };
  const shipping = address(order?.shipping_address);
  const billing = address(order?.billing_address);
  const initial = { order_type: 'online', status: 'pending', payment_status: 'pending', currency };
  return {
    values: {
      ...pick([...WORDS, ...TEXTS], (key) => textForm((order ?? (initial as BusinessRecord))[key])),
      ...pick(DATES, (key) => textForm(order?.[key]).slice(0, 10)),
      ...pick(Object.keys(ADJUSTMENTS), (key) => amountText(order?.[key] || null)),
    },
    shipping,
    billing,
    sameAddress: isSameJson(shipping, billing),
    lines: order ? [] : [emptyLine('first')],
  };
}

const cents = (typed: string | undefined, { currency }: Values) =>
  toMinorUnits(typed ?? '', currencyOf(currency)) ?? 0;
const quantityOf = ({ quantity }: LineForm) => Math.max(1, toCount(quantity) ?? 1);
const named = (lines: readonly LineForm[]) => lines.filter(({ name }) => name.trim());

/**
 * What an order comes to. The tax of its lines is part of the order's tax; their discounts have lowered the subtotal. A
 * placed order keeps its subtotal.
 */
export function orderTotals({ values, lines }: Pick<OrderForm, 'values' | 'lines'>, order: Order | null) {
  const sold = named(lines);
  const subtotal = order
    ? (wholeAmount(order.subtotal) ?? 0)
    : sold.reduce(
        (sum, line) => sum + cents(line.price, values) * quantityOf(line) - cents(line.discount, values),
        0,
      );
  const discount_amount = cents(values.discount_amount, values);
  const tax_amount = sold.reduce(
    (sum, { tax }) => sum + cents(tax, values),
    cents(values.tax_amount, values),
  );
  const shipping_amount = cents(values.shipping_amount, values);
  const tip_amount = cents(values.tip_amount, values);
  return {
    subtotal,
    adjustments: { discount_amount, tax_amount, shipping_amount, tip_amount },
    total_amount: subtotal - discount_amount + tax_amount + shipping_amount + tip_amount,
  };
}

/** Why nobody can say yet what an order comes to. */
export function sumProblem({ values, lines }: Pick<OrderForm, 'values' | 'lines'>): string | null {
  const typed = [
    ...Object.keys(ADJUSTMENTS).map((key) => values[key] ?? ''),
    ...named(lines).flatMap(({ price, discount, tax }) => [price, discount, tax]),
  ];
  const currency = currencyOf(values.currency?.trim());
  const wrong = typed.find((text) => text.trim() && (toMinorUnits(text, currency) ?? -1) < 0);
  if (wrong !== undefined) return amountProblem(wrong, currency);
  const unknown = named(lines).find(({ sold_in, price }) => sold_in && sold_in !== currency && !price.trim());
  if (unknown) return `“${unknown.name}” is sold in ${unknown.sold_in}. Write what it costs in ${currency}.`;
  // Nobody who writes 0 wants to be charged for one.
  const unclear = named(lines).find(({ quantity }) => quantity.trim() && (toCount(quantity) ?? 0) < 1);
  if (!unclear) return null;
  return toCount(unclear.quantity) === null
    ? `“${unclear.quantity}” is no whole number. Write it like 1000.`
    : `“${unclear.quantity}” is no quantity. Write at least 1.`;
}

/** Why an order can't be saved as it stands. */
export function orderProblem(form: OrderForm, order: Order | null): string | null {
  const { values, lines } = form;
  if (!values.order_number?.trim()) return 'An order number is required.';
  if (!order && named(lines).length === 0)
    return 'Add at least one line item — an order needs something on it.';
  const unclear = sumProblem(form);
  if (unclear) return unclear;
  // What an agent has stored below nothing can still be edited.
  const before = order ? orderTotals(orderForm(order, ''), order).total_amount : 0;
  if (orderTotals(form, order).total_amount < Math.min(0, before))
    return 'The discounts are higher than what the order costs.';
  return currencyProblem(values.currency);
}

const orNull = (text: string | undefined) => text?.trim() || null;

function addressBody(address: Values): Values | null {
  const filled = Object.entries(address).filter(([, value]) => value.trim());
  return filled.length > 0 ? Object.fromEntries(filled.map(([key, value]) => [key, value.trim()])) : null;
}

const lineItems = ({ lines, values }: OrderForm): Partial<LineItem>[] =>
  named(lines).map((line, sort_order) => ({
    name: line.name.trim(),
    ...(line.product_id && { product_id: line.product_id }),
    ...(line.sku.trim() && { sku: line.sku.trim() }),
    unit_price: cents(line.price, values),
    quantity: quantityOf(line),
    ...(line.discount.trim() && { discount_amount: cents(line.discount, values) }),
    ...(line.tax.trim() && { tax_amount: cents(line.tax, values) }),
    sort_order,
  }));

/** What is sent. The lines and sums of an order are settled when it is placed, and whether it was only a test. */
export function orderBody(form: OrderForm, order: Order | null, mode: OrderMode = 'live'): BusinessRecord {
  const { values, shipping, billing, sameAddress } = form;
  const { subtotal, adjustments, total_amount } = orderTotals(form, order);
  const date = (key: string) => {
    const stored = textForm(order?.[key]);
    // Only the day is edited: the time that somebody else has set stays.
    if (values[key] && stored.startsWith(values[key])) return stored;
    return values[key] ? `${values[key]}T00:00:00.000Z` : null;
  };
  return {
    order_number: values.order_number?.trim(),
    order_type: values.order_type,
    status: values.status,
    payment_status: values.payment_status,
    currency: values.currency?.trim().toLowerCase() || 'usd',
    customer_id: values.customer_id || null,
    ...Object.fromEntries(TEXTS.map((key) => [key, orNull(values[key])])),
    ...Object.fromEntries(DATES.map((key) => [key, date(key)])),
    shipping_address: addressBody(shipping),
    billing_address: addressBody(sameAddress ? shipping : billing),
    ...adjustments,
    ...(order ? {} : { mode, subtotal, total_amount, line_items: lineItems(form) }),
  };
}
