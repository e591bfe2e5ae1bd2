/*
 * Runs whole turns with scripted agents and real git in a temporary home, and checks what is left
 * when the agent is done: the measured changes, restore points, checks and repairs, the hand-over
 * to a backup, and syncing. Each test scripts its agents and sets `services` and `rows` first,
 * then calls `turn`, whose sink gathers everything reported. The scripts, the folder and the fake
 * cloud are made anew for each test.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { VerifyResult } from '@/common/apps/verify-result';
import type { JobRun } from '@/common/records/job-run';
import type { ChangedFile } from '@/common/steps/changed-file';
import type { RunArtifact, RunMessage, RunStep } from '@/common/steps/run-records';
import { readJournal } from '@/quarn/daemon/context/run-journal';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { listRestorePoints, markRestorePoint, undoTo } from '@/quarn/daemon/shipping/undo';
import { answeringCloud } from '@/test/answering-cloud';
import { partsWith } from '@/test/daemon-parts';
import {
  type FakeAgents,
  type FakeStep,
  fakeAgents,
  pause,
  run,
  say,
  stderr,
  write,
} from '@/test/fake-agents';
import { runStructuredTurn, stopStructuredTurn } from './structured-turn';
import type { RunTurnOpts } from './turn-options';
import type { TurnServices } from './turn-services';
import { takeStockOfLeft } from './turn-wrap-up';
import { sendUnsentWork, whyUnsent } from './unsent-work';

let home: string;
let app: string;
let agents: FakeAgents;
let daemon: DaemonParts;
let services: TurnServices;
let rows: Record<string, unknown>;

/**
 * The marker file is what makes a folder an app or a project to Brimlet, so a test can turn any
 * folder into either.
 */
const marked = (folder: string, marker: string, content: object) => {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, marker), JSON.stringify(content));
  return folder;
};
/**
 * A git command that fails throws, so a broken set-up stops the test instead of leading to a
 * misleading result.
 */
const git = (folder: string, ...args: string[]) =>
  execFileSync('git', args, { cwd: folder, encoding: 'utf8' });

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'brimlet-wrap-'));
  vi.stubEnv('HOME', home);
  // The app lies inside `shop`, which some tests also mark as a project. Without that marker the
  // app stands alone.
  app = marked(join(home, 'brimlet/org/shop/web-1'), '.brimlet-app', { appId: 'a1' });
  writeFileSync(join(app, 'page.html'), 'one\ntwo\n');
  agents = fakeAgents();
  rows = {};
  services = {};
  // `rows` is read at each request, so a test may replace it at any time. A path without a row
  // gets a plain id, which lets the creation of records succeed.
  const cloud = answeringCloud(({ path }) => ({
    ok: true,
    status: 200,
    data: rows[path] ?? { id: 'row' },
  }));
  daemon = partsWith(cloud);
});
afterEach(() => {
  agents.remove();
  vi.unstubAllEnvs();
});

/**
 * What a test passes replaces the defaults, also with undefined: `webAppId: undefined` takes the
 * app away from the turn.
 */
async function turn(opts: object = {}) {
  const steps: RunStep[] = [];
  const artifacts: RunArtifact[] = [];
  const messages: RunMessage[] = [];
  const options: RunTurnOpts = {
    conversationId: 'c',
    projectId: 'p',
    webAppId: 'a1',
    agentType: 'claude_code',
    prompt: 'Change the page',
    cwd: app,
    sink: {
      createMessage: async (message) => void messages.push(message),
      // The id of a step is its index in `steps`, by which `patchStep` finds it. Patches change
      // the step in place, so a test sees its final state and not the ones between.
      createStep: async (step) => String(steps.push({ ...step }) - 1),
      patchStep: async (id, patch) => void Object.assign(steps[Number(id)]!, patch),
      createArtifact: async (artifact) => void artifacts.push(artifact),
      setSession: async () => {},
      lastMessageId: () => 'm1',
    },
    ...opts,
  };
  const end = await runStructuredTurn(daemon, options, services);
  const summary = steps.find(({ refType }) => refType === 'change_summary');
  return { end, steps, artifacts, messages, summary };
}

