/*
 * Runs the scheduler against a real HTTP server on this machine and against real time. The server
 * answers from `projects` and notes each request in `asked`, while the ports are mocks and two
 * variables, `token` and `user`, which a test changes to sign out or switch accounts. Schedules
 * with six cron fields fire every second, which lets a test see a firing without a fake clock.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type TriggerPorts, WorkflowTriggerScheduler } from './workflow-trigger-scheduler';

/** What the workflow service answers for each project; a number is a refusal. */
let projects: Record<string, unknown[] | number>;
let asked: string[];
const service = createServer((request, response) => {
  asked.push(`${request.method} ${request.url} ${request.headers.authorization}`);
  // The project id in the path picks the answer. A project that isn't set gives an empty list with
  // 200, so it counts as one without schedules, not as a failure.
  const answer = projects[/project\/(\w+)/.exec(request.url!)?.[1] ?? ''] ?? [];
  response.statusCode = typeof answer === 'number' ? answer : 200;
  response.end(JSON.stringify(answer));
});

let token: string | undefined;
let user: string;
const start = vi.fn<TriggerPorts['start']>();
const turn = vi.fn<TriggerPorts['turn']>();
const tellPages = vi.fn<TriggerPorts['tellPages']>();
let scheduler: WorkflowTriggerScheduler;

beforeAll(async () => {
  // Port 0 lets the system pick a free port, so the address can be set only once the server
  // listens.
  await new Promise<void>((done) => service.listen(0, '127.0.0.1', done));
  const { port } = service.address() as AddressInfo;
  vi.stubEnv('BRIMLET_WORKFLOW_SERVICE_BASE_URL', `http://127.0.0.1:${port}`);
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {});
});
afterAll(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  service.close();
});
beforeEach(() => {
  projects = {};
  asked = [];
  token = 'bridge';
  user = 'jane';
  // After this, start gives back no promise, and startInTurn needs one: a test in which something
  // fires has to set an answer first.
  start.mockReset();
  turn.mockReset().mockResolvedValue();
  scheduler = new WorkflowTriggerScheduler({
    bridgeToken: async () => token,
    account: () => user,
    turn,
    start,
    tellPages,
  });
  // Vitest calls this after each test. Without it, a schedule of every second would go on firing
  // into the mocks of the next one.
  return () => scheduler.destroy();
});

const schedule = (id: string, configuration: unknown, more: object = {}) => ({
  id,
  type: 'schedule',
  enabled: true,
  configuration,
  ...more,
});
const workflow = (id: string, triggers: object[], more: object = {}) => ({
  id,
  name: id.toUpperCase(),
  workflow_type: 'standard',
  status: 'ACTIVE',
  triggers,
  ...more,
});
const registered = () =>
  scheduler.getStatus().map((each) => `${each.triggerId} ${each.cronExpression} ${each.timezone}`);

test('the schedules of a project are those that are on, however they are written', async () => {
  // 'text' names no time zone and gets that of the computer, so the expected value has to be
  // worked out here.
  const zone = Intl.DateTimeFormat().resolvedOptions().timeZone;
  projects.p = [
    workflow('a', [
      schedule('nested', { schedule: { cron: '0 9 * * *', timezone: 'Asia/Tokyo' } }),
      schedule('text', JSON.stringify({ cron: '5 * * * *' })),
      schedule('off', { cron: '0 9 * * *' }, { enabled: false }),
      schedule('hook', { cron: '0 9 * * *' }, { type: 'webhook' }),
      schedule('empty', '{broken'),
      schedule('wrong', { cron: '99 9 * * *' }),
      schedule('nowhere', { cron: '0 9 * * *', timezone: 'Mars/Olympus' }),
    ]),
    workflow('b', [schedule('resting', { cron: '0 9 * * *' })], { status: 'INACTIVE' }),
    workflow('c', [schedule('half-written', { cron: '0 9 * * *' })], { status: 'DRAFT' }),
    { id: 'd', name: 'D' },
  ];
  await scheduler.syncAllTriggers('p');
  expect(registered()).toEqual(['nested 0 9 * * * Asia/Tokyo', `text 5 * * * * ${zone}`]);
  expect(asked).toEqual(['GET /workflow/project/p?includeDetails=true Bearer bridge']);
});

test('what is activated begins to run, what goes back to draft stops, and all others go on', async () => {
  start.mockResolvedValue(true);
  const other = workflow('b', [schedule('other', { cron: '* * * * * *' })]);
  const report = (status: string) => [
    other,
    workflow('a', [schedule('one', { cron: '0 9 * * *' })], { status }),
  ];
  projects.p = report('DRAFT');
  await scheduler.syncAllTriggers('p');
  // The first firing leaves a mark on 'other': registering it anew would put lastRunStatus back to
  // null.
  await vi.waitFor(() => expect(scheduler.getStatus()).toMatchObject([{ lastRunStatus: 'success' }]));
  for (const [status, count] of [
    ['ACTIVE', 2],
    ['DRAFT', 1],
  ] as const) {
    projects.p = report(status);
    scheduler.syncSoon();
    await vi.waitFor(() => expect(scheduler.activeCount).toBe(count), 5_000);
    expect(scheduler.getStatus()).toContainEqual(
      expect.objectContaining({ triggerId: 'other', lastRunStatus: 'success' }),
    );
  }
});

