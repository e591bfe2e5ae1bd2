/*
 * Plays plans through the planner against a cloud kept in memory, and checks which steps start,
 * which are held and why, what the owner reads and how the rows end up. `backend` turns short step
 * notations into rows, answers the planner's requests from them and gives each test its handles:
 * `look` dispatches the plan, and `end` reports that an agent has finished, which makes the plan
 * move on. Agents aren't launched; their run options are collected in `runs`, and `alive` says
 * what is known of them. The tests steer the cloud while it is in use, through `gate`, `meanwhile`
 * and the rows themselves. Each test starts with an empty home folder and newly loaded modules, so
 * the order of the imports in the setup matters.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import { normalizeConfig } from '@/quarn/daemon/context/agent-config.pure';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import { answeringCloud } from '@/test/answering-cloud';

vi.mock('@/quarn/cli/agent-detector', () => ({
  // Fixed, so that the result doesn't depend on which agents the machine has installed.
  detectAgents: async () => [{ id: 'claude', installed: true }],
}));
// Its own clock can't be advanced.
vi.mock('node:timers/promises', () => ({
  // Goes through the global `setTimeout`, looked up at each call, so fake timers reach the pauses
  // between retries as well. The other arguments, such as `ref: false`, are dropped.
  setTimeout: (ms: number) => new Promise<void>((done) => setTimeout(done, ms)),
}));

type Row = Record<string, unknown> & { id: string; status: string };

// The first load takes long on a busy machine.
beforeAll(() => import('./project-task-runner'));

let home: string;
/**
 * These hold the modules of the current test. They are assigned anew after each reset; a static
 * import would keep the state of the first load.
 */
let planner: typeof import('./project-task-runner');
let plans: typeof import('./live-plans');
let partsWith: typeof import('@/test/daemon-parts').partsWith;
beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'planner-'));
  // Comes before the imports because the state lists of live plans and of stopped steps are made
  // while their modules load.
  vi.stubEnv('HOME', home);
  // What the planner remembers of a task lives as long as the process.
  vi.resetModules();
  planner = await import('./project-task-runner');
  // Loaded after the same reset as the planner, so both share one module instance, and what the
  // planner remembers can be read here.
  plans = await import('./live-plans');
  ({ partsWith } = await import('@/test/daemon-parts'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  // One test fakes the timers; left in place, they would stall the waits of the tests after it.
  vi.useRealTimers();
  rmSync(home, { recursive: true, force: true });
});

const CANCELLED = { outcome: 'cancelled' };