it('leaves no work to the backup that a crashed agent may have done already', async () => {
  // It reports a command only when that has ended.
  agents.turn('opencode', [run('echo x > made.txt; kill -9 $PPID')]);
  const who = { agentType: 'opencode', model: 'a/b', backupAgentType: 'codex' };
  const crashed = await turn(who);
  expect(crashed.end?.outcome).toBe('failed');
  const [told] = crashed.messages;
  expect(told?.content).toMatch(
    /^The agent stopped before it had finished \(ended by SIGKILL\)\. What it had done/,
  );
  expect(existsSync(join(app, 'made.txt'))).toBe(true);
  // Starts without any input are left out, so that only those that were handed a prompt count.
  const asked = () => agents.calls('codex').filter(({ input }) => input);
  expect(asked()).toHaveLength(0);

  // One that says why it can't work has done nothing, and isn't asked for the next step.
  const noteAgentRun = vi.fn();
  services = { noteAgentRun };
  // This agent fails as well, but with a reason that it gives itself. The backup therefore takes
  // over, and the limit is noted against `claude_code` alone.
  agents.script('claude', [run('echo y > made.txt'), stderr('429 rate limit exceeded')], { exitCode: 1 });
  expect((await turn({ backupAgentType: 'codex' })).end?.outcome).toBe('completed');
  expect(asked()).toHaveLength(1);
  const limit = expect.objectContaining({ code: 'rate_limited' });
  expect(noteAgentRun.mock.calls).toEqual([
    ['claude_code', 'failed', limit],
    ['codex', 'completed', undefined],
  ]);
});

it('measures what a turn has changed against the moment before it, and leaves what is staged', async () => {
  // Everything up to the next line belongs to the earlier restore point. `mine.txt` comes after it
  // but before the turn, so it must go into the turn's own point and not into its changes.
  writeFileSync(join(app, 'old.txt'), 'a\nb\nc\nd\n');
  await markRestorePoint(app, 'an earlier turn');
  writeFileSync(join(app, 'mine.txt'), 'mine\n');
  // The page loses "two" and gains two lines, the renamed file gains one and the new file one: 4
  // added and 1 removed in 3 files. The odd name has a quote and letters that git escapes by
  // default, and must come out as it is on disk.
  agents.turn('claude', [
    run('printf "one\\nthree\\nfour\\n" > page.html; git add page.html'),
    run(`mv old.txt '12" łódź.txt'; echo e >> '12" łódź.txt'`),
    write('new.css', 'a{}'),
    say('Done.'),
  ]);
  const { end, summary, artifacts } = await turn();
  expect(end).toEqual({ outcome: 'completed', completionSummary: 'Done.' });
  expect(summary).toMatchObject({
    status: 'completed',
    messageId: 'm1',
    output: {
      diff: { files: 3, insertions: 4, deletions: 1 },
      changedFiles: [
        { path: '12" łódź.txt', status: 'renamed', additions: 1, deletions: 0 },
        { path: 'new.css', status: 'added', additions: 1, deletions: 0 },
        { path: 'page.html', status: 'modified', additions: 2, deletions: 1 },
      ],
      restorePoint: { label: 'Change the page' },
    },
  });
  expect(artifacts.find(({ refType }) => refType === 'change_summary')).toMatchObject({
    title: '3 files changed, 4 added, 1 removed',
    data: { howItWorks: expect.stringContaining('Measured against Change the page') },
  });
  // Only the two restore points are commits. What the agent did is measured but not committed, and
  // what it staged stays staged.
  expect(git(app, 'log', '--format=%s').trim().split('\n')).toEqual([
    'Brimlet: before "Change the page"',
    'Brimlet: before "an earlier turn"',
  ]);
  expect(git(app, 'show', '--name-only', '--format=', 'HEAD').trim()).toBe('mine.txt');
  expect(git(app, 'diff', '--cached', '--name-only').trim()).toBe('page.html');
  expect(readFileSync(join(app, '.brimlet/memory/project.json'), 'utf8')).toContain('"files": 3');
  // `services` is empty, so there was no gate to pass, and without a `subtaskId` the turn is no
  // step of a plan.
  expect(await readJournal()).toMatchObject([{ agent: 'claude_code', gate: 'skipped', step: false }]);
});

