/*
 * Runs whole agent turns through runStructuredTurn with scripted command-line agents and a stubbed
 * cloud, and checks what reaches the sink, the agent's command line and the cloud. A test first
 * scripts what an agent prints and how it exits, then starts the turn, then reads the recorded
 * messages, steps, artifacts, sessions and ends. The folder, agents, daemon parts and cloud calls
 * are shared variables made anew before each test, because the turns start real processes and
 * write real files. A run is known by its conversation or task, and that key stays taken until the
 * turn is over, so tests await their turn before they finish.
 */
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { RunArtifact, RunMessage, RunStep, RunStepPatch } from '@/common/steps/run-records';
import type { UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { answeringCloud } from '@/test/answering-cloud';
import { partsWith } from '@/test/daemon-parts';
import { type FakeAgents, fakeAgents, run, say, stderr, write } from '@/test/fake-agents';
import { processesOf } from '@/test/processes';
import { isRunActive, listActiveRuns } from './active-runs';
import type { RunSink } from './run-sink';
import { recordRunStep, runStructuredTurn, stopRunsForProject, stopStructuredTurn } from './structured-turn';
import type { RunTurnOpts } from './turn-options';

let home: string;
let agents: FakeAgents;
let daemon: DaemonParts;
let calls: UpstreamRequest[];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'brimlet-turn-'));
  // Set before the agents and the daemon parts are built, so that whatever they look up under HOME
  // lands in this test's own folder.
  vi.stubEnv('HOME', home);
  agents = fakeAgents();
  calls = [];
  const cloud = answeringCloud((request) => {
    // Noted before the answer is made, so the first request gets the id row1 and the second row2.
    // The closure reads the variable and not one array, which is why calls can be emptied for each
    // test.
    calls.push(request);
    // Every request gets this same answer, whatever it asked for. The description is what the
    // first test later looks for in the agent's prompt.
    return { ok: true, status: 201, data: { id: `row${calls.length}`, description: 'We sell bread.' } };
  });
  daemon = partsWith(cloud);
});
afterEach(() => {
  agents.remove();
  vi.unstubAllEnvs();
});

/**
 * The daemon is read when a turn starts and not when this is defined, so a test may put another
 * one in its place first, as the one with the silent cloud does.
 */
const runTurn = (options: RunTurnOpts) => runStructuredTurn(daemon, options, {});

/** Writes down everything a turn reports, with the fields tests look at. */
function recordingSink() {
  const messages: RunMessage[] = [];
  const steps: (RunStep & { patch?: RunStepPatch })[] = [];
  const artifacts: RunArtifact[] = [];
  const sessions: [string, string][] = [];
  const ends: unknown[] = [];
  const sink: RunSink = {
    createMessage: async (message) => void messages.push(message),
    // The id of a step is its index as text: push returns the new length, so the first step gets 1
    // - 1 = "0", and patchStep finds it again with Number("0").
    createStep: async (step) => String(steps.push(step) - 1),
    patchStep: async (id, patch) => {
      // Changes the recorded step in place, so tests see the status it ended with and not the one
      // it began with. A patch for an id that was never handed out throws here.
      Object.assign(steps[Number(id)]!, { status: patch.status, patch });
    },
    createArtifact: async (artifact) => void artifacts.push(artifact),
    setSession: async (...session) => void sessions.push(session),
    // Keeps the arguments as they came, outcome first and then the error text: ['completed',
    // undefined] for a good turn.
    onRunEnd: async (...end) => void ends.push(end),
  };
  // These are the arrays the sink goes on filling, so they can be taken before the turn has ended.
  // The texts are a function because a mapped list would stay as it was when it was made.
  return {
    sink,
    messages,
    steps,
    artifacts,
    sessions,
    ends,
    texts: () => messages.map(({ content }) => content),
  };
}

/** The calls that were turns, not questions about the tool. */
const turnsOf = (tool: Parameters<FakeAgents['calls']>[0]) =>
  agents.calls(tool).filter(({ input }) => input !== '');