/** "id:role:status < dependencies @ files", as the cloud keeps it; more fields go by id. */
function backend(steps: string[], more: Record<string, object> = {}) {
  // Keeps the order in which rows were added, which is also the order of a plan's steps in the
  // answers.
  const rows = new Map<string, Row>();
  // The title is the id in capitals, so step "a" is "A" in notes and prompts. The fields from
  // `more` come last and win over those of the notation. Its keys `goal`, `folders` and `attempts`
  // are no row ids but answers to other requests.
  const add = (row: Row) => rows.set(row.id, { title: row.id.toUpperCase(), ...row, ...more[row.id] });
  add({ id: 't', status: 'todo', project_id: 'p1' });
  for (const text of steps) {
    // Splits at "<" and "@": "b:qa < a" gives "b:qa", "a" and no files; "a::working @ src" gives
    // "a::working", no dependencies and "src". A part that is absent becomes an empty string.
    const [, own = '', after = '', files = ''] = /^([^<@]*)(?:<([^@]*))?(?:@(.*))?$/.exec(text) ?? [];
    const [id = '', role, status] = own.trim().split(':');
    // The filter removes the empty pieces that the spaces around "<" and "@" leave, so an absent
    // part gives an empty list.
    const words = (list: string) => list.split(' ').filter(Boolean);
    const lists = { depends_on: words(after), scope_paths: words(files) };
    add({ id, role: role || null, status: status || 'todo', parent_task_id: 't', ...lists });
  }
  // The status codes with which the cloud answers a dispatch check and a move. They are read at
  // each request, so a test can take the cloud away and bring it back while the planner waits.
  const gate = { status: 200, moves: 200 };
  /** Happens while a look at the plan is under way. */
  const meanwhile: (() => void)[] = [];
  const notes: string[] = [];
  const calls: string[] = [];
  // A refused answer carries no data, whatever was passed in.
  const answer = (data: unknown, status = 200) =>
    status < 300 ? { ok: true, status, data } : { ok: false, status };
  const call = async ({ path, method = 'GET', body }: UpstreamRequest): Promise<unknown> => {
    // Noted before the answer is chosen, so refused attempts count too; some tests wait for a
    // number of attempts.
    calls.push(`${method} ${path}`);
    // "/project-tasks/a/move" gives the family "project-tasks", the id "a" and the action "move";
    // the piece before the first slash is empty.
    const [, family, id = '', action] = path.split('/');
    // The type lets a field pass as text or as a list; nothing is checked at run time.
    const sent = (body ?? {}) as Record<string, string & string[]>;
    const row = rows.get(id);
    // Whatever is sent to a conversation lands in `notes`, so a test that compares the whole list
    // also proves that nothing else was said.
    if (family === 'conversations') return answer(notes.push(sent.content ?? ''));
    if (family === 'agent-config' || path.startsWith('/agent-config'))
      return answer({ mainAgent: 'claude_code' });
    if (family === 'project-goals') return answer(more.goal);
    if (family === 'app-folders') return answer(more.folders ?? []);
    // The same list for whichever step is asked about; where it matters, the attempts name their
    // step in `subtask_id`. Without a list the answer succeeds with no data.
    if (family === 'project-subtasks') return answer(more.attempts);
    if (path.startsWith('/job-runs')) return answer([]);
    if (family !== 'project-tasks' || !row) return answer([], 404);
    if (action === 'dispatch-check') {
      // Runs one callback per check, the one pushed last first, and before `gate.status` is read:
      // what it changes at once already counts for this answer.
      meanwhile.pop()?.();
      return answer({}, gate.status);
    }
    // Returns before the row is touched, so a refused move leaves the status as it was.
    if (action === 'move' && gate.moves !== 200) return answer({}, gate.moves);
    // Doesn't return: the row, as changed, is the answer further down. A move also lifts an
    // owner's stop that stood on the row.
    if (action === 'move') Object.assign(row, { status: sent.status, stopped_at: null });
    // Leaves no `stopped_at` on the row. If the step stays put afterwards, this computer's own
    // list of stops is what holds it.
    if (action === 'stop') Object.assign(row, { status: 'todo' });
    if (action === 'send-back') {
      const reopened = (sent.subtaskIds as string[]).map((one) => rows.get(one)!);
      for (const one of reopened) one.status = 'todo';
      // Replaces the attempts, so the next prompt for a reopened step can find the note as its
      // reason. A test that keeps the object passed as `more` can add to them.
      more.attempts = [{ id: 'again', status: 'changes_requested', reason: sent.note }];
      return answer({ reopened });
    }
    // Writes arrive in camel case and are stored in snake case, as the rows are read.
    if (sent.agentType) row.agent_type = sent.agentType;
    if (sent.resultSummary) row.result_summary = sent.resultSummary;
    // A task comes with the rows that name it as their parent; for a step that list is empty.
    return answer({ ...row, subtasks: [...rows.values()].filter((one) => one.parent_task_id === id) });
  };

  const daemon = partsWith(answeringCloud(call));
  const runs: RunTurnOpts[] = [];
  // Three states: true for an agent at work, false for one that is known to be gone, and a missing
  // entry, read as null, for one of which nothing can be told.
  const alive = new Map<string, boolean | null>();
  // `changes` are spread last, so a test can replace a stub or take it away by passing undefined.
  const look = (changes: object = {}) =>
    planner.dispatchTask('t', {
      daemon,
      projectId: 'p1',
      conversationId: 'c1',
      cwd: home,
      team: normalizeConfig({ mainAgent: 'claude_code' }),
      startRun: (options) => {
        runs.push(options);
        // Marks the agent as living at once; otherwise the next look would know nothing of the
        // step it has just started.
        alive.set(options.subtaskId!, true);
      },
      isStepRunning: (id) => alive.get(id) ?? null,
      ...changes,
    });
  /** The agent of a step ends; resolves when the plan has moved on. */
  const end = (id: string, how: object = {}) => {
    // Comes before `onFinished`, because that looks at the plan again and would still find the
    // agent at work.
    alive.set(id, false);
    // The last run, because a step that was tried again has several.
    const run = runs.findLast(({ subtaskId }) => subtaskId === id);
    return run?.onFinished?.({ outcome: 'completed', ...how });
  };
  const status = (id: string) => rows.get(id)?.status;
  return { look, end, runs, rows, notes, calls, gate, alive, status, meanwhile, daemon };
}

/**
 * Makes one line of what started and one of what was held, such as "a" and "b:dependency
 * c:dependency"; an empty string means none.
 */
const reasons = ({ started, held }: { started: string[]; held: { id: string; kind: string }[] }) => [
  started.join(' '),
  held.map(({ id, kind }) => `${id}:${kind}`).join(' '),
];

