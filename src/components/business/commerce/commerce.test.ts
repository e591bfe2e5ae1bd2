/*
 * Checks the rules by which the product and order forms turn typed text into what is sent, and how
 * a product is saved together with its variants. The form helpers are called directly and judged
 * by the problem or body they return. For saving, `daemonWith` puts a fake `quarnApi` on a stubbed
 * `window`, so that saveProduct runs in full while the test decides each reply and records the
 * requests. Amounts are typed as decimals and expected in cents.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Order, Product } from '@/common/records/commerce';
import { addressFields, addressText, emptyLine, orderBody, orderForm, orderProblem } from './order-form.pure';
import {
  parseOptions,
  productBody,
  productForm,
  productProblem,
  type VariantForm,
  variantBody,
  variantForm,
} from './product-form.pure';
import { saveProduct } from './save-product';

// The stubbed `window` is global, so it is removed after every test and none depends on the
// replies of an earlier one.
afterEach(() => {
  vi.unstubAllGlobals();
});

/**
 * A new product that is valid as it stands. Each case changes only what it is about, so a reported
 * problem can have no other cause.
 */
const form = (changes = {}) => ({ ...productForm(null, {}), name: 'Cup', ...changes });
const variant = (changes: Partial<VariantForm>): VariantForm => ({
  key: 'k',
  name: 'Large',
  options: 'size=L',
  price: '',
  sku: '',
  track_inventory: false,
  quantity: '',
  ...changes,
});

test('a product needs a name, a sound price and options that are pairs', () => {
  const problem = (changes: object, ...variants: VariantForm[]) => productProblem(form(changes), variants);
  expect(problem({}, variant({}))).toBeNull();
  expect(problem({ name: ' ' })).toBe('Name is required.');
  expect(problem({ price: '-1' })).toBe('Price cannot be negative.');
  // Three digits after the point could mean 1.25 or 1250, so the price is refused rather than
  // guessed. The same goes for the comma in a quantity, whereas a space between digits is accepted
  // and dropped: "1 250" is sent as 1250.
  expect(problem({ price: '1.250' })).toMatch(/no price/);
  expect(problem({}, variant({ quantity: '1,250' }))).toMatch(/no whole number/);
  expect(problem({}, variant({ quantity: '1 250' }))).toBeNull();
  expect(variantBody(variant({ quantity: '1 250' }), '')).toMatchObject({ quantity_on_hand: 1250 });
  expect(problem({}, variant({ options: 'large' }))).toMatch(/^Each variant/);
  expect(problem({ currency: 'Euro' })).toMatch(/no currency/);
  // A comma starts a new pair only if a key and "=" follow. So "1,5 kg" and "Red, dark" stay
  // whole, and the comma at the end of the line is dropped. A line break separates pairs too, and
  // only the first "=" splits one, which leaves "a=b" as the value of `fit`.
  expect(parseOptions('size = M, weight=1,5 kg, colour=Red, dark, \nfit=a=b')).toEqual({
    size: 'M',
    weight: '1,5 kg',
    colour: 'Red, dark',
    fit: 'a=b',
  });
});

/** Answers what is asked about the products of a project. */
function daemonWith(answer: (request: string, body: { name?: string }) => object) {
  // Succeeds with status 200 unless the answer says otherwise, since its fields are spread last.
  // The common start of the path is cut off, so the list of products itself becomes an empty path
  // and "POST " keeps its space.
  const fetch = async ({
    method = 'GET',
    path,
    body = {},
  }: {
    method?: string;
    path: string;
    body?: object;
  }) => ({
    ok: true,
    status: 200,
    ...answer(`${method} ${path.replace('/projects/p/products', '')}`, body),
  });
  vi.stubGlobal('window', { quarnApi: { fetch } });
}

test('after a variant has failed, saving again does nothing twice', async () => {
  const sent: string[] = [];
  let broken = true;
  daemonWith((request, { name = '' }) => {
    // The name tells the variants apart in the log. For requests without one, trim removes the
    // space that would be left at the end.
    sent.push(`${request} ${name}`.trim());
    if (broken && name === 'Small') return { ok: false, status: 400, error: { message: 'No.' } };
    // The id of the new product has to come back as "p1", because the paths of its variants are
    // built from it.
    return { data: { id: request.includes('variants') ? `v-${name}` : 'p1' } };
  });
  const variants = [variant({}), variant({ key: 's', name: 'Small' })];
  const first = await saveProduct('p', { id: null, form: form(), variants, removed: ['old'] });
  expect(first.reply).toMatchObject({
    ok: false,
    error: { message: expect.stringMatching(/“Small”: No\.$/) },
  });
  broken = false;
  // The draft that the first attempt returned is saved, not the original one. It carries what has
  // already been done, so the product, the deletion and "Large" are not sent again, and only
  // "Small" appears twice in the log.
  expect((await saveProduct('p', first.draft)).reply.ok).toBe(true);
  expect(sent).toEqual([
    'POST  Cup',
    'DELETE /p1/variants/old',
    'POST /p1/variants Large',
    'POST /p1/variants Small',
    'POST /p1/variants Small',
  ]);
});

test('of a variant’s options, those that somebody else has changed stay', async () => {
  const bodies: unknown[] = [];
  daemonWith((request, body) => {
    // Stands for the state at the time of saving: somebody has changed the size from L to XL since
    // the form was filled.
    if (request.startsWith('GET'))
      return { data: [{ id: 'v', option_values: { size: 'XL', colour: 'red' } }] };
    bodies.push(body);
    return { data: { id: 'v' } };
  });
  const stored = variantForm({ id: 'v', name: 'Large', option_values: { size: 'L', colour: 'red' } });
  // `stored` equals what the form would send, so the product itself has no changes and the
  // variant's body is the only one recorded.
  const draft = { id: 'p', stored: productBody(form()), form: form(), removed: [] };
  await saveProduct('p', { ...draft, variants: [{ ...stored, options: 'size=L, colour=blue' }] });
  // Only the colour differs from what the form was opened with, so blue replaces red. The L still
  // in the form is no edit and does not undo the XL.
  expect(bodies).toEqual([{ option_values: { size: 'XL', colour: 'blue' } }]);
});

