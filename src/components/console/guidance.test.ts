/*
 * Checks the words and choices of the command center against small hand-made payloads, plus the
 * labels for spend and usage. The payload tests spread their own fields over `EMPTY`, so what a
 * test sets is what the result comes from. Besides single results they pin down precedence: which
 * message wins when several apply, and what happens once the thing a card names has gone. Times
 * are passed in as fixed values, so the results don't depend on the day of the run.
 */
import { expect, test } from 'vitest';
import type { AgentUsage } from '@/common/agents/detection';
import type { ConsolePayload } from '@/common/daemon/console';
import { NO_WORK } from '@/common/records/task-work';
import {
  headlineWindow,
  observedLabel,
  remainingPercent,
  resetLabel,
  shortWindow,
} from '@/src/components/agents/usage-labels.pure';
import { stripSummary } from '@/src/components/shell/command-strip';
import {
  actOnGuidance,
  type ConsoleSession,
  commandCenterGuidance,
  hudSummary,
  sessionsOf,
} from './guidance.pure';
import { spendLine } from './spend-line.pure';

/**
 * Shared by several tests, so spread it into a new object rather than changing it in place.
 */
const EMPTY: ConsolePayload = {
  projectId: 'p',
  apps: [],
  asks: [],
  attention: [],
  activeTasks: [],
  handedOver: [],
  work: { waiting: 0, working: 0, handedOver: 0 },
  activities: [],
  unattached: [],
  note: null,
};
/**
 * The task title is the first choice for a run's label, so `run('1')` is expected to read "Task
 * 1".
 */
const run = (runKey: string): ConsoleSession => ({ runKey, startedAt: 0, taskTitle: `Task ${runKey}` });
const fine = { error: false, loading: false };

test('the strip tells runs, then what waits, then what goes on in the background', () => {
  // The runs are derived from the same payload that the strip gets, so the two can't disagree
  // within a case.
  const said = (feed: Partial<ConsolePayload>, state = fine) => {
    const payload = { ...EMPTY, ...feed };
    const { kind, label, attention } = stripSummary(payload, sessionsOf(payload), state);
    return [kind, label, attention];
  };
  const ask = { id: 'a', type: 'input', createdAt: 0 };
  // `as never` lets an object with just the fields needed here pass as a full activity.
  const deploy = { id: 'd', kind: 'deploy', status: 'running', title: 'Deploying' } as never;
  expect(said({})).toEqual(['idle', 'Nothing running', 0]);
  expect(said({ apps: [{ server: { port: 1 } }] as never })).toEqual(['idle', '1 app running', 0]);
  // The run takes the line, yet the open question still shows up in the count of 1.
  expect(said({ unattached: [run('1')], asks: [ask] })).toEqual(['one', 'Task 1', 1]);
  expect(said({ asks: [ask] })).toEqual(['attention', 'Waiting for you', 1]);
  // A background operation is told with its own title and the kind `many`, though no agent is
  // running.
  expect(said({ activities: [deploy] })).toEqual(['many', 'Deploying', 0]);
  expect(said({}, { error: true, loading: false })).toEqual(['attention', 'Your team can’t be reached', 1]);
  expect(hudSummary([run('1'), run('2')], 0).label).toBe('2 agents working');
});

test('a publish that failed waits for its owner until the app was published again', () => {
  const publish = (id: string, status: string, appId = 'shop') =>
    ({ id, kind: 'deploy', title: 'Publish app', appName: 'Shop', status, appId }) as never;
  const said = (...activities: never[]) => commandCenterGuidance({ ...EMPTY, activities }, [], fine);
  const failed = publish('1', 'failed');
  // The newer success belongs to another app, so it doesn't settle the failure of the shop.
  expect(said(publish('2', 'succeeded', 'blog'), failed)).toMatchObject({
    mode: 'act',
    title: 'Publishing Shop didn’t work',
    target: { kind: 'activity', id: '1' },
  });
  // Same kind and same app this time: the newest entry is the success, and the older failure no
  // longer counts.
  expect(said(publish('2', 'succeeded'), failed).title).toBe('Nothing waits for you');
  const setup = {
    id: '3',
    kind: 'setup',
    title: 'Set up mobile publishing',
    appName: 'Third',
    status: 'failed',
  };
  // Work other than a deploy is quoted by title, with the app at the end. It has no task or app id
  // here, which doesn't keep the failure from being told.
  expect(said(setup as never).title).toBe('“Set up mobile publishing” didn’t work for Third');
});

test('the status card names something of the payload that it was made from', () => {
  const task = {
    taskId: 't',
    title: 'Menu',
    status: 'todo',
    work: NO_WORK,
    subtaskTotal: 4,
    subtaskDone: 1,
  } as const;
  const guidance = commandCenterGuidance({ ...EMPTY, activeTasks: [task] }, [], fine);
  expect(guidance).toMatchObject({
    mode: 'ok',
    target: { kind: 'task', id: 't' },
    taskCount: 1,
    subtaskDone: 1,
    subtaskTotal: 4,
  });
  // A permission outranks a live run; without `decisions` this would be a card that says to wait.
  const asked = commandCenterGuidance(EMPTY, [run('1')], { ...fine, decisions: 1 });
  expect(asked).toMatchObject({ mode: 'act', title: 'Your permission is needed' });
  // With no feed and an error, the lost connection is told rather than a missing project.
  expect(commandCenterGuidance(null, [], { error: true, loading: false })).toMatchObject({
    mode: 'offline',
    target: { kind: 'retry' },
  });
});

