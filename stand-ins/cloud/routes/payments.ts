/*
 * Keeps a payment account per project and derives the rest from it and from the project's own
 * rows. `open` inserts the account with charges disabled, and visiting the address from
 * `accountLink` enables them. The mode of each environment is stored on the account. Lists in the
 * shape of a payment service's records are computed anew on each read from orders, products and
 * customers.
 */
import { oneOf, text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { notFound } from '@/stand-ins/cloud/failure';
import { readNew, required } from '@/stand-ins/cloud/fields';
import { notePage } from '@/stand-ins/cloud/pages/notes';
import { page } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';

/** Payments of a project's apps: an account in test mode whose records live here. */

const accountOf = (call: CloudCall, project = call.project) =>
  call.store.first('payment_account', { under: project });

type Mode = 'test' | 'live';
function modeOf(account: Row | undefined, environment: string): Mode {
  // A missing account, an account without modes and an environment that was never set all end in
  // `test`.
  const modes = account?.modes as Record<string, Mode> | undefined;
  return modes?.[environment] ?? 'test';
}

function overview(call: CloudCall) {
  const account = accountOf(call);
  const environment = (name: string) => {
    const mode = modeOf(account, name);
    // In test mode an account is enough to be ready; live mode also needs its charges enabled.
    return { mode, ready: Boolean(account) && (mode === 'test' || account?.charges_enabled === true) };
  };
  return { environments: { production: environment('production'), preview: environment('preview') } };
}

/**
 * Can be called again and again: an account that exists is returned unchanged and the body is not
 * read, so country and email count only at the first opening.
 */
function open(call: CloudCall, project = call.project): Row {
  const known = accountOf(call, project);
  if (known) return known;
  const fields = readNew({ country: text(), email: text() }, call.body);
  return call.store.insert('payment_account', project, { ...fields, charges_enabled: false, modes: {} });
}

function setMode(call: CloudCall) {
  const { environment, mode } = readNew(
    {
      environment: required(oneOf('production', 'preview')),
      mode: required(oneOf('test', 'live')),
    },
    call.body,
  );
  // Opens an account if there is none, so a mode can be set before payments were enabled. `open`
  // then looks in this same body for country and email.
  const account = open(call);
  // The modes are copied before one is replaced, since the column is written as a whole and the
  // other environment would lose its mode.
  const modes = { ...(account.modes as object), [environment]: mode };
  call.store.change('payment_account', account.id, { modes });
  // Live mode is stored even while charges are disabled. The answer only warns, and `overview`
  // reports the environment as not ready until they are enabled.
  const warnings = mode === 'live' && !account.charges_enabled ? ['live_not_ready'] : [];
  return { environment, mode, warnings };
}

const seconds = (iso: unknown) => Math.floor(Date.parse(String(iso)) / 1000);

/** Orders are kept in hundredths, charges are counted in the smallest coin there is: a yen has no smaller one. */
function smallestCoins({ total_amount, currency }: Row): number {
  const hundredths = Number(total_amount);
  try {
    const format = new Intl.NumberFormat('en', { style: 'currency', currency: String(currency) });
    // Shifts by the difference between the currency's decimal places and two. 500000 hundredths of
    // a yen become 5000, as a yen has no decimals; dollars stay as they are; a currency with three
    // places is multiplied by ten.
    return Math.round(hundredths * 10 ** ((format.resolvedOptions().maximumFractionDigits ?? 2) - 2));
  } catch {
    // `Intl` throws when the currency is not a well-formed code; the amount is then passed on in
    // hundredths so that one odd order does not spoil the list.
    return hundredths;
  }
}

/** The kinds of records that the payment service itself would hold, made from the project's own. */
const RESOURCES: Record<string, (call: CloudCall) => unknown[]> = {
  // Ids are the row's id behind a prefix, so a record keeps its id from one read to the next.
  payments: (call) =>
    paidOrders(call).map((order) => ({
      id: `pi_${order.id}`,
      amount: smallestCoins(order),
      currency: order.currency,
      status: 'succeeded',
      created: seconds(order.created_at),
    })),
  products: (call) =>
    call.store.list('product', { under: call.project, order: 'newest' }).map((product) => ({
      id: `prod_${product.id}`,
      name: product.name,
      active: product.status === 'active',
      description: product.description,
      created: seconds(product.created_at),
    })),
  // The store names this kind in the plural, unlike `order` and `product`.
  customers: (call) =>
    call.store.list('customers', { under: call.project, order: 'newest' }).map((customer) => ({
      id: `cus_${customer.id}`,
      name: [customer.first_name, customer.last_name].filter(Boolean).join(' '),
      email: customer.email,
      currency: null,
      created: seconds(customer.created_at),
    })),
  // These four kinds are known but have no records here, so they answer with an empty list; a kind
  // missing from the table gets a not-found answer in `resources`.
  subscriptions: () => [],
  invoices: () => [],
  webhooks: () => [],
  methods: () => [],
};

/**
 * Declared after `RESOURCES`, which works because the readers call it only when a request comes
 * in.
 */
const paidOrders = (call: CloudCall) =>
  call.store.list('order', {
    under: call.project,
    where: { payment_status: 'paid', mode: call.asked('mode') },
    order: 'newest',
  });

function resources(call: CloudCall) {
  const read = RESOURCES[call.param('kind')];
  if (!read) throw notFound('kind of payment record');
  return read(call).slice(0, call.window(100).limit);
}

function needAccount(call: CloudCall): Row {
  const account = accountOf(call);
  if (!account) throw notFound('payment account');
  return account;
}

function status(call: CloudCall) {
  // Charges, payouts and the open requirement all follow from one column, so they change together
  // once the account is onboarded.
  const ready = needAccount(call).charges_enabled === true;
  return { charges_enabled: ready, payouts_enabled: ready, requirements: ready ? [] : ['onboarding'] };
}

/** The address at which an account is completed; opening it is all that this server asks for. */
function accountLink(call: CloudCall) {
  // The secret is issued for the account's id, which `onboard` gets back as its owner. It lasts an
  // hour, and a project without an account gets none.
  const secret = call.store.issue('onboarding', needAccount(call).id, {}, 60 * 60 * 1000);
  return { url: `${call.cloud.url}/connect/payments/${secret}` };
}

function onboard(call: CloudCall) {
  const account = call.store.recognise('onboarding', call.param('secret'))?.owner;
  // A secret that is not recognised is answered with a page, not an error, because a person opens
  // this address in a browser.
  if (!account) return page(notePage('This link no longer works', 'Open the payment set-up again.'), 404);
  call.store.change('payment_account', account, { charges_enabled: true });
  return page(
    notePage('Payments are ready', 'This is a test account: no money moves. You can close this page.'),
  );
}

function accountSession(call: CloudCall) {
  const life = 60 * 60 * 1000;
  const client_secret = call.store.issue('payments', needAccount(call).id, {}, life);
  // `life` is in milliseconds, while the expiry is given in whole seconds.
  return { client_secret, expires_at: Math.floor((Date.now() + life) / 1000) };
}

export const cloudPaymentRoutes: CloudRoutes = {
  'GET /projects/:project/payments/overview': overview,
  'POST /projects/:project/payments/enable': (call) => {
    // Its result is not needed: `overview` reads the account again, so the answer looks the same
    // whether it is new or was there before.
    open(call);
    return overview(call);
  },
  'PATCH /projects/:project/payments/mode': setMode,
  'GET /projects/:project/payments/resources/:kind': resources,
  'POST /project-payment': (call) => ({ id: open(call).id, project_id: call.project }),
  'GET /project-payment/:project/status': status,
  'POST /project-payment/:project/account-link': accountLink,
  'POST /project-payment/:project/account-session': accountSession,
  'GET /connect/payments/:secret': { open: true, answer: onboard },
};
