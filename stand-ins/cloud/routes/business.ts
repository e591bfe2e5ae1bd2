import { BUSINESS_FLAGS } from '@/common/business/business-flags';
import { customerName } from '@/common/business/customer-name.pure';
import { anyText } from '@/common/daemon/json.pure';
import { BusinessConfig, BusinessSettings } from '@/common/records/business';
import { Customer, Deal, LineItem, Order, Product, ProductVariant } from '@/common/records/commerce';
import { anyRecord, anything, flag, listIn, numeric, readAs, text, textOr } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { collection, is } from '@/stand-ins/cloud/collection';
import { badRequest } from '@/stand-ins/cloud/failure';
import {
  type Body,
  type BodyField,
  type BodyFields,
  fieldsOf,
  initially,
  pick,
  readChanges,
  readNew,
  required,
  time,
} from '@/stand-ins/cloud/fields';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';

/** A business's own records: what it sells, to whom, and how it speaks. Amounts are in minor units. */

const each = (names: string, field: BodyField): BodyFields =>
  Object.fromEntries(names.split(' ').map((name) => [name, field]));

const CONFIG = {
  ...fieldsOf(BusinessConfig),
  // Once it is set up, nothing is unknown.
  ...each(Object.keys(BUSINESS_FLAGS).join(' '), flag()),
};

/** Currencies are lower-case codes. */
const withCode = (sent: Body): Body =>
  typeof sent.currency === 'string' ? { ...sent, currency: sent.currency.toLowerCase() } : sent;

const SETTINGS = {
  ...fieldsOf(BusinessSettings),
  ...each(
    'business_name business_email business_phone tagline logo_url favicon_url brand_description brand_voice target_audience mission_statement unique_selling_proposition measurement_system weight_unit',
    text(),
  ),
};

/** A project holds at most one of these records; until it is first written, it reads as null. */
function single(kind: string, fields: BodyFields, kept = (sent: Body) => sent): CloudRoutes {
  const path = `/projects/:project/${kind.replace('_', '-')}`;
  const find = (call: CloudCall) => call.store.first(kind, { under: call.project });
  return {
    [`GET ${path}`]: (call) => find(call) ?? null,
    [`PUT ${path}`]: (call) => {
      const old = find(call);
      if (old) return call.store.change(kind, old.id, kept(readChanges(fields, call.body)));
      const sent = kept(readNew(fields, call.body));
      return call.store.insert(kind, call.project, { project_id: call.project, ...sent });
    },
  };
}

const COUNT = initially(numeric(), 0);
const MONEY = { ...COUNT, isMoney: true };

/** What is new and names no currency is sold in that of the business. */
const inOwnCurrency = (call: CloudCall, field: string, sent: Body, old: Row | null): Body => {
  const own = call.store.first('business_config', { under: call.project })?.currency;
  return old || !own || pick(call.body, field) ? sent : { ...sent, [field]: own };
};

/** The pages leaf through these lists themselves, and count them. */
const ALL_ROWS = Number.MAX_SAFE_INTEGER;

const PRODUCT = {
  ...fieldsOf(Product, {
    name: { required: true },
    status: { initial: 'draft' },
    price_amount: { isMoney: true },
    price_currency: { initial: 'usd' },
    quantity_on_hand: { initial: 0 },
  }),
  ...each('description sku category', text()),
  product_type: textOr('physical'),
  ...each('is_featured track_inventory', flag()),
};

const VARIANT = {
  ...fieldsOf(ProductVariant, { name: { required: true }, option_values: { initial: {} } }),
  price_amount: { ...numeric(), isMoney: true },
  sku: text(),
  track_inventory: flag(),
  quantity_on_hand: COUNT,
};