it.each<[what: string, steps: string[], more: Record<string, object>, started: string, held: string]>([
  ['a step after another', ['a', 'b < a', 'c < a b'], {}, 'a', 'b:dependency c:dependency'],
  ['what waited for finished work', ['a::ready', 'b < a'], {}, 'b', ''],
  ['a step named by its key', ['a::ready', 'b < sho-1'], { a: { key: 'SHO-1' } }, 'b', ''],
  ['phases', ['a:architect', 'b:web', 'c:qa'], {}, 'a', 'b:phase c:phase'],
  ['files of one folder', ['a @ src', 'b @ src', 'c @ docs'], {}, 'a c', 'b:files'],
  ['files below a taken folder', ['a @ src/', 'b @ ./src/cart/*.ts', 'c @ srcs'], {}, 'a c', 'b:files'],
  ['three at a time', ['a', 'b', 'c', 'd'], {}, 'a b c', 'd:queue'],
  ['those that already run', ['a::working', 'b::working', 'c', 'd'], {}, 'c', 'd:queue'],
  ['the files of a running step', ['a::working @ src', 'b @ src'], {}, '', 'b:files'],
  ['an owner’s stop', ['a', 'b'], { a: { stopped_at: 'now' } }, 'b', 'a:stopped'],
  ['what hangs on a failed step', ['a::failed', 'b < a', 'c'], {}, 'c', 'b:stranded'],
  [
    'an unfinished phase of the goal',
    ['a'],
    { t: { goal_id: 'g', phase: 'Pages' }, goal: { id: 'g', currentPhase: 'Service' } },
    '',
    't:goal',
  ],
  [
    'the phase that is on',
    ['a'],
    { t: { goal_id: 'g', phase: 'Pages' }, goal: { id: 'g', currentPhase: 'Pages', status: 'agreed' } },
    'a',
    '',
  ],
])('respects %s', async (_, steps, more, started, held) => {
  expect(reasons(await backend(steps, more).look())).toEqual([started, held]);
});

it('lets two apps have files of the same name', async () => {
  const targets = (appId: string) => ({ targets: [{ kind: 'app', appId }] });
  for (const app of ['shop', 'blog']) {
    mkdirSync(join(home, app));
    // The marker file ties a folder to its app; the planner has to find both below the project's
    // folder.
    writeFileSync(join(home, app, '.brimlet-app'), JSON.stringify({ appId: app }));
  }
  const plan = backend(['a @ src', 'b @ src'], { a: targets('shop'), b: targets('blog') });
  expect(reasons(await plan.look())).toEqual(['a b', '']);
  // The claims are full paths below each app's folder, so the two "src" don't collide. Sorting
  // goes by the folder, which comes first in each entry, so the order of the starts doesn't
  // matter.
  expect(plan.runs.map(({ cwd, webAppId, claims }) => [cwd, webAppId, claims]).sort()).toEqual([
    [join(home, 'blog'), 'blog', [join(home, 'blog/src')]],
    [join(home, 'shop'), 'shop', [join(home, 'shop/src')]],
  ]);
});

it('works on an app where its owner keeps the code', async () => {
  const elsewhere = join(home, 'code', 'shop');
  mkdirSync(elsewhere, { recursive: true });
  writeFileSync(join(elsewhere, '.brimlet-app'), JSON.stringify({ appId: 'shop', projectId: 'p1' }));
  const targets = [{ kind: 'app', appId: 'shop' }];
  // The cloud names this path for the app. It has to win over the folder inside the project that
  // carries the same marker.
  const folders = [{ web_app_id: 'shop', local_path: elsewhere }];
  const plan = backend(['a'], { a: { targets }, folders });
  // The folder that it had before still lies there.
  mkdirSync(join(home, 'old'));
  writeFileSync(join(home, 'old', '.brimlet-app'), JSON.stringify({ appId: 'shop', projectId: 'p1' }));
  await plan.look();
  expect(plan.runs).toMatchObject([{ cwd: elsewhere, webAppId: 'shop' }]);
});

it('starts nothing without approval, and says so once', async () => {
  const plan = backend(['a']);
  // A conflict at the check means that the owner hasn't approved yet. The second look holds the
  // plan again but adds no note, and the plan isn't remembered for the next launch, since it waits
  // for its owner.
  plan.gate.status = 409;
  expect((await plan.look()).held).toMatchObject([{ id: 't', reason: 'waiting for your approval' }]);
  await plan.look();
  expect(plan.notes).toEqual([expect.stringContaining('approval')]);
  expect(plans.allLivePlans()).toEqual([]);
  // A failing gateway says nothing about approval, so the reason has to change to "unreachable",
  // and still nothing may start.
  plan.gate.status = 502;
  expect((await plan.look()).held[0]?.kind).toBe('unreachable');
  expect(plan.runs).toEqual([]);
});

it('starts a step once, however many windows ask for it', async () => {
  const plan = backend(['a', 'b < a']);
  // The three looks overlap. The last has no stub for the agent's life and falls back on the
  // planner's own knowledge, which must not lead to a second start either.
  const looks = await Promise.all([plan.look(), plan.look(), plan.look({ isStepRunning: undefined })]);
  expect(looks.map(({ started }) => started)).toEqual([['a'], [], []]);
  expect(plan.runs).toHaveLength(1);
  expect(plan.status('t')).toBe('working');
  // When the app ends the run, there is something to go on with at the next launch; when the owner does, there isn't.
  expect(plans.livePlans()).toMatchObject([{ taskId: 't', conversationId: 'c1', cwd: home }]);
  // Marks the step as stopped by its owner before its agent ends. Without the mark, the cancelled
  // end would look like the app closing, and the plan would stay remembered.
  planner.holdLocally('a');
  await plan.end('a', CANCELLED);
  expect(plans.allLivePlans()).toEqual([]);
});

