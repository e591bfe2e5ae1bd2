/*
 * Runs the command line in this process through runBrimlet and checks it from both ends: the
 * requests it sends and the text and exit code it returns. A small HTTP server on a socket in a
 * temporary home plays the daemon; it records each request in `calls` and replies from `answers`,
 * keyed by method and path. The setup points HOME, the working folder and the session file at that
 * home before the first test, and both records are emptied before each one. A test therefore fills
 * `answers` first, runs a command with its own arguments and environment, then reads the result.
 * Some tests swap the session file and put it back, since the later ones share it.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import * as memoryBlocks from '@/quarn/cli/prompt-blocks/memory';
import { projectMemoryBlock } from '@/quarn/daemon/context/project-memory';
import { findCommand, readInput, wordsOf } from './arguments';
import { COMMAND_GROUPS } from './commands';
import { runBrimlet } from './run';

/**
 * One request as the daemon received it. `at` holds the method, a space and the URL without its
 * version prefix but with its query, such as "GET /app-folders?webAppId=a1". `body` is undefined
 * when nothing was sent.
 */
interface Call {
  at: string;
  headers: IncomingHttpHeaders;
  body?: unknown;
}

/**
 * Made while the module loads, not in beforeAll, because the fixture files further down are
 * written into it at load time as well.
 */
const home = mkdtempSync(join(tmpdir(), 'brimlet-commands-'));
/**
 * The é matters: the folder travels in a request header, where it has to be percent-encoded, and
 * the test of sent requests compares it in that form.
 */
const folder = join(home, 'Café');
let calls: Call[];
/** What the daemon answers to a request; everything else gets an empty record. */
let answers: Record<string, { status?: number; body: object }>;

/**
 * Reads the whole body before it records the call, so a test that sees an entry in `calls` also
 * sees its complete body.
 */
const daemon = createServer(async (request, response) => {
  let text = '';
  for await (const part of request) text += part;
  // The query string stays in the key, so an answer to a request with a query must be stored under
  // the exact encoded URL.
  const at = `${request.method} ${request.url?.replace('/v1', '')}`;
  calls.push({ at, headers: request.headers, body: text ? JSON.parse(text) : undefined });
  // A request without a prepared answer still succeeds with status 200 and an empty record. Tests
  // that look just at what was sent can leave `answers` alone.
  const { status = 200, body } = answers[at] ?? { body: { data: {} } };
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
});

// The order counts: the folders must exist before the process moves into one, and the server must
// be listening before a command looks for it. Relative paths in the tests start from `folder`, so
// the fixtures beside it are reached with "../".
beforeAll(async () => {
  process.env.HOME = home;
  mkdirSync(join(home, '.brimlet'));
  mkdirSync(folder);
  process.chdir(folder);
  const socketPath = join(home, 'quarn.sock');
  await new Promise<void>((done) => daemon.listen(socketPath, done));
  // This is how a command finds the test's server: the session file under HOME names the socket.
  writeFileSync(join(home, '.brimlet', 'session.json'), JSON.stringify({ socketPath }));
});

afterAll(() => void daemon.close());

// Both are replaced, not added to, so that counts and positions such as calls[0] refer to the
// running test alone.
beforeEach(() => {
  calls = [];
  answers = {};
});

/**
 * The environment of an agent's run that has a project but no task and no role.
 */
const RUN = { BRIMLET_RUN_ID: 'run-1', BRIMLET_PROJECT_ID: 'p1' };
/**
 * A run that works on step-1, a subtask of task-1, in the role "web".
 */
const STEP = {
  ...RUN,
  BRIMLET_PROJECT_TASK_ID: 'step-1',
  BRIMLET_PARENT_TASK_ID: 'task-1',
  BRIMLET_ROLE: 'web',
};
/**
 * A run that holds the parent task itself in the role "pm". It has no parent id, and it carries a
 * conversation, c1.
 */
const MANAGER = {
  ...RUN,
  BRIMLET_PROJECT_TASK_ID: 'task-1',
  BRIMLET_ROLE: 'pm',
  BRIMLET_CONVERSATION_ID: 'c1',
};

// The repeated word alone makes 160,000 characters. The byte order mark in front and the blank and
// newline at the end must be gone from what is sent, while the blank line after the heading stays.
writeFileSync(join(home, 'long text.md'), `\ufeff# Jahr 1929\n\n${'Schnee. '.repeat(20_000)}\n`);
// UTF-16 with a byte order mark and a Windows line end. The expected query is the plain statement
// with its umlaut intact, so both the decoding and the trimming are tested.
writeFileSync(join(home, 'rows.sql'), Buffer.from("\ufeffSELECT 'Grüße'\r\n", 'utf16le'));
// A lone newline has a size above zero but leaves no text after trimming, which is why it serves
// as the empty file among the refusals below.
writeFileSync(join(home, 'empty.md'), '\n');

