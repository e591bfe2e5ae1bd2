/*
 * Checks the helpers that a turn is built from one by one, without running a whole turn: how a
 * failure is worded and classed, what environment an agent gets, when an attempt is given up, and
 * how a job's row is kept. The inputs are mostly literals. The timing tests drive a fake clock,
 * the job test feeds a queue of cloud answers, and the leftovers test starts real processes.
 */
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { UpstreamRequest, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { brimletFile } from '@/system/home-paths';
import { writeJsonFile } from '@/system/json-file';
import { endAbandonedAgents, endOwnLeftovers, MARK, newMark } from '@/system/leftovers';
import { answeringCloud } from '@/test/answering-cloud';
import { partsWith } from '@/test/daemon-parts';
import { agentEnvironment, baseEnvironment } from './agent-spawn';
import { giveUpMessage, patienceWith, watchAttempt } from './attempt-watchdog';
import { createJobRun, getJobRun, listLeftRunning, markJobStatus } from './job-runs';
import { tellTrouble } from './provider-trouble';
import { errorCardBlock, formatRunErrorMessage, keepTail, settleFinishReason } from './run-errors.pure';
import { agentRequestHref } from './run-notices.pure';
import { parseSubagentActions } from './subagent-trace';

// Several tests below swap the clock or point HOME at a temporary folder, and either would reach
// the next test if it stayed.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

it('words failures so that pages find the command and the address', () => {
  const signIn = { label: 'Sign in to Claude Code in a terminal.', command: 'claude auth login' };
  const error = { code: 'not_signed_in' as const, summary: "Claude Code isn't signed in.", fix: signIn };
  expect(formatRunErrorMessage({ ...error, detail: '401' })).toBe(
    "Claude Code isn't signed in. Sign in to Claude Code in a terminal. Run: `claude auth login`\nDetails: 401",
  );
  expect(formatRunErrorMessage({ code: 'failed', summary: 'It failed.' })).toBe('It failed.');
  // Splitting at the code fences leaves the text before the card in element 0 and the card's JSON
  // in element 1. The address must end before the closing bracket and the full stop.
  const [, card = ''] = errorCardBlock('T', 'See (https://status.openai.com/x).').split(
    /```(?:brimlet-card)?/,
  );
  expect(JSON.parse(card).action).toEqual({
    label: 'Open OpenAI status',
    url: 'https://status.openai.com/x',
  });
  expect(errorCardBlock('T', 'No address')).not.toContain('action');
});

// The text of an error outranks the exit code: code 0 with "truncated" is recorded as `length`,
// not `stop`. Of a structured error the detail is read too, so `upstream_error` with "context
// length exceeded" also becomes `length`. An exit code of null, which Node reports for a process
// ended by a signal, counts as cancelled.
it.each([
  [{ code: 0 }, 'stop'],
  [{ code: 1, stopped: true, errorText: 'request aborted' }, 'cancelled'],
  [{ code: 0, errorText: 'response was truncated' }, 'length'],
  [{ code: 1, errorText: 'stopped by content filter' }, 'content_filter'],
  [{ errorText: { code: 'timed_out', summary: 'x' } }, 'cancelled'],
  [{ code: 1, errorText: { code: 'not_signed_in', summary: 'x' } }, 'error'],
  [{ errorText: { code: 'upstream_error', summary: 'x', detail: 'context length exceeded' } }, 'length'],
  [{ code: null }, 'cancelled'],
  [{ code: 2 }, 'error'],
] as const)('records %j as %s', (end, reason) => expect(settleFinishReason(end)).toBe(reason));

it('keeps whole lines of what a tool complained about', () => {
  const line = `${'x'.repeat(99)}\n`;
  // Each line is 100 characters, so both streams together make 8,600. The last 8,192 of them would
  // begin 8 characters into the fifth line; that broken line is dropped, which leaves 81 whole
  // lines, or 8,100.
  const tail = keepTail(line.repeat(81), line.repeat(5));
  expect([tail.length, tail.startsWith('x'.repeat(99))]).toEqual([8_100, true]);
  // A single long line has no later line to begin at, so it is cut in the middle and fills the
  // whole limit.
  expect(keepTail('', `${'y'.repeat(9_000)}\n`)).toHaveLength(8_192);
});

it('links a request to the place where it is answered', () => {
  const place = { projectId: 'project 1', projectChannelId: 'channel 1', projectTaskId: 'task 3' };
  expect(agentRequestHref(place)).toBe('/projects/project%201/channel/channel%201?task=task%203');
  // The plan wins over the step, so a step's request opens at the task `a` that it belongs to. A
  // channel, as above, wins over the task page and takes the task along as a query.
  expect(agentRequestHref({ projectId: 'p', parentTaskId: 'a', taskId: 'b' })).toBe(
    '/projects/p/tasks?task=a',
  );
  expect([agentRequestHref({ projectId: 'p' }), agentRequestHref({ taskId: 't' })]).toEqual([
    '/projects/p/home',
    '/',
  ]);
});

it('lets neither the app’s own surroundings nor a team’s settings say who a run is', () => {
  // Only `KEY` may get through from the team's settings. The other three would let a teammate's
  // configuration claim an approval, a role or a task.
  const env = {
    KEY: 'k',
    BRIMLET_OWNER_DELEGATED_APPROVAL: '1',
    BRIMLET_ROLE: 'pm',
    BRIMLET_TASK_ID: 'forged',
  };
  const roleConfig = {
    id: 'r',
    role: 'qa',
    agent: 'codex',
    backupAgent: null,
    enabled: true,
    advanced: { env },
  };
  const identity = { runKey: 's1', agentType: 'codex' };
  const step = {
    agentType: 'codex',
    prompt: '',
    subtaskId: 's1',
    role: 'qa',
    roleConfig: roleConfig as never,
  };
  const built = agentEnvironment({ PATH: '/bin' }, step, identity);
  expect(built).toMatchObject({ PATH: '/bin', KEY: 'k', BRIMLET_RUN_ID: 's1', BRIMLET_ROLE: 'qa' });
  expect([built.BRIMLET_OWNER_DELEGATED_APPROVAL, built.BRIMLET_TASK_ID]).toEqual(['', undefined]);

  const channel = {
    agentType: 'codex',
    prompt: '',
    cliRole: 'pm',
    projectChannelId: 'c',
    projectChannelMessageId: 'm',
  };
  // The base environment is empty here, so the approval can only come from the turn itself: it
  // runs with the `pm` command-line role and answers a channel message.
  expect(agentEnvironment({}, channel, identity).BRIMLET_OWNER_DELEGATED_APPROVAL).toBe('1');
});

it('gives up on silence, on work without an end and on a provider that only refuses', () => {
  vi.useFakeTimers();
  const minute = 60_000;
  const limits = { idleMs: 20 * minute, ceilingMs: 90 * minute };
  // The watch reads this object through its callbacks while it runs, so the test can change the
  // agent's condition without starting a new watch.
  const state = { bytes: 0, waiting: false, done: false, patience: undefined as number | undefined };
  const giveUp = vi.fn();
  const watch = () =>
    watchAttempt(
      {
        bytesRead: () => state.bytes,
        isWaiting: () => state.waiting,
        isDone: () => state.done,
        patienceMs: () => state.patience,
      },
      limits,
      giveUp,
    );
  watch();
  state.waiting = true; // The owner is at lunch.
  // Two hours of waiting exceed both limits, yet neither is reached. The 19 quiet minutes that
  // follow are still allowed, and the 21st ends the attempt as `idle`, not as `ceiling`.
  vi.advanceTimersByTime(120 * minute);
  state.waiting = false;
  vi.advanceTimersByTime(19 * minute);
  expect(giveUp).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2 * minute);
  expect(giveUp.mock.calls).toEqual([['idle']]);

  watch();
  // A byte a minute keeps the idle limit from being reached, so only the 90-minute ceiling can end
  // this attempt.
  const talking = setInterval(() => state.bytes++, minute);
  vi.advanceTimersByTime(91 * minute);
  expect(giveUp).toHaveBeenLastCalledWith('ceiling');
  watch();
  // The bytes still arrive and the ceiling is far off; what ends this attempt within four minutes
  // is the patience that goes with a rate limit.
  state.patience = patienceWith({ code: 'rate_limited', summary: '' });
  vi.advanceTimersByTime(4 * minute);
  expect(giveUp).toHaveBeenLastCalledWith('refused');
  clearInterval(talking);

  // An agent that has reported its end but whose attempt isn't over gets less time than a silent
  // one: six minutes are enough here, against twenty.
  [state.patience, state.done] = [undefined, true];
  watch();
  vi.advanceTimersByTime(6 * minute);
  expect(giveUp).toHaveBeenLastCalledWith('done');
  expect(giveUpMessage('idle', limits)).toMatch(/^This step went quiet for 20 minutes, so I stopped it\./);
});

it('says once what a provider refuses while an agent goes on asking it', async () => {
  vi.useFakeTimers();
  const createStep = vi.fn(async (_step: object) => 'step');
  const patchStep = vi.fn(async () => {});
  const output: { refusal?: string } = {};
  // `tellTrouble` looks at `output.refusal` again and again until the function it returned is
  // called. The timers are advanced asynchronously so that the promises of the sink settle between
  // two looks.
  const end = tellTrouble({ sink: { createStep, patchStep } } as never, 'claude_code', output);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(createStep).not.toHaveBeenCalled();
  output.refusal = '429 rate_limit';
  await vi.advanceTimersByTimeAsync(60_000);
  expect(createStep.mock.calls).toEqual([
    [
      expect.objectContaining({
        title: 'Claude Code hit its rate limit. Trying again',
        status: 'in_progress',
      }),
    ],
  ]);
  // A refusal that goes away completes its step, and the next one opens another. Ending while the
  // second still stands marks that step failed.
  output.refusal = undefined;
  await vi.advanceTimersByTimeAsync(5_000);
  output.refusal = '529 overloaded';
  await vi.advanceTimersByTimeAsync(5_000);
  await end();
  expect(patchStep.mock.calls).toEqual([
    ['step', { status: 'completed' }],
    ['step', { status: 'failed' }],
  ]);
});

it('reads what a delegated agent did, and guesses nothing from plain text', () => {
  const call = (id: number) => ({
    type: 'assistant',
    message: { content: [{ type: 'tool_use', id: `t${id}`, name: 'Read', input: { file_path: 'a.md' } }] },
  });
  const result = {
    type: 'user',
    message: { content: [{ type: 'tool_result', tool_use_id: 't1', content: 'x' }] },
  };
  // Seventy calls but one result, for `t1`. The count stays 70 while the list stops at the first
  // 60, and a call without a result has no status. The opening line is no JSON and is passed over.
  const lines = [...Array.from({ length: 70 }, (_, i) => call(i)), result].map((line) =>
    JSON.stringify(line),
  );
  const trace = parseSubagentActions('claude_code', ['Reading {', ...lines].join('\n'));
  expect(trace).toMatchObject({ actionCount: 70 });
  expect([trace?.actions.length, trace?.actions[0]?.status, trace?.actions[1]?.status]).toEqual([
    60,
    undefined,
    'completed',
  ]);
  expect(parseSubagentActions('claude_code', 'All done {}')).toBeNull();
});

it('keeps one row for a piece of work on this device', async () => {
  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'brimlet-runs-')));
  await writeJsonFile(brimletFile('runs-under-way.json'), ['old']);
  const calls: UpstreamRequest[] = [];
  const answers: Partial<UpstreamResult>[] = [];
  const cloud = answeringCloud((request) => {
    calls.push(request);
    // Answers are used up in the order of the requests, so each test step must queue exactly as
    // many as it will cause.
    return answers.shift();
  });
  const { upstream, outbox } = partsWith(cloud as never);
  // The 409 says that the row exists already. The job then looks it up, takes the row whose key is
  // `c1` rather than the first one, and sets it running again with the new snapshot.
  answers.push(
    { ok: false, status: 409 },
    {
      ok: true,
      data: [
        { id: 'r1', run_key: 'other' },
        { id: 'r2', run_key: 'c1' },
      ],
    },
    { ok: true, data: {} },
  );
  const job = createJobRun(outbox, { runKey: 'c1', optsSnapshot: { agentType: 'codex', prompt: 'Work' } });
  await job.taken;
  expect(job.id()).toBe('r2');
  expect(calls.slice(1)).toMatchObject([
    { path: '/job-runs', query: { own: 1, runKey: 'c1' } },
    {
      path: '/job-runs/r2',
      method: 'PATCH',
      body: { status: 'running', optsSnapshot: { agentType: 'codex', prompt: 'Work' } },
    },
  ]);

  // A busy cloud is told later how it ended.
  answers.push({ ok: false, status: 503 }, { ok: true, data: {} });
  await markJobStatus(outbox, job, 'c1', 'failed');
  // The second attempt is made later by the outbox, after `markJobStatus` has returned, so it has
  // to be waited for.
  await vi.waitFor(() =>
    expect(calls.slice(-2)).toMatchObject(
      Array(2).fill({ path: '/job-runs/r2', method: 'PATCH', body: { status: 'failed' } }),
    ),
  );
  answers.push(
    { ok: false, status: 404 },
    { ok: true, data: { id: 'r2', opts_snapshot: { prompt: 'Work' } } },
  );
  expect(await getJobRun(upstream, 'r9')).toBeUndefined();
  expect(await getJobRun(upstream, 'r2')).toMatchObject({ optsSnapshot: { prompt: 'Work' }, endedAt: null });

  // Only what an earlier process began was left behind.
  const rows = [
    ['c1', 'running'],
    ['c2', 'completed'],
    ['c3', 'running'],
  ].map(([run_key, status]) => ({ id: run_key, run_key, status }));
  // The talk of one of them is older than all that the list holds.
  const old = { id: 'old', run_key: 'old', status: 'running' };
  answers.push({ ok: true, data: rows }, { ok: true, data: [old] });
  // `c1` is running too, but this process began it. `old` comes from the file written at the start
  // and isn't in the list, so it is asked for by its key.
  expect((await listLeftRunning(upstream)).map(({ id }) => id)).toEqual(['c3', 'old']);
  expect(calls.at(-1)).toMatchObject({ query: { own: 1, runKey: 'old' } });
});

it.runIf(process.platform === 'linux')(
  'ends what the agents of a dead app left running, and nobody else’s',
  async () => {
    vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'brimlet-left-')));
    const mark = newMark();
    // `spawnSync` returns once the process has ended, which gives the id of a process that is
    // gone.
    const dead = spawnSync('true').pid;
    const start = (value: string) => spawn('sleep', ['60'], { env: { ...process.env, [MARK]: value } });
    // The mark holds the id of the app that started the agent. With a dead id in its place, the
    // process looks like one whose app is gone.
    const abandoned = start(mark.replace(`-${process.pid}-`, `-${dead}-`));
    // One has a living owner and the other a dead one but a foreign prefix, so neither may be
    // ended as abandoned.
    const [ours, others] = [start(mark), start(`other-${dead}-x`)];
    await Promise.all([abandoned, ours, others].map((child) => once(child, 'spawn')));
    expect(await endAbandonedAgents()).toBe(1);
    await vi.waitFor(() => expect(abandoned.signalCode).toBe('SIGTERM'));
    expect([ours.signalCode, others.signalCode]).toEqual([null, null]);
    expect(await endOwnLeftovers()).toBe(1);
    others.kill();
  },
);

it('an agent commits for Brimlet, and in the owner’s own repositories as the owner would', async () => {
  // A count inherited from whoever runs the tests would make the second expectation fail.
  vi.stubEnv('GIT_CONFIG_COUNT', undefined);
  const settingsOf = ({ GIT_AUTHOR_NAME, GIT_CONFIG_COUNT }: NodeJS.Dict<string>) =>
    [GIT_AUTHOR_NAME, GIT_CONFIG_COUNT].map(Boolean);
  expect(settingsOf(await baseEnvironment())).toEqual([true, true]);
  expect(settingsOf(await baseEnvironment(['/code/invoicer']))).toEqual([false, false]);
});