it('reads as worked on until the owner has stopped the last step that runs', async () => {
  const plan = backend(['a', 'b', 'c < a b']);
  // The order is that of a real stop: it is recorded first, and the agent's end comes in
  // afterwards.
  const stop = (id: string) => planner.stopStep(plan.daemon.outbox, id).then(() => plan.end(id, CANCELLED));
  await plan.look();
  await stop('a');
  expect(plan.status('t')).toBe('working');
  await stop('b');
  expect(plan.status('t')).toBe('todo');
  planner.releaseLocally('b');
  expect((await plan.look()).started).toEqual(['b']);
  expect(plan.status('t')).toBe('working');
  await plan.end('b');
  expect(plan.status('t')).toBe('todo');
});

it('begins a step again that its owner wants while the agent they have stopped still ends', async () => {
  const plan = backend(['a']);
  await plan.look();
  await planner.stopStep(plan.daemon.outbox, 'a');
  planner.releaseLocally('a');
  // The first agent still counts as living, so a second beside it would work on the same step. The
  // step queues, and the agent's end starts it without another look.
  expect((await plan.look()).held).toMatchObject([{ id: 'a', kind: 'queue' }]);
  await plan.end('a', CANCELLED);
  expect([plan.runs.length, plan.status('a')]).toEqual([2, 'working']);
});

it('begins no step whose talk was stopped while its agent was got ready', async () => {
  const plan = backend(['a', 'b < a']);
  const stop = () => planner.stopRuns(plan.daemon.outbox, ({ conversationId }) => conversationId === 'c1');
  // Taken before it is replaced below, so the replacement can pass requests on.
  const { call } = plan.daemon.upstream;
  let stopped: Promise<number> | undefined;
  plan.daemon.upstream.call = (request) => {
    // The request for the step's attempts falls between taking the step and starting its agent.
    // The stop is begun there but not awaited, so it really overlaps with the preparation.
    if (request.path === '/project-subtasks/a/runs') stopped = stop();
    return call(request);
  };
  await plan.look();
  // The stop counts the step although no run had begun, and the start that was under way has to
  // notice it and give up.
  expect([await stopped, plan.runs]).toEqual([1, []]);
  await vi.waitFor(() => expect([plan.status('a'), plan.status('t')]).toEqual(['todo', 'todo']));
});

it('runs no step that it can’t take: at its end it would be done again', async () => {
  const plan = backend(['a']);
  plan.gate.moves = 500;
  expect(reasons(await plan.look())).toEqual(['', 'a:unreachable']);
  plan.gate.moves = 200;
  expect((await plan.look()).started).toEqual(['a']);
  expect(plan.runs).toHaveLength(1);
});

it('moves on by itself until the plan is over, then hands it to the owner', async () => {
  const plan = backend(['a:web', 'b:qa < a']);
  await plan.look();
  const card = '```brimlet-card\n{"kind":"summary","title":"Page"}\n```';
  const reply = `The page is there.\n\n${card}\n\nNEXT: Add a map`;
  // The spaces around the reply test the trimming: the stored summary equals the reply without
  // them, its card and its "NEXT" line included.
  await plan.end('a', { completionSummary: ` ${reply} ` });
  expect(plan.rows.get('a')).toMatchObject({ status: 'ready', result_summary: reply });
  expect(plan.runs.map(({ subtaskId, role }) => [subtaskId, role])).toEqual([
    ['a', 'web'],
    ['b', 'qa'],
  ]);
  expect(plan.runs[1]).toMatchObject({
    projectTaskId: 'b',
    parentTaskId: 't',
    conversationId: 'c1',
    stepTitle: 'B',
    model: 'sonnet',
  });
  expect(plan.runs[1]?.prompt).toContain('The tester checks the work');
  expect(plan.runs[1]?.prompt).toContain('A (web on claude_code) — The page is there.\n');
  expect(plan.runs[1]).not.toHaveProperty('verify');
  await plan.end('b');
  expect(plan.status('t')).toBe('ready');
  expect(plan.notes).toEqual(['Every step is done. Have a look and accept it, or tell me what to change.']);
  expect(plans.allLivePlans()).toEqual([]);
});

it('goes on once a busy cloud has learned how a step ended, and leaves what was decided meanwhile', async () => {
  const plan = backend(['a', 'b < a', 'c']);
  await plan.look();
  plan.gate.moves = 503;
  const ends = [plan.end('a'), plan.end('c', { outcome: 'failed' })];
  // The first look has moved a, c and t already, so more than four moves show that the ended steps
  // have been trying against the busy cloud.
  await vi.waitFor(() =>
    expect(plan.calls.filter((call) => call.endsWith('/move')).length).toBeGreaterThan(4),
  );
  expect(plan.status('a')).toBe('working');
  // The owner's decision arrives while the failure of c still waits to be written. The late write
  // must not replace "accepted" with "failed".
  Object.assign(plan.rows.get('c')!, { status: 'accepted' });
  plan.gate.moves = 200;
  await Promise.all(ends);
  expect(['a', 'b', 'c'].map(plan.status)).toEqual(['ready', 'working', 'accepted']);
});