it('tells what an agent says, does and makes, and ends with its reply', async () => {
  const folder = join(home, 'shop');
  mkdirSync(folder);
  agents.turn('claude', [
    say('On it.'),
    run('echo ready'),
    write('index.html', '<h1>Hi</h1>'),
    run('exit 3'),
    say('Done.'),
  ]);
  const record = recordingSink();
  // Whether the run is already off the active list can only be seen from inside the callback;
  // after the await it would be gone in either case.
  const finished = vi.fn(() => expect(isRunActive('c1')).toBe(false));
  const turn = runTurn({
    conversationId: 'c1',
    projectId: 'p1',
    agentType: 'claude_code',
    prompt: 'Make a page',
    cwd: folder,
    sink: record.sink,
    onFinished: finished,
  });
  // Nothing is awaited between the start and this line, so the run must be listed before
  // runStructuredTurn first gives up control. Otherwise a second start in that gap would not see
  // it.
  expect(listActiveRuns()).toMatchObject([{ key: 'c1', agent: 'claude_code', headline: 'Make a page' }]);
  expect(await turn).toEqual({ outcome: 'completed', completionSummary: 'Done.' });
  expect(finished).toHaveBeenCalledOnce();

  expect(record.texts()).toEqual(['On it.', 'Done.']);
  // The command that exits with 3 fails as a step only; the turn around it still completes.
  expect(record.steps.map(({ type, status }) => [type, status])).toEqual([
    ['command', 'completed'],
    ['file_edit', 'completed'],
    ['command', 'failed'],
  ]);
  const [call] = turnsOf('claude');
  expect(record.artifacts).toMatchObject([
    { kind: 'html', title: 'index.html', localPath: join(folder, 'index.html') },
  ]);
  // The session reported must be the very one given to the tool after --session-id, or a later
  // turn would resume something else.
  expect(record.sessions).toEqual([['claude_code', call?.args[call.args.indexOf('--session-id') + 1]]]);
  expect(record.ends).toEqual([['completed', undefined]]);
  // Checks the order as well as the content: rules for writing, then the project's description
  // from the cloud, then the request, which has to come last.
  expect(call?.prompt).toMatch(/HOW TO WRITE[\s\S]*this project: We sell bread\.[\s\S]*Make a page$/);
  expect(call?.env).toMatchObject({ BRIMLET_RUN_ID: 'c1', BRIMLET_PROJECT_ID: 'p1', BRIMLET_CWD: folder });
  // The lists must be equally long, so a run makes exactly two such requests: one that opens its
  // row as running and one that closes it.
  expect(calls.filter(({ path }) => path.startsWith('/job-runs'))).toMatchObject([
    { method: 'POST', body: { runKey: 'c1', status: 'running', optsSnapshot: { prompt: 'Make a page' } } },
    { method: 'PATCH', body: { status: 'completed' } },
  ]);
});

it('hands over every file of a change, but none that it took away or that won’t last', async () => {
  const scratch = join(home, 'scratch');
  mkdirSync(scratch);
  vi.stubEnv('BRIMLET_TEMPORARY', scratch);
  // All four are announced as added, but old.md is never written below and so counts as taken
  // away, while scratch/notes.md exists inside the temporary folder. That leaves report.md and
  // costs.csv.
  const changes = ['report.md', 'costs.csv', 'old.md', 'scratch/notes.md'].map((path) => ({
    path: join(home, path),
    kind: 'add',
  }));
  for (const name of ['report.md', 'costs.csv', 'scratch/notes.md']) writeFileSync(join(home, name), 'x');
  const item = { id: 'i', type: 'file_change', changes };
  agents.script('codex', [
    { type: 'thread.started', thread_id: 't' },
    { type: 'item.started', item },
    { type: 'item.completed', item: { ...item, status: 'completed' } },
    { type: 'turn.completed' },
  ]);
  const record = recordingSink();
  const options = { conversationId: 'c1', agentType: 'codex', prompt: 'x', cwd: home, sink: record.sink };
  // Who only looks writes nothing but notes of the tool's own.
  await runTurn({ ...options, autonomy: 'plan' });
  // Both turns share one record, so it has to be empty here for the two titles below to be the
  // work of the second turn alone.
  expect(record.artifacts).toEqual([]);
  await runTurn(options);
  expect(record.artifacts.map(({ title }) => title)).toEqual(['report.md', 'costs.csv']);
});

