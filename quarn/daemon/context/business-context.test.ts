/*
 * Runs two fetchers against canned cloud answers, some well formed, some odd or failing, and
 * checks that a turn gets its sentence or sorted list, or nothing, but no error.
 */
import { expect, it } from 'vitest';
import { answeringCloud } from '@/test/answering-cloud';
import { fetchBusinessContext, fetchConnectedApps } from './business-context';

const answering = (data: unknown) => answeringCloud(() => ({ ok: true, status: 200, data }));
const down = { call: async () => Promise.reject(new Error('down')) } as never;

// Only a real `true` turns a flag on: the text 'true' and the number 1 name no feature, and a
// blank type gives no sentence even with a flag set.
it.each([
  [
    { business_type: 'restaurant', business_subtype: 'cafe', has_table_management: true, has_bookings: true },
    'This project is a restaurant (cafe) business with bookings, table management enabled.',
  ],
  [{ business_type: 'retail', has_tipping: 'true', has_quotes: 1 }, 'This project is a retail business.'],
  [{ business_type: ' ', has_services: true }, undefined],
  [null, undefined],
])('says of %j: %s', async (config, sentence) => {
  expect(await fetchBusinessContext(answering(config), 'p1')).toBe(sentence);
});

// `slack` and `SLACK` come out once, `state` is read as the status, and an entry without a name
// adds nothing.
it.each([
  [[{ id: '1', toolkit: 'gmail', status: 'ACTIVE' }], ['GMAIL']],
  [
    {
      connections: [
        { id: '1', toolkit_slug: 'slack' },
        { id: '2', toolkitSlug: 'SLACK' },
        { id: '3', slug: 'gmail' },
      ],
    },
    ['GMAIL', 'SLACK'],
  ],
  [
    {
      items: [
        { id: '1', slug: 'stripe', state: 'active' },
        { id: '2', slug: 'x', status: 'INITIATED' },
        { id: '3' },
      ],
    },
    ['STRIPE'],
  ],
  [{ weird: 1 }, []],
])('finds in %j the connected %j', async (answer, slugs) => {
  expect(await fetchConnectedApps(answering(answer), 'p1')).toEqual(slugs);
});

it('costs nothing without a project, and never a turn', async () => {
  expect(await Promise.all([fetchBusinessContext(down, undefined), fetchConnectedApps(down, 'p1')])).toEqual([
    undefined,
    [],
  ]);
  // Names t10 to t69 all have two digits, so sorting as text keeps their number order, and the cap
  // of 24 ends at T33.
  const many = Array.from({ length: 60 }, (_, i) => ({ id: `${i}`, slug: `t${i + 10}` }));
  expect((await fetchConnectedApps(answering(many), 'p1')).at(-1)).toBe('T33');
});