test.each<[string, string[], Record<string, string>, string, unknown]>([
  [
    'a text too long for a command line',
    ['doc', 'update', 'd1', '--markdown-file', '../long text.md', '--title', '@Ada'],
    RUN,
    'PATCH /projects/p1/documents/d1',
    { title: '@Ada', markdown: `# Jahr 1929\n\n${'Schnee. '.repeat(20_000).trimEnd()}` },
  ],
  [
    'words out of a file as PowerShell writes it',
    ['db', 'query', '--sql-file=../rows.sql'],
    RUN,
    'POST /projects/p1/db/query',
    { query: "SELECT 'Grüße'" },
  ],
  [
    'a variable of an app',
    ['env', 'set', 'GREETING', 'Good day', '--app', 'a1', '--environment', 'preview'],
    RUN,
    'POST /projects/p1/env',
    { webAppId: 'a1', envs: [{ key: 'GREETING', value: 'Good day', target: ['preview'] }] },
  ],
  [
    'a subtask with everything that describes it',
    [
      'task',
      'subtask',
      'add',
      'Draw',
      'the',
      'cart',
      '--role',
      'designer',
      '--estimate=30m',
      '--ref',
      'a.png',
      '--ref',
      'https://x.test',
      '--ref-note',
      'the shop',
      '--scope',
      'src/cart',
    ],
    MANAGER,
    'POST /project-tasks',
    {
      projectId: 'p1',
      parentTaskId: 'task-1',
      title: 'Draw the cart',
      role: 'designer',
      estimate: '30m',
      scopePaths: ['src/cart'],
      attachments: [
        { type: 'file', value: 'a.png' },
        { type: 'url', value: 'https://x.test', note: 'the shop' },
      ],
      createdByKind: 'agent',
    },
  ],
  [
    "a change of a subtask's runner alone",
    ['task', 'subtask', 'update', 'step-1', '--agent', 'codex'],
    MANAGER,
    'PATCH /project-tasks/step-1',
    { agentOverride: 'codex' },
  ],
  [
    'a plan in phases',
    ['goal', 'create', 'Shop', '--phase', 'Cart', '--criterion', 'It opens', '--phase', 'Pay'],
    { BRIMLET_PROJECT_ID: 'p0' },
    'POST /project-goals',
    {
      projectId: 'p0',
      title: 'Shop',
      phases: [
        { name: 'Cart', criteria: ['It opens'] },
        { name: 'Pay', criteria: [] },
      ],
    },
  ],
  [
    'a verdict on a criterion',
    ['goal', 'check', 'g1', 'c/1', '--phase', 'Cart', '--pass', '--note', 'Opened it'],
    STEP,
    'POST /project-goals/g1/criteria/c%2F1',
    { met: true, note: 'Opened it', phase: 'Cart' },
  ],
  [
    'a result that is a folder',
    ['artifact', 'add', '.', '-d', 'The site'],
    STEP,
    'POST /runs/run-1/artifacts',
    { path: folder, kind: 'folder', description: 'The site' },
  ],
  [
    'the parameters of a tool',
    ['tool', 'run', 'mouseClick', '--body', '{"x": 1}'],
    RUN,
    'POST /tool/mouseClick',
    { x: 1 },
  ],
  [
    'an action of a connected app',
    ['connection', 'run', 'GMAIL_SEND_EMAIL', '--body', '{"thread": 12345678901234567890}'],
    RUN,
    'POST /projects/p1/integrations/GMAIL_SEND_EMAIL/execute',
    { arguments: { thread: '12345678901234567890' } },
  ],
  [
    'the settling of what a customer asked',
    ['business', 'action', 'support/conversations', 'c1', 'assign', '--body', '{"assigned_to": "ada"}'],
    RUN,
    'POST /projects/p1/support/conversations/c1/assign',
    { assigned_to: 'ada' },
  ],
  [
    'the one record of a business',
    ['business', 'update', 'business-config', '--body', '{"currency": "eur"}'],
    RUN,
    'PUT /projects/p1/business-config',
    { currency: 'eur' },
  ],
])('sends %s', async (_name, args, env, at, body) => {
  await runBrimlet(args, env);
  // An array is matched with its length, so a second request would fail here as much as a wrong
  // one.
  expect(calls).toMatchObject([{ at, body }]);
  // The match above tolerates extra fields in the body. This comparison doesn't, so a command that
  // sends more than its row lists is caught.
  expect(calls[0]!.body).toEqual(body);
  expect(calls[0]!.headers).toMatchObject({ 'x-brimlet-cwd': encodeURIComponent(folder) });
});