test('an order is sent with what it comes to, to the cent', () => {
  const placed = orderForm(null, 'EUR');
  expect(orderProblem(placed, null)).toBe('An order number is required.');
  const values = { ...placed.values, order_number: ' 7 ', due_date: '2026-03-05', shipping_amount: '4.90' };
  expect(orderProblem({ ...placed, values }, null)).toMatch(/^Add at least one line item/);
  // The untouched line "a" is neither a problem nor sent. "Bag" has a name only and goes out with
  // price 0 and quantity 1. "3.0" counts as the whole number 3, unlike the spellings refused
  // below.
  const lines = [
    emptyLine('a'),
    { ...emptyLine('b'), name: 'Cup', price: '1.15', quantity: '3.0', discount: '0.10', tax: '0.07' },
    { ...emptyLine('c'), name: 'Bag', quantity: '' },
  ];
  const order = { ...placed, values, lines, shipping: { ...placed.shipping, city: 'Riga' } };
  expect(orderProblem(order, null)).toBeNull();
  expect(orderProblem({ ...order, lines: [{ ...lines[1]!, price: 'ten' }] }, null)).toMatch(/“ten”/);
  expect(orderProblem({ ...order, values: { ...values, currency: 'Euro' } }, null)).toMatch(/“Euro”/);
  for (const quantity of ['1,000', '1.000', 'three', '0', '-3'])
    expect(orderProblem({ ...order, lines: [{ ...lines[1]!, quantity }] }, null)).toContain(`“${quantity}”`);
  // The goods of 3.35, the tax of 0.07 and the shipping of 4.90 can be given away, and no more than that.
  const lowered = (discount_amount: string) => ({ ...order, values: { ...values, discount_amount } });
  expect(orderProblem(lowered('8.32'), null)).toBeNull();
  expect(orderProblem(lowered('8.33'), null)).toMatch(/^The discounts are higher/);
  // The goods are 3 × 115 − 10 = 335 cents; with 7 of tax and 490 of shipping that makes 832. The
  // number loses its spaces, the day becomes midnight UTC, and the billing address follows the
  // shipping address.
  expect(orderBody(order, null, 'test')).toMatchObject({
    mode: 'test',
    order_number: '7',
    currency: 'eur',
    customer_id: null,
    due_date: '2026-03-05T00:00:00.000Z',
    shipping_address: { city: 'Riga' },
    billing_address: { city: 'Riga' },
    subtotal: 335,
    tax_amount: 7,
    total_amount: 832,
    line_items: [
      { name: 'Cup', unit_price: 115, quantity: 3, discount_amount: 10, tax_amount: 7, sort_order: 0 },
      { name: 'Bag', unit_price: 0, quantity: 1, sort_order: 1 },
    ],
  });
});

test('a placed order that is saved again stays as it is', () => {
  const order = {
    id: 'o',
    order_number: '7',
    currency: 'eur',
    subtotal: 335,
    tax_amount: 7,
    expires_at: '2026-03-05T17:30:00.000Z',
  } as unknown as Order;
  // The currency passed in is only a default: the order's own "eur" wins over "usd". The expiry
  // also keeps its 17:30 instead of falling back to midnight, because its day was not changed.
  const body = orderBody(orderForm(order, 'usd'), order);
  const { expires_at } = order;
  // Also one that an agent has stored without the price of its goods.
  const odd = { ...order, subtotal: null, discount_amount: 50 } as unknown as Order;
  expect(orderProblem(orderForm(odd, 'usd'), odd)).toBeNull();
  expect(body).toMatchObject({ currency: 'eur', tax_amount: 7, shipping_address: null, expires_at });
  // Neither the lines nor the sums are sent for a placed order, so saving it cannot recalculate
  // what was agreed.
  expect(['mode', 'line_items', 'subtotal', 'total_amount'].filter((key) => key in body)).toEqual([]);
  const cup = { id: 'p', name: 'Cup', price_amount: 1999, price_currency: 'eur' } as unknown as Product;
  expect(productForm(cup, { currency: 'usd' })).toMatchObject({ price: '19.99', currency: 'eur' });
});

test('an address is shown with all its parts, also with those that an agent has named itself', () => {
  expect(addressText({ country: 'Latvia', city: 'Riga', line1: 'Quay 1', line2: ' ' })).toBe(
    'Quay 1, Riga, Latvia',
  );
  // None of `street` and `zip` is a part that the form knows by name, and the zip is a number.
  // Both must survive the way into the form and back, and each needs a field that shows it.
  const own = { street: 'Quay 1', zip: 1050, city: 'Riga' };
  expect(addressText(own)).toBe('Quay 1, 1050, Riga');
  const order = { id: 'o', shipping_address: own } as unknown as Order;
  const form = orderForm(order, 'eur');
  expect(addressText(orderBody(form, order).shipping_address as typeof own)).toBe('Quay 1, 1050, Riga');
  const { shipping } = form;
  expect(addressFields(shipping).map(({ key }) => shipping[key])).toEqual(
    expect.arrayContaining(['Quay 1', '1050', 'Riga']),
  );
  expect(addressText(null)).toBe('');
});
