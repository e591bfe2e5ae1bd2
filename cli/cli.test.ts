/*
 * Checks the command line tool from the outside, by the exit code, stdout and stderr of a child
 * process. The daemon runs inside the test process, so a test can put a run into activeRuns or
 * answer a question while the tool is still waiting for it. Setup bundles the tool, starts the
 * cloud, signs up an account, starts the daemon for it and writes the session file through which
 * the tool finds that daemon. The tests share all of this, and those that need files for a project
 * make a folder of their own below the shared home.
 */
import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ROUTES } from '@/quarn/daemon/routes';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';
import { readVerifyToolResult } from '@/quarn/daemon/workbench/verify-tool-result';
import { startCloud } from '@/stand-ins/cloud';
import { signUpComputer, type TestAccount } from '@/stand-ins/cloud/test-account';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';

/** The bundled tool as a program of its own, against a real daemon with a real cloud behind it. */
const home = mkdtempSync(join(tmpdir(), 'brimlet-tool-'));
const script = join(home, 'brimlet.js');
/** Most routes hand a request on as it is; so does this one for all that no route of the daemon claims. */
const handOn = routes({ '* /*': relayed('*') });
let cloud: Awaited<ReturnType<typeof startCloud>>;
let account: TestAccount;
let daemon: TestDaemon;

// The order matters: the account needs the cloud's address, the daemon needs the account's token
// and project, and the session can only be written once the daemon has one.
beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  await build({
    entryPoints: ['cli/index.ts'],
    bundle: true,
    platform: 'node',
    format: 'cjs',
    outfile: script,
  });
  cloud = await startCloud({ port: 0, dataFolder: join(home, 'cloud'), env: {} });
  account = await signUpComputer(cloud.url, 'ada@example.com');
  daemon = await startTestDaemon({
    cloud: { url: cloud.url, bridgeToken: account.bridgeToken },
    projectId: account.project,
    hooks: { routes: [...ROUTES, handOn] },
  });
  mkdirSync(join(home, '.brimlet'));
  writeFileSync(join(home, '.brimlet', 'session.json'), JSON.stringify(daemon.daemon.getSession()));
});

afterAll(async () => {
  vi.unstubAllEnvs();
  // The question marks matter when setup failed halfway: a daemon or cloud that was never started
  // must not hide the first error behind a second.
  daemon?.stop();
  await cloud?.close();
  rmSync(home, { recursive: true, force: true });
});

interface Ran {
  code: number;
  out: string;
  err: string;
}

/**
 * Starts the tool without blocking, since the daemon that answers it shares this process's event
 * loop and a synchronous call would wait forever. A failing exit code resolves like any other; -1
 * stands in where the child has none, as after a signal. The environment replaces the inherited
 * one, so BRIMLET_ variables of the surrounding shell can't reach the tool. HOME and USERPROFILE
 * both point at the test's folder because homedir() reads the one or the other, depending on the
 * system.
 */
function brimlet(args: string[], env: Record<string, string> = {}, cwd = home): Promise<Ran> {
  return new Promise((done) => {
    const child = execFile(
      process.execPath,
      [script, ...args],
      { cwd, env: { HOME: home, USERPROFILE: home, NODE_ENV: 'production', ...env } },
      (_error, out, err) => done({ code: child.exitCode ?? -1, out, err }),
    );
  });
}

test('a shell in a project folder sees its own organization and no other', async () => {
  // A second account on the same cloud, so that its project exists and is refused for belonging to
  // somebody else.
  const stranger = await signUpComputer(cloud.url, 'eve@example.com');
  const folder = join(home, 'shop');
  mkdirSync(folder);
  expect(await brimlet(['project', 'use', account.project], {}, folder)).toEqual({
    code: 0,
    out: 'This folder now belongs to My first project.\n',
    err: '',
  });

  expect((await brimlet(['whoami'], {}, folder)).out).toMatch(/ada@example\.com[\s\S]*My first project/);
  expect((await brimlet(['status'], {}, folder)).out).toMatch(/because of this folder/);
  const projects = JSON.parse((await brimlet(['project', 'list', '--json'], {}, folder)).out);
  expect(projects).toMatchObject({ ok: true, data: [{ id: account.project }] });

  const refused = await brimlet(['project', '--project', stranger.project], {}, folder);
  expect(refused).toMatchObject({
    code: 4,
    out: '',
    err: expect.stringMatching(/works inside one organization/),
  });
});

