/*
 * Pins down how text typed into a record form becomes a stored value, and how a stored value is
 * shown again. Amounts come first: they are held as whole hundredths, read by `toMinorUnits` and
 * written by `amountText` and `formatMoney`. Then come table cells, and the request body that a
 * form builds from its values and the existing record. Times depend on the computer's zone, so the
 * tests that need one set it themselves and put it back at the end.
 */
import { expect, test, vi } from 'vitest';
import { formatCellValue, inWords } from './cell-format.pure';
import { amountProblem, amountText, formatMoney, toMinorUnits } from './money.pure';
import {
  type FieldSpec,
  fromLocalTime,
  initialRecordValues,
  recordBody,
  toLocalTime,
  type Values,
  valuesProblem,
  withJsonBody,
} from './record-body.pure';

// Each row holds what is typed, the hundredths expected, and the text written from them. '.5'
// becomes 50 and comes back as '0.50'. The last row is the largest whole number that a JavaScript
// number is sure to hold exactly.
test.each<[string, number | null, string?]>([
  ['1.15', 115, '1.15'],
  ['19.99', 1999, '19.99'],
  ['.5', 50, '0.50'],
  ['-0.07', -7, '-0.07'],
  ['12,50', 1250, '12.50'],
  ['1.234,56', 123_456, '1234.56'],
  ['-1,234,567.89', -123_456_789, '-1234567.89'],
  ['1\u00a0234,50', 123_450, '1234.50'],
  ['20 000', 2_000_000, '20000.00'],
  ['1.234.56', null],
  // As this computer writes thousands. The other could mean two amounts, so it is asked for again.
  ['1,250', 125_000, '1250.00'],
  ['1.250', null],
  ['0,125', null],
  ['1e3', null],
  ['', null],
  ['90071992547409.91', 9_007_199_254_740_991, '90071992547409.91'],
])('the amount %s is %s hundredths', (typed, cents, again = '') => {
  // Rows without a third entry expect '' here, so they also check that an amount of null is
  // written as empty text.
  expect(toMinorUnits(typed)).toBe(cents);
  expect(amountText(cents)).toBe(again);
});

// A sign of another currency gets a message of its own, since the number itself was readable. A
// negative number is an amount, as '-0.07' is above, but no price.
test.each([
  ['6,50 €', '“6,50 €” is not in USD. Choose its currency, or write the price alone.'],
  ['-5 usd', '“-5 usd” is no price. Write it like 1250 or 12.50.'],
  ['1.250', '“1.250” is no price. Write it like 1250 or 12.50.'],
])('why %s is no price in dollars', (typed, problem) => {
  expect(amountProblem(typed, 'usd', 'price')).toBe(problem);
});

test('the sign of its own currency may stand beside an amount', () => {
  // Paired by position with `cents` below. The last three fail for different reasons: a sign of
  // another currency, a sign given twice, and a sign without a number.
  const typed = [
    '1.249,90 €',
    '1.249,90\u00a0€',
    '€12',
    'EUR 12.00',
    '12 eur',
    '-7,5 €',
    '$12',
    '12 €€',
    '€',
  ];
  const cents = [124_990, 124_990, 1200, 1200, 1200, -750, null, null, null];
  expect(typed.map((text) => toMinorUnits(text, 'eur'))).toEqual(cents);
  expect(toMinorUnits('89 kr', 'SEK')).toBe(8900);
  expect(toMinorUnits('1.250,50 kr.', 'DKK')).toBe(125050);
  expect(toMinorUnits('S/ 2,437.50', 'PEN')).toBe(243750);
  expect(toMinorUnits('S/. 2,437.50', 'PEN')).toBe(243750);
  expect(toMinorUnits('US$ 800.00', 'USD')).toBe(80000);
  expect(toMinorUnits('$.50', 'USD')).toBe(50);
  expect(toMinorUnits('S/ 12', 'USD')).toBeNull();
  // What `formatMoney` writes must be readable by `toMinorUnits` in the same locale, whatever
  // separators and signs that locale uses.
  expect(toMinorUnits(formatMoney(125050, 'USD', 'fr'), 'USD', 'fr')).toBe(125050);
  expect(toMinorUnits(formatMoney(125000, 'JPY', 'ja'), 'JPY', 'ja')).toBe(125000);
  // Full-width digits, comma and yen sign count like the plain ones. The yen has no smaller unit
  // in use, yet it is held in hundredths too, so 980 yen are 98000.
  expect(['１，９８０円', '９８０', '￥980'].map((text) => toMinorUnits(text, 'JPY'))).toEqual([
    198000, 98000, 98000,
  ]);
  expect(toMinorUnits('980円', 'EUR')).toBeNull();
  expect(toMinorUnits('$1,250', 'USD')).toBe(125000);
  // Text for right-to-left locales can hold invisible direction marks, which must not stop it from
  // being read back.
  expect(toMinorUnits(formatMoney(125050, 'SAR', 'ar'), 'SAR', 'ar')).toBe(125050);
  expect(toMinorUnits(formatMoney(125050, 'ILS', 'he'), 'ILS', 'he')).toBe(125050);
  // With no currency given, no sign can be its own, so even a well-written euro amount is refused.
  expect(toMinorUnits('12 €')).toBeNull();
});

