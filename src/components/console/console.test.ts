/*
 * Checks the plain functions behind the console and the app summaries by their return values, with
 * nothing rendered. Small builders make a run and an app in which nothing is going on, and a test
 * overrides just the fields it is about. No test depends on another, and the chart is given its
 * `now`, so the results don't vary with the clock.
 */
import { expect, test } from 'vitest';
import type { ConsoleAgent, ConsoleApp } from '@/common/daemon/console';
import { analysisSummary, serviceSummary } from '@/src/components/apps/app-summary.pure';
import {
  appStatusLine,
  askOf,
  consoleHeadline,
  planChart,
  stopPath,
  talkHref,
  watchedOf,
  watchList,
  workerLabel,
} from './console.pure';

const run = (runKey: string, fields: Partial<ConsoleAgent> = {}): ConsoleAgent => ({
  runKey,
  startedAt: 0,
  ...fields,
});
/**
 * Has no `kind`, so the status line takes the type from the app and says "hot reload"; the mobile
 * case below adds the kind itself.
 */
const server = { port: 8081, url: 'http://localhost:8081', adopted: false, script: 'dev' };
const app = (fields: Partial<ConsoleApp> = {}): ConsoleApp => ({
  appId: 'a',
  name: 'Shop',
  type: 'web',
  previewUrl: null,
  previewEmbedUrl: null,
  liveUrl: null,
  liveEmbedUrl: null,
  server: null,
  agent: null,
  idleReason: null,
  ...fields,
});

test('says in one sentence what goes on, and lists everybody at work', () => {
  const busy = app({ agent: run('1') });
  // One app has an agent, the other only a server, and one run has no app: each of the three
  // counts in the headline comes to 1.
  const payload = { apps: [busy, app({ server })], unattached: [run('2')] };
  expect(consoleHeadline(payload)).toBe(
    "1 being worked on · 1 running with nobody on it · 1 agent is on work that isn't one app.",
  );
  expect(consoleHeadline({ apps: [app()], unattached: [] })).toBe(
    'Nothing is running on this computer right now.',
  );
  // The idle app adds nothing to the counts, but two unattached runs are enough to keep "Nothing
  // is running" out.
  expect(consoleHeadline({ apps: [app()], unattached: [run('1'), run('2')] })).toBe(
    "2 agents are on work that isn't one app.",
  );
  // The check for no apps comes first, so the unattached run isn't mentioned.
  expect(consoleHeadline({ apps: [], unattached: [run('2')] })).toBe('This project has no apps yet.');
  expect(watchList(payload).map(({ run: { runKey }, app: on }) => [runKey, on?.name])).toEqual([
    ['1', 'Shop'],
    ['2', undefined],
  ]);
});

test('a question belongs to its run, or to the conversation that the run answers in', () => {
  const ask = (id: string, fields: object) => ({ id, type: 'text', createdAt: 0, ...fields });
  const asks = [ask('talk', { conversationId: 'c' }), ask('own', { runKey: '1' })];
  // 'talk' stands first and matches the conversation, yet 'own' wins, because the whole list is
  // searched by runKey before any conversation is compared.
  expect(askOf(asks, run('1', { conversationId: 'c' }))?.id).toBe('own');
  expect(askOf(asks, run('2', { conversationId: 'c' }))?.id).toBe('talk');
  // Neither side has a conversation. Without the test for a present conversationId, undefined
  // would equal undefined and the question would go to the wrong run.
  expect(askOf([ask('nobody', {})], run('3'))).toBeUndefined();

  const live = ['0', '1', '2'].map((key) => ({ run: run(key) }));
  const watched = (chosen?: string, open = asks) => watchedOf(live, open, chosen)?.run.runKey;
  // '2' is live and stays chosen. 'ended' isn't, so the first run with a question takes over,
  // which is '1'. Without questions the first in the list, '0', is left.
  expect([watched('2'), watched('ended'), watched(undefined, [])]).toEqual(['2', '1', '0']);
});

test('work of an unknown role is the Project Manager’s, unless an agent was asked for it directly', () => {
  expect(workerLabel(run('1', { role: 'web' }))).toBe('Web Engineer');
  expect(workerLabel(run('1', { role: 'gardener' }))).toBe('Project Manager');
  expect(workerLabel(run('1', { isOwnWork: true, role: 'gardener' }))).toBe('Agent');
});