test('a manager plans for the owner, a teammate reports, and the plan shows it', async () => {
  // Asserts success on each call, so a broken step fails where it happens. The run id names no run
  // in activeRuns, and the variables a caller passes in win over it.
  const ask = async (env: Record<string, string>, ...args: string[]) => {
    const { code, out } = await brimlet([...args, '--json'], { BRIMLET_RUN_ID: 'gone', ...env });
    expect([code, out]).toEqual([0, expect.stringMatching(/^{"ok":true/)]);
    return JSON.parse(out).data;
  };
  // Order carries meaning here: the criterion belongs to the phase written before it, so Cart gets
  // it and Pay has none.
  const phases = ['--phase', 'Cart', '--criterion', 'The cart opens', '--phase', 'Pay'];
  const goal = await ask({}, 'goal', 'create', 'Shop', ...phases);
  const task = await ask({}, 'task', 'create', 'Build the cart', '--goal', goal.id, '--phase', 'Cart');
  // The role and the task come from the environment, which is why the subtask and approval
  // commands below name no task.
  const manager = { BRIMLET_ROLE: 'pm', BRIMLET_PROJECT_TASK_ID: task.id };
  const reading = ['--ref', 'design/cart.png', '--ref-note', 'The sketch'];
  const step = await ask(manager, 'task', 'subtask', 'add', 'Write it', '--role', 'web', ...reading);
  await ask(manager, 'task', 'approval', 'approve', '--note', 'Go ahead');

  const teammate = { BRIMLET_ROLE: 'web', BRIMLET_PROJECT_TASK_ID: step.id, BRIMLET_PARENT_TASK_ID: task.id };
  // As Bash on Windows hands on "/cart opens".
  const bash = { BRIMLET_BASH_ROOT: 'C:/Program Files/Git' };
  // asWritten cuts the root off again, which leaves "/cart opens", as long as no file of that full
  // name exists.
  await ask({ ...teammate, ...bash }, 'task', 'done', 'C:/Program Files/Git/cart opens');
  const [criterion] = goal.progress[0].criteria;
  const verdict = ['--phase', 'Cart', '--pass', '--note', 'Opened it'];
  const checked = await ask(teammate, 'goal', 'check', goal.id, criterion.id, ...verdict);

  expect(checked.progress[0].criteria).toMatchObject([{ met: true, note: 'Opened it' }]);
  // No id is given, and the answer is the parent task: the teammate's own step stands among its
  // subtasks, with the result it reported.
  expect(await ask(teammate, 'task', 'show')).toMatchObject({
    goal_id: goal.id,
    approval_state: 'approved',
    subtasks: [
      {
        role: 'web',
        status: 'ready',
        result_summary: '/cart opens',
        attachments: [{ type: 'file', value: 'design/cart.png', note: 'The sketch' }],
      },
    ],
  });
});

test('an agent at work hands over a file and waits for the owner', async () => {
  const sink = { createStep: async () => 's1', patchStep: async () => {}, createArtifact: vi.fn() };
  // Holds just the fields this test relies on, hence the cast to ActiveRun where it is registered.
  const running = { projectId: account.project, conversationId: 'c1', cwd: home, autonomy: 'ask', sink };
  activeRuns.set('run-1', running as unknown as ActiveRun);
  const env = { BRIMLET_RUN_ID: 'run-1' };
  const file = join(home, 'Report für Ada.pdf');
  writeFileSync(file, '');
  expect((await brimlet(['artifact', 'add', 'Report für Ada.pdf'], env)).out).toMatch(/^Handed over/);
  // The command was given a bare file name, yet the record must carry the absolute path.
  expect(sink.createArtifact).toHaveBeenCalledWith(expect.objectContaining({ kind: 'pdf', localPath: file }));

  // The system empties its temporary folders, and the record stays.
  activeRuns.set('run-1', { ...running, cwd: '/srv/shop' } as unknown as ActiveRun);
  // The run now works in /srv/shop while the file still lies in the home folder, so handing it
  // over fails and the message names the folder to move it to.
  const lost = await brimlet(['artifact', 'add', 'Report für Ada.pdf'], env);
  expect(lost).toMatchObject({ code: 1, out: expect.stringContaining('Move it into /srv/shop') });
  activeRuns.set('run-1', running as unknown as ActiveRun);

  // Not awaited here: the command ends only when the question is answered, and the answer is
  // posted further down.
  const choice = brimlet(['ask', 'Which colour?', '--option', 'Red', '--option', 'Blue'], env);
  // The question shows up some time after the child starts, so the lookup is repeated until it is
  // there. The reply stands last in the callback, so it is sent only once the question has
  // matched.
  await vi.waitFor(async () => {
    const { asks } = (await daemon.get('/v1/asks?conversationId=c1')).body.data;
    expect(asks).toMatchObject([{ type: 'choice', options: ['Red', 'Blue'] }]);
    await daemon.page.post(`/v1/asks/${asks[0].id}/respond`, { response: { selected: ['Red', 'Blue'] } });
  });
  expect((await choice).out).toBe('Red, Blue\n');

  const answer = brimlet(['ask', 'Delete the old files?', '--type', 'approval'], env);
  const question = await vi.waitFor(async () => {
    const { asks } = (await daemon.get('/v1/asks?conversationId=c1')).body.data;
    expect(asks).toMatchObject([{ type: 'approval', message: 'Delete the old files?' }]);
    return asks[0].id;
  });
  await daemon.page.post(`/v1/asks/${question}/respond`, { response: { approved: false } });
  // A refusal is an answer, so it goes to stdout, but it exits with 1 so that a shell script
  // chained with && stops there.
  expect(await answer).toEqual({ code: 1, out: 'Declined\n', err: '' });
  // The map belongs to the whole process, so the entry would otherwise stay for the tests that
  // follow.
  activeRuns.delete('run-1');
});

test('an agent tries something, and has the folder back as it was', async () => {
  const folder = join(home, 'cafe');
  mkdirSync(folder);
  writeFileSync(join(folder, '.brimlet-app'), JSON.stringify({ appId: 'a1', projectId: account.project }));
  const menu = join(folder, 'menu.txt');
  writeFileSync(menu, 'Soup');
  // The two words arrive separately and are joined with a space, which gives the label "a new
  // menu" that the list shows.
  expect((await brimlet(['checkpoint', 'a', 'new menu'], {}, folder)).out).toMatch(/^Saved/);
  writeFileSync(menu, '');
  expect((await brimlet(['restore', '--list'], {}, folder)).out).toMatch(/before "a new menu"/);
  const { out } = await brimlet(['restore'], {}, folder);
  expect(readFileSync(menu, 'utf8')).toBe('Soup');
  // Restoring must itself be reversible: its output names a command that brings back the state
  // from just before, here the emptied file. The match picks that command out and runs it.
  await brimlet(out.match(/`brimlet (restore \w+)`/)![1]!.split(' '), {}, folder);
  expect(readFileSync(menu, 'utf8')).toBe('');
});

test('an agent can go by how its checks ended, and by what they said', async () => {
  // The start-up files of whoever runs this are none of its business.
  vi.stubEnv('HOME', home);
  const folder = join(home, 'checked');
  mkdirSync(folder);
  const build = { name: 'build', command: 'echo Broken >&2; exit 3' };
  const verify = [{ name: 'lint', command: 'exit 0' }, build];
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ brimlet: { verify } }));
  // The tool exits with 1 for a failed check, whatever the check's own code was; the 3 is kept in
  // the data.
  const { code, out } = await brimlet(['verify', '--json'], {}, folder);
  expect([code, readVerifyToolResult(out)]).toMatchObject([
    1,
    {
      ok: false,
      checks: [{ ok: true }, { name: 'build', exitCode: 3, output: expect.stringMatching(/Broken$/) }],
    },
  ]);
  expect(await brimlet(['verify', '--only', 'lint'], {}, folder)).toEqual({
    code: 0,
    out: 'passed  lint\n',
    err: '',
  });
  // Without a single check nothing is proven.
  writeFileSync(join(folder, 'package.json'), '{}');
  expect(await brimlet(['verify'], {}, folder)).toMatchObject({
    code: 1,
    out: expect.stringContaining('no checks I can run'),
  });
});