// The run belongs to conversation c1, yet the parent task reports to c2, and c2 is what must be
// sent. The command learns this by reading the subtask, then its parent.
test('starts a subtask that is named, in the conversation its plan reports to', async () => {
  answers['GET /project-tasks/step-1'] = { body: { data: { id: 'step-1', parent_task_id: 'task-1' } } };
  answers['GET /project-tasks/task-1'] = {
    body: { data: { id: 'task-1', project_id: 'p1', conversation_id: 'c2' } },
  };
  // An empty `started` beside a held step is no failure: the answer names the step and its reason,
  // and the exit code stays 0.
  const held = [{ title: 'Pay', reason: 'waiting for an earlier step' }];
  answers['POST /project-tasks/step-1/dispatch'] = { body: { data: { started: [], held } } };
  expect(await runBrimlet(['task', 'start', 'step-1'], MANAGER)).toEqual({
    out: 'Nothing was started.\n"Pay" is not running: waiting for an earlier step.',
    exitCode: 0,
  });
  // The last call is the dispatch, since the lookups come before it.
  expect(calls.at(-1)!.body).toEqual({ projectId: 'p1', conversationId: 'c2', cwd: folder });
});

// The command compares the fields that were sent with those in the record that comes back. A field
// that is missing there is reported, nested ones with their path.
test('whoever adds a business record hears what of it isn’t kept', async () => {
  // The record uses snake case and has a price of 0. Sending orderNumber and unitPrice: 900 brings
  // no notice, so the spelling of a name is bridged and a differing value isn't reported. `buyer`
  // and `price` have no counterpart and are.
  const row = { id: 'o1', order_number: '7', line_items: [{ name: 'Cup', unit_price: 0 }] };
  answers = { 'POST /projects/p1/orders': { status: 201, body: { data: row } } };
  const add = async (body: object) =>
    (await runBrimlet(['business', 'create', 'orders', '--body', JSON.stringify(body)], RUN)).out;
  const added = 'Added "7". Its id is o1.';
  expect(await add({ orderNumber: '7', line_items: [{ name: 'Cup', unitPrice: 900 }] })).toBe(added);
  expect(await add({ buyer: 'Ada', line_items: [{ name: 'Cup', price: 900 }] })).toBe(
    `${added}\nLeft out, since it has no such field: buyer, line_items.price. This is what it has:\n${JSON.stringify(row, null, 2)}`,
  );
});

// The card's present labels are read first and the full new list is sent. From bug and web, adding
// urgent and web and dropping bug gives web, urgent: what is already there isn't doubled, and new
// labels go to the end.
test('labels are added and taken away, whatever others have done to them', async () => {
  const labels = ['bug', 'web'];
  answers = { 'GET /projects/p1/work-items/c1?for=labels': { body: { data: { labels } } } };
  const words = ['board', 'update', 'c1', '--label', 'urgent', '--label', 'web', '--drop-label', 'bug'];
  await runBrimlet(words, RUN);
  expect(calls.at(-1)).toMatchObject({
    at: 'PATCH /projects/p1/work-items/c1',
    body: { labels: ['web', 'urgent'] },
  });
});

// The owner-facing key is accepted in any case and turned into the id: "sho-2" matches SHO-2 and
// is sent as step-1.
test('a subtask waits for others of its plan by their ids, and for nothing else', async () => {
  const subtasks = [{ id: 'step-1', key: 'SHO-2' }];
  answers['GET /project-tasks/task-1'] = { body: { data: { id: 'task-1', key: 'SHO-1', subtasks } } };
  const add = (after: string) => runBrimlet(['task', 'subtask', 'add', 'Pay', '--after', after], MANAGER);
  await add('sho-2');
  expect(calls.at(-1)!.body).toMatchObject({ dependsOn: ['step-1'] });
  // An id outside the plan is refused with exit code 2, and the complaint repeats the word that
  // was given.
  expect(await add('step-9')).toMatchObject({ exitCode: 2, complaint: expect.stringContaining('"step-9"') });
  // The one POST is that of the first subtask, which proves the refused one was stopped before
  // anything was created.
  expect(calls.filter(({ at }) => at.startsWith('POST'))).toHaveLength(1);
});

// Names are matched without regard to case but sent in the owner's spelling, so "translator"
// becomes "Translator". "Web Engineer" isn't in the owner's list and still resolves to the role
// "web".
test('work goes to whom the owner added to the team, and to nobody who is not there', async () => {
  const roles = [
    { role: 'Translator', enabled: true },
    { role: 'Chemist', enabled: false },
  ];
  answers['GET /agent-config?projectId=p1'] = { body: { data: { roles } } };
  const add = (role: string) => runBrimlet(['task', 'subtask', 'add', 'Menu', '--role', role], MANAGER);
  await add('translator');
  expect(calls.at(-1)!.body).toMatchObject({ role: 'Translator' });
  await add('Web Engineer');
  expect(calls.at(-1)!.body).toMatchObject({ role: 'web' });
  // One role is switched off and the other doesn't exist. Both are refused alike, and the
  // complaint offers a name that would work.
  for (const role of ['Chemist', 'Florist'])
    expect(await add(role)).toMatchObject({ exitCode: 2, complaint: expect.stringContaining('Translator') });
});

