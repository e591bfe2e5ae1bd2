/*
 * Drives the scheduler through hours and days of fake time while its records go to real files in a
 * temporary home folder. The cloud, the sign-in, the daemon and the pages are mocks: a due turn
 * ends in a mocked `fetch`, which notes the request and the minute, and once the run is on file
 * the pages are told. Because files don't follow the fake clock, a test moves time first, then
 * waits for those announcements, and only then reads the store. The answers of the cloud and the
 * account are shared variables that a test changes midway.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { WorkspaceCronJob, WorkspaceGoal } from '@/common/records/workspace-agent';
import { CronScheduler, type SchedulePorts } from './cron-scheduler';
import {
  deleteCronJob,
  getCronJob,
  getGoal,
  saveCronJob,
  saveGoal,
  updateGoalStatus,
} from './schedule-store';

/**
 * Local hours and minutes. The dates below are built from local parts too, so the expected times
 * hold in whichever zone the tests run.
 */
const clock = () => new Date().toTimeString().slice(0, 5);

/** What the cloud was asked to begin, and when. */
let tasks: Record<string, unknown>[];
let status: number;
/**
 * Read only while `status` isn't 200. It keeps its value from test to test, so a test that checks
 * the words of a refusal sets it first.
 */
let refusal = '';
/**
 * Undefined means signed out: `createAgentTask` then gives up before `fetch`, so a failed run is
 * recorded while `tasks` doesn't grow.
 */
let authToken: string | undefined;
let userId: string;
/**
 * Notes every request, also refused ones and the PUT that marks a task as failed. Ids follow that
 * count, so after one refusal the next task is `task-2`.
 */
const cloud = vi.fn(async (url: string, { body, headers }: { body: string; headers: object }) => {
  tasks.push({ at: clock(), url, headers, ...JSON.parse(body) });
  return new Response(status === 200 ? JSON.stringify({ id: `task-${tasks.length}` }) : refusal, { status });
});
const times = () => tasks.map(({ at }) => at);

let home: string;
/**
 * The scheduler calls this after the store has written, so a test that has seen the call can read
 * the file.
 */
const told = vi.fn();
const daemon = vi.fn();
let scheduler: CronScheduler;
const signIn = vi.fn(async () => ({
  coreApiUrl: 'http://cloud',
  authToken,
  userId,
  bridgeDeviceId: 'mac',
}));
async function restart() {
  // Stops the old clocks first, or they would go on beside the new ones and turns would be counted
  // twice. The new scheduler knows only what the files hold.
  scheduler?.destroy();
  const emitToRenderers = told as SchedulePorts['emitToRenderers'];
  scheduler = new CronScheduler({ signIn, emitToRenderers, daemon: daemon as SchedulePorts['daemon'] });
  await scheduler.loadJobs('p');
}

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'schedule-'));
  // Node's `homedir()` follows HOME on POSIX systems and USERPROFILE on Windows, so both are set.
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
  vi.stubGlobal('fetch', cloud);
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  // Only these are faked. File access must go on in real time, or the store would never finish.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  // Months count from 0, so this is 5 May, 12:07. The odd minute tells turns at round times from
  // turns counted from creation.
  vi.setSystemTime(new Date(2026, 4, 5, 12, 7));
  told.mockClear();
  [tasks, status, authToken, userId] = [[], 200, 'bridge', 'jane'];
  await restart();
});
afterEach(() => {
  // Comes before the real timers return, as the fake `clearTimeout` is the one that knows these
  // timers.
  scheduler.destroy();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true, force: true });
});

const pass = (minutes: number) => vi.advanceTimersByTimeAsync(minutes * 60_000);
/** Recording takes files, which no advanced clock makes faster. */
const allRecorded = () =>
  vi.waitFor(() => expect(told.mock.calls.length).toBeGreaterThanOrEqual(tasks.length));
const recorded = (count: number) => vi.waitFor(() => expect(told).toHaveBeenCalledTimes(count));

/**
 * `createdAt` comes from the fake clock and is where the scheduler counts from, so set the time
 * before calling this. The unit is a plain string to let unknown ones through.
 */
