import { expect, test } from 'vitest';
import { launchApp } from '@/test/launch-app';

test('an owner sets the business up, sells something and settles what is open', async () => {
  const app = await launchApp();
  const { page } = app;
  const account = await app.signUp();
  const { project, computer } = account;
  await fetch(`${app.cloud.url}/__dev/seed`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: 'ada@example.com' }),
  });
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('link', { name: 'Business', exact: true }).click();

  const press = (name: string) => page.getByRole('button', { name, exact: true }).press('Enter');
  const tab = (name: string) => page.getByRole('tab', { name }).press('Enter');
  const row = (name: string) => page.getByRole('row').filter({ hasText: name });
  await press('Set up Business');
  await press('Shop');
  await press('Continue');
  await page.getByRole('checkbox', { name: 'Tipping' }).press('Space');
  await press('Continue');
  await page.getByLabel('Tagline').fill('Cups for life');
  const primary = page.getByRole('textbox', { name: 'Primary', exact: true });
  await primary.fill('c0392b');
  await press('Review');
  // It says what is wrong, where that can be mended.
  const refusal = page.getByRole('contentinfo').getByText('“c0392b” is no colour.');
  await refusal.waitFor();
  await page.keyboard.press('ControlOrMeta+A');
  await page.keyboard.type('#c0392b');
  await refusal.waitFor({ state: 'detached' });
  await press('Review');
  await press('Finish setup');
  await page.getByRole('region', { name: 'Brand & contact' }).getByText('Cups for life').waitFor();
  const records = (path: string) => computer(`GET /quarn/projects/${project}/${path}`);
  expect(await records('business-config')).toMatchObject({ business_type: 'retail', has_tipping: true });

  await tab('Products');
  await press('Add product');
  await page.getByLabel('Name *', { exact: true }).fill('Mug');
  await page.getByLabel('Price', { exact: true }).fill('1.15');
  await press('Add variant');
  await page.getByLabel('Variant name').fill('Large');
  await page.getByLabel('Options').fill('size=L');
  await page.keyboard.press('Enter');
  await row('Mug').getByText('$1.15').waitFor();
  const mug = (await records('products')).find(({ name }: { name: string }) => name === 'Mug');
  expect(await records(`products/${mug.id}/variants`)).toMatchObject([{ option_values: { size: 'L' } }]);

  await tab('Orders');
  await press('New order');
  await page.getByLabel('Order number').fill('M-1');
  await page.getByLabel('Item', { exact: true }).pressSequentially('mug');
  // Enter leads on from an item: an order keeps what it holds once it is placed.
  await page.keyboard.press('Enter');
  await page.keyboard.type('3');
  await page.keyboard.press('Enter');
  await row('M-1').getByText('$3.45').waitFor();
  await row('M-1').getByRole('button', { name: 'Edit' }).press('Enter');
  await press('Mark as paid');
  await page.getByRole('dialog').getByText('paid', { exact: true }).waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });

  // What others change while a form is open stays beside what is changed there.
  const change = (method: string, path: string, body: object) =>
    computer(`${method} /quarn/projects/${project}/${path}`, body);
  const order = (await records('orders')).find(
    (each: { order_number: string }) => each.order_number === 'M-1',
  );
  await row('M-1').getByRole('button', { name: 'Edit' }).press('Enter');
  await press('Edit');
  await page.getByLabel('Internal note').fill('Fragile');
  await change('PATCH', `orders/${order.id}`, {
    status: 'shipped',
    shipping_address: { line1: 'Quay 1' },
  });
  await page.getByLabel('City').first().fill('Riga');
  // Half a date reads as none, and would clear the one that holds.
  const due = page.getByLabel('Due date');
  await due.fill('2027-03-05');
  await due.press('Delete');
  await press('Save changes');
  await page.getByText('“Due date” isn’t complete.').waitFor();
  for (const slip of ['20277-03-06', '0027-03-06']) {
    await due.fill(slip);
    await press('Save changes');
    await page.getByText('“Due date” needs a year of four digits.').waitFor();
  }
  await due.fill('2027-03-06');
  await press('Save changes');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  expect(await records(`orders/${order.id}`)).toMatchObject({
    status: 'shipped',
    internal_notes: 'Fragile',
    due_date: '2027-03-06T00:00:00.000Z',
    shipping_address: { line1: 'Quay 1', city: 'Riga' },
  });

  await tab('Products');
  await row('Mug').getByRole('button', { name: 'Edit' }).press('Enter');
  await change('PATCH', `products/${mug.id}`, { price_amount: 200, quantity_on_hand: 5 });
  await page.getByLabel('Category').fill('Kitchen');
  await press('Save changes');
  // The price may have changed behind the form already.
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  await row('Mug').getByText('$2.00').waitFor();
  expect(await records(`products/${mug.id}`)).toMatchObject({ quantity_on_hand: 5, category: 'Kitchen' });

  await tab('Overview');
  await press('Edit Brand & contact');
  await change('PUT', 'business-settings', { brand_voice: 'Warm', brand_colors: { accent: '#445566' } });
  await page.getByLabel('Tagline').fill('Cups for good');
  await page.getByLabel('Primary', { exact: true }).fill('#112233');
  await press('Save changes');
  await press('Edit Business basics');
  await change('PUT', 'business-config', { has_bookings: true });
  await page.getByLabel('Timezone').fill('Europe/Riga');
  await press('Save changes');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });
  expect(await records('business-settings')).toMatchObject({
    brand_voice: 'Warm',
    tagline: 'Cups for good',
    brand_colors: { primary: '#112233', accent: '#445566' },
  });
  expect(await records('business-config')).toMatchObject({ has_bookings: true, timezone: 'Europe/Riga' });

  await tab('Sales');
  // What was begun is there again, with the customer who was half entered on the way.
  await press('Add deal');
  await page.getByRole('combobox', { name: 'Customer' }).click();
  await page.getByRole('option', { name: '+ New customer…' }).click();
  await page.keyboard.type('Mia Berger');
  await page.keyboard.press('Escape');
  await press('Add deal');
  const customer = page.getByRole('group', { name: 'New customer' }).getByLabel('Name');
  await expect.poll(() => customer.inputValue()).toBe('Mia Berger');
  await customer.clear();
  await customer.fill('Mia Berg');
  await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).last().click();
  await press('Win');
  await row('cups for a café').getByText('won').waitFor();
  await tab('Support');
  await press('Manage Example: where is my order?');
  await press('Close');
  await row('where is my order?').getByText('closed').waitFor();
  await tab('Analytics');
  await page.getByText('$30.45').waitFor();
  // Of another project one sees the same.
  await account.page('POST /projects', { name: 'Second shop', organization_id: account.organization });
  await press('My first project');
  await page.getByRole('menuitem', { name: 'Second shop' }).press('Enter');
  await page.getByText('$0.00').first().waitFor();
  await app.quit();
});