test('an amount reads in its currency, and in a made-up one', () => {
  expect(formatMoney(123_456, 'USD', 'en')).toBe('$1,234.56');
  // Yen are usually written without decimals, but 1050 hundredths would lose half a yen that way,
  // so both digits are shown. The 120000 below leave no fraction and read ¥1,200.
  expect(formatMoney('1050', 'JPY', 'en')).toBe('¥10.50');
  expect(formatMoney(120_000, 'JPY', 'en')).toBe('¥1,200');
  expect(formatMoney(1200, 'KWD', 'en')).toBe('KWD\u00a012.00');
  // `Intl.NumberFormat` throws on a currency code that isn't three letters long, so such a name is
  // set behind the plain number.
  expect(formatMoney(900, 'SHELLS', 'en')).toBe('9.00 SHELLS');
  expect(formatMoney(null, 'USD', 'en')).toBe('—');
});

test('a cell shows what a value means and keeps the whole of it', () => {
  // With `true` as the third argument, a time without a zone is read as local time. Without it,
  // the same text is read as universal time, which is why 9:30 turns into 10:30 in Zurich further
  // down.
  const cell = (value: unknown) => formatCellValue(value, 'en', true);
  expect(cell(undefined)).toEqual({ text: '—', title: '', muted: true });
  expect(cell(false)).toMatchObject({ text: '✗', title: 'false' });
  expect(cell(20260305)).toMatchObject({ text: '20260305' });
  // The dot before AM stands for whichever space the runtime's locale data puts there, plain or
  // narrow.
  expect(cell('2026-03-05T09:30:00')).toMatchObject({
    text: expect.stringMatching(/^Mar 5, 2026, 9:30.AM$/),
    title: '2026-03-05T09:30:00',
  });
  // There is no month 99, so the text is shown as it came instead of as an invalid date.
  expect(cell('2026-99-05T09:30:00Z').text).toBe('2026-99-05T09:30:00Z');
  // 2:30 didn't exist in Zurich on that day, and a local `Date` would move it to 3:30; the cell
  // must still show what was stored. With +02 the moment is 00:30 universal time, before the
  // change, so the clock there showed 1:30.
  vi.stubEnv('TZ', 'Europe/Zurich');
  // That night the clocks went from two to three.
  expect(cell('2026-03-29 02:30:00').text).toMatch(/2:30.AM$/);
  expect(cell('2026-03-29 02:30:00+02').text).toMatch(/1:30.AM$/);
  // The cloud's own are universal time, and show as they can be edited.
  expect(formatCellValue('2026-03-05T09:30:00', 'en').text).toMatch(/10:30.AM$/);
  vi.unstubAllEnvs();
  const long = { text: 'x'.repeat(80) };
  // 59 characters and the ellipsis make 60. In the next case the 59th unit would be the first half
  // of an emoji, which takes two, so only the 58 letters are kept.
  expect(cell(long)).toMatchObject({ text: expect.stringMatching(/^.{59}…$/), title: JSON.stringify(long) });
  // Half an emoji would be a question mark.
  expect(cell(`${'x'.repeat(58)}🍰🍰`).text).toBe(`${'x'.repeat(58)}…`);
  expect(inWords('cloud_-kitchen')).toBe('Cloud kitchen');
});