test('the sync asked for last decides, and a service that fails takes no schedule away', async () => {
  projects.p = [workflow('a', [schedule('one', { cron: '0 9 * * *' })])];
  projects.q = [workflow('b', [schedule('two', { cron: '0 9 * * *' })])];
  // Both begin before either answer is there. The later call raises lastSync, so the answer for q
  // is dropped and only 'one' stays.
  await Promise.all([scheduler.syncAllTriggers('q'), scheduler.syncAllTriggers('p')]);
  expect(registered()).toHaveLength(1);
  projects.p = 503;
  await scheduler.syncAllTriggers();
  // Without a token the sync returns before it clears anything, even though it names another
  // project.
  token = undefined;
  await scheduler.syncAllTriggers('q');
  expect(registered()[0]).toMatch(/^one /);
  token = 'bridge';
  // Now the change of project clears the schedules of p before the request is made, so the refusal
  // leaves none.
  projects.q = 503;
  expect(await scheduler.syncAllTriggers('q')).toMatch('503');
  expect(registered()).toEqual([]);
});

test('the schedules of a deleted project end with it, also when no page tells of that', async () => {
  projects.p = [
    workflow('a', [schedule('one', { cron: '* * * * * *' }), schedule('two', { cron: '0 9 * * *' })]),
  ];
  await scheduler.syncAllTriggers('p');
  projects.p = 404;
  // False makes the scheduler sync again after 500 ms. The 404 then reads as an empty list, which
  // also ends 'two', though it never fired.
  start.mockResolvedValue(false);
  await vi.waitFor(() => expect(scheduler.activeCount).toBe(0), 5_000);
});

test('a due workflow is started for its owner, and not again while it waits for its service', async () => {
  // Holds the resolver of the latest start, so the test decides how long the workflow waits.
  let started = (_isTaken: boolean) => {};
  start.mockImplementation(
    () =>
      new Promise((done) => {
        started = done;
      }),
  );
  const register = (cron: string) => scheduler.registerTrigger('a', 'of-a', 'Report', '', cron);
  register('* * * * * *');
  await vi.waitFor(() => expect(start).toHaveBeenCalled());
  // Whole seconds show that this is the time on the schedule, not the moment of firing.
  const due = expect.stringMatching(/:\d\d\.000Z$/);
  expect(start.mock.calls).toEqual([[{ workflowId: 'of-a', workflowName: 'Report', triggerId: 'a', due }]]);
  expect(scheduler.getStatus()).toMatchObject([{ lastRunStatus: 'success', enabled: true }]);
  expect(tellPages.mock.lastCall?.[0]).toMatchObject({ triggerId: 'a', workflowId: 'of-a' });

  // The wait is kept by trigger id, apart from the registration, so a new schedule for 'a' doesn't
  // lift it.
  register('0 9 * * *');
  scheduler.executeTrigger('a');
  expect(start).toHaveBeenCalledTimes(1);
  started(true);
  // The id is released some steps after the promise resolves, hence the repeated tries. They can't
  // start a third run, because the second stays pending.
  await vi.waitFor(() => {
    scheduler.executeTrigger('a');
    expect(start).toHaveBeenCalledTimes(2);
  });
  started(true);
  user = 'joe';
  // Lets the second run end first, so that only the changed account can hold back the next.
  await new Promise(setImmediate);
  scheduler.executeTrigger('a');
  expect(start).toHaveBeenCalledTimes(2);

  // The old schedule is taken away before the new one is parsed, so a faulty expression leaves
  // none.
  expect(register('every day')).toMatch('no schedule');
  expect(scheduler.activeCount).toBe(0);
});

test('nothing that is due is lost while other computers have their turn', async () => {
  const turns: (() => void)[] = [];
  turn.mockImplementation(() => new Promise((done) => turns.push(done)));
  start.mockResolvedValue(true);
  scheduler.registerTrigger('a', 'of-a', 'Report', '', '* * * * * *');
  // Two firings wait at once, because a trigger counts as starting only after its turn has come.
  await vi.waitFor(() => expect(turns.length).toBeGreaterThan(1), 5_000);
  expect(start).not.toHaveBeenCalled();
  for (const take of turns.splice(0, 2)) {
    take();
    // The first start has to end before the second takes its turn, or the second would be dropped
    // as already starting.
    await new Promise(setImmediate);
  }
  const [first, second] = start.mock.calls.map(([{ due }]) => Date.parse(due));
  expect(second! - first!).toBe(1_000);

  // The account is compared again after the turn, so a run still waiting is dropped. A third
  // firing may not have come yet, hence the optional call.
  user = 'joe';
  turns[0]?.();
  await new Promise(setImmediate);
  expect(start).toHaveBeenCalledTimes(2);
});