// The one tells of a command when it begins, the other when it is over.
it.each([
  { tool: 'claude', agentType: 'claude_code', model: undefined },
  { tool: 'opencode', agentType: 'opencode', model: 'opencode/big-pickle' },
] as const)('what $tool publishes stands there once, with its end', async ({ tool, agentType, model }) => {
  const brimlet = join(agents.bin, 'brimlet');
  // Called as "deploy --app good 0", $3 is the name and $4 the exit code. The script creates an
  // empty file called good to show that it is running, waits for good.told, then exits with 0.
  const waits = ': > "$3"\nuntil [ -e "$3.told" ]; do sleep 0.05; done\nexit $4';
  writeFileSync(brimlet, `#!/bin/sh\n${waits}\n`, { mode: 0o755 });
  const publish = (name: string, code: number) => run(`${brimlet} deploy --app ${name} ${code}`);
  agents.turn(tool, [publish('good', 0), publish('broken', 1), publish('refused', 1)]);
  const record = recordingSink();
  const turn = runTurn({
    conversationId: 'c1',
    projectId: 'p1',
    agentType,
    model,
    prompt: 'Publish',
    cwd: home,
    sink: record.sink,
  });
  for (const name of ['good', 'broken', 'refused']) {
    // The file proves that the command is under way. The step has to be recorded in that span,
    // before the .told file lets the command end, or there would be nothing running for it to
    // belong to.
    await vi.waitFor(() => expect(existsSync(join(home, name))).toBe(true));
    const step = { type: 'deployment', title: name, status: 'completed' } as const;
    // Nothing is recorded for the refused one, so the command's own step remains, under its
    // general title.
    if (name !== 'refused') await recordRunStep(daemon.outbox, 'c1', 'p1', step);
    writeFileSync(join(home, `${name}.told`), '');
  }
  expect(await turn).toMatchObject({ outcome: 'completed' });
  // Three commands give three steps, so a recorded deployment stands in for its command instead of
  // beside it. The broken one was recorded as completed, yet its exit code 1 turns it to failed.
  expect(record.steps.map(({ title, status }) => [title, status])).toEqual([
    ['good', 'completed'],
    ['broken', 'failed'],
    ['Deploy a preview of the app', 'failed'],
  ]);
});

it('begins anew where its folder has changed, if its tool would go on in the old one', async () => {
  const moved = join(home, 'moved');
  mkdirSync(moved);
  const ask = async (cwd: string, resumeSessionId?: string) => {
    agents.turn('codex', [say('Done.')]);
    const { sessions, sink } = recordingSink();
    const opts = { conversationId: 'c1', agentType: 'codex', prompt: 'Bake', taskHistory: 'We bake bread.' };
    await runTurn({ ...opts, cwd, resumeSessionId, sink });
    // Calls pile up over the three asks, so only the last one belongs to this turn.
    const { args, prompt } = turnsOf('codex').at(-1)!;
    // The word bread stands in the history and not in the request "Bake", so finding it shows that
    // the history was told.
    return { session: sessions[0]?.[1], resumed: args.includes('resume'), told: prompt?.includes('bread') };
  };
  const { session } = await ask(home);
  expect(await ask(home, session)).toMatchObject({ resumed: true, told: false });
  // The session began in home and is now asked for in moved. Resuming would work in the old
  // folder, so a new session starts, and as it remembers nothing it is given the history.
  expect(await ask(moved, session)).toMatchObject({ resumed: false, told: true });
});

it('ends although the cloud has stopped answering', async () => {
  // The promise never settles, but its body runs at once, so the request is still noted and the
  // test can see that the turn got as far as asking.
  daemon = partsWith({ call: (request: UpstreamRequest) => new Promise(() => calls.push(request)) } as never);
  agents.turn('claude', [say('On it.'), run('echo a'), run('echo b'), say('Done.')]);
  // Only these two are faked. The pause from node:timers/promises stays real, which gives the
  // agent's process time to run while the daemon's own waiting is hurried along.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Restores the clock even if an expectation fails, since afterEach does not do so and the next
  // tests need real timers.
  onTestFinished(() => void vi.useRealTimers());
  const turn = runTurn({
    conversationId: 'c1',
    agentType: 'claude_code',
    prompt: 'Work',
    cwd: home,
  });
  // No sink is given, so messages go to the cloud. Time is moved only once the first one hangs
  // there; sooner, the limits could run out before the agent had spoken.
  while (!calls.some(({ path }) => path.endsWith('/messages'))) await pause(20);
  while (isRunActive('c1')) {
    // Each round passes one second for the daemon and about 20 ms in truth, so a wait of 30
    // seconds is over in 30 rounds, well under a few real seconds.
    await vi.advanceTimersByTimeAsync(1_000);
    await pause(20);
  }
  expect(await turn).toMatchObject({ outcome: 'completed' });
});