it('goes on by itself when the cloud was busy just as a step ended, and blames nobody for it', async () => {
  const plan = backend(['a', 'b < a']);
  await plan.look();
  plan.gate.status = 429;
  // The microtask runs after this check was answered, so the planner sees 429 once and 200 at its
  // next try. Changing the gate directly in the callback would hide the refusal.
  plan.meanwhile.push(() => queueMicrotask(() => Object.assign(plan.gate, { status: 200 })));
  await plan.end('a');
  expect([plan.status('a'), plan.status('b')]).toEqual(['ready', 'working']);
  expect(plan.notes).toEqual([]);
});

it('stays where its owner stopped it while it waited for the cloud', async () => {
  const plan = backend(['a', 'b < a']);
  await plan.look();
  plan.gate.status = 503;
  const end = plan.end('a');
  // From here on the end of a is stored, and what remains is the plan's wait for the check.
  await vi.waitFor(() => expect(plan.status('a')).toBe('ready'));
  // No agent is at work and no step is starting; the one that is counted is the plan that was
  // moving on.
  expect(await planner.stopRuns(plan.daemon.outbox, ({ projectId }) => projectId === 'p1')).toBe(1);
  plan.gate.status = 200;
  await end;
  expect([plan.status('b'), plan.status('t')]).toEqual(['todo', 'todo']);
});

it('stays where it was when it is stopped at launch, before the cloud has answered', async () => {
  const plan = backend(['a::working'], { t: { status: 'working' }, attempts: [] });
  plans.rememberLivePlan({
    taskId: 't',
    projectId: 'p1',
    conversationId: 'c1',
    cwd: home,
    agentType: 'codex',
  });
  const { upstream, outbox } = plan.daemon;
  // The whole cloud is out of reach, so the resumed plan can't even be read and keeps waiting.
  const away = vi.spyOn(upstream, 'call').mockResolvedValue({ ok: false, status: 502 } as never);
  const startRun = vi.fn();
  const resumed = planner.resumeLivePlans(plan.daemon, { log: vi.fn(), startRun });
  await vi.waitFor(() => expect(away).toHaveBeenCalled());
  // The plan has started nothing yet, but it is moving on, which is enough for the stop to find
  // and count it.
  expect(await planner.stopRuns(outbox, () => true)).toBe(1);
  away.mockRestore();
  await resumed;
  expect([startRun.mock.calls, plan.notes]).toEqual([[], []]);
  // Nobody is at work on it any more.
  expect([plan.status('a'), plan.status('t')]).toEqual(['todo', 'todo']);
});

it('goes on to its end when its owner has stopped it and wants it again while it waits for the cloud', async () => {
  const plan = backend(['a', 'b < a', 'c < b']);
  await plan.look();
  plan.gate.status = 503;
  const end = plan.end('a');
  // The first check came from the opening look. The second shows that the end of a has reached its
  // own check and now waits there.
  await vi.waitFor(() =>
    expect(plan.calls.filter((call) => call.endsWith('/dispatch-check'))).toHaveLength(2),
  );
  await planner.stopRuns(plan.daemon.outbox, ({ projectId }) => projectId === 'p1');
  plan.gate.status = 200;
  // A new look starts b while the stopped wait from before may still be pending. That old wait
  // must neither block this one nor disturb c later, so c is checked both before and after it
  // ends.
  expect((await plan.look()).started).toEqual(['b']);
  await plan.end('b');
  expect(plan.status('c')).toBe('working');
  await end;
  expect(plan.status('c')).toBe('working');
});

it('says that it stands still once the cloud has been away for long', async () => {
  // Just these two are faked: `setImmediate` has to stay real for the loop below, and the date
  // isn't touched.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const plan = backend(['a', 'b < a']);
  await plan.look();
  plan.gate.status = 503;
  let isOver = false;
  void Promise.resolve(plan.end('a')).then(() => {
    isOver = true;
  });
  while (!isOver) {
    // Thirty seconds is the longest pause between two retries. The real `setImmediate` after it
    // lets pending work finish, so the next pause is set before the clock moves again.
    await vi.advanceTimersByTimeAsync(30_000);
    await new Promise(setImmediate);
  }
  expect(plan.notes).toEqual([expect.stringContaining('check your connection, then start it again')]);
  // The plan stays remembered, so the next launch can still pick it up.
  expect(plans.allLivePlans()).toHaveLength(1);
});