test('an agent writes down what it found, and sees how the owner reads it', async () => {
  const folder = join(home, 'orders');
  mkdirSync(folder);
  const { project: projectId } = account;
  const app = { projectId, type: 'api', framework: 'hono', name: 'Orders' };
  const { id: appId } = await account.computer('POST /quarn/apps', app);
  writeFileSync(join(folder, '.brimlet-app'), JSON.stringify({ appId, projectId }));
  await account.computer('PUT /quarn/app-folders', { projectId, webAppId: appId, localPath: folder });

  // June has no sales on purpose: of the two rows one value is known and one is missing, which is
  // what the report must count below.
  const rows = JSON.stringify([{ month: 'May', sales: 12 }, { month: 'June' }]);
  // The file name is made from the title: the accent goes, and the colon, space and slash turn
  // into single dashes.
  const wrote = await brimlet(['report', 'write', 'Sales: café/2026', '--rows', rows], {}, folder);
  expect(wrote).toMatchObject({ code: 0, out: expect.stringContaining('reports/sales-cafe-2026.json') });
  // Its file's name is taken by then, and it is another report.
  const other = await brimlet(['report', 'write', 'Sales, Cafe, 2026', '--rows', '[]'], {}, folder);
  expect(other.out).toContain('reports/sales-cafe-2026-2.json');
  // Letters outside the Latin alphabet stay in the file name; dropping them would leave this title
  // with no name at all.
  const japanese = await brimlet(['report', 'write', 'ポスト 売上', '--rows', '[]'], {}, folder);
  expect(japanese.out).toContain('reports/ポスト-売上.json');
  const { out } = await brimlet(['report', 'show', 'sales-cafe-2026', '--json'], {}, folder);
  expect(JSON.parse(out).data).toMatchObject({ title: 'Sales: café/2026', known: 1, missing: 1 });
  expect((await brimlet(['api', 'show'], {}, folder)).out).toMatch(/^No openapi\.json was found/);
  expect((await brimlet(['walkthrough', 'show'], {}, folder)).out).toMatch(/^No walkthrough yet/);
  // The s flag lets the dots run across line breaks, since the parts of the message may stand on
  // different lines.
  const promised = { code: 1, out: expect.stringMatching(/^FAILED {2}.*GET \/health.*deployed yet/s) };
  expect(await brimlet(['verify', 'app'], {}, folder)).toMatchObject(promised);
});

test('says in one sentence what is wrong when the app is closed', async () => {
  const empty = mkdtempSync(join(tmpdir(), 'brimlet-tool-'));
  // This home has no session file, so readSession gives undefined and, outside Windows, the usual
  // socket below that home is tried. It doesn't exist either, which ends in the not_connected
  // refusal and exit code 3.
  expect(await brimlet(['whoami'], { HOME: empty }, empty)).toEqual({
    code: 3,
    out: '',
    err: 'Brimlet is not running on this computer. Open the app, then try again.\n',
  });
});