test('a run is stopped, and read along, where it was started', () => {
  // The step wins over the conversation, and the slash in its id is encoded so that it stays one
  // part of the path.
  expect(stopPath(run('1', { subtaskId: 's/1', conversationId: 'c' }))).toBe('/project-tasks/s%2F1/stop');
  expect(stopPath(run('1', { conversationId: 'c' }))).toBe('/conversations/c/turn/stop');
  // Own work is stopped by its runKey, '2', while talkHref below opens the same run by its taskId,
  // '1'.
  expect(stopPath(run('2', { taskId: '1', isOwnWork: true }))).toBe('/tasks/2/run/stop');
  // A taskId alone doesn't lead to the task route; without isOwnWork the channel decides.
  expect(stopPath(run('1', { taskId: 't', channelId: 'h' }))).toBe('/project-channels/h/turn/stop');
  expect(stopPath(run('1'))).toBeNull();
  expect(talkHref('p', run('2', { taskId: '1', isOwnWork: true }))).toBe('/dashboard?taskId=1');
  expect(talkHref('p', run('1', { taskId: 't', channelId: 'h' }))).toBe('/projects/p/channel/h?task=t');
});

// The `as const` keeps each view a literal, as appStatusLine needs an AppView. In the mobile row
// "started by the agent" takes the place of the script 'dev'.
test.each([
  [app({ type: 'api-hono' }), 'local', 'api hono · not running'],
  [app({ server }), 'local', 'web :8081 · hot reload · dev'],
  [
    app({ type: 'mobile', server: { ...server, kind: 'mobile', adopted: true } }),
    'local',
    'mobile :8081 · simulator · started by the agent',
  ],
  [app({ liveUrl: 'https://shop.test' }), 'live', 'web · live is up'],
  [app(), 'preview', 'web · nothing on preview yet'],
] as const)('an app says where it runs (%#)', (given, view, line) => {
  expect(appStatusLine(given, view)).toBe(line);
});

test('the plan is drawn from its approval on', () => {
  // The Z fixes the times to UTC, so they don't shift with the time zone of the machine.
  const at = (clock: string) => `2026-03-05T${clock}:00Z`;
  const step = (startedAt: string | null, endedAt: string | null) => ({
    id: 'x',
    key: 'A-1',
    title: 'Step',
    role: null,
    startedAt,
    endedAt,
  });
  const now = Date.parse(at('12:00'));
  // No step is running, so the chart ends with the last one at 11:00 and not at `now`. From 10:00
  // that is one hour: a start at 10:30 lies at 50 percent, and 30 minutes fill the other 50.
  const done = planChart([step(at('10:30'), at('11:00')), step(null, null)], at('10:00'), now);
  expect(done.span).toBe(3_600_000);
  expect(done.bars).toMatchObject([
    { left: 50, width: 50, running: false },
    { width: 0, took: null },
  ]);
  // An unfinished step stretches the chart to `now`, 12:00. Of the two hours since the approval it
  // started after one and has taken one.
  const live = planChart([step(at('11:00'), null)], at('10:00'), now);
  expect(live.bars[0]).toMatchObject({ left: 50, width: 50, running: true, took: 3_600_000 });
  // With neither an approval nor a started step there is no point to measure from.
  expect(planChart([step(null, null)], null, now).span).toBeNull();
  // The step starts where the chart ends, at 100 percent. The least width of 1.5 is cut to the
  // room that is left, which is 0.
  expect(planChart([step(at('10:00'), at('10:00'))], at('09:00'), now).bars[0]).toMatchObject({ width: 0 });
});

test('an app without a page says what it does: what it gives back, else what its calls are about', () => {
  const operation = {
    summary: 'List orders',
    description: ' ',
    tags: ['default'],
    outputFields: ['avgOrderValue'],
  };
  // `service` is spread last, so a case can replace the tags, the note or the operations. The `as
  // never` lets these partial objects pass the type check.
  const told = (service: object, status = 'not_deployed') =>
    serviceSummary(
      { tags: [], note: null, description: null, operations: [operation, operation], ...service } as never,
      { status, failed: false },
    );
  // The same operation is given twice: both count as capabilities, but the chip appears once.
  expect(told({ framework: 'fastapi' })).toMatchObject({
    chips: ['Avg Order Value'],
    facts: '2 capabilities',
    state: { label: 'Ready to inspect' },
  });
  // Tags that differ only in case give one chip, and 'API' gives none.
  expect(told({ tags: [{ name: 'Orders' }, { name: 'orders' }, { name: 'API' }] }).chips).toEqual(['Orders']);
  expect(told({}).chips).toEqual(['List orders']);
  expect(told({}, 'error').state.label).toBe('Needs attention');
  expect(told({ operations: [] }, 'previewed').state.label).toBe('On the test site');
  expect(told({ operations: [], note: 'The app code is not on this computer.' })).toMatchObject({
    description: 'The app code is not on this computer.',
    state: { label: 'Needs setup' },
  });
  expect(analysisSummary(undefined).state.label).toBe('Not run yet');
  // Hides the run builder above within this test; here it is an analysis run with a single
  // artifact, hence "1 output".
  const run = { status: 'failed', workflowName: 'Margins', workflow: { description: '' }, artifacts: [1] };
  expect(analysisSummary(run as never)).toMatchObject({
    state: { label: 'Needs attention' },
    facts: '1 output',
  });
});