test('whoever takes a change back hears what went with it that was nobody’s mistake', async () => {
  const went = { ok: true, savedAs: 'e5fa5c5124aa', filesChanged: 2 };
  const restore = async (byHand?: string[]) => {
    // JSON leaves out a field that is undefined, so the second call of `restore` answers without
    // `byHand` at all.
    answers['POST /undo'] = { body: { data: { ...went, byHand } } };
    return (await runBrimlet(['restore'], STEP)).out;
  };
  // A dot doesn't match a line break, so the file and the git command must stand together on the
  // second line. The saved id is cut to ten characters: e5fa5c5124aa is shown as e5fa5c5124.
  expect(await restore(['orders.db'])).toMatch(/^2 files put back.*\n.*orders\.db.*git show e5fa5c5124:/);
  expect(await restore()).not.toContain('git show');
});

// The answer to the undo has no count of files, which stands for nothing put back. The command
// then asks for the earlier points and offers the last one, its id cut to ten characters.
test('whoever has nothing to take back of their own hears how an earlier change is taken back', async () => {
  answers['POST /undo'] = { body: { data: { ok: true, savedAs: 'e5fa5c5124aa' } } };
  const last = { ref: '7448d8798a43', at: '2026-01-01T00:00:00Z', label: 'Make it large' };
  answers[`GET /undo?cwd=${encodeURIComponent(folder)}`] = { body: { data: { points: [last], last } } };
  expect((await runBrimlet(['restore'], STEP)).out).toMatch(/"Make it large".*`brimlet restore 7448d8798a`/);
  // With a point already named, the same empty answer must not lead to the same advice again.
  expect((await runBrimlet(['restore', '7448d8798a'], STEP)).out).not.toContain('brimlet restore');
});

// The environment holds both the step and its parent, and both requests must name the step. The
// order is checked as well: the summary is stored before the step is moved to "ready".
test("reports a run's own step as done, never the whole plan", async () => {
  await runBrimlet(['task', 'done', 'The cart works'], STEP);
  expect(calls.map(({ at, body }) => [at, body])).toEqual([
    ['PATCH /project-tasks/step-1', { resultSummary: 'The cart works' }],
    ['POST /project-tasks/step-1/move', { status: 'ready' }],
  ]);
});

// Exit code 0 is kept for an answer that lets the work go on. A refusal and a timeout both end
// with 1, so a script can tell them from a yes without reading the text.
test.each<[string, object, number, string]>([
  ['an answer', { status: 'answered', response: { value: 'Blue' } }, 0, 'Blue'],
  ['a refusal', { status: 'answered', response: { approved: false } }, 1, 'Declined'],
  ['silence', { status: 'timeout', reason: 'No answer within 600s.' }, 1, 'No answer within 600s.'],
])('tells %s of the owner by text and exit code', async (_name, outcome, exitCode, out) => {
  answers['POST /runs/run-1/ask'] = { body: { data: outcome } };
  expect(await runBrimlet(['ask', 'Which colour?', '--type', 'choice'], STEP)).toEqual({ out, exitCode });
  // With no separate message given, the question serves as both title and message.
  expect(calls[0]!.body).toEqual({ type: 'choice', title: 'Which colour?', message: 'Which colour?' });
});

// The first folder belongs to no app and must not be named. The pattern ends at /work/shop, so
// anything printed after it would fail the test.
test('whoever asked for an app learns where its code belongs', async () => {
  answers['POST /runs/run-1/ask'] = { body: { data: { status: 'answered', response: 'It is there now.' } } };
  const folders = [
    { local_path: '/work', exists: true },
    { web_app_id: 'a1', local_path: '/work/shop', exists: true },
  ];
  answers['GET /app-folders?project=p1'] = { body: { data: folders } };
  const { out } = await runBrimlet(['ask', 'A shop?', '--type', 'create_app', '--app-type', 'web'], STEP);
  expect(out).toMatch(/^It is there now\.\n.+:\n\/work\/shop$/);
});

// The third value lists the addresses that must be handed over as results of the run: one after a
// success, none after an error.
test.each([
  ['ready', { exitCode: 0, out: 'Published: https://shop.test' }, ['https://shop.test']],
  ['error', { exitCode: 1, out: 'npm run build\nNo such module' }, []],
])(
  'a publish that ends as %s is told, and the address that stays is handed over',
  async (status, told, after) => {
    // The log lines become the output when the publish fails; on success they are not shown.
    const events = [{ text: 'npm run build' }, { text: 'No such module' }];
    // Another deployment stands first in the list, so the right one has to be found by the id d1.
    // Its own address differs from the app's, and the app's preview address is the one that is
    // told and handed over.
    const deployments = [{ id: 'd2' }, { id: 'd1', status, url: 'https://shop-d1.test', web_app_id: 'a1' }];
    answers['POST /projects/p1/deploy'] = { body: { data: { id: 'd1', status: 'queued', url: null } } };
    answers['GET /projects/p1/deployments/d1/logs'] = { body: { data: { status, events } } };
    answers['GET /projects/p1/deployments'] = { body: { data: { deployments } } };
    answers['GET /apps?project=p1'] = { body: { data: [{ id: 'a1', previewUrl: 'https://shop.test' }] } };
    expect(await runBrimlet(['deploy'], RUN)).toEqual(told);
    // Without --prod the request says so outright with `prod: false`.
    expect(calls[0]!.body).toEqual({ prod: false, cwd: folder });
    const handedOver = calls.filter(({ at }) => at === 'POST /runs/run-1/artifacts');
    expect(handedOver.map(({ body }) => (body as { url: string }).url)).toEqual(after);
  },
);