const ORDER = {
  ...fieldsOf(Order, {
    status: { initial: 'pending' },
    payment_status: { initial: 'pending' },
    currency: { initial: 'usd' },
    subtotal: 'ours',
    total_amount: 'ours',
    customer_name: 'ours',
  }),
  order_type: textOr('online'),
  ...each('discount_code shipping_method customer_notes internal_notes', text()),
  ...each('due_date expires_at', time()),
  ...each('shipping_address billing_address', anyRecord()),
  ...each('discount_amount tax_amount shipping_amount tip_amount', MONEY),
};

const LINE = fieldsOf(LineItem, {
  unit_price: { initial: 0, isMoney: true },
  discount_amount: { initial: 0, isMoney: true },
  tax_amount: { initial: 0, isMoney: true },
  quantity: { initial: 1 },
});

const amount = (row: Body, field: string) => Number(row[field] ?? 0);

/** Skips the numbers that somebody has given by hand. */
function nextNumber(call: CloudCall): string {
  const order_number = String(1000 + call.store.next(`order:${call.project}`));
  const taken = call.store.first('order', { under: call.project, where: { order_number } });
  return taken ? nextNumber(call) : order_number;
}

/** Agents write a name where an id belongs, and nobody would find who is meant. Whoever was deleted may be sent back. */
function checkNamed(call: CloudCall, { customer_id, stage_id }: Body, old: Row | null): void {
  const isCustomer = (id: unknown) =>
    call.store.first('customers', { under: call.project, where: { id: String(id) } });
  if (customer_id && customer_id !== old?.customer_id && !isCustomer(customer_id))
    throw badRequest(`There is no customer with the id "${customer_id}".`);
  if (stage_id && stage_id !== old?.stage_id && !call.store.get('pipeline_stage', String(stage_id)))
    throw badRequest(`There is no stage with the id "${stage_id}".`);
}

/** The sum of an order follows from its lines and amounts, and is worked out again whenever one changes. */
function withTotals(call: CloudCall, fields: Body, old: Row | null): Body {
  checkNamed(call, fields, old);
  const sent = fields.line_items as Body[] | undefined;
  const line_items = sent?.map((line, sort_order) => readNew(LINE, { sort_order, ...line }));
  const order: Body = { ...old, ...fields, ...(line_items && { line_items }) };
  const subtotal = (order.line_items as Body[]).reduce(
    (sum, line) =>
      sum + amount(line, 'unit_price') * amount(line, 'quantity') - amount(line, 'discount_amount'),
    0,
  );
  const extra = ['tax_amount', 'shipping_amount', 'tip_amount'].reduce(
    (sum, name) => sum + amount(order, name),
    0,
  );
  const total_amount = subtotal + extra - amount(order, 'discount_amount');
  const order_number = fields.order_number || old?.order_number || nextNumber(call);
  const sums = { order_number, subtotal, total_amount };
  return inOwnCurrency(call, 'currency', { ...fields, ...(line_items && { line_items }), ...sums }, old);
}

const RECORDS: Record<string, BodyFields> = {
  customers: { ...fieldsOf(Customer), phone: text(), status: textOr('active') },
  campaigns: {
    name: required(text()),
    type: textOr('email'),
    status: textOr('draft'),
    subject: text(),
    scheduled_at: time(),
    audience_count: COUNT,
  },
  discounts: {
    code: required(text()),
    type: textOr('percentage'),
    value: COUNT,
    currency: text(),
    is_active: initially(flag(), true),
    ends_at: time(),
  },
  'email-templates': {
    name: required(text()),
    ...each('slug category subject', text()),
    is_active: initially(flag(), true),
  },
  'seo-configs': each('page_type title canonical_url robots', text()),
  'social-accounts': {
    ...each('platform account_name', text()),
    is_connected: flag(),
    follower_count: COUNT,
  },
  pages: {
    title: required(text()),
    slug: text(),
    status: textOr('draft'),
    published_at: time(),
    body: initially(anyRecord(), {}),
  },
  'blog-posts': {
    title: required(text()),
    category: text(),
    status: textOr('draft'),
    published_at: time(),
    body: initially(anyRecord(), {}),
  },
  collections: { name: required(text()), slug: text(), items: listIn(anything()) },
  navigations: { name: required(text()), slug: text(), items: listIn(anything()) },
};

