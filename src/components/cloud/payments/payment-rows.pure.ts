/** The records of the payment service, as they read in a table. */
export type PaymentRecord = Record<string, unknown>;

/**
 * The order here is the order of the columns, and headings are made from these names by turning
 * underscores into spaces. Each name must be a field of the record, because paymentCell looks it
 * up directly.
 */
export const PAYMENT_COLUMNS = {
  payments: ['id', 'amount', 'currency', 'status', 'created'],
  products: ['id', 'name', 'active', 'description', 'created'],
  customers: ['id', 'name', 'email', 'currency', 'created'],
  subscriptions: ['id', 'customer', 'status', 'currency', 'created'],
  invoices: ['id', 'customer', 'status', 'amount_due', 'currency'],
  webhooks: ['id', 'url', 'status', 'enabled_events', 'created'],
  methods: ['id', 'name', 'active', 'created', 'updated'],
} as const;

export type PaymentResource = keyof typeof PAYMENT_COLUMNS;

const AMOUNTS = ['amount', 'amount_due', 'amount_received'];

/**
 * The column's name decides how a value reads: amounts as money, 'created' as a local date and
 * time, the rest as plain text.
 */
export function paymentCell(column: string, row: PaymentRecord, locale?: string): string {
  const value = row[column];
  // A row without a currency is read as US dollars: an amount_due of 5 becomes $0.05.
  if (AMOUNTS.includes(column)) return chargedAmount(value, String(row.currency || 'usd'), locale);
  // Number() would turn null and '' into 0 and true into 1, which would read as dates in 1970. NaN
  // sends them on to displayText instead, as it does a text like 'soon'.
  const seconds = value === null || value === '' || typeof value === 'boolean' ? Number.NaN : Number(value);
  if (column === 'created' && Number.isFinite(seconds))
    return new Date(seconds * 1000).toLocaleString(locale);
  return displayText(value);
}

/**
 * Calls itself for the items of an array, so ['a', null] reads "a, —".
 */
function displayText(value: unknown): string {
  if (value === null || value === undefined || value === '') return '—';
  if (typeof value === 'boolean') return value ? 'Yes' : 'No';
  if (Array.isArray(value)) return value.length > 0 ? value.map(displayText).join(', ') : '—';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/** Charges are counted in cents also where prices have none; only these currencies are counted otherwise. */
const PLACES = new Map([
  ...'BIF CLP DJF GNF JPY KMF KRW MGA PYG RWF VND VUV XAF XOF XPF'
    .split(' ')
    .map((code) => [code, 0] as const),
  ...'BHD JOD KWD OMR TND'.split(' ').map((code) => [code, 3] as const),
]);

function chargedAmount(amount: unknown, currency: string, locale?: string): string {
  const coins = amount === null || amount === undefined || amount === '' ? Number.NaN : Number(amount);
  // Missing, fractional or non-numeric amounts are shown as plain text, not as money.
  if (!Number.isSafeInteger(coins)) return displayText(amount);
  const places = PLACES.get(currency.toUpperCase()) ?? 2;
  try {
    const format = new Intl.NumberFormat(locale, {
      style: 'currency',
      currency,
      // Without cents where nobody writes them, but never rounded.
      maximumFractionDigits: places,
    });
    // Shifts the decimal point in text form, avoiding a floating-point division: 1250 becomes
    // '1250e-2' for EUR, '1250e-0' for JPY and '1250e-3' for KWD.
    return format.format(`${coins}e-${places}` as `${number}`);
  } catch {
    // Reached when Intl rejects the currency code; the bare count is shown beside the code.
    return `${coins} ${currency}`;
  }
}