it('counts for a step what it has changed, not what another did beside it in files of its own', async () => {
  const step = (subtaskId: string, ...claims: string[]) =>
    turn({ subtaskId, prompt: subtaskId, claims: claims.map((path) => join(app, path)) });
  const changed = ({ summary }: Awaited<ReturnType<typeof turn>>) =>
    (summary!.output as { changedFiles: ChangedFile[] }).changedFiles.map(({ path }) => path);
  // All begin before the first of them writes, and end after the last one has, or with the folder.
  const written = '[ -e server/db.ts ] && [ -e web.css ] && [ -e any.txt ]';
  // Each of the three files is the last that one agent writes, so no agent can end before all have
  // written. The second condition ends the loop when the app's folder has been removed after a
  // failure.
  const wait = run(`until ${written} || [ ! -e page.html ]; do sleep 0.1; done`);
  // `pause` holds an agent until `goOn`, and `when` picks the script by a text in the prompt, so
  // that three turns of the same agent can differ.
  const together = (when: string, ...work: FakeStep[]) =>
    agents.turn('claude', [pause(), ...work, wait], { when });
  mkdirSync(join(app, 'server'));
  together('Serve the orders', run('echo a > server/api.ts; echo b > notes.md; echo c > server/db.ts'));
  // It also reaches into the other's files, and says so.
  together('Colour the orders', write('server/cors.ts', 'd'), run('echo e > web.css'));
  together('Name the shop', run('echo f > any.txt'));
  const ends = Promise.all([
    step('Serve the orders', 'server'),
    step('Colour the orders', 'web.css'),
    step('Name the shop'),
  ]);
  const begun = () => agents.calls('claude').filter(({ input }) => input);
  // All three must have started before any may write, or a late one would measure from a moment
  // after the others' changes.
  await vi.waitFor(() => expect(begun()).toHaveLength(3), 20_000);
  agents.goOn();
  const server = ['server/api.ts', 'server/cors.ts', 'server/db.ts'];
  // Files that nobody has claimed count for all three. A claimed file is left out for another step
  // that has claims, unless that step reported writing it, as the second did with
  // `server/cors.ts`. The third has no claims, so everything counts for it.
  expect((await ends).map(changed)).toEqual([
    ['any.txt', 'notes.md', ...server],
    ['any.txt', 'notes.md', 'server/cors.ts', 'web.css'],
    ['any.txt', 'notes.md', ...server, 'web.css'],
  ]);

  // Once nobody else is at work, whatever has changed is its own.
  agents.turn('claude', [run('echo g >> server/api.ts')], { when: 'Colour the orders again' });
  expect(changed(await step('Colour the orders again', 'web.css'))).toEqual(['server/api.ts']);
});

it('keeps an app below a project apart, and never makes a repository of somebody else’s folder', async () => {
  const project = marked(join(home, 'brimlet/org/shop'), '.brimlet-project', { projectId: 'p' });
  agents.turn('claude', [
    run('echo new > web-1/page.html; echo plan > plan.md'),
    // As Brimlet does when an agent leaves a note.
    write('.brimlet/team-notes/t.json', '[]'),
    say('Done.'),
  ]);
  const { summary } = await turn({ cwd: project, webAppId: undefined });
  // One summary covers both folders. The app's page is `modified` and not `added`, so it was
  // measured against its earlier state, and Brimlet's own note isn't listed.
  expect(summary).toMatchObject({
    output: { changedFiles: [{ path: 'plan.md' }, { path: 'web-1/page.html', status: 'modified' }] },
  });
  // The project's repository holds its marker but nothing of `web-1`; otherwise the app's files
  // would be kept twice.
  expect(git(project, 'ls-files').trim()).toBe('.brimlet-project');
  const other = join(home, 'Documents');
  mkdirSync(other);
  writeFileSync(join(other, 'letter.txt'), 'Dear');
  expect((await turn({ cwd: other })).summary).toBeUndefined();
  expect(existsSync(join(other, '.git'))).toBe(false);
});

it('still tells an app from its project after an agent has cleared its folder', async () => {
  const project = marked(join(home, 'brimlet/org/shop'), '.brimlet-project', { projectId: 'p' });
  // Everything but `.git` goes, the marker included, so after the agent the folder no longer says
  // what it is.
  agents.turn('claude', [
    run('ls -A | grep -v "^.git$" | xargs rm -rf'),
    write('new.html', 'x'),
    say('Done.'),
  ]);
  const { summary } = await turn();
  // The marker is put back and doesn't appear among the changes. The project above gets no
  // repository, so the work wasn't taken for the project's.
  expect(summary?.output).toMatchObject({
    changedFiles: [{ path: 'new.html' }, { path: 'page.html', status: 'deleted' }],
  });
  expect(existsSync(join(app, '.brimlet-app'))).toBe(true);
  expect(await listRestorePoints(app)).toMatchObject([{ label: 'Change the page' }]);
  expect(existsSync(join(project, '.git'))).toBe(false);
});