const business = (path: string) => `/projects/:project/${path}`;

const records = Object.entries(RECORDS).map(([path, fields]) =>
  collection({
    kind: path.replace('-', '_'),
    path: business(path),
    fields,
    filters: { status: is('status') },
    limit: ALL_ROWS,
    complete: (call, sent, old) => {
      if ('currency' in fields) {
        // Of a discount only a fixed amount is money.
        if ((sent.type ?? old?.type) === 'fixed_amount') readChanges({ value: MONEY }, sent);
        return inOwnCurrency(call, 'currency', sent, old);
      }
      // The day on which an old post was written stays.
      const isUndated = 'published_at' in fields && !(sent.published_at ?? old?.published_at);
      return isUndated && sent.status === 'published' ? { ...sent, published_at: call.store.now() } : sent;
    },
  }),
);

const orders = collection({
  kind: 'order',
  path: business('orders'),
  fields: ORDER,
  filters: { status: is('status'), mode: (mode): Record<string, string> => (mode === 'all' ? {} : { mode }) },
  limit: ALL_ROWS,
  complete: withTotals,
});

const DEAL = {
  ...fieldsOf(Deal, {
    title: { required: true },
    amount: { initial: 0, isMoney: true },
    currency: { initial: 'usd' },
    status: { initial: 'open' },
    customer_name: 'ours',
  }),
  ...each('description pipeline_id source assigned_to', text()),
  expected_close_at: time(),
};

const deals = collection({
  kind: 'deal',
  path: business('sales/deals'),
  fields: DEAL,
  filters: { status: is('status') },
  limit: ALL_ROWS,
  complete: (call, sent, old) => {
    checkNamed(call, sent, old);
    const fields = inOwnCurrency(call, 'currency', sent, old);
    if (old || fields.pipeline_id) return fields;
    const pipeline = call.store.first('pipeline', { under: call.project });
    const stage = pipeline && call.store.first('pipeline_stage', { under: pipeline.id });
    return { ...fields, pipeline_id: pipeline?.id ?? null, stage_id: fields.stage_id ?? stage?.id ?? null };
  },
});

/** The books go on saying who has ordered, and who still has to pay. */
function deleteCustomer(call: CloudCall) {
  const { store, project } = call;
  const customer = call.needBelow('customers', project, call.param('item'));
  const known = readAs(Customer, customer);
  const customer_name = known && customerName(known);
  for (const kind of ['order', 'deal'])
    for (const { id } of store.list(kind, { under: project, where: { customer_id: customer.id } }))
      store.change(kind, id, { customer_name });
  store.remove(customer.id);
  return { deleted: true, id: customer.id };
}

const close = (status: 'won' | 'lost') => (call: CloudCall) =>
  call.store.change('deal', call.needBelow('deal', call.project, call.param('deal')).id, { status });

const publish = (kind: string) => (call: CloudCall) => {
  const { id } = call.needBelow(kind, call.project, call.param('item'));
  return call.store.change(kind, id, { status: 'published', published_at: call.store.now() });
};

