/*
 * Checks that a record is made once when its creation is sent again for want of an answer, and
 * that a deliberate second one of the same words is still made. The tests share one computer with
 * its cloud and daemon. Faults put on that cloud drop requests, and the list is then read back
 * through the daemon to count what stands there.
 */
import { expect, test, vi } from 'vitest';
import { startComputer } from '@/test/computer';

const { cloud, account, daemon } = await startComputer();
vi.stubEnv('BRIMLET_WORKFLOW_SERVICE_BASE_URL', cloud.url);
const project = `/v1/projects/${account.project}`;

test.each<[what: string, list: string, body: Record<string, unknown>, at?: string]>([
  ['customer', `${project}/customers`, { first_name: 'Anna', email: 'anna@example.com' }],
  ['order', `${project}/orders`, { order_number: '17', line_items: [{ name: 'Mug', unit_price: 900 }] }],
  ['card', `${project}/work-items`, { title: 'Print the menu', description: 'On thick paper' }],
  ['decision', `${project}/architecture-decisions`, { title: 'Tea', context: 'Cold', decision: 'Boil' }],
  ['document', `${project}/documents`, { title: 'Recipes', markdown: 'Flour' }],
  ['app', '/v1/apps', { name: 'Bakery', type: 'web' }],
  ['task', '/v1/project-tasks', { title: 'Sell cakes' }],
  ['goal', `/v1/project-goals?projectId=${account.project}`, { title: 'Open a second shop' }],
  ['workflow', `/v1/workflows?project=${account.project}`, { name: 'Report' }, `${project}/workflows`],
])(
  'a new %s that is sent again for want of an answer stands there once',
  async (_, list, body, at = list) => {
    const make = () => daemon.page.post(at, body);
    // The first field of each body is what its rows are recognised by, so it must be one that the
    // list shows unchanged.
    const [name] = Object.keys(body) as [string];
    const ids = async () => {
      const rows: Record<string, unknown>[] = (await daemon.get(list)).body.data;
      return rows.flatMap((row) => (row[name] === body[name] ? [row.id] : [])).sort();
    };
    const lost = { method: 'POST', path: '*', drop: true, times: 1 };
    const made: unknown[] = [];

    // Only the answer is lost. Whoever then makes one more of the same words means another one.
    cloud.faults.add({ ...lost, carriesOut: true });
    // The fault is used up by the first round, which must end with one row. The second round meets
    // no fault and must add another, though the words are the same.
    for (const _again of [false, true]) {
      made.push((await make()).body.data.id);
      expect(await ids()).toEqual([...made].sort());
    }
    // The connection is gone for a while, just after the cloud has taken it or before that.
    for (const carriesOut of [true, false]) {
      cloud.faults.add({ ...lost, carriesOut });
      // This one also drops the search for the lost record, so the first attempt can't settle the
      // matter. The second fails at the search that comes before sending. Only the third, with the
      // faults gone, finds the record or makes it.
      cloud.faults.add({ path: '*', drop: true });
      expect([(await make()).status, (await make()).status]).toEqual([502, 502]);
      cloud.faults.remove();
      made.push((await make()).body.data.id);
      expect(await ids()).toEqual([...made].sort());
    }
  },
);

test('a card like one that was done since is another one, also where nobody heard that the first had arrived', async () => {
  const cards = `${project}/work-items`;
  const make = () => daemon.page.post(cards, { title: 'Fill the bottles', description: 'All of them' });
  cloud.faults.add({ method: 'POST', path: '*', drop: true, carriesOut: true, times: 1 });
  cloud.faults.add({ path: '*', drop: true });
  expect((await make()).status).toBe(502);
  cloud.faults.remove();
  const [first] = (await daemon.get(cards)).body.data;
  expect(first.title).toBe('Fill the bottles');
  // Title and description still match, and the comparison passes over `status`. Only the id, known
  // here since this change, keeps the card from being taken for the lost one.
  await daemon.page.patch(`${cards}/${first.id}`, { status: 'done' });
  expect((await make()).body.data.id).not.toBe(first.id);
});