// A ready deployment with a null address would look broken for a web app. The type "mobile"
// changes what is said: it is published, and the text points to where phones get it.
test('a phone app is published without an address, and the command says where its people get it', async () => {
  const done = { id: 'd1', status: 'ready', url: null, web_app_id: 'a1' };
  answers['POST /projects/p1/deploy'] = { body: { data: done } };
  answers['GET /projects/p1/deployments/d1/logs'] = { body: { data: { status: 'ready', events: [] } } };
  answers['GET /projects/p1/deployments'] = { body: { data: { deployments: [done] } } };
  answers['GET /apps?project=p1'] = { body: { data: [{ id: 'a1', type: 'mobile' }] } };
  const { out } = await runBrimlet(['deploy'], RUN);
  expect(out).toMatch(/^Published\.\nIt has no address.*“Phones”/);
});

// One of the two folders no longer exists, and the path of the other is what has to appear. The s
// flag lets the pattern run across the printed lines.
test('an app is shown with its folder and its address on this computer', async () => {
  answers['GET /apps/a1'] = { body: { data: { id: 'a1', name: 'Bakery', type: 'web' } } };
  const folders = [
    { id: 'f1', local_path: '/gone', exists: false },
    { id: 'f2', local_path: '/home/ada/bakery', exists: true },
  ];
  answers['GET /app-folders?webAppId=a1'] = { body: { data: folders } };
  answers['GET /dev-server?webAppId=a1'] = { body: { data: { server: { url: 'http://localhost:3000' } } } };
  const { out } = await runBrimlet(['project', 'app', 'a1'], RUN);
  expect(out).toMatch(/Bakery.*http:\/\/localhost:3000.*\/home\/ada\/bakery/s);
});

// The environment is empty, so neither the project nor the daemon comes from there. In all three
// cases the daemon must be reached through the socket of the usual name in .brimlet, and the
// project must be p9 from its status, not the p0 left in the session file.
test('works in the project that is open now, also when an app has left a dead address behind, or none', async () => {
  const file = join(home, '.brimlet/session.json');
  const before = readFileSync(file, 'utf8');
  // The link leads the usual name to the same test server. It stays behind after this test, which
  // is why a later one removes it before linking again.
  symlinkSync(join(home, 'quarn.sock'), join(home, '.brimlet/quarn.sock'));
  answers['GET /status'] = { body: { data: { project: { id: 'p9' } } } };
  for (const left of [
    { endpoint: 'http://127.0.0.1:9', token: 'old', defaultProjectId: 'p0' },
    { endpoint: 'no address', socketPath: 7 },
    null,
  ]) {
    if (left) writeFileSync(file, JSON.stringify(left));
    else rmSync(file);
    // Cleared on each pass, since a request left from the pass before would otherwise satisfy the
    // check.
    calls = [];
    await runBrimlet(['goal', 'create', 'Shop', '--phase', 'Cart', '--criterion', 'It opens'], {});
    expect(calls.at(-1)?.body).toMatchObject({ projectId: 'p9' });
  }
  // The tests after this one need the working session file.
  writeFileSync(file, before);
});

// The status has no user, so the command asks a second time for the account alone. If that fails,
// its message is shown in place of the user, and the project is still printed.
test('the status says what keeps the account away', async () => {
  const error = { code: 'unauthorized', message: 'Not signed in to Brimlet.', status: 401 };
  answers['GET /status'] = { body: { data: { user: null, project: 'p1', latestDeploy: null } } };
  answers['GET /whoami'] = { status: 401, body: { ok: false, error } };
  expect((await runBrimlet(['status'], {})).out).toMatch(/not known: Not signed in to Brimlet\.[\s\S]*p1/);
  // The folder of a project that somebody else on this computer works in.
  answers['GET /whoami'] = { body: { data: { user: { id: 'u1', email: 'ada@example.com' } } } };
  expect((await runBrimlet(['status'], {})).out).toMatch(/ada@example\.com[\s\S]*p1/);
});

// The bare upstream text is replaced by a sentence, both as a complaint and inside the JSON, where
// `code` and `status` stay as they came. The status command must word it the same way, though it
// catches the error itself.
test('a cloud that gives no reason is told in words, wherever that is read', async () => {
  const error = { code: 'upstream_error', message: 'Upstream 503', status: 503 };
  answers['GET /projects'] = answers['GET /whoami'] = { status: 503, body: { ok: false, error } };
  const words = expect.stringMatching(/cloud can’t answer right now\. Try again/);
  expect(await runBrimlet(['project', 'list'], {})).toEqual({ complaint: words, exitCode: 1 });
  const { out } = await runBrimlet(['project', 'list', '--json'], {});
  expect(JSON.parse(out!)).toEqual({ ok: false, error: { ...error, message: words } });
  expect((await runBrimlet(['status'], {})).out).toEqual(words);
});

