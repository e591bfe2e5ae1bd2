import { expect, it } from 'vitest';
import { fetchBusinessContext, fetchConnectedApps } from './business-context';

const answering = (data: unknown) => ({ call: async () => ({ ok: true, status: 200, data }) }) as never;
const down = { call: async () => Promise.reject(new Error('down')) } as never;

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

it.each([
  [[{ toolkit: 'gmail', status: 'ACTIVE' }], ['GMAIL']],
  [
    { connections: [{ toolkit_slug: 'slack' }, { toolkitSlug: 'SLACK' }, { slug: 'gmail' }] },
    ['GMAIL', 'SLACK'],
  ],
  [{ items: [{ slug: 'stripe', state: 'active' }, { slug: 'x', status: 'INITIATED' }, {}] }, ['STRIPE']],
  [{ weird: 1 }, []],
])('finds in %j the connected %j', async (answer, slugs) => {
  expect(await fetchConnectedApps(answering(answer), 'p1')).toEqual(slugs);
});

it('costs nothing without a project, and never a turn', async () => {
  expect(await Promise.all([fetchBusinessContext(down, undefined), fetchConnectedApps(down, 'p1')])).toEqual([
    undefined,
    [],
  ]);
  const many = Array.from({ length: 60 }, (_, i) => ({ slug: `t${i + 10}` }));
  expect((await fetchConnectedApps(answering(many), 'p1')).at(-1)).toBe('T33');
});
