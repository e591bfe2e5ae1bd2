/*
 * Pins down the exact texts that the auth, payments and storage panels show, by calling their pure
 * helpers without rendering anything. The clock and, where dates or money are formatted, the
 * locale are passed in, so results don't depend on the machine's time or language. The cases sit
 * mostly on edges: missing fields, blank names, a time in the future, currencies without decimals
 * and folders with similar names.
 */
import { expect, test } from 'vitest';
import { objectAge, userAge } from '@/common/text/relative-time.pure';
import { initialOf, isVerified, providerRows, shortenMiddle } from './auth/auth-text.pure';
import { paymentCell } from './payments/payment-rows.pure';
import { listFolder } from './storage/objects.pure';

test('providers that the answer leaves out are shown with what holds for them', () => {
  const own = { id: 'github', clientId: 'x', credentials: 'own' };
  // Only github is in the answer, yet google comes first as shared and vercel last with none. The
  // slash that ends baseUrl must not be doubled in redirectUri.
  expect(providerRows({ providers: [own], baseUrl: 'https://a.test/auth/' })).toMatchObject([
    { id: 'google', credentials: 'shared', redirectUri: 'https://a.test/auth/callback/google' },
    own,
    { id: 'vercel', credentials: 'none' },
  ]);
  // The input has 30 characters; 11 from the front, the ellipsis and 10 from the end make exactly
  // 22.
  expect(shortenMiddle('abcdefghijklmnopqrstuvwxyz1234', 22)).toBe('abcdefghijk…uvwxyz1234');
});

test('a user is told by what is known', () => {
  // A name of blanks counts as missing, so the initial comes from the email. The text '1' means
  // verified, 'yes' does not.
  const users = [{ name: ' ', email: 'é@a.test', emailVerified: '1' }, { emailVerified: 'yes' }] as never[];
  expect(users.map((user) => [initialOf(user), isVerified(user)])).toEqual([
    ['É', true],
    ['?', false],
  ]);
});

/**
 * The fixed moment from which ages are counted. Five seconds after it, a file still reads "just
 * now" while a user gets a date; one second short of seven days is still "6d ago".
 */
const now = Date.parse('2026-03-10T12:00:00Z');
test.each([
  ['2026-03-10T11:58:30Z', '1m ago', '1m ago'],
  ['2026-03-10T12:00:05Z', 'just now', 'Mar 10, 2026'],
  ['2026-03-03T12:00:01Z', '6d ago', '6d ago'],
  ['2026-03-02T12:00:00Z', 'Mar 2, 2026', 'Mar 2, 2026'],
  [null, '—', '—'],
])('%s was %s for a file, %s for a user', (time, file, user) => {
  expect([objectAge(time, now, 'en-US'), userAge(time, now, 'en-US')]).toEqual([file, user]);
});

test.each([
  ['amount', { amount: 1250, currency: 'eur' }, '€12.50'],
  ['amount', { amount: 1250, currency: 'jpy' }, '¥1,250'],
  ['amount', { amount: 125000, currency: 'huf' }, 'HUF\u00a01,250'],
  ['amount_due', { amount_due: 5 }, '$0.05'],
  ['amount', { currency: 'eur' }, '—'],
  ['created', { created: 'soon' }, 'soon'],
  ['created', { created: null }, '—'],
  ['enabled_events', { enabled_events: ['a', 'b'] }, 'a, b'],
])('%s of %j reads %s', (column, row, text) => expect(paymentCell(column, row, 'en-US')).toBe(text));

test('a folder shows its own files and the folders in it', () => {
  // 'docs2/d.pdf' is there to catch a comparison that forgets the slash: it must not show up
  // inside 'docs/'.
  const objects = ['a.png', 'docs/b.pdf', 'docs/2024/c.pdf', 'docs2/d.pdf'].map((key) => ({ key }) as never);
  const seen = (folder: string) => {
    const { folders, files } = listFolder(objects, folder);
    return [folders, files.map(({ key }) => key)];
  };
  expect(seen('')).toEqual([['docs/', 'docs2/'], ['a.png']]);
  expect(seen('docs/')).toEqual([['2024/'], ['docs/b.pdf']]);
});