// An approval that is still open has an exit code of its own, apart from failure. With --json the
// error goes to the output unchanged and there is no complaint.
test('a pending approval ends with 5, as a sentence or as one JSON object', async () => {
  const error = { code: 'awaiting_approval', message: 'Waiting for approval in Brimlet Code.', status: 423 };
  answers['GET /projects'] = { status: 423, body: { ok: false, error } };
  expect(await runBrimlet(['project', 'list'], {})).toEqual({ complaint: error.message, exitCode: 5 });
  const { out, exitCode } = await runBrimlet(['project', 'list', '--json'], {});
  expect([JSON.parse(out!), exitCode]).toEqual([{ ok: false, error }, 5]);
});

// Each row gives arguments that must be refused, the environment and the error code. They cover
// who may act as well as how a command is written; in "--status --json", for instance, the second
// option isn't swallowed as the value of the first.
test.each<[string, string[], Record<string, string>, string]>([
  ['a teammate plans', ['task', 'create', 'More'], STEP, 'manager_only'],
  [
    'a tester changes what it tests',
    ['env', 'delete', 'KEY'],
    { ...STEP, BRIMLET_ROLE: 'qa' },
    'not_your_part',
  ],
  ['an agent accepts work', ['task', 'move', 'task-1', 'accepted'], MANAGER, 'owner_only'],
  ['a run without the owner approves', ['task', 'approval', 'approve', '--task', 't'], RUN, 'owner_only'],
  ['an option is unknown', ['task', 'list', '--colour', 'red'], {}, 'usage'],
  ['a value is missing', ['task', 'list', '--status', '--json'], {}, 'usage'],
  ['an argument is missing', ['goal', 'show'], {}, 'usage'],
  ['too much is said', ['goal', 'show', 'g1', 'g2'], {}, 'usage'],
  ['a pass comes without a note', ['goal', 'check', 'g1', 'c1', '--pass'], RUN, 'usage'],
  ['a pass is denied', ['goal', 'check', 'g1', 'c1', '--pass=false', '--note', 'No'], {}, 'usage'],
  ["a tool's parameters are no object", ['tool', 'run', 'mouseClick', '--body', '[1]'], RUN, 'usage'],
  ['records are of no business', ['business', 'delete', 'env', 'KEY'], RUN, 'usage'],
  ['a business record is left open', ['business', 'update', 'products', '--body', '{}'], RUN, 'usage'],
  ['an agent lacks its model', ['task', 'subtask', 'add', 'Page', '--agent', 'opencode'], MANAGER, 'usage'],
  ['a text has no file', ['doc', 'update', 'd1', '--markdown-file', 'nothing.md'], RUN, 'usage'],
  ['a file is empty', ['doc', 'update', 'd1', '--markdown-file', '../empty.md'], RUN, 'usage'],
  ['a text is given twice', ['memory', 'add', 'Rye', '--note-file', '../rows.sql'], RUN, 'usage'],
  ['a file does not exist', ['artifact', 'add', 'nothing.pdf'], STEP, 'usage'],
])('asks the daemon nothing when %s', async (_name, args, env, code) => {
  // Appending --json turns the refusal into an object, so its code can be compared without relying
  // on its wording.
  const { out, exitCode } = await runBrimlet([...args, '--json'], env);
  expect(JSON.parse(out!)).toMatchObject({
    ok: false,
    error: { code, message: expect.stringMatching(/\.$/) },
  });
  // A wrong call ends with 2, a forbidden one with 4. The empty list shows that the refusal came
  // before any request.
  expect([exitCode, calls]).toEqual([code === 'usage' ? 2 : 4, []]);
});