const job = (intervalValue: number, intervalUnit: string, hour = 0): WorkspaceCronJob => ({
  id: 'news',
  projectId: 'p',
  name: 'News',
  agentMessage: 'Read them.',
  enabled: true,
  intervalValue,
  intervalUnit: intervalUnit as 'hours',
  hour,
  runHistory: [],
  createdAt: new Date().toISOString(),
  updatedAt: '',
});

/**
 * The 10 minutes are below SHORTEST_HEARTBEAT, so the turns are 30 minutes apart. Without an
 * `account`, the goal's owner is unknown until its first success.
 */
const goal: WorkspaceGoal = {
  id: 'g',
  projectId: 'p',
  name: 'Grow',
  description: 'More readers',
  successCriteria: '1000',
  agentMessage: '',
  heartbeatIntervalMinutes: 10,
  status: 'active',
  primaryTaskId: 'first',
  deviceId: null,
  createdAt: '',
  updatedAt: '',
  history: [],
};

// From 12:07, 30 minutes and 2 hours fall on round times, while 45 minutes and 5 hours count from
// creation. The rows without times can't be scheduled: zero, a fraction, an unknown unit, and a
// span beyond what a Date can hold.
test.each([
  [30, 'minutes', 100, ['12:30', '13:00', '13:30']],
  [45, 'minutes', 150, ['12:52', '13:37', '14:22']],
  [2, 'hours', 250, ['14:00', '16:00']],
  [5, 'hours', 660, ['17:07', '22:07']],
  [1, 'days', 1500, ['00:00']],
  [2, 'days', 6000, ['00:00', '00:00']],
  [0, 'minutes', 100, []],
  [1.5, 'hours', 100, []],
  [1, 'weeks', 100, []],
  [1e12, 'days', 100, []],
])(
  'a job of every %s %s begins at its times, also after a restart',
  async (value, unit, minutes, expected) => {
    await saveCronJob('p', job(value, unit));
    await restart();
    await pass(minutes / 2);
    await allRecorded();
    // Turns count from `createdAt`, not from the start of the app: for 45 minutes this restart is
    // at 13:22, and the next turn is still 13:37, not 14:07.
    await restart();
    await pass(minutes / 2);
    await allRecorded();
    expect(times()).toEqual(expected);
  },
);

test('a job of days begins at its hour, the first time on the day on which it was made', async () => {
  const turns = async (days: number, hour: number) => {
    tasks = [];
    vi.setSystemTime(new Date(2026, 4, 5, 12, 7));
    await saveCronJob('p', job(days, 'days', hour));
    await restart();
    await pass(3 * 24 * 60);
    await allRecorded();
    return times();
  };
  // 09:00 has passed on 5 May, so the turns are on 6, 7 and 8 May.
  expect(await turns(1, 9)).toEqual(['09:00', '09:00', '09:00']);
  // 15:00 is still to come on 5 May. The second turn is on 7 May, and the three days end before a
  // third.
  expect(await turns(2, 15)).toEqual(['15:00', '15:00']);
  // As jobs were kept when they all began at midnight.
  const { hour: _, ...old } = job(1, 'days');
  await saveCronJob('p', old as WorkspaceCronJob);
  expect(await getCronJob('p', 'news')).toMatchObject({ hour: 0 });
});

test('a job of every two days keeps to midnight when the clocks change', async () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  // 27 March. Berlin's clocks go forward on 29 March, so the midnights of 29 and 31 March are 47
  // hours apart; adding 48 hours would give 01:00.
  vi.setSystemTime(new Date(2026, 2, 27, 15));
  await saveCronJob('p', job(2, 'days'));
  await restart();
  await pass(5 * 24 * 60);
  await allRecorded();
  expect(times()).toEqual(['00:00', '00:00']);
});

test('what was due while the computer slept is done once it has its network back', async () => {
  await saveCronJob('p', job(1, 'hours'));
  await restart();
  await pass(1);
  // Moves the date without firing timers, as sleep does. The turn of 13:00 is noticed hours late,
  // so it waits another WAKING_MS, until 18:11. The hours missed after it aren't made up for, as
  // the next turn is reckoned from the present.
  vi.setSystemTime(new Date(2026, 4, 5, 18, 10));
  await pass(0.5);
  expect(times()).toEqual([]);
  await pass(1);
  expect(times()).toEqual(['18:11']);
  await recorded(1);
});

