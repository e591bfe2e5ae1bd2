import { BUSINESS_FLAGS } from '@/common/business/business-flags';
import type { Call } from '@/stand-ins/cloud/call';
import { collection, is } from '@/stand-ins/cloud/collection';
import {
  number as anyNumber,
  time as anyTime,
  type Body,
  type Field,
  type Fields,
  flag,
  list,
  readChanges,
  readNew,
  record,
  text,
} from '@/stand-ins/cloud/fields';
import type { Routes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';

/** A business's own records: what it sells, to whom, and how it speaks. Amounts are in minor units. */

const each = (names: string, field: Field): Fields =>
  Object.fromEntries(names.split(' ').map((name) => [name, field]));

/** Editors send what was typed: an emptied number or date arrives as an empty text, and clears the field. */
const clearable =
  (kind: typeof anyNumber) =>
  (options?: Parameters<typeof kind>[0]): Field => {
    const rule = kind(options);
    return {
      ...rule,
      read: (value, name) => (value === '' ? (rule.initial ?? null) : rule.read(value, name)),
    };
  };
const number = clearable(anyNumber);
const time = clearable(anyTime);

const CONFIG: Fields = {
  ...each('business_type business_subtype display_name timezone locale', text()),
  currency: { ...text(), read: (value, name) => String(text().read(value, name)).toLowerCase() },
  ...each(Object.keys(BUSINESS_FLAGS).join(' '), flag({ initial: false })),
};

const SETTINGS: Fields = {
  ...each(
    'business_name business_email business_phone tagline logo_url favicon_url brand_description brand_voice target_audience mission_statement unique_selling_proposition measurement_system weight_unit',
    text(),
  ),
  ...each('brand_colors address social_media_links', record()),
};

/** A project holds at most one of these records; until it is first written, it reads as null. */
function single(kind: string, fields: Fields): Routes {
  const path = `/projects/:project/${kind.replace('_', '-')}`;
  const find = (call: Call) => call.store.first(kind, { under: call.project });
  return {
    [`GET ${path}`]: (call) => find(call) ?? null,
    [`PUT ${path}`]: (call) => {
      const old = find(call);
      if (old) return call.store.change(kind, old.id, readChanges(fields, call.body));
      return call.store.insert(kind, call.project, {
        project_id: call.project,
        ...readNew(fields, call.body),
      });
    },
  };
}

const MONEY = number({ initial: 0 });

/** The pages leaf through these lists themselves, and count them. */
const ALL_ROWS = Number.MAX_SAFE_INTEGER;

const PRODUCT: Fields = {
  name: text({ required: true }),
  ...each('description sku image_url category', text()),
  product_type: text({ initial: 'physical' }),
  status: text({ initial: 'draft' }),
  price_amount: number(),
  price_currency: text({ initial: 'usd' }),
  ...each('is_featured track_inventory', flag({ initial: false })),
  quantity_on_hand: MONEY,
};

const ORDER: Fields = {
  order_number: text(),
  ...each('order_type status payment_status', text({ initial: 'pending' })),
  order_type: text({ initial: 'online' }),
  currency: text({ initial: 'usd' }),
  ...each('customer_id discount_code shipping_method customer_notes internal_notes', text()),
  ...each('due_date expires_at', time()),
  ...each('shipping_address billing_address', record()),
  ...each('discount_amount tax_amount shipping_amount tip_amount', MONEY),
  mode: text({ initial: 'live' }),
  line_items: list({ initial: [] }),
};

const LINE: Fields = {
  name: text({ initial: '' }),
  ...each('product_id sku', text()),
  ...each('unit_price discount_amount tax_amount', MONEY),
  quantity: number({ initial: 1 }),
  sort_order: MONEY,
};

const amount = (row: Body, field: string) => Number(row[field] ?? 0);

/** Skips the numbers that somebody has given by hand. */
function nextNumber(call: Call): string {
  const order_number = String(1000 + call.store.next(`order:${call.project}`));
  const taken = call.store.first('order', { under: call.project, where: { order_number } });
  return taken ? nextNumber(call) : order_number;
}

/** The sum of an order follows from its lines and amounts, and is worked out again whenever one changes. */
function withTotals(call: Call, fields: Body, old: Row | null): Body {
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
  return { ...fields, ...(line_items && { line_items }), order_number, subtotal, total_amount };
}

const RECORDS: Record<string, Fields> = {
  customers: {
    ...each('first_name last_name email phone company_name', text()),
    status: text({ initial: 'active' }),
  },
  campaigns: {
    name: text({ required: true }),
    type: text({ initial: 'email' }),
    status: text({ initial: 'draft' }),
    subject: text(),
    scheduled_at: time(),
    audience_count: MONEY,
  },
  discounts: {
    code: text({ required: true }),
    type: text({ initial: 'percentage' }),
    value: MONEY,
    currency: text(),
    is_active: flag({ initial: true }),
    ends_at: time(),
  },
  'email-templates': {
    name: text({ required: true }),
    ...each('slug category subject', text()),
    is_active: flag({ initial: true }),
  },
  'seo-configs': each('page_type title canonical_url robots', text()),
  'social-accounts': {
    ...each('platform account_name', text()),
    is_connected: flag({ initial: false }),
    follower_count: MONEY,
  },
  pages: {
    title: text({ required: true }),
    slug: text(),
    status: text({ initial: 'draft' }),
    published_at: time(),
    body: record({ initial: {} }),
  },
  'blog-posts': {
    title: text({ required: true }),
    category: text(),
    status: text({ initial: 'draft' }),
    published_at: time(),
    body: record({ initial: {} }),
  },
  collections: { name: text({ required: true }), slug: text(), items: list({ initial: [] }) },
  navigations: { name: text({ required: true }), slug: text(), items: list({ initial: [] }) },
};

const business = (path: string) => `/projects/:project/${path}`;

const records = Object.entries(RECORDS).map(([path, fields]) =>
  collection({
    kind: path.replace('-', '_'),
    path: business(path),
    fields,
    filters: { status: is('status') },
    limit: ALL_ROWS,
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

const DEAL: Fields = {
  title: text({ required: true }),
  ...each('description pipeline_id stage_id customer_id source assigned_to', text()),
  amount: MONEY,
  currency: text({ initial: 'usd' }),
  expected_close_at: time(),
  status: text({ initial: 'open' }),
};

const deals = collection({
  kind: 'deal',
  path: business('sales/deals'),
  fields: DEAL,
  filters: { status: is('status') },
  limit: ALL_ROWS,
  complete: (call, fields, old) => {
    if (old || fields.pipeline_id) return fields;
    const pipeline = call.store.first('pipeline', { under: call.project });
    const stage = pipeline && call.store.first('pipeline_stage', { under: pipeline.id });
    return { ...fields, pipeline_id: pipeline?.id ?? null, stage_id: fields.stage_id ?? stage?.id ?? null };
  },
});

const close = (status: 'won' | 'lost') => (call: Call) =>
  call.store.change('deal', call.needBelow('deal', call.project, call.param('deal')).id, { status });

const publish = (kind: string) => (call: Call) => {
  const { id } = call.needBelow(kind, call.project, call.param('item')) as Row;
  return call.store.change(kind, id, { status: 'published', published_at: call.store.now() });
};

function overview(call: Call) {
  const under = call.project;
  const since = new Date(Date.now() - 30 * 86_400_000).toISOString();
  const recent = { under, where: { created_at: { above: since } } };
  const placed = call.store.list('order', { under, where: { ...recent.where, mode: 'live' } });
  const paid = placed.filter(({ payment_status }) => payment_status === 'paid');
  // Amounts of different currencies have no sum.
  const currency = call.store.first('business_config', { under })?.currency || 'usd';
  const earned = paid.filter((order) => (order.currency || 'usd') === currency);
  const revenue = earned.reduce((sum, order) => sum + amount(order, 'total_amount'), 0);
  const products = new Map<
    string,
    { product_id: string | null; name: string; units: number; revenue: number }
  >();
  for (const line of earned.flatMap((order) => order.line_items as Body[])) {
    const key = String(line.product_id ?? line.name);
    const known = products.get(key) ?? {
      product_id: (line.product_id as string) ?? null,
      name: String(line.name),
      units: 0,
      revenue: 0,
    };
    const units = amount(line, 'quantity');
    products.set(key, {
      ...known,
      units: known.units + units,
      revenue: known.revenue + units * amount(line, 'unit_price'),
    });
  }
  return {
    totals: {
      revenue,
      paid_orders: paid.length,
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

const changeSupport = (changes: (call: Call) => Body) => (call: Call) => {
  const { id } = call.needBelow('support_conversation', call.project, call.param('support'));
  return supportView(call.store.change('support_conversation', id, changes(call)));
};

function stages(call: Call) {
  const pipeline = call.needBelow('pipeline', call.project, call.param('pipeline'));

  return call.store
    .list('pipeline_stage', { under: pipeline.id, order: 'position asc' })
    .map(({ id, name, position }) => ({ id, name, position }));
}

export const businessRoutes: Routes = Object.assign(
  {
    [`POST ${business('sales/deals/:deal/win')}`]: close('won'),
    [`POST ${business('sales/deals/:deal/lose')}`]: close('lost'),
    [`GET ${business('sales/pipelines')}`]: (call: Call) =>
      call.store
        .list('pipeline', { under: call.project })
        .map(({ id, name, is_default }) => ({ id, name, is_default })),
    [`GET ${business('sales/pipelines/:pipeline/stages')}`]: stages,
    [`POST ${business('pages/:item/publish')}`]: publish('pages'),
    [`POST ${business('blog-posts/:item/publish')}`]: publish('blog_posts'),
    [`GET ${business('analytics/business/overview')}`]: overview,
    [`GET ${business('support/conversations')}`]: (call: Call) =>
      call.store
        .list('support_conversation', { under: call.project, order: 'updated_at desc' })
        .map(supportView),
    [`POST ${business('support/conversations/:support/assign')}`]: changeSupport((call) =>
      readNew({ assigned_to: text() }, call.body),
    ),
    [`POST ${business('support/conversations/:support/close')}`]: changeSupport(() => ({ status: 'closed' })),
  },
  single('business_config', CONFIG),
  single('business_settings', SETTINGS),
  collection({
    kind: 'product',
    path: business('products'),
    fields: PRODUCT,
    filters: { status: is('status') },
    limit: ALL_ROWS,
  }),
  collection({
    kind: 'variant',
    path: business('products/:product/variants'),
    under: { kind: 'product', segment: 'product' },
    fields: {
      name: text({ required: true }),
      option_values: record({ initial: {} }),
      price_amount: number(),
      sku: text(),
      track_inventory: flag({ initial: false }),
      quantity_on_hand: MONEY,
    },
    limit: ALL_ROWS,
  }),
  orders,
  deals,
  ...records,
);
