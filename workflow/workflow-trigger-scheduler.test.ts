import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { type TriggerPorts, WorkflowTriggerScheduler } from './workflow-trigger-scheduler';

/** What the workflow service answers for each project; a number is a refusal. */
let projects: Record<string, unknown[] | number>;
let asked: string[];
const service = createServer((request, response) => {
  asked.push(`${request.method} ${request.url} ${request.headers.authorization}`);
  const answer = projects[/project\/(\w+)/.exec(request.url!)?.[1] ?? ''] ?? [];
  response.statusCode = typeof answer === 'number' ? answer : 200;
  response.end(JSON.stringify(answer));
});

let token: string | undefined;
const tellPages = vi.fn<TriggerPorts['tellPages']>();
let scheduler: WorkflowTriggerScheduler;

beforeAll(async () => {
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
  tellPages.mockReset();
  scheduler = new WorkflowTriggerScheduler({
    bridgeToken: async () => token,
    tellPages,
  });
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
  triggers,
  ...more,
});
const registered = () =>
  scheduler.getStatus().map((each) => `${each.triggerId} ${each.cronExpression} ${each.timezone}`);

test('the schedules of a project are those that are on, however they are written', async () => {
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
    { id: 'c', name: 'C' },
  ];
  await scheduler.syncAllTriggers('p');
  expect(registered()).toEqual(['nested 0 9 * * * Asia/Tokyo', `text 5 * * * * ${zone}`]);
  expect(asked).toEqual(['GET /workflow/project/p?includeDetails=true Bearer bridge']);
});

test('the sync asked for last decides, and a service that fails takes no schedule away', async () => {
  projects.p = [workflow('a', [schedule('one', { cron: '0 9 * * *' })])];
  projects.q = [workflow('b', [schedule('two', { cron: '0 9 * * *' })])];
  await Promise.all([scheduler.syncAllTriggers('q'), scheduler.syncAllTriggers('p')]);
  expect(registered()).toHaveLength(1);
  projects.p = 503;
  await scheduler.syncAllTriggers();
  token = undefined;
  await scheduler.syncAllTriggers('q');
  expect(registered()[0]).toMatch(/^one /);
  token = 'bridge';
  projects.q = 503;
  expect(await scheduler.syncAllTriggers('q')).toMatch('503');
  expect(registered()).toEqual([]);
});

test('a due trigger is left to the first page that claims it, and starts its workflow itself when none does', async () => {
  const register = (id: string, cron: string) =>
    scheduler.registerTrigger(id, `of-${id}`, 'Report', '', cron);
  const claims: boolean[] = [];
  tellPages.mockImplementation(({ triggerId, timestamp }) => {
    for (let page = 0; page < 2; page++) claims.push(scheduler.claimFiring(triggerId, timestamp));
  });
  register('a', '* * * * * *');
  await vi.waitFor(() => expect(claims.slice(0, 2)).toEqual([true, false]), 5_000);
  expect(scheduler.getStatus()).toMatchObject([{ lastRunStatus: 'success', enabled: true }]);
  expect(tellPages.mock.lastCall?.[0]).toMatchObject({ triggerId: 'a', workflowId: 'of-a' });
  expect(register('a', 'every day')).toMatch('no schedule');
  expect(scheduler.activeCount).toBe(0);

  tellPages.mockReset();
  register('b', '0 9 * * *');
  scheduler.executeTrigger('b');
  await vi.waitFor(() => expect(asked).not.toEqual([]), 10_000);
  expect(asked).toEqual(['POST /workflow/of-b/execute?wait=false&trigger=b Bearer bridge']);
});
