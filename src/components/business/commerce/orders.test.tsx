// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import type { Order } from '@/common/records/commerce';
import { customerChoices } from './commerce-records';
import { OrderEditor } from './order-editor';

// Opens the editor on an older copy of an order while the API already answers with a newer one,
// and expects the newer one to be shown.
test('an order that is being edited says what others have changed of it', async () => {
  const opened = {
    id: 'o1',
    order_number: '7',
    payment_status: 'pending',
    subtotal: 900,
  } as unknown as Order;
  // The newer state differs in two ways, payment and shipping, so both a chosen word and a
  // worked-out sum can be checked.
  const now = { ...opened, payment_status: 'paid', shipping_amount: 450 };
  window.quarnApi = {
    fetch: async ({ path }: { path: string }) => ({
      ok: true,
      status: 200,
      data: path.endsWith('/o1') ? now : [],
    }),
  } as never;
  const nothing = () => {};
  render(<OrderEditor projectId="p" order={opened} mode="live" onClose={nothing} onSaved={nothing} />);
  // Subtotal 900 and shipping 450 make 1350 cents, so $13.50. The opened copy has no shipping
  // amount, so this sum can't come from it alone. Waiting for it also lets the fetch finish before
  // the payment is looked at.
  await screen.findByText('$13.50');
  expect(screen.getByLabelText('Payment').textContent).toBe('Paid');
});

test('an order has no sum while one of its numbers can’t be read', async () => {
  // getByLabelText throws when two fields match, so no editor of an earlier test may be left in
  // the document.
  cleanup();
  window.quarnApi = { fetch: async () => ({ ok: true, status: 200, data: [] }) } as never;
  const nothing = () => {};
  render(<OrderEditor projectId="p" order={null} mode="live" onClose={nothing} onSaved={nothing} />);
  // Typing appends to what a field holds, so it is cleared first. Without that, the later “2”
  // would be added to “1,5”.
  const type = async (label: string, text: string) => {
    await userEvent.clear(screen.getByLabelText(label));
    await userEvent.type(screen.getByLabelText(label), text);
  };
  await type('Item', 'Course');
  await type('Unit price', '100');
  await type('Quantity', '1,5');
  // getByText throws when nothing matches, so this line is a check even without expect.
  screen.getByText(/“1,5” is no whole number/);
  // A quantity cut down to 1 would give $100.00. No such sum may stand beside the complaint.
  expect(screen.queryByText(/\$100/)).toBeNull();
  await type('Quantity', '2');
  // 2 × $100 is $200.00, and it has to appear in two places. One place lagging behind would fail
  // the count.
  expect(screen.getAllByText('$200.00')).toHaveLength(2);
});

test('a product that is sold in another currency isn’t given away', async () => {
  cleanup();
  // Amounts count hundredths for yen too, though yen are shown without decimals: 98,000 is ¥980.
  // The two cups share a name and differ only in id, price and currency.
  const products = [
    { id: 'm', name: 'Manga', price_amount: 98_000, price_currency: 'jpy' },
    { id: 'c', name: 'Cup', price_amount: 90_000, price_currency: 'jpy' },
    { id: 'd', name: 'Cup', price_amount: 700, price_currency: 'eur' },
  ];
  const fetch = async ({ path }: { path: string }) => ({
    ok: true,
    status: 200,
    data: path.includes('products') ? products : [],
  });
  window.quarnApi = { fetch } as never;
  const nothing = () => {};
  render(
    <OrderEditor
      projectId="q"
      order={null}
      mode="live"
      defaultCurrency="eur"
      onClose={nothing}
      onSaved={nothing}
    />,
  );
  // The products arrive asynchronously, so typing waits until Manga is offered.
  await waitFor(() => expect(document.querySelector('option[value=Manga]')).not.toBeNull());
  await userEvent.type(screen.getByLabelText('Item'), 'Manga');
  screen.getByText('“Manga” is sold in JPY. Write what it costs in EUR.');
  const currency = screen.getByLabelText('Currency');
  await userEvent.clear(currency);
  await userEvent.type(currency, 'jpy');
  // Once the order's currency is that of the product, its own price is used: 98,000 becomes ¥980.
  expect(screen.getAllByText('¥980')).toHaveLength(2);
  // What somebody has written themselves stays.
  await userEvent.clear(screen.getByLabelText('Unit price'));
  // A comma works as decimal separator here: “6,50” is shown as €6.50 after the switch back to
  // eur.
  await userEvent.type(screen.getByLabelText('Unit price'), '6,50');
  await userEvent.clear(currency);
  await userEvent.type(currency, 'eur');
  expect(screen.getAllByText('€6.50')).toHaveLength(2);
  // Emptying the price gives up the handwritten one, so the request for a price in EUR returns.
  await userEvent.clear(screen.getByLabelText('Unit price'));
  screen.getByText('“Manga” is sold in JPY. Write what it costs in EUR.');
  await userEvent.clear(screen.getByLabelText('Item'));
  await userEvent.type(screen.getByLabelText('Item'), 'Cup');
  // Of two products with one name, the one in the order's currency counts: 700 gives €7.00 here,
  // and 90,000 gives ¥900 after the switch to jpy.
  expect(screen.getAllByText('€7.00')).toHaveLength(2);
  await userEvent.clear(currency);
  await userEvent.type(currency, 'jpy');
  expect(screen.getAllByText('¥900')).toHaveLength(2);
});

test('whoever leaves out the order number is led to its field', async () => {
  cleanup();
  window.quarnApi = { fetch: async () => ({ ok: true, status: 200, data: [] }) } as never;
  const nothing = () => {};
  render(<OrderEditor projectId="p" order={null} mode="live" onClose={nothing} onSaved={nothing} />);
  await userEvent.click(screen.getByRole('button', { name: 'Create order' }));
  screen.getByText('An order number is required.');
  // The message alone isn't enough: the focus must be in the field too. The pattern is fixed at
  // the start only, so the label may go on after these words.
  expect(document.activeElement).toBe(screen.getByLabelText(/^Order number/));
});

test('customers stand by their names where one is chosen, and those of one name are told apart', () => {
  const customer = (id: string, email: string | null, phone = '') => ({
    id,
    email,
    phone,
    first_name: 'Maria',
    last_name: 'Schmidt',
    company_name: null,
  });
  const one = customer('1', 'maria@shop.test');
  expect(customerChoices([one], '1', true)).toEqual([{ value: '1', label: 'Maria Schmidt' }]);
  // With several of one name, the email tells them apart, then the phone. The third has neither
  // and keeps the bare name.
  const two = [one, customer('2', null, '0351 2'), customer('3', null)];
  expect(customerChoices(two, '1', true).map(({ label }) => label)).toEqual([
    'Maria Schmidt (maria@shop.test)',
    'Maria Schmidt (0351 2)',
    'Maria Schmidt',
  ]);
  // Comparing by character codes would put Ö after Z. The expected order, Anna, Örjan, Zoe, needs
  // a comparison that knows letters with marks.
  const newestFirst = ['Zoe', 'Örjan', 'Anna'].map((first_name) => ({
    ...customer(first_name, null),
    first_name,
  }));
  expect(customerChoices(newestFirst, '', true).map(({ value }) => value)).toEqual(['Anna', 'Örjan', 'Zoe']);
});