it('goes on around a failure and says what it cost', async () => {
  const plan = backend(['a', 'b < a', 'c']);
  await plan.look();
  await plan.end('a', { outcome: 'failed' });
  // A failed step doesn't fail the plan while another still runs; that is settled when c ends and
  // b can't start any more.
  expect([plan.status('a'), plan.status('t')]).toEqual(['failed', 'working']);
  await plan.end('c');
  expect(plan.status('t')).toBe('failed');
  expect(plan.notes).toEqual([
    'The rest of the plan is done, but "A" didn\'t finish, and "B" never started because of it. Retry on the step that failed picks the rest back up, or tell me what to change.',
  ]);
  Object.assign(plan.rows.get('a')!, { status: 'todo' });
  expect((await plan.look()).started).toEqual(['a']);
  expect(plan.status('t')).toBe('working');
});

it('says that it waits for a phase of the goal that was opened again, and is handed over in any case once it is done', async () => {
  const goal = { id: 'g', currentPhase: 'Pages' };
  const plan = backend(['a', 'b < a'], { t: { goal_id: 'g', phase: 'Pages' }, goal });
  await plan.look();
  // The backend holds this same object, so the planner's next read sees the change. The plan
  // belongs to "Pages", so b has to wait.
  goal.currentPhase = 'Service';
  await plan.end('a');
  expect([plan.status('b'), plan.notes]).toEqual([
    'todo',
    [expect.stringContaining('waiting for the “Service”')],
  ]);
  goal.currentPhase = 'Pages';
  await plan.look();
  // The goal moves back once more, but b was the last step. With nothing left to start, the phase
  // must not keep the plan from being handed over.
  goal.currentPhase = 'Service';
  await plan.end('b');
  expect(plan.status('t')).toBe('ready');
});

it('starts nothing more once the owner has accepted the task', async () => {
  const plan = backend(['a', 'b < a']);
  await plan.look();
  // The end of a is still recorded, since the work was done, but the task keeps the owner's
  // decision and b stays unstarted.
  plan.rows.get('t')!.status = 'accepted';
  await plan.end('a');
  expect([plan.status('a'), plan.status('b'), plan.status('t')]).toEqual(['ready', 'todo', 'accepted']);
  expect(plans.allLivePlans()).toEqual([]);
});

it('sends what a check found back to whoever wrote the code, once', async () => {
  // Passed to the backend as `more`, so the attempts that a send-back creates can be reached and
  // added to below.
  const records: { attempts?: object[] } = {};
  const plan = backend(['a:web:ready', 'b:qa < a'], records);
  await plan.look();
  const checked = { gateFailed: true, summary: 'build failed: 2 type errors' };
  // The run itself completed; it is the failed check that sends the work back. It goes to a, which
  // wrote the code, and not to b, which tested it.
  await plan.end('b', { checked });
  expect(plan.notes[0]).toBe(
    "The checks didn't pass, so I've asked A to be looked at again — build failed: 2 type errors",
  );
  expect(plan.runs.map(({ subtaskId }) => subtaskId)).toEqual(['b', 'a']);
  expect(plan.runs[1]?.prompt).toContain('CAME BACK. What was said about it: The checks did not pass');
  expect(plan.runs[1]?.request).toMatch(/^The checks did not pass/);

  await plan.end('a', { outcome: 'failed' });
  // The newest attempt has no reason of its own. The next prompt must still carry the older
  // complaint from the check, along with the word that the last attempt broke off.
  records.attempts?.push({ id: 'failed', status: 'failed' });
  plan.rows.get('a')!.status = 'todo';
  await plan.look();
  expect(plan.runs[2]?.prompt).toMatch(/CAME BACK\. What was said about it: The checks .*BROKEN OFF/s);
});

it('reports a step whose agent is gone, and never restarts it', async () => {
  const plan = backend(['a::working @ src', 'b @ src']);
  // False means that the agent is known to be gone, unlike null, so the step is failed. In this
  // same look b is still held by the files of a.
  plan.alive.set('a', false);
  expect(reasons(await plan.look())).toEqual(['', 'b:files']);
  expect(plan.status('a')).toBe('failed');
  expect(plan.notes[0]).toContain('"A" stopped before it finished.');
});

it('takes no step for dead that ended while it looked', async () => {
  const plan = backend(['a::working', 'b < a']);
  plan.alive.set('a', true);
  // Happens during the check, after the look has begun: a is finished and its agent gone. Judged
  // by the older row, which says "working", it would be taken for dead.
  plan.meanwhile.push(() => {
    plan.rows.get('a')!.status = 'ready';
    plan.alive.set('a', false);
  });
  expect((await plan.look()).started).toEqual(['b']);
  expect([plan.status('a'), plan.notes]).toEqual(['ready', []]);
});

it('takes no step for live that failed while it looked', async () => {
  const plan = backend(['a::working', 'b']);
  // Answers by the row and then fails it: the first call says that the agent lives, and later ones
  // say no. The planner must not write "working" over the newer "failed".
  const isStepRunning = () => {
    const lives = plan.status('a') === 'working';
    plan.rows.get('a')!.status = 'failed';
    return lives;
  };
  await plan.look({ isStepRunning });
  expect([plan.status('a'), plan.notes]).toEqual(['failed', []]);
});

