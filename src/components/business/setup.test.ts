/*
 * Checks the rules behind the setup form and the profile editor on plain values, without rendering
 * a component or sending a request. Forms go through type choice and toggles and then into a
 * request body; profiles go through the first save or a later edit, which treat blank fields
 * differently. Currency codes and file sizes are checked on their own.
 */
import { expect, test } from 'vitest';
import { currencyProblem } from '@/src/components/records/money.pure';
import { CURRENCIES } from './business-catalogue';
import { fileSize } from './marketing-content';
import { firstProfile, settingsBody, withPart } from './profile-body.pure';
import { chooseType, configBody, EMPTY_SETUP, enabled, toggleFlag } from './setup-form.pure';

test('a type brings its usual capabilities until the user has chosen some', () => {
  const shop = chooseType(EMPTY_SETUP, 'retail');
  const names = (form: typeof shop) => enabled(form).map(({ key }) => key);
  expect(names(shop)).toEqual(['has_physical_products', 'has_inventory', 'has_shipping']);
  expect(names(chooseType(shop, 'digital'))).toEqual(['has_digital_products', 'has_digital_delivery']);

  // After one toggle the capabilities are the user's own, so another type leaves them alone. The
  // subtype survives choosing the same type again but not a change of type.
  const own = toggleFlag({ ...shop, business_subtype: 'books' }, 'has_tipping');
  expect(names(chooseType(own, 'digital'))).toEqual(names(own));
  expect(chooseType(own, 'retail').business_subtype).toBe('books');
  expect(chooseType(own, 'digital').business_subtype).toBe('');
  expect(configBody({ ...own, business_subtype: ' ' })).toMatchObject({
    business_type: 'retail',
    business_subtype: null,
    has_tipping: true,
    has_waitlist: false,
  });
});

test('every shop finds the money that it takes', () => {
  expect(CURRENCIES).toEqual(expect.arrayContaining(['usd', 'eur', 'ghs', 'ngn', 'aed', 'jpy']));
  expect(CURRENCIES.filter((code) => currencyProblem(code))).toEqual([]);
});

test('a profile is sent as it was filled in, and what was emptied is cleared', () => {
  // On a first save a blank field is left out; in the later edit below it is sent as null.
  expect(firstProfile({ tagline: ' Hi ', logo_url: ' ' }, { primary: '' }, {})).toEqual({ tagline: 'Hi' });
  const imported = { brand_colors: { primary: '#000000', accent: '#445566' } };
  expect(firstProfile({}, { primary: '#112233', text: ' ' }, imported)).toEqual({
    brand_colors: { primary: '#112233', accent: '#445566' },
  });
  // Unread, they would be replaced.
  expect(firstProfile({ tagline: 'Hi' }, { primary: '#112233' }, null)).toEqual({ tagline: 'Hi' });
  // Emptying the only colour ends in null for the whole group, while `id` and `updated_at` are not
  // sent at all.
  const brand_colors = withPart({ primary: '#112233' }, 'primary', '');
  const profile = { id: '1', updated_at: 'x', tagline: ' ', brand_colors, address: { city: 'Riga' } };
  expect(settingsBody(profile)).toEqual({ tagline: null, brand_colors: null, address: { city: 'Riga' } });
});

// 1536 / 1024 gives 1.5, and a size may arrive as a string.
test.each([
  [1023, '1023 B'],
  ['1536', '1.5 KB'],
  [5 * 1024 * 1024, '5.0 MB'],
  [null, '—'],
  [-1, '—'],
])('a file of %s bytes is %s', (bytes, text) => {
  expect(fileSize(bytes)).toBe(text);
});