function overview(call: CloudCall) {
  const under = call.project;
  const since = new Date(Date.now() - 30 * 86_400_000).toISOString();
  const recent = { under, where: { created_at: { above: since } } };
  const placed = call.store.list('order', { under, where: { ...recent.where, mode: 'live' } });
  const paid = placed.filter(({ payment_status }) => payment_status === 'paid');
  // Amounts of different currencies have no sum.
  const known = call.store.first('business_config', { under })?.currency || paid[0]?.currency;
  const currency = String(known || 'usd').toLowerCase();
  const earned = paid.filter((order) => String(order.currency || 'usd').toLowerCase() === currency);
  const revenue = earned.reduce((sum, order) => sum + amount(order, 'total_amount'), 0);
  const products = new Map<
    string,
    { product_id: string | null; name: string; units: number; revenue: number }
  >();
  for (const line of earned.flatMap((order) => order.line_items as Body[])) {
    const key = String(line.product_id ?? line.name);
    const known = products.get(key) ?? {
      product_id: anyText(line.product_id) ?? null,
      name: String(line.name),
      units: 0,
      revenue: 0,
    };
    const units = amount(line, 'quantity');
    products.set(key, {
      ...known,
      units: known.units + units,
      revenue: known.revenue + units * amount(line, 'unit_price') - amount(line, 'discount_amount'),
    });
  }
  return {
    totals: {
      revenue,
      paid_orders: paid.length,
      paid_in_other_currencies: paid.length - earned.length,
      total_orders: placed.length,
      average_order_value: earned.length === 0 ? 0 : Math.round(revenue / earned.length),
      new_customers: call.store.count('customers', recent),
      total_customers: call.store.count('customers', { under }),
    },
    top_products: [...products.values()].sort((a, b) => b.revenue - a.revenue).slice(0, 5),
    currency,
  };
}

const supportView = ({ id, subject, customer_id, status, assigned_to, updated_at }: Row) => ({
  id,
  subject,
  customer_id,
  status,
  assigned_to,
  updated_at,
});

const changeSupport = (changes: (call: CloudCall) => Body) => (call: CloudCall) => {
  const { id } = call.needBelow('support_conversation', call.project, call.param('support'));
  return supportView(call.store.change('support_conversation', id, changes(call)));
};

function stages(call: CloudCall) {
  const pipeline = call.needBelow('pipeline', call.project, call.param('pipeline'));

  return call.store
    .list('pipeline_stage', { under: pipeline.id, order: 'position asc' })
    .map(({ id, name, position }) => ({ id, name, position }));
}

export const cloudBusinessRoutes: CloudRoutes = Object.assign(
  {
    [`POST ${business('sales/deals/:deal/win')}`]: close('won'),
    [`POST ${business('sales/deals/:deal/lose')}`]: close('lost'),
    [`GET ${business('sales/pipelines')}`]: (call: CloudCall) =>
      call.store
        .list('pipeline', { under: call.project })
        .map(({ id, name, is_default }) => ({ id, name, is_default })),
    [`GET ${business('sales/pipelines/:pipeline/stages')}`]: stages,
    [`POST ${business('pages/:item/publish')}`]: publish('pages'),
    [`POST ${business('blog-posts/:item/publish')}`]: publish('blog_posts'),
    [`GET ${business('analytics/business/overview')}`]: overview,
    [`GET ${business('support/conversations')}`]: (call: CloudCall) =>
      call.store
        .list('support_conversation', { under: call.project, order: 'updated_at desc' })
        .map(supportView),
    [`POST ${business('support/conversations/:support/assign')}`]: changeSupport((call) =>
      readNew({ assigned_to: text() }, call.body),
    ),
    [`POST ${business('support/conversations/:support/close')}`]: changeSupport(() => ({ status: 'closed' })),
  },
  single('business_config', CONFIG, withCode),
  single('business_settings', SETTINGS),
  collection({
    kind: 'product',
    path: business('products'),
    fields: PRODUCT,
    filters: { status: is('status') },
    limit: ALL_ROWS,
    complete: (call, sent, old) => inOwnCurrency(call, 'price_currency', sent, old),
  }),
  collection({
    kind: 'variant',
    path: business('products/:product/variants'),
    under: { kind: 'product', segment: 'product' },
    fields: VARIANT,
    limit: ALL_ROWS,
  }),
  orders,
  deals,
  ...records,
  { [`DELETE ${business('customers/:item')}`]: deleteCustomer },
);
