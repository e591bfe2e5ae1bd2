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
let mainWindow: boolean;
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
  mainWindow = true;
  tellPages.mockClear();
  scheduler = new WorkflowTriggerScheduler({
    bridgeToken: async () => token,
    tellPages,
    hasMainWindow: () => mainWindow,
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
  await scheduler.syncAllTriggers('q');
  expect(registered()).toEqual([]);
});

test('a due trigger tells the pages, and starts its workflow itself only where no main window is', async () => {
  const register = (cron: string) => scheduler.registerTrigger('t', 'w', 'Report', 'standard', cron);
  register('* * * * * *');
  await vi.waitFor(() => expect(tellPages).toHaveBeenCalled(), 5_000);
  const [status] = scheduler.getStatus();
  expect(status).toMatchObject({ lastRunStatus: 'success', enabled: true });
  expect(tellPages.mock.lastCall?.[0]).toMatchObject({
    triggerId: 't',
    workflowId: 'w',
    workflowName: 'Report',
  });
  expect(asked).toEqual([]);
  mainWindow = false;
  await vi.waitFor(() => expect(asked).toContain('POST /workflow/w/execute?wait=false Bearer bridge'), 5_000);
  register('every day');
  expect(scheduler.activeCount).toBe(0);
});