// Each row names a role, commands it may run and commands it may not. The lines are split at
// blanks, so no argument in them can contain one.
test.each([
  [
    'qa',
    ['goal list', 'versions', 'design show'],
    ['deploy', 'sync pull', 'env set KEY 1', 'image generate Bread'],
  ],
  ['web', ['deploy', 'env set KEY 1'], ['deploy --prod', 'deployments promote 3', 'deployments rollback']],
  ['devops', ['deploy --prod', 'deployments promote 3'], []],
  ['pm', ['goal list', 'business create products --body {}'], ['deploy', 'env set KEY 1']],
  ['frontend-engineer', ['task show t1'], ['deploy', 'env set KEY 1']],
])('%s does its own part and no other', async (role, own, foreign) => {
  // A deploy needs an id and a finished log to come to its end; these answers let permitted ones
  // run through.
  answers = {
    'POST /projects/p1/deploy': { body: { data: { id: 'd1' } } },
    'GET /projects/p1/deployments/d1/logs': { body: { data: { status: 'ready', events: [] } } },
    'GET /projects/p1/deployments': { body: { data: { deployments: [] } } },
  };
  // Gives back the lines that were refused for the role. Other errors count as not refused, so a
  // line may fail for lack of a proper answer without disturbing the result. A permitted line
  // yields an empty array, which `flat` removes.
  const refused = async (lines: string[], env: Record<string, string>) => {
    const codes = lines.map(async (line) => {
      const { out } = await runBrimlet([...line.split(' '), '--json'], env);
      return JSON.parse(out!).error?.code === 'not_your_part' ? line : [];
    });
    // The commands run side by side, but Promise.all keeps the order of the lines, so the result
    // can be compared directly with the list.
    return (await Promise.all(codes)).flat();
  };
  expect(await refused([...own, ...foreign], { ...RUN, BRIMLET_ROLE: role })).toEqual(foreign);
  // A run without a role, and somebody at a terminal.
  expect(await refused(foreign, RUN)).toEqual([]);
  // In a run that may only plan, even `tool list` is refused, while reading a task is allowed.
  const acting = ['deploy', 'sync', 'tool list', 'connection run send_mail', 'env set KEY 1'];
  expect(await refused([...acting, 'task show t1'], { ...RUN, BRIMLET_PLAN_ONLY: '1' })).toEqual(acting);
  // The role alone, without a run id, restricts nothing.
  expect(await refused(foreign, { BRIMLET_ROLE: role, BRIMLET_PROJECT_ID: 'p1' })).toEqual([]);
});

// The base64 text decodes to "hi", which makes the file easy to check. In the printed JSON the
// data gives way to the path, so the picture itself doesn't fill the output.
test('keeps the picture of a tool as a file that an agent can look at', async () => {
  answers['POST /tool/takeScreenshot'] = { body: { data: { data: 'aGk=', format: 'png' } } };
  const { out } = await runBrimlet(['tool', 'run', 'takeScreenshot', '--save', 'screen.png', '--json'], RUN);
  expect(JSON.parse(out!).data).toEqual({ format: 'png', savedTo: join(folder, 'screen.png') });
  expect(readFileSync(join(folder, 'screen.png'), 'utf8')).toBe('hi');
  // An agent that may write no files gets no other way to.
  for (const file of ['screen.png', '.bashrc']) {
    expect((await runBrimlet(['tool', 'run', 'takeScreenshot', '--save', file], RUN)).exitCode).toBe(2);
  }
});

test('makes a picture, and lets the one of that name stay', async () => {
  const image = { publicUrl: 'data:image/png;base64,aGk=', filename: 'x/bread.png' };
  answers['POST /projects/p1/images/generate'] = { body: { data: { images: [image] } } };
  for (const name of ['bread.png', 'bread-2.png']) {
    expect((await runBrimlet(['image', 'generate', 'Warm', 'bread'], RUN)).out).toContain(
      join('assets', name),
    );
    expect(readFileSync(join(folder, 'assets', name), 'utf8')).toBe('hi');
  }
  // The loose words are joined to one prompt, and `inline` asks for the picture within the answer.
  expect(calls[0]!.body).toEqual({ prompt: 'Warm bread', inline: true });
  expect((await runBrimlet(['image', 'generate', 'Bread', '--to', '.bashrc'], RUN)).exitCode).toBe(2);
});

// Blocking takes two requests in a fixed order: the password is replaced, then the open sessions
// are revoked. Changing one without the other would leave the user a way to stay or come back.
test('stores a file of this computer, and blocks a user with a password that nobody learns', async () => {
  writeFileSync(join(folder, 'cup.txt'), 'hi');
  await runBrimlet(['storage', 'put', 'cup.txt', '--folder', 'products'], RUN);
  const { out } = await runBrimlet(['auth', 'block', 'u1'], RUN);
  const password = expect.stringMatching(/^\S{32}$/);
  expect(calls).toMatchObject([
    { at: 'POST /projects/p1/storage/upload', body: { filename: 'cup.txt', dataBase64: 'aGk=' } },
    { at: 'POST /projects/p1/auth/users/u1/password', body: { password } },
    { at: 'POST /projects/p1/auth/users/u1/revoke-sessions' },
  ]);
  // The password is read from the recorded request, since it is different on each run, and must
  // not appear in what is printed.
  expect(out).not.toContain((calls[1]!.body as { password: string }).password);
});

// Both lines mean the same although the options stand before, or in the middle of, the command's
// words.
test('what every command takes may stand anywhere, and a sentence may begin with an option', async () => {
  answers['GET /projects'] = { body: { data: [] } };
  for (const line of ['--json --project=p2 project list', 'project --json --project p2 list']) {
    const { out } = await runBrimlet(line.split(' '), {});
    expect(JSON.parse(out!)).toEqual({ ok: true, data: [] });
  }
  // The sentence reaches the command as one argument with blanks in it. It must be kept as text,
  // not taken for the option --prod.
  await runBrimlet(['--project', 'p2', 'memory', 'add', '--prod asks the owner first'], RUN);
  expect(calls.at(-1)).toMatchObject({
    at: 'POST /projects/p2/memory',
    body: { content: '--prod asks the owner first' },
  });
});