test('an editor sends what was filled in, or what changed', () => {
  const fields = [{ key: 'name' }, { key: 'count', type: 'number' }, { key: 'on', type: 'boolean' }] as const;
  // In a new record, empty fields are left out, but a boolean that nobody touched is sent as
  // false.
  expect(recordBody(fields, initialRecordValues(fields, null), null)).toEqual({ on: false });
  expect(recordBody(fields, { name: 'A', count: '3', on: '' }, null)).toEqual({
    name: 'A',
    count: '3',
    on: false,
  });
  const existing = { name: 'A', count: 3, on: true };
  const values = initialRecordValues(fields, existing);
  // Against an existing record only differences are sent, so untouched values give an empty body.
  // A name that was emptied is a difference and goes out as '', whereas in a new record it would
  // be left out.
  expect(recordBody(fields, values, existing)).toEqual({});
  expect(recordBody(fields, { ...values, name: '', on: 'false' }, existing)).toEqual({ name: '', on: false });
  // On most computers of this world a comma begins the fraction.
  expect(recordBody(fields, { count: '12,5' }, existing)).toMatchObject({ count: '12.5' });
  // A separator followed by three digits could mark thousands or a fraction, so both '1.250' and
  // '1,250' are refused here, although an amount accepts the second. The same shape passes below
  // as '1.125', because the record already holds that number.
  const problems = ['12,5', '.5', '1.250', '1,250', 'ten', '3,'].map((count) =>
    valuesProblem(fields, { count }, null),
  );
  expect(problems.map(Boolean)).toEqual([false, false, true, true, true, true]);
  expect(valuesProblem(fields, { count: '1.125' }, { count: 1.125 })).toBeNull();
  // What can't be left out is asked for by its name, unless it was stored without it.
  const titled: FieldSpec[] = [
    { key: 'deal_title', required: true },
    { key: 'stage', type: 'select', required: true },
  ];
  // The three cases are a new record, one stored with a title, and one stored without. A blank
  // counts as missing. The stage is missing in all of them, but only the first problem is told,
  // and the last record had no stage before either.
  const untitled = [null, { deal_title: 'A' }, { deal_title: null }].map((existing) =>
    valuesProblem(titled, { deal_title: ' ' }, existing),
  );
  expect(untitled).toEqual(['Deal title is required.', 'Deal title is required.', null]);
  // The unit depends on the other values: '%' may stand beside the number only while `of` is
  // filled in. A unit without a number is refused even then.
  const share: FieldSpec[] = [{ key: 'share', type: 'number', unit: ({ of }) => (of ? '%' : '') }];
  expect(recordBody(share, { share: '12,5 %', of: 'all' }, null)).toEqual({ share: '12.5' });
  const shares: Values[] = [{ share: '10%', of: 'all' }, { share: '10%' }, { share: '%', of: 'all' }];
  expect(shares.map((values) => valuesProblem(share, values, null) === null)).toEqual([true, false, false]);
  // What another field makes wrong is refused, too, unless it was stored so.
  const problem = ({ cents, value }: Values) => (cents === 'yes' && value === '1.5' ? 'No.' : null);
  // `problem` sees all values of the form. Changing `cents` alone makes the untouched value wrong,
  // so the first check refuses it; in the second, both are as stored, and the record can still be
  // saved.
  const price: FieldSpec[] = [{ key: 'cents' }, { key: 'value', problem }];
  const changed = { cents: 'yes', value: '1.5' };
  expect(valuesProblem(price, changed, { cents: 'no', value: 1.5 })).toBe('No.');
  expect(valuesProblem(price, changed, { cents: 'yes', value: 1.5 })).toBeNull();
  expect(fromLocalTime(toLocalTime('2026-03-05T09:30:00.000Z'))).toBe('2026-03-05T09:30:00.000Z');
  // Zurich is an hour ahead of universal time on this day, so a mix-up of the two would show.
  vi.stubEnv('TZ', 'Europe/Zurich');
  // Saved again as it is shown, a time without a zone stays what it was.
  expect(toLocalTime('2026-03-05T09:30:00')).toBe('2026-03-05T10:30');
  // A year field passes through years like 0002 while it is being typed, and can run to five
  // digits. `Date` treats years below 100 and above 9999 specially, so these must survive the way
  // there and back, as must an empty field.
  for (const typed of ['0002-03-05T10:30', '20265-03-05T10:30', ''])
    expect(toLocalTime(fromLocalTime(typed))).toBe(typed);
  vi.unstubAllEnvs();
});

test('content is sent as an object, or stays as it is', async () => {
  // The sender hands back the body it was given, so the result shows what would have been sent. A
  // blank body is dropped; one that can't be used gives an error reply in place of the sender's.
  const sent = (record: object) => withJsonBody({ ...record }, async (body) => body);
  expect(await sent({ title: 'A', body: ' ' })).toEqual({ title: 'A' });
  expect(await sent({ body: '{"text": "Hi"}' })).toEqual({ body: { text: 'Hi' } });
  for (const [body, reason] of Object.entries({ '[1]': 'a JSON object', '{': 'valid JSON' }))
    expect(await sent({ body })).toMatchObject({ error: { message: expect.stringContaining(reason) } });
});