it('keeps an app in a repository of its owner also on a branch that has never had its marker', async () => {
  const repository = join(home, 'code/shop');
  mkdirSync(repository, { recursive: true });
  writeFileSync(join(repository, 'page.html'), 'one\n');
  git(repository, 'init', '-q', '-b', 'main');
  // The temporary home has no git identity, so each commit brings its own.
  const commit = (message: string) => {
    git(repository, 'add', '-A');
    git(repository, '-c', 'user.name=o', '-c', 'user.email=o@x', 'commit', '-qm', message);
  };
  commit('Mine');
  // `older` is split off before the marker is committed, so switching to it takes the marker out
  // of the folder.
  git(repository, 'branch', 'older');
  marked(repository, '.brimlet-app', { appId: 'a1', projectId: 'p' });
  commit('Linked');
  rows['/app-folders'] = [{ web_app_id: 'a1', local_path: repository }];
  agents.turn('claude', [run('echo two >> page.html'), say('Done.')]);
  // Undefined means that the turn had no change summary, because the folder wasn't treated as an
  // app.
  const paths = async () =>
    (await turn({ cwd: repository })).summary?.output as { changedFiles: { path: string }[] } | undefined;

  git(repository, 'switch', '-q', 'older');
  expect((await paths())?.changedFiles).toMatchObject([{ path: 'page.html' }]);
  expect(await listRestorePoints(repository)).toMatchObject([{ label: 'Change the page' }]);

  // In the middle of a rebase git would go neither on nor back over a marker that lies in its way.
  commit('Work');
  git(repository, 'switch', '-q', 'main');
  // The editor puts a `break` at the top of the list of commits, so the rebase stops on `main~1`,
  // where the marker doesn't exist yet.
  git(repository, '-c', 'sequence.editor=sed -i.bak 1ibreak', 'rebase', '-q', '-i', 'main~1');
  expect(await paths()).toBeUndefined();
  // The agent has added a line to the page again. It has to go before git is told to leave the
  // rebase.
  git(repository, 'restore', '.');
  git(repository, 'rebase', '--abort');
  git(repository, 'bisect', 'start', 'main', 'main~1');
  git(repository, 'checkout', '-q', 'main~1');
  expect(await paths()).toBeUndefined();
  git(repository, 'restore', '.');
  git(repository, 'bisect', 'reset', 'main');

  // An old release is on no branch.
  git(repository, 'checkout', '-q', 'main~1');
  // The folder is on no branch, but nothing is under way in git either, so the turn is measured as
  // usual. The restore point must hold the page as it was on disk, not as committed.
  writeFileSync(join(repository, 'page.html'), 'not committed\n');
  expect((await paths())?.changedFiles).toMatchObject([{ path: 'page.html' }]);
  const [release] = await listRestorePoints(repository);
  expect(git(repository, 'show', `${release?.ref}:page.html`)).toBe('not committed\n');
  commit('Release');
  git(repository, 'switch', '-q', 'older');

  // Whoever deletes the marker takes the folder back.
  git(repository, 'rm', '-q', '.brimlet-app');
  // The first round runs with the removal only staged, the second after it has been committed.
  // Neither may bring the marker back.
  for (const message of [undefined, 'Without it']) {
    if (message) commit(message);
    expect(await paths()).toBeUndefined();
    expect(existsSync(join(repository, '.brimlet-app'))).toBe(false);
  }
});