it('frees a step that an app left behind, but none that another computer may have', async () => {
  const ended = (ago: number) => new Date(Date.now() - ago).toISOString();
  // Nobody here knows about these agents, so the attempts decide. The one of a ended ten minutes
  // ago and frees the step; that of b ended a second ago, too recently to be sure; c has an
  // attempt that still runs, beside one that passed.
  const attempts = [
    { id: 'a failed', subtask_id: 'a', status: 'failed', ended_at: ended(600_000) },
    { id: 'b failed', subtask_id: 'b', status: 'failed', ended_at: ended(1_000) },
    { id: 'c passed', subtask_id: 'c', status: 'passed', ended_at: ended(600_000) },
    { id: 'c running', subtask_id: 'c', status: 'running', ended_at: null },
  ];
  const plan = backend(['a::working', 'b::working', 'c::working'], { attempts });
  expect((await plan.look()).started).toEqual(['a']);
});

it('knows a plan that another computer is at from one of its own', async () => {
  // An attempt runs but no agent of this computer is at it, so the plan counts as another's. After
  // the look has started a here, the same record no longer means that.
  const attempts = [{ subtask_id: 'a', status: 'running' }];
  const plan = backend(['a', 'b < a'], { attempts });
  const isOthers = () => planner.isInOtherHands(plan.daemon.upstream, 't');
  expect(await isOthers()).toBe(true);
  await plan.look();
  expect(await isOthers()).toBe(false);
});

it('takes a failed step back while a new attempt is at work, but no decision of the owner', async () => {
  const plan = backend(['a::failed', 'b < a', 'c::accepted']);
  // Both agents live, but the rows disagree: "failed" gives way to the new attempt, while
  // "accepted" is the owner's word and stays. With a at work again, b waits for a dependency
  // instead of being stranded.
  plan.alive.set('a', true).set('c', true);
  expect(reasons(await plan.look())).toEqual(['', 'b:dependency']);
  expect([plan.status('a'), plan.status('c'), plan.notes]).toEqual(['working', 'accepted', []]);
});

it('names steps that wait for each other once, lets the rest run, and blames no other step', async () => {
  // Neither a nor b can ever be first. The second look must not repeat the note, and the closing
  // note must blame the waiting itself, not a failed step.
  const plan = backend(['a < b', 'b < a', 'c']);
  expect((await plan.look()).started).toEqual(['c']);
  await plan.look();
  expect(plan.notes).toEqual([
    expect.stringMatching(/ordering problem.*"A", "B".*re-file.*the rest will run/),
  ]);
  await plan.end('c');
  expect(plan.notes[1]).toBe(
    'The rest of the plan is done, but "A", "B" never started because they wait for work that can\'t happen. Tell me what to change.',
  );
});