// An empty string is a value that was given, so it is sent as it is. As a key it counts as
// missing, and the complaint names the argument.
test('a value may be nothing, a name may not', async () => {
  await runBrimlet(['env', 'set', 'PREFIX', '', '--project', 'p2'], {});
  expect(calls.at(-1)).toMatchObject({
    at: 'POST /projects/p2/env',
    body: { envs: [{ key: 'PREFIX', value: '' }] },
  });
  expect((await runBrimlet(['env', 'set', '', 'x'], {})).complaint).toContain('needs <key>');
});

// Help can be asked for by option or by word, for a group or a part of it, and --json in front
// doesn't prevent it. It ends with 0 and no complaint.
test.each([
  ['verify --help', /--only[\s\S]*brimlet verify app/],
  ['task subtask --help', /brimlet task subtask send-back/],
  ['report --help', /brimlet report write/],
  ['help checkpoint', /brimlet restore --list/],
  ['--json task list -h', /--archived/],
])('`brimlet %s` tells what can be done', async (line, told) => {
  expect(await runBrimlet(line.split(' '), {})).toEqual({ out: expect.stringMatching(told), exitCode: 0 });
});

// When the connection breaks after sending, nobody knows whether the work was done. Sending again
// could add the note twice, so the command must stop with exit code 3 and say what to check.
test('what was asked for is not asked for again when the app closes over it', async () => {
  const sent: string[] = [];
  // Notes the request and then cuts the connection without a reply, so the sender can't tell what
  // became of it.
  const closing = createServer((request) => {
    sent.push(request.url!);
    request.socket.destroy();
  });
  const socketPath = join(home, 'closing.sock');
  await new Promise<void>((done) => closing.listen(socketPath, done));
  const usual = join(home, '.brimlet/quarn.sock');
  rmSync(usual, { force: true });
  // The usual name leads to the working server. A second attempt there would succeed and show up
  // in `calls`, which has to stay empty.
  symlinkSync(join(home, 'quarn.sock'), usual);
  const file = join(home, '.brimlet/session.json');
  const before = readFileSync(file, 'utf8');
  writeFileSync(file, JSON.stringify({ socketPath }));
  const outcome = await runBrimlet(['memory', 'add', 'Flour is low'], RUN);
  // Put back before the checks, so a failed one doesn't leave the later tests with the closing
  // socket.
  writeFileSync(file, before);
  closing.close();
  expect(outcome).toEqual({ complaint: expect.stringContaining('look whether it was done'), exitCode: 3 });
  expect([sent.length, calls]).toEqual([1, []]);
});

/**
 * Turns "task list" into an opening backtick followed by "brimlet task". The closing backtick is
 * left out on purpose of the search: longer commands that begin the same way match too.
 */
const firstWord = (usage: string) => `\`brimlet ${usage.split(' ', 1)}`;

// Holds the documentation to the code: each group must be mentioned in both lists, and each
// command quoted anywhere in the texts must be one the parser accepts.
test('the texts that teach agents name every part of the tool, and commands that work as written', async () => {
  const commands = COMMAND_GROUPS.flatMap((group) => group.commands);
  const lists = ['SKILL.md', 'AGENTS.md'].map((name) =>
    readFileSync(join(import.meta.dirname, '../resources/brimlet-cli', name), 'utf8'),
  );
  for (const list of lists) {
    // A group counts as told as soon as one of its commands is mentioned by its first word.
    const untold = COMMAND_GROUPS.filter(
      ({ commands }) => !commands.some(({ usage }) => list.includes(firstWord(usage))),
    );
    expect(untold.map(({ name }) => name)).toEqual([]);
  }
  const texts = lists.concat(
    COMMAND_GROUPS.map(({ guide = '' }) => guide),
    Object.values(memoryBlocks),
    await projectMemoryBlock(home),
  );
  // Collects what stands between "brimlet " and the closing backtick, so a command in a text is
  // checked just when it is quoted that way.
  const taught = texts.flatMap((text) => [...text.matchAll(/`brimlet ([^`]+)`/g)].map(([, line]) => line!));
  // Without a lower bound, a pattern that found nothing would let the loop below pass with no
  // command checked.
  expect(taught.length).toBeGreaterThan(20);
  for (const line of taught) {
    const [first, topic] = line.split(' ');
    if (first === 'help') expect([...COMMAND_GROUPS.map(({ name }) => name), '<name>']).toContain(topic);
    // The name of a group prints its guide.
    else if (!line.startsWith('<command>') && !COMMAND_GROUPS.some(({ name }) => name === line)) {
      // Keeps a quoted phrase together as one argument, quotes included, and splits the rest at
      // blanks.
      const args = line.match(/"[^"]*"|\S+/g)!;
      const command = findCommand(commands, args);
      expect(command, line).toBeDefined();
      // A command can also be spoken of by its name alone.
      if (args.length > wordsOf(command!).length) readInput(command!, args);
    }
  }
});
