/*
 * Checks that a workflow that is due on its schedule is started exactly once, whatever its
 * service, its network or other computers do meanwhile. One computer and one active workflow with
 * a schedule trigger are set up at the top, and the tests share them. Most tests count the runs
 * before and after `startOnSchedule`, so runs left by earlier tests do no harm. A table of cases
 * asks `untilOwnTurn` directly which computer goes first. The order matters at the end: the last
 * test switches the shared workflow off and leaves it so.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { Outbox } from '@/quarn/daemon/cloud/outbox';
import type { Fault } from '@/stand-ins/cloud/faults';
import { startComputer } from '@/test/computer';
import { startOnSchedule, untilOwnTurn } from './scheduled-start';

const { account, cloud, daemon } = await startComputer();
const { upstream, outbox } = daemon.daemon.parts;
vi.stubEnv('BRIMLET_WORKFLOW_SERVICE_BASE_URL', cloud.url);
const { id } = await account.page('POST /workflow', { project_id: account.project, name: 'Report' });
const trigger = await account.page(`POST /workflow/${id}/triggers`, { type: 'schedule' });
await account.page(`POST /workflow/${id}/activate`);
/**
 * Grows with each call, so no two calls share a due time: the first gives 00:01 on 1 January 1970,
 * the second 00:02. A repeated time with the same trigger would count as started already.
 */
let minutes = 0;
/** On its schedule once more. */
const dueAgain = () => ({
  workflowId: id,
  workflowName: 'Report',
  triggerId: trigger.id,
  due: new Date(++minutes * 60_000).toISOString(),
});
const runs = () => account.page(`GET /workflow/${id}/executions`);

test.each<Omit<Fault, 'id' | 'path'>>([{ status: 503 }, { drop: true }, { drop: true, carriesOut: true }])(
  'a workflow that is due is started once although its service answers %o',
  async (fault) => {
    const before = (await runs()).length;
    // Only one request is met by the fault, so a second attempt can get through.
    cloud.faults.add({ ...fault, method: 'POST', path: `/workflow/${id}/execute`, times: 1 });
    await startOnSchedule(outbox, dueAgain());
    expect(await runs()).toHaveLength(before + 1);
  },
);

test('what another computer has started isn’t started again, unlike what else is due at that time', async () => {
  const before = (await runs()).length;
  const due = dueAgain();
  const other = await account.page(`POST /workflow/${id}/triggers`, { type: 'schedule' });
  // A second outbox on the same upstream plays the other computer; it shares nothing else with
  // `outbox` here.
  const there = new Outbox(upstream);
  await startOnSchedule(there, due);
  await startOnSchedule(outbox, due);
  expect(await runs()).toHaveLength(before + 1);
  // Same minute, other trigger: this is a start of its own.
  await startOnSchedule(outbox, { ...due, triggerId: other.id });
  expect(await runs()).toHaveLength(before + 2);
  // Whether it runs already can't be found out.
  cloud.faults.add({ status: 500, method: 'GET', path: `/workflow/${id}/executions` });
  await startOnSchedule(outbox, dueAgain());
  // Has to go before `runs()`, which reads the very path that fails.
  cloud.faults.remove();
  expect(await runs()).toHaveLength(before + 3);
});

test.each([
  ['goes', 'the only one', { online: ['b'] }],
  ['goes', 'the first', { online: ['c', 'b'] }],
  ['goes', 'behind one that is away', { online: ['b'], away: ['a'] }],
  ['waits', 'the second', { online: ['b', 'a'] }],
  ['waits', 'away itself', { online: ['c'], away: ['b'] }],
  ['goes', 'not known', { online: ['a'] }],
  ['goes', 'unable to ask', undefined],
  ['goes', 'the project’s owner’s', { online: ['b'], owner: 'jane' }],
  ['waits', 'a colleague’s', { online: ['b'], owner: 'ada' }],
])('a computer %s when it is %s', async (does, _, known) => {
  const {
    online = [],
    away = [],
    owner,
  }: { online?: string[]; away?: string[]; owner?: string } = known ?? {};
  // Those online come first in the list, in the order given. With `c, b` it is still `b` that
  // goes, so the ids decide and not the places in the list.
  const computers = [...online, ...away].map((id) => ({ id, connected: online.includes(id) }));
  const call = async ({ path }: { path: string }) => {
    const data = path.includes('/devices/') ? computers : { id: 'p', user_id: owner };
    return (known ? { ok: true, status: 200, data } : { ok: false, status: 503 }) as never;
  };
  const turn = untilOwnTurn({ call }, { userId: 'jane', projectId: 'p', bridgeDeviceId: 'b' });
  // Promise steps that are ready run before `setImmediate`, so a turn that needs no real waiting
  // wins the race.
  const soon = new Promise((done) => setImmediate(done, 'waits'));
  expect(await Promise.race([turn.then(() => 'goes'), soon])).toBe(does);
});

test('after an outage the computers that have waited for its end take turns, too', async () => {
  const before = (await runs()).length;
  const devices = ['a', 'b'].map((id) => ({ id, connected: true }));
  const call = (async (request) =>
    request.path.includes('/bridge/devices/')
      ? { ok: true, status: 200, data: devices }
      : upstream.call(request)) as typeof upstream.call;
  cloud.faults.add({ status: 503, path: `/workflow/${id}*` });
  const due = dueAgain();
  // Requests up to here are left out of the count below.
  const { n: after = 0 } = cloud.requests.list().at(-1) ?? {};
  // Both computers start, but only the promise of `a` is kept; `b` goes on by itself.
  const [first] = devices.map(({ id: bridgeDeviceId }) =>
    startOnSchedule(new Outbox({ call }), due, { bridgeDeviceId }),
  );
  const refused = () => cloud.requests.list({ after, path: `/workflow/${id}` });
  // Each has asked for the workflow and its runs.
  await vi.waitFor(() => expect(refused().length).toBeGreaterThanOrEqual(4));
  cloud.faults.remove();
  await first;
  // Gives `b` time to start a second run, which the count would then show.
  await sleep(500);
  expect(await runs()).toHaveLength(before + 1);
});

test('one that is gone is told by its name', async () => {
  const refused = vi.fn();
  await startOnSchedule(new Outbox(upstream, refused), { ...dueAgain(), workflowId: 'gone' });
  // The doubled brackets demand exactly one call with one argument.
  expect(refused.mock.calls).toEqual([[expect.stringMatching('“Report” wasn’t started on its schedule: ')]]);
});

test('one that was switched off since this computer read its schedule isn’t started', async () => {
  const before = (await runs()).length;
  await account.page(`POST /workflow/${id}/deactivate`);
  await startOnSchedule(outbox, dueAgain());
  expect(await runs()).toHaveLength(before);
});