test('a run is kept with what came of it, and a job that was switched off or deleted has none', async () => {
  const news = job(1, 'hours');
  await saveCronJob('p', news);
  scheduler.scheduleJob(news);
  await pass(60);
  await recorded(1);
  expect(tasks[0]).toMatchObject({
    url: 'http://cloud/v1/ai-agent-tasks',
    headers: { Authorization: 'Bearer bridge' },
    project_id: 'p',
    task: '[Cron Job] News\n\nRead them.',
    is_primary: true,
    category: 'computer',
    device_id: 'mac',
    metadata: { cron_job_id: 'news' },
  });
  [status, refusal] = [500, '{"message": "No credit left."}'];
  await pass(60);
  await recorded(2);
  authToken = undefined;
  await pass(60);
  await recorded(3);
  // Three runs but two requests: the one refused with 500 was sent, the signed-out one wasn't.
  expect(tasks).toHaveLength(2);
  // The page still holds the job as it was.
  await saveCronJob('p', { ...news, name: 'Late news' });
  const kept = await getCronJob('p', 'news');
  expect([kept?.name, kept?.lastRunAt]).toEqual(['Late news', kept?.runHistory[0]?.startedAt]);
  const failed = (why: RegExp) => ({ status: 'failed', taskId: null, error: expect.stringMatching(why) });
  expect(kept?.runHistory).toMatchObject([
    failed(/^Failed to create agent task\. .* signed out/),
    failed(/^Failed to create agent task\. No credit left\.$/),
    { status: 'success', taskId: 'task-1' },
  ]);

  authToken = 'bridge';
  scheduler.scheduleJob({ ...news, enabled: false });
  await pass(120);
  expect(tasks).toHaveLength(2);
  await deleteCronJob('p', 'news');
  // Like a run still under way when its job is deleted: the request goes out, but `change` finds
  // no record and doesn't bring the file back.
  await scheduler.executeJob(news);
  expect([tasks.length, await getCronJob('p', 'news')]).toEqual([3, null]);
});

test.each([
  ['', 'Failed to create agent task'],
  ['null', 'Failed to create agent task'],
  ['{"error": {"message": "Token expired"}}', 'Failed to create agent task. Token expired'],
])('a run that the cloud refuses with %j says so in words', async (body, error) => {
  const news = job(1, 'hours');
  await saveCronJob('p', news);
  [status, refusal] = [502, body];
  await scheduler.executeJob(news);
  expect((await getCronJob('p', 'news'))?.runHistory).toMatchObject([{ status: 'failed', error }]);
});

test('a goal is followed up at once, then at its interval, and a restart changes nothing about that', async () => {
  await saveGoal('p', goal);
  scheduler.scheduleGoal(goal);
  await recorded(1);
  expect(tasks[0]).toMatchObject({ is_primary: false, primary_task_id: 'first' });
  expect(tasks[0]?.task).toMatch(
    /^\[Goal Heartbeat\] Grow\n\nObjective: More readers\n[\s\S]*\nHeartbeat #1\n/,
  );
  await pass(20);
  // It is 12:27 and the last success was at 12:07, within the 30 minutes, so the goal waits for
  // 12:37.
  await restart();
  await pass(9);
  expect(times()).toEqual(['12:07']);
  await pass(1);
  await recorded(2);

  // Closed for longer than an interval: its turn has come.
  scheduler.destroy();
  await pass(95);
  await restart();
  await recorded(3);
  expect(times()).toEqual(['12:07', '12:37', '14:12']);
  expect((await getGoal('p', 'g'))?.history.map(({ taskId }) => taskId)).toEqual([
    'task-3',
    'task-2',
    'task-1',
  ]);

  // What failed is tried again at the next start, not an interval later.
  authToken = undefined;
  await pass(30);
  await recorded(4);
  authToken = 'bridge';
  await restart();
  await recorded(5);
  expect(tasks).toHaveLength(4);

  // Paused behind the clock's back.
  await updateGoalStatus('p', 'g', 'paused');
  // Only the file says paused; the clock still runs. The next turn reads the goal again, finds it
  // inactive and takes itself off the schedule.
  await pass(30);
  await vi.waitFor(() => expect(scheduler.getStatus().jobCount).toBe(0));
  expect(tasks).toHaveLength(4);
});