it('keeps a stopped step stopped across a restart, and repeats itself only when asked', async () => {
  const plan = backend(['a', 'b < a']);
  planner.holdLocally('a');
  vi.resetModules();
  // `look` reads this variable when it is called, so it now runs the new planner. Nothing the old
  // one kept in memory is left, so the stop must come from what was stored.
  planner = await import('./project-task-runner');
  expect(reasons(await plan.look())).toEqual(['', 'a:stopped b:dependency']);
  // What was already said is known again, so this look adds no note; the one with "always" does.
  await plan.look();
  expect(plan.notes).toEqual([
    expect.stringMatching(/^I can't start any of the remaining steps: "A" is stopped by you/),
  ]);
  await plan.look({ announce: 'always' });
  expect(plan.notes).toHaveLength(2);
  planner.releaseLocally('a');
  expect((await plan.look()).started).toEqual(['a']);
});

it('lets a step that follows alone go on in the session of the one before', async () => {
  const plan = backend(['a:web', 'b:web < a', 'c:web < a']);
  await plan.look();
  plan.runs[0]?.onSession?.('claude_code', 'session-1');
  await plan.end('a');
  const [b, c] = ['b', 'c'].map((id) => plan.runs.find(({ subtaskId }) => subtaskId === id));
  // Both steps follow a, but its session goes to b alone and c starts afresh. As b carries on from
  // it, its prompt leaves out the advice to read up on the earlier work.
  expect([b?.resumeSessionId, c?.resumeSessionId]).toEqual(['session-1', undefined]);
  expect(b?.prompt).toMatch(/RUNNING RIGHT NOW.*\n {2}- C \(web\)/);
  expect(b?.prompt).toContain('Carry on from it');
  expect(b?.prompt).not.toContain('BEFORE YOU START, read what the rest');
});

it('lets a step that is tried again go on in its own session, also beside others and after a restart', async () => {
  const plan = backend(['a:web', 'b:web']);
  await plan.look();
  for (const [index, run] of plan.runs.entries()) run.onSession?.('claude_code', `session-${index}`);
  await plan.end('a', { outcome: 'failed' });
  plan.rows.get('a')!.status = 'todo';
  await plan.look();
  expect(plan.runs.at(-1)).toMatchObject({ subtaskId: 'a', resumeSessionId: 'session-0' });
  vi.resetModules();
  planner = await import('./project-task-runner');
  plan.alive.clear();
  for (const id of ['a', 'b']) plan.rows.get(id)!.status = 'todo';
  await plan.look();
  expect(plan.runs.slice(-2).map((run) => run.resumeSessionId)).toEqual(['session-0', 'session-1']);
});

it('goes on with interrupted plans at launch, two at a time', async () => {
  const remember = (taskId: string, more: object = {}, at = Date.now()) =>
    plans.rememberLivePlan(
      { taskId, projectId: 'p1', conversationId: 'c1', cwd: home, agentType: 'codex', ...more },
      at,
    );
  const week = plans.MAX_RESUME_AGE_MS;
  // A minute past the limit, because a plan of exactly the limit's age would still count as young
  // enough.
  remember('old', {}, Date.now() - week - 60_000);
  // The folder doesn't exist, so the plan is dropped without the cloud being asked about it; the
  // list of calls proves that below.
  remember('gone', { cwd: join(home, 'nowhere') });
  for (const id of ['accepted', 'deleted', 't', 'x', 'y', 'z', 'done', 'theirs']) remember(id);
  // The app had taken b and was closed before its agent started.
  // The cloud's clock is ahead.
  const endedAt = new Date(Date.now() + 60_000).toISOString();
  const attempts = [{ id: 'y1 ended', subtask_id: 'y1', status: 'interrupted', ended_at: endedAt }];
  const theirs = [{ id: 'theirs1 runs', subtask_id: 'theirs1', status: 'running' }];
  const plan = backend(['a', 'b::working'], { attempts });
  const more: Row[] = [
    { id: 'accepted', status: 'accepted' },
    { id: 'x', status: 'working' },
    { id: 'y', status: 'working' },
    { id: 'y1', status: 'working', parent_task_id: 'y' },
    // The cloud has given back its step already.
    { id: 'z', status: 'working' },
    { id: 'z1', status: 'todo', parent_task_id: 'z' },
    { id: 'done', status: 'working' },
    { id: 'done1', status: 'ready', parent_task_id: 'done' },
    // Another computer has gone on with it, and is storing what its last step has made.
    { id: 'theirs', status: 'working' },
    { id: 'theirs1', status: 'ready', parent_task_id: 'theirs' },
    { id: 'theirs2', status: 'todo', parent_task_id: 'theirs' },
  ];
  for (const row of more) plan.rows.set(row.id, row);
  const log = vi.fn();
  // Neither waits for the other: the cloud is slow with each until it was asked about both.
  const { call } = plan.daemon.upstream;
  // Collects the paths that were asked for, so a repeated request doesn't count twice. If the
  // plans were read one after the other, the first request would wait for the second in vain and
  // the test would fail.
  const asked = new Set<string>();
  vi.spyOn(plan.daemon.upstream, 'call').mockImplementation(async (request) => {
    if (/^\/project-tasks\/[tx]$/.test(request.path)) {
      asked.add(request.path);
      await vi.waitUntil(() => asked.size === 2);
    }
    // Gives a running attempt to this plan alone; other requests for attempts get the shared list,
    // which names y1.
    if (request.path.endsWith('/theirs/runs')) return { ok: true, status: 200, data: theirs };
    return call(request);
  });
  const result = await planner.resumeLivePlans(plan.daemon, {
    log,
    startRun: (run) => plan.runs.push(run),
  });
  // Ten plans were remembered: 2 resumed, 4 dropped and 4 deferred. `started` counts steps, not
  // plans: a and b of t.
  expect(result).toEqual({ resumed: 2, started: 2, dropped: 4, deferred: 4 });
  // The plan was remembered with another agent, but that is kept for reference; the step runs on
  // the team as it is set up now.
  expect(plan.runs[0]).toMatchObject({ subtaskId: 'a', agentType: 'claude_code' });
  expect(plan.notes[0]).toMatch(/^Brimlet was closed while this was running/);
  expect(plan.calls.join()).not.toContain('gone');
  // A plan that waits for its owner must not look as if somebody worked on it.
  expect(['y', 'y1', 'z', 'z1'].map(plan.status)).toEqual(['todo', 'todo', 'todo', 'todo']);
  // Polled, because this move may land after the result has been given.
  await expect.poll(() => plan.status('done')).toBe('ready');
  expect(plan.status('theirs')).toBe('working');
  // The plans that were put off have to stay listed for a later launch. Others may be in the list
  // too, so just these are looked for.
  expect(plans.allLivePlans().map(({ taskId }) => taskId)).toEqual(expect.arrayContaining(['y', 'z', 't']));
});