it('gives back what its owner had not committed when an agent resets the branch', async () => {
  const repository = join(home, 'code/garden');
  mkdirSync(repository, { recursive: true });
  const page = join(repository, 'page.html');
  writeFileSync(page, 'one\n');
  git(repository, 'init', '-q');
  git(repository, 'add', '-A');
  git(repository, '-c', 'user.name=o', '-c', 'user.email=o@x', 'commit', '-qm', 'Mine');
  const mine = git(repository, 'rev-parse', 'HEAD').trim();
  marked(repository, '.brimlet-app', { appId: 'a1', projectId: 'p' });
  writeFileSync(page, 'not committed\n');
  // The reset drops the owner's edit and moves the branch to a commit older than the restore
  // point; the clean removes files that git doesn't track. The point must still be found
  // afterwards, and hold the edit.
  agents.turn('claude', [run(`git reset -q --hard ${mine}; git clean -fdq`), say('Done.')]);
  await turn({ cwd: repository });
  expect(readFileSync(page, 'utf8')).toBe('one\n');
  const [point] = await listRestorePoints(repository);
  expect(await undoTo(repository, point!.ref)).toMatchObject({ ok: true });
  expect(readFileSync(page, 'utf8')).toBe('not committed\n');
});

/**
 * The output "no-var" also serves as the sign by which the scripts below recognise a request for
 * repair.
 */
const checked = (ok: boolean): VerifyResult => ({
  ok,
  cwd: app,
  ran: true,
  checks: [
    { name: 'lint', command: 'npm run lint', ok, exitCode: ok ? 0 : 1, durationMs: 1, output: 'no-var' },
  ],
});

it('has the agent put right what the checks find, twice at most', async () => {
  // The first check fails and the one after the repair passes. Once the queue is empty every
  // further check fails, which the second half of the test relies on.
  const results = [checked(false), checked(true)];
  services = {
    verify: async () => results.shift() ?? checked(false),
    checkPage: async () => ({
      ok: true,
      url: 'http://localhost:5801',
      issues: [],
      screenshotPath: '/shot.png',
    }),
  };
  agents.turn('claude', [run('echo a >> page.html'), say('Done.')]);
  agents.turn('claude', [run('echo b >> page.html'), say('Fixed.')], { when: 'no-var' });
  const fixed = await turn();
  expect(fixed.end).toEqual({
    outcome: 'completed',
    completionSummary: 'Fixed.',
    checked: { gateFailed: false, summary: '1/1 checks passed' },
  });
  const ofTheGate = fixed.steps.filter(({ refType }) => refType === 'verify' || refType === 'page_check');
  expect(ofTheGate.map(({ refType, status }) => [refType, status])).toEqual([
    ['verify', 'failed'],
    ['page_check', 'completed'],
    ['verify', 'completed'],
    ['page_check', 'completed'],
  ]);
  const starts = () => agents.calls('claude').filter(({ input }) => input !== '');
  // The repair goes on in the session of the first start, so the agent still knows what it did.
  expect(starts()[1]?.args).toContain('--resume');

  const before = starts().length;
  const broken = await turn();
  expect(broken.end?.checked).toEqual({ gateFailed: true, summary: '0/1 checks passed (lint failed)' });
  expect(broken.end?.outcome).toBe('completed');
  expect(broken.summary?.status).toBe('failed');
  // One start for the request and two for repairs; then the turn ends as completed with a failed
  // gate.
  expect(starts().length - before).toBe(3);

  // A repair that fails is no secret.
  const limited = {
    type: 'result',
    is_error: true,
    session_id: '{{session}}',
    result: 'Usage limit reached',
  };
  // The same request for repair now ends in an error, and the owner must read the agent's own
  // reason in the last message.
  agents.script('claude', [limited], { when: 'no-var', exitCode: 1 });
  expect((await turn()).messages.at(-1)?.content).toContain('Usage limit reached');

  // An answer changes nothing, so there is nothing to check, or to repair without being asked.
  agents.turn('claude', [say('It sells shoes.')]);
  expect((await turn()).steps.some(({ refType }) => refType === 'verify')).toBe(false);
  expect((await turn({ subtaskId: 's', prompt: 'x' })).end?.checked).toBeUndefined();
});

it('knows what its owner writes during the checks from what the agent wrote', async () => {
  // Both files appear while the checks run, when the agent has already finished. Undoing names
  // `mine.txt` as the owner's, but neither the lock file nor the agent's `new.css`.
  const verify = async () => {
    writeFileSync(join(app, 'mine.txt'), 'mine');
    // The packages that a check needs are installed first.
    writeFileSync(join(app, 'package-lock.json'), '{}');
    return checked(true);
  };
  services = { verify };
  agents.turn('claude', [write('new.css', 'a{}'), say('Done.')]);
  await turn();
  const [point] = await listRestorePoints(app);
  expect(await undoTo(app, point!.ref)).toMatchObject({ byHand: ['mine.txt'] });
});