test('a goal whose task was deleted rests, says why, and begins a new one once it is resumed', async () => {
  // The owner must be known for a 404 to count as deleted; otherwise whoever is signed in may just
  // not see the project.
  const own = { ...goal, account: 'jane' };
  await saveGoal('p', own);
  status = 404;
  scheduler.scheduleGoal(own);
  await recorded(1);
  const summary = expect.stringMatching(/deleted.* Resume/);
  expect(await getGoal('p', 'g')).toMatchObject({
    status: 'paused',
    history: [{ status: 'failed', summary }],
  });
  await pass(60);
  expect(tasks).toHaveLength(1);

  status = 200;
  // Losing its task emptied `primaryTaskId`, so the resumed goal opens with the full prompt as a
  // primary task, and the next turn goes on in `task-2`.
  scheduler.scheduleGoal((await updateGoalStatus('p', 'g', 'active'))!);
  await recorded(2);
  await pass(30);
  await recorded(3);
  expect(tasks.slice(1)).toMatchObject([
    { is_primary: true, task: expect.stringMatching(/^\[Goal\] Grow/) },
    { is_primary: false, primary_task_id: 'task-2' },
  ]);

  // Of a deleted project nothing is left at all.
  const news = { ...job(1, 'hours'), account: 'jane' };
  await saveCronJob('p', news);
  scheduler.scheduleJob(news);
  scheduler.unscheduleGoal('g');
  status = 404;
  // Three hourly turns would fit in here, but the first 404 takes the job off the schedule, so one
  // request is added.
  await pass(180);
  await recorded(4);
  expect(tasks).toHaveLength(4);
});

test('standing work rests while somebody else is signed in, and leaves no failures behind', async () => {
  await saveCronJob('p', job(1, 'hours'));
  await saveGoal('p', goal);
  await restart();
  await recorded(1);
  await pass(60);
  // The goal at 12:07, 12:37 and 13:07, and the job at 13:00. These successes also fix `jane` as
  // the owner of both.
  await recorded(4);
  userId = 'joe';
  signIn.mockClear();
  // Until 14:47 the goal is due three times and the job once. Each turn asks who is signed in and
  // stops there, recording nothing.
  await pass(100);
  // Each of the four turns reads its files before it asks who is signed in.
  await vi.waitFor(() => expect(signIn).toHaveBeenCalledTimes(4));
  userId = 'jane';
  await restart();
  await recorded(5);
  expect(tasks).toHaveLength(5);
  expect((await getCronJob('p', 'news'))?.runHistory).toHaveLength(1);
  expect((await getGoal('p', 'g'))?.history.every((beat) => beat.status === 'success')).toBe(true);
});

test('an agent of this computer does its turns here, and is left alone while it is still at one', async () => {
  let atWork = false;
  let started = true;
  // Answers three questions: where the project's folder is, whether a task's agent is active
  // (GET), and whether a new run started (POST).
  daemon.mockImplementation(async ({ path, method }) => {
    if (path === '/app-folders/project') return { ok: true, data: { path: '/shop' } };
    return { ok: true, data: method === 'GET' ? { active: atWork } : { started } };
  });
  const local = { ...goal, model: 'local:codex#gpt-5#' };
  await saveGoal('p', local);
  atWork = true;
  await scheduler.executeGoalHeartbeat(local);
  expect(tasks).toEqual([]);

  atWork = false;
  await scheduler.executeGoalHeartbeat(local);
  expect(tasks).toMatchObject([{ skip_agent_call: true, primary_task_id: 'first', model: 'codex' }]);
  expect(daemon).toHaveBeenLastCalledWith({
    path: '/tasks/task-1/run',
    method: 'POST',
    body: expect.objectContaining({
      agentType: 'codex',
      model: 'gpt-5',
      cwd: '/shop',
      sessionTaskId: 'first',
      // Nobody may be watching.
      origin: 'schedule',
    }),
  });

  // Nobody works on a task whose agent didn't start.
  started = false;
  await scheduler.executeGoalHeartbeat(local);
  // The task was already created when the agent failed to start, so a second request, a PUT, marks
  // it as failed.
  expect(tasks.at(-1)).toMatchObject({ url: 'http://cloud/v1/ai-agent-tasks/task-2', status: 'failed' });
  expect((await getGoal('p', 'g'))?.history.map(({ status }) => status)).toEqual(['failed', 'success']);
});