describe('an agent that fails', () => {
  const lost = {
    type: 'result',
    is_error: true,
    session_id: 'old',
    errors: ['No conversation found with session ID: old'],
  };
  const overloaded = {
    type: 'result',
    is_error: true,
    session_id: '{{session}}',
    result: 'API Error: Overloaded. See https://status.anthropic.com.',
  };
  // A tool call without any result: the agent breaks off with the deployment perhaps done, so
  // handing the work to the backup could deploy twice. That case expects failure and no start of
  // codex.
  const deploy = { type: 'tool_use', id: '1', name: 'Bash', input: { command: 'npm run deploy' } };
  const deploying = { type: 'assistant', message: { content: [deploy] } };
  const cases: {
    name: string;
    /**
     * One entry is the script for a start of claude, with exit code 0 where none is given. A
     * single entry can serve two starts, as where the fresh session gives nothing either.
     */
    claude: [steps: (string | object)[], exitCode?: number][];
    opts?: object;
    outcome: string;
    texts: (string | RegExp)[];
    /**
     * How often each tool may be started. [2, 0] is a second try in a fresh session, [1, 1] a
     * handover to the backup, and [1, 0] no second try. A reached plan limit gives [1, 1] even
     * with a session to resume, since a fresh one would meet the same limit.
     */
    starts: [claude: number, codex: number];
    sessions: string[];
  }[] = [
    {
      name: 'starts afresh once when its session is lost',
      claude: [[[lost], 1], [[say('Hello again.')]]],
      opts: { resumeSessionId: 'old' },
      outcome: 'completed',
      texts: [/starting a fresh session/, 'Hello again.'],
      starts: [2, 0],
      sessions: ['claude_code'],
    },
    {
      name: 'starts afresh when its session is full',
      claude: [
        [[{ type: 'result', is_error: true, result: 'Prompt is too long' }], 1],
        [[say('Hello again.')]],
      ],
      opts: { resumeSessionId: 'old' },
      outcome: 'completed',
      texts: [/starting a fresh session/, 'Hello again.'],
      starts: [2, 0],
      sessions: ['claude_code'],
    },
    {
      name: 'starts afresh when its session can no longer be read',
      claude: [
        [
          [{ type: 'result', is_error: true, result: 'API Error: 400 due to tool use concurrency issues.' }],
          1,
        ],
        [[say('Hello again.')]],
      ],
      opts: { resumeSessionId: 'old' },
      outcome: 'completed',
      texts: [/starting a fresh session/, 'Hello again.'],
      starts: [2, 0],
      sessions: ['claude_code'],
    },
    {
      name: 'gives up when the fresh session gives nothing either',
      claude: [[[], 1]],
      opts: { resumeSessionId: 'old' },
      outcome: 'failed',
      texts: [
        /starting a fresh session/,
        /^The agent process ended without producing any output \(exit code 1\)/,
      ],
      starts: [2, 0],
      sessions: [],
    },
    {
      name: 'gives its place to the backup',
      claude: [[[stderr('Error: not logged in')], 1]],
      opts: { backupAgentType: 'codex', model: 'opus' },
      outcome: 'completed',
      texts: [/isn't signed in\. I'm failing over to backup agent codex/, 'ok'],
      starts: [1, 1],
      sessions: ['codex'],
    },
    {
      name: 'gives its place to the backup at once when all it says is that its plan has reached a limit',
      claude: [[[{ type: 'result', is_error: true, result: 'Claude AI usage limit reached|1893456000' }], 1]],
      opts: { backupAgentType: 'codex', resumeSessionId: 'old' },
      outcome: 'completed',
      texts: [/hit its rate limit\. I'm failing over to backup agent codex/, 'ok'],
      starts: [1, 1],
      sessions: ['codex'],
    },
    {
      name: 'keeps what it did before it broke off',
      claude: [[[say('Half of it.')], 1]],
      opts: { backupAgentType: 'codex' },
      outcome: 'completed',
      texts: ['Half of it.'],
      starts: [1, 0],
      sessions: ['claude_code'],
    },
    {
      name: 'leaves what it did without a word to nobody who would do it again',
      claude: [[[deploying], 1]],
      opts: { backupAgentType: 'codex' },
      outcome: 'failed',
      texts: [/^The agent stopped before it had finished/],
      starts: [1, 0],
      sessions: [],
    },
    {
      name: "shows the provider's own words",
      claude: [[[overloaded], 1]],
      opts: { backupAgentType: 'codex' },
      outcome: 'failed',
      texts: [/brimlet-card[\s\S]*Overloaded[\s\S]*"label":"Open Claude status"/],
      starts: [1, 0],
      sessions: [],
    },
    {
      name: 'is named when nobody knows it',
      claude: [],
      opts: { agentType: 'gemini' },
      outcome: 'failed',
      texts: [/none called "gemini"/],
      starts: [0, 0],
      sessions: [],
    },
  ];
  it.each(cases)('$name', async ({ claude, opts, outcome, texts, starts, sessions }) => {
    for (const [steps, exitCode = 0] of claude) {
      const speaks = steps.some((step) => typeof step === 'object' && 'do' in step && step.do === 'say');
      // A speaking agent that exits well plays a normal turn. One that speaks and then fails needs
      // its lines written out by spoken, which closes the answer before the bad exit. That const
      // stands further down, which works because test bodies run after the whole describe has been
      // read.
      if (speaks && exitCode === 0) agents.turn('claude', steps);
      else if (speaks) agents.script('claude', spoken(steps), { exitCode });
      else agents.script('claude', steps, { exitCode });
    }
    const record = recordingSink();
    const end = await runTurn({
      taskId: 't',
      agentType: 'claude_code',
      prompt: 'Work',
      taskHistory: 'Said before.',
      cwd: home,
      sink: record.sink,
      ...opts,
    });
    expect(end?.outcome).toBe(outcome);
    expect(record.texts()).toEqual(
      texts.map((text) => (text instanceof RegExp ? expect.stringMatching(text) : text)),
    );
    expect([turnsOf('claude').length, turnsOf('codex').length]).toEqual(starts);
    expect(record.sessions.map(([agent]) => agent)).toEqual(sessions);
    // Only the first start may resume. Where a second one follows, it must come without --resume,
    // or it would meet the same lost or full session again.
    expect(turnsOf('claude').filter(({ args }) => args.includes('--resume')).length).toBe(
      opts && 'resumeSessionId' in opts ? 1 : 0,
    );
    // Whoever has no session to go on in has to be told.
    for (const { args, prompt } of [...turnsOf('claude'), ...turnsOf('codex')])
      expect(prompt.includes('Said before.')).toBe(!args.includes('--resume'));
    // The model was chosen for claude and means nothing to codex, so the backup has to start
    // without it.
    expect(turnsOf('codex').some(({ args }) => args.includes('opus'))).toBe(false);
  });

  // The reason stands elsewhere in each: in copilot's own event, in opencode's log on stderr while
  // its event says only something general, and for codex at the head of a very long stderr line.
  it.each([
    [
      'copilot',
      'Authentication failed (HTTP 401).',
      [
        { type: 'session.error', data: { message: 'Authentication failed (HTTP 401).' } },
        { type: 'result', exitCode: 1 },
      ],
    ],
    [
      'opencode',
      'Model not found: a/b.',
      [
        stderr(
          'timestamp=1 level=ERROR message=failed error="ProviderModelNotFoundError: Model not found: a/b."',
        ),
        {
          type: 'error',
          error: { data: { message: 'Unexpected server error. Check server logs for details.' } },
        },
      ],
    ],
    ['codex', 'Error: no models.', [stderr(`Error: no models. ${'{"a": 1}, '.repeat(1_000)}`)]],
  ] as const)('%s: is explained by its reason, wherever that stands', async (agentType, reason, lines) => {
    agents.script(agentType, lines, { exitCode: 1 });
    const record = recordingSink();
    const opts = { taskId: 't', prompt: 'Work', cwd: home, agentType, model: 'a/b', sink: record.sink };
    await runTurn(opts);
    expect(record.texts()).toEqual([expect.stringContaining(`Details: ${reason}`)]);
  });

  /** Claude's own lines for an answer that is closed before the tool fails. */
  const spoken = (steps: (string | object)[]) => [
    { type: 'system', subtype: 'init', session_id: '{{session}}' },
    ...steps.map((step) => ({
      type: 'assistant',
      message: { content: [{ type: 'text', text: (step as { text: string }).text }] },
    })),
    { type: 'result', is_error: false, session_id: '{{session}}' },
  ];
});

describe('ends with everything it started', () => {
  const start = (opts: object = {}) => {
    // One sleep runs in the background and one in front, so ending the agent alone would leave
    // processes behind. Both last far longer than the test, so they can only be gone because the
    // turn ended them.
    agents.turn('claude', [say('Working.'), run('sleep 300 & sleep 300')]);
    const record = recordingSink();
    const turn = runTurn({
      taskId: 't',
      projectId: 'p1',
      agentType: 'claude_code',
      prompt: 'Work',
      cwd: home,
      sink: record.sink,
      ...opts,
    });
    return { record, turn };
  };
  const untilBusy = () => vi.waitFor(() => expect(processesOf(home).join()).toContain('sleep 300'));

  it('when it is stopped', async () => {
    const { record, turn } = start();
    await untilBusy();
    expect(stopRunsForProject('another')).toBe(0);
    expect(stopStructuredTurn('t')).toBe(true);
    expect(isRunActive('t')).toBe(true); // Until nothing is left of it.
    // The key is still taken while the first turn winds down, so a second start gives undefined
    // and runs nothing.
    expect(await runTurn({ taskId: 't', agentType: 'claude_code', prompt: 'Again' })).toBeUndefined();
    expect(await turn).toEqual({ outcome: 'cancelled' });
    expect(processesOf(home)).toEqual([]);
    expect(record.texts()).toEqual(['Working.']);
    expect(record.ends).toEqual([['cancelled', undefined]]);
    expect(stopStructuredTurn('t')).toBe(false);
  });

  it('when somebody kills the agent', async () => {
    const { record, turn } = start({ backupAgentType: 'codex' });
    await untilBusy();
    // Hits the agent's process only, not the sleeps it started, so the turn has to clear those
    // away itself.
    process.kill(turnsOf('claude')[0]!.pid, 'SIGKILL');
    // The agent had already spoken and run a command, so the turn fails with its last words as the
    // summary, although a backup was named.
    expect(await turn).toMatchObject({ outcome: 'failed', completionSummary: 'Working.' });
    expect(processesOf(home)).toEqual([]);
    expect(record.texts().at(-1)).toMatch(/stopped before it had finished \(ended by SIGKILL\)/);
  });

  it('when its time is up, also in the middle of a sentence', async () => {
    const said = { type: 'assistant', message: { content: [{ type: 'text', text: 'Half of' }] } };
    agents.script('cursor-agent', [said, run('sleep 300 & sleep 300')]);
    // The script is filed under the command cursor-agent, while the turn asks for the agent
    // cursor. The limit of 1.5 seconds runs in real time and ends long before the sleeps would.
    const { record, turn } = start({ agentType: 'cursor', ceilingMs: 1_500 });
    expect(await turn).toMatchObject({ outcome: 'failed' });
    expect(processesOf(home)).toEqual([]);
    expect(record.texts().at(-1)).toMatch(/^This step ran for \d+ minutes without finishing/);
    // A failed end carries the same explanation that the reader gets as the last message;
    // completed and cancelled ends carry undefined.
    expect(record.ends).toEqual([['failed', expect.stringMatching(/^This step ran/)]]);
  });

  it('when its provider refuses to go on, also in the middle of a sentence', async () => {
    const said = { type: 'assistant', message: { content: [{ type: 'text', text: 'Half of' }] } };
    agents.script('cursor-agent', [said, { type: 'error', message: '529 overloaded' }], { exitCode: 1 });
    const { record, turn } = start({ agentType: 'cursor' });
    expect(await turn).toMatchObject({ outcome: 'failed', completionSummary: 'Half of' });
    // The unfinished sentence is given out as a message of its own before the error, so words
    // already received are not lost when the provider breaks off.
    expect(record.texts()).toEqual(['Half of', expect.stringContaining('529 overloaded')]);
  });
});