it('takes what an agent wrote for its work also when the app died under it', async () => {
  agents.turn('claude', [write('new.css', 'a{}'), say('Done.')]);
  await turn();
  const [first] = await listRestorePoints(app);
  await markRestorePoint(app, 'What time is it?');
  // This stands for what an agent had written when the app died: it is newer than the last restore
  // point, and no turn has recorded it.
  writeFileSync(join(app, 'gold.css'), 'half');

  const prompt = '- The door: paint it gold\n\n--- the delivery ---\nWhat was delivered:\n- Doors: done.';
  const left = { optsSnapshot: { cwd: app, projectId: 'p', prompt } };
  // Stock must be taken before the owner writes again, because whatever is in the folder at that
  // moment is put down to the agent. `mine.txt` comes later and so is the owner's.
  await takeStockOfLeft(daemon, [left as unknown as JobRun]);
  writeFileSync(join(app, 'mine.txt'), 'mine');
  // The label is made of the request's first line, without its dash and without the delivery that
  // follows.
  expect((await listRestorePoints(app)).map(({ label }) => label)).toContain('The door: paint it gold');
  expect(await undoTo(app, first!.ref)).toMatchObject({ byHand: ['mine.txt'] });
});

it('reconciles each app’s own folder, and tells the owner only what the owner must settle', async () => {
  const gone = join(home, 'gone');
  // Just the first link may be used. The second names the same app but points at a folder that
  // isn't marked as one, and the folder of the third doesn't exist.
  rows['/app-folders'] = {
    folders: [
      { web_app_id: 'a1', local_path: app },
      { web_app_id: 'a1', local_path: home },
      { web_app_id: 'a2', local_path: gone },
    ],
  };
  const pulled: unknown[] = [];
  const pushed: unknown[] = [];
  services = {
    syncPull: async (request) => {
      pulled.push(request);
      return { ok: false, state: 'diverged', message: '' };
    },
    syncPush: async (request) => {
      pushed.push(request);
      throw new Error('offline');
    },
  };
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const own = expect.objectContaining({ projectId: 'p', target: 'a1', cwd: app });
  const { end, messages } = await turn({ webAppId: undefined });
  // Neither the diverged pull nor the push that throws changes the outcome. Each was called once,
  // for the app's own folder, though the turn named no app.
  expect([end?.outcome, pulled, pushed]).toEqual(['completed', [own], [own]]);
  expect(messages[0]?.content).toMatch(/have diverged/);

  // What couldn't be sent is not forgotten.
  expect(await whyUnsent('a1')).toBe('offline');
  // The work that failed to go out was remembered, so it is sent now without a turn. Success
  // clears the reason.
  await sendUnsentWork(daemon.upstream, async ({ cwd }) => ({ ref: String(pushed.push(cwd)) }));
  expect([pushed.length, await whyUnsent('a1')]).toEqual([2, undefined]);

  // A network on which nothing moves keeps nobody from working.
  const never = () => new Promise<never>(() => {});
  services = { syncPull: never, syncPush: never };
  // Signals that should fire after a while come back already aborted, so the turn gives up on the
  // two calls at once and the test needn't wait.
  const patience = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => AbortSignal.abort());
  expect((await turn()).end?.outcome).toBe('completed');
  patience.mockRestore();
  // Nor does it hold up a stop.
  const syncPush = async () => (stopStructuredTurn('c') ? never() : undefined);
  services = { syncPush };
  expect((await turn()).end?.outcome).toBe('completed');
  services = {
    syncPull: async (request) => ({ ok: pulled.push(request) > 0, state: 'synced', message: '' }),
  };

  // One app and no links: the project's folder is still not its code.
  rows = { '/app-folders': [], '/apps': [{ id: 'a1' }] };
  const project = marked(join(home, 'brimlet/org/shop'), '.brimlet-project', { projectId: 'p' });
  await turn({ webAppId: undefined, cwd: project });
  await turn({ webAppId: 'a1', cwd: project });
  // The one entry dates from the first turn. A project's folder is not pulled for its app, whether
  // the turn names that app or not.
  expect(pulled).toHaveLength(1);
});