test('the status card leads to what it names, and nowhere once that has gone', () => {
  const task = { taskId: 't', title: 'Menu', status: 'todo', subtaskTotal: 0, subtaskDone: 0 } as const;
  // The item's id differs from its task id, so a lookup that mixed up the two would fail below.
  const item = { ...task, id: 'task_review:t', kind: 'task_review', channelId: 'c' } as never;
  const feed = { ...EMPTY, asks: [{ id: 'a', type: 'input', createdAt: 0 }], attention: [item] };
  const done: unknown[] = [];
  // Makes a callback that records its name and argument, so `done` shows which actions ran, and in
  // what order.
  const note = (name: string) => (given?: object) => void done.push([name, given]);
  const act = (kind: 'ask' | 'attention' | 'task' | 'retry', id?: string) =>
    actOnGuidance(
      feed,
      { kind, id },
      {
        retry: note('retry'),
        prompt: note('prompt'),
        openAsk: note('ask'),
        openActivity: note('activity'),
        openWork: note('work'),
      },
    );
  act('ask', 'answered');
  act('attention', 'task_review:gone');
  // The task id exists on the attention item, but `activeTasks` is empty, and a `task` target is
  // looked up there alone.
  act('task', 't');
  expect(done).toEqual([]);
  act('ask', 'a');
  act('attention', 'task_review:t');
  act('retry');
  expect(done).toMatchObject([
    ['ask', { id: 'a' }],
    ['work', { taskId: 't', taskTitle: 'Menu', channelId: 'c' }],
    ['retry', undefined],
  ]);
});

// No turns means no line, even with 5 tokens counted. Input and output are added up: 900 and 99
// make 999, and 1500 is rounded to 2K. The cost says how many turns it covers when some are
// without one, as in 4 of 9, but not for 3 of 3.
test.each([
  [{ turns: 0, inputTokens: 5, outputTokens: 0, costUsd: null }, null],
  [{ turns: 1, inputTokens: 900, outputTokens: 99, costUsd: null }, '999 tokens over 1 turn'],
  [
    { turns: 3, inputTokens: 1500, outputTokens: 0, costUsd: 0.004, costCoverage: { stated: 3, total: 3 } },
    '2K tokens over 3 turns · <$0.01',
  ],
  [
    {
      turns: 9,
      inputTokens: 2_000_000,
      outputTokens: 500_000,
      costUsd: 3,
      costCoverage: { stated: 4, total: 9 },
    },
    '2.5M tokens over 9 turns · $3.00 across 4 of 9',
  ],
])('spend %# reads as it should', (spend, words) => {
  // `words &&` keeps the null of the first row as the expected result instead of putting it into
  // the sentence.
  expect(spendLine(spend)).toBe(words && `Since you opened Brimlet: ${words}`);
});

test('usage is told in few letters', () => {
  const now = Date.parse('2026-08-15T12:00:00Z');
  // Negative counts give a time in the past, and fractions work as well.
  const minutes = (count: number) => new Date(now + count * 60_000).toISOString();
  // 0.4 minutes is still ahead and reads as 0 min; a minute past the reset is told as "now".
  expect([90, 120, 0.4, -1].map((ahead) => resetLabel(minutes(ahead), now))).toEqual([
    'Resets in 1 hr 30 min',
    'Resets in 2 hr',
    'Resets in 0 min',
    'Resets now',
  ]);
  // Nine minutes is too fresh to mention. 59.6 minutes is rounded up to an hour, and 36 hours to 2
  // days.
  expect([9, 59.6, 36 * 60].map((ago) => observedLabel(minutes(-ago), now))).toEqual([
    null,
    'as of 1 hr ago',
    'as of 2 days ago',
  ]);
  // 69.5 is rounded up to 70, and use beyond 100 percent leaves 0 rather than a negative rest.
  expect([30.5, 104].map((usedPercent) => remainingPercent({ usedPercent }))).toEqual([70, 0]);
  // The last row has a key that says nothing of its length, so its short form has to come from the
  // label.
  const windows = [
    ['session', 'Current session', '5H'],
    ['weekly_all', 'Weekly · all models', '7D'],
    ['weekly_scoped:Fable', 'Weekly · Fable', 'FABLE'],
    ['other', '3-day limit', '3D'],
  ];
  for (const [key, label, short] of windows) expect(shortWindow({ key: key!, label: label! })).toBe(short);
  const windowOf = (usedPercent: number) => ({
    key: 'k',
    label: 'l',
    usedPercent,
    severity: 'normal' as const,
  });
  const usage: AgentUsage = {
    id: 'claude',
    status: 'ok',
    windows: [10, 80, 80].map(windowOf),
    fetchedAt: '',
  };
  // Two windows tie at 80 percent and the first must win. `toBe` compares identity, so an equal
  // copy wouldn't pass.
  expect(headlineWindow(usage)).toBe(usage.windows[1]);
  // The windows are still filled in here; the status alone takes the headline away.
  expect(headlineWindow({ ...usage, status: 'needs_permission' })).toBeNull();
});
