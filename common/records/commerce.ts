import {
  anything,
  count,
  dictionary,
  flag,
  id,
  listIn,
  maybe,
  numeric,
  openRecord,
  optional,
  type Read,
  record,
  shaped,
  text,
  textOr,
  wordOf,
} from './schema';

/** What the cloud keeps of a shop. Amounts are whole hundredths, currencies lower-case codes. */

export const Product = openRecord({
  id: id(),
  name: textOr(''),
  status: text(),
  price_amount: numeric(),
  price_currency: text(),
  image_url: text(),
  track_inventory: flag(true),
  quantity_on_hand: numeric(),
});

export const ProductVariant = openRecord({
  id: id(),
  name: textOr(''),
  option_values: maybe(dictionary(shaped(anything(), String))),
});

export const Customer = openRecord({
  id: id(),
  first_name: text(),
  last_name: text(),
  email: text(),
  company_name: text(),
});

export const LineItem = record({
  name: textOr(''),
  product_id: optional(text()),
  sku: optional(text()),
  unit_price: numeric(),
  quantity: count(),
  discount_amount: numeric(),
  tax_amount: numeric(),
  sort_order: count(),
});

/** What a customer was called who has been deleted since: the books still say who it was. */
const FORMER_NAME = optional(text());

export const Order = openRecord({
  id: id(),
  /** Test orders are placed while a shop is set up, and count in no figures. */
  mode: wordOf('live', 'test'),
  order_number: text(),
  status: text(),
  payment_status: text(),
  currency: text(),
  customer_id: text(),
  customer_name: FORMER_NAME,
  subtotal: numeric(),
  total_amount: numeric(),
  line_items: listIn(LineItem),
});

export const Deal = openRecord({
  id: id(),
  title: textOr(''),
  stage_id: text(),
  customer_id: text(),
  customer_name: FORMER_NAME,
  amount: numeric(),
  currency: text(),
  status: text(),
});

export const Pipeline = record({ id: id(), is_default: flag() });
export const PipelineStage = record({ id: id(), name: textOr(''), position: count() });

export type Product = Read<typeof Product>;
export type ProductVariant = Read<typeof ProductVariant>;
export type Customer = Read<typeof Customer>;
export type LineItem = Read<typeof LineItem>;
export type Order = Read<typeof Order>;
export type OrderMode = Order['mode'];
export type Deal = Read<typeof Deal>;
export type PipelineStage = Read<typeof PipelineStage>;

/** How the last 30 days of a shop went, as the cloud adds them up. */
export const SalesOverview = record({
  totals: maybe(
    record({
      revenue: numeric(),
      paid_orders: numeric(),
      /** Those of them that `revenue` leaves out: amounts of several currencies have no sum. */
      paid_in_other_currencies: numeric(),
      total_orders: numeric(),
      average_order_value: numeric(),
      new_customers: numeric(),
      total_customers: numeric(),
    }),
  ),
  top_products: listIn(record({ product_id: text(), name: text(), units: numeric(), revenue: numeric() })),
  currency: text(),
});

export type SalesOverview = Read<typeof SalesOverview>;

/** What a customer has asked, until it is settled. */
export const SupportThread = record({
  id: id(),
  subject: text(),
  customer_id: text(),
  status: text(),
  assigned_to: text(),
  updated_at: text(),
});

export type SupportThread = Read<typeof SupportThread>;
