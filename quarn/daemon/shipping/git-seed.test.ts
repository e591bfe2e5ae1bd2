/*
 * Runs seeding and syncing against real git repositories in temporary folders, while the upstream
 * is a mock whose calls can be counted. A test builds an ordinary repository for the server's
 * side, packs its dev branch into a base64 bundle and hands that out as the answer. It then checks
 * the result object, the files on disk and what git says of the folder. The repositories, bundles
 * and clones all lie below one temporary root, which goes away after the last test.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { NO_GIT_MESSAGE, resetGitBinCache } from './git-bin';
import { seedAppFolder } from './git-seed';
import { switchBranch, syncBoth, syncPull, syncPush } from './git-sync';

const root = mkdtempSync(join(tmpdir(), 'git-seed-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

/**
 * Given with every call, so that commits also work on a machine where git has no identity set up.
 */
const who = ['-c', 'user.name=A', '-c', 'user.email=a@b'];
const git = (cwd: string, ...args: string[]) =>
  execFileSync('git', [...who, ...args], { cwd, encoding: 'utf8' }).trim();

/**
 * The default for `at` is evaluated on each call, so two calls without it never share a folder. A
 * path that is passed in comes into being with its first file.
 */
function folder(files: Record<string, string>, at = mkdtempSync(join(root, 'app-'))): string {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(at, name)), { recursive: true });
    writeFileSync(join(at, name), content);
  }
  return at;
}

/**
 * Git fails when there is nothing to commit, and the helper then throws, so something must have
 * changed since the last call.
 */
function commit(cwd: string): string {
  git(cwd, 'add', '-A');
  git(cwd, 'commit', '-qm', 'Work');
  return git(cwd, 'rev-parse', 'HEAD');
}

/** Its owner has looked into it, and started it too early. */
const NEW_FOLDER = {
  '.brimlet-app': '{}',
  'AGENTS.md': 'Mine',
  '.env.local': 'KEY=mine',
  '.DS_Store': '',
  'node_modules/a/index.js': '',
};

/** A generated app as a server has it, with all that one has been seen to hold. */
function generated(): string {
  const app = folder({ 'AGENTS.md': 'Theirs', '.env.local': 'KEY=theirs', 'app/page.tsx': 'Hi' });
  git(app, 'init', '-q', '-b', 'dev');
  git(app, 'update-index', '--add', '--cacheinfo', `160000,${'a'.repeat(40)},other-app`);
  commit(app);
  return app;
}

/**
 * Every call overwrites the same bundle file, which is harmless because its bytes are read before
 * the function returns. The repository must have a local branch named dev.
 */
function bundleOf(repository: string): object {
  const file = join(root, 'source.bundle');
  git(repository, 'bundle', 'create', '-q', file, 'refs/heads/dev');
  const bundleBase64 = readFileSync(file, 'base64');
  return { branch: 'dev', head: git(repository, 'rev-parse', 'dev'), bundleBase64 };
}

/** A server that always answers the same. */
function server(status: number, data?: object, errorMessage = '') {
  const call = vi.fn(async () => ({ ok: status === 200, status, data, errorMessage }));
  return { call, upstream: { call } as never };
}

const seed = (cwd: string, { upstream }: ReturnType<typeof server>) =>
  seedAppFolder({ upstream, projectId: 'p', webAppId: 'a', cwd, timeoutMs: 50 });

test('a generated app arrives under the files that were there first', async () => {
  const cwd = folder(NEW_FOLDER);
  git(cwd, 'init', '-q');
  const app = generated();
  expect(await seed(cwd, server(200, bundleOf(app)))).toMatchObject({ ok: true, seeded: true, ready: true });
  const read = (name: string) => readFileSync(join(cwd, name), 'utf8');
  expect(['AGENTS.md', '.env.local', 'app/page.tsx'].map(read)).toEqual(['Mine', 'KEY=mine', 'Hi']);
  // A 500 would make a second download fail, so success here means that the folder was found ready
  // without asking.
  const again = server(500);
  expect(await seed(cwd, again)).toMatchObject({ seeded: false, ready: true });
  expect(again.call).not.toHaveBeenCalled();

  // The first upload of any computer takes the secrets out, which must not delete those of the others.
  git(app, 'rm', '-q', '.env.local');
  writeFileSync(join(app, 'app/page.tsx'), 'Next');
  commit(app);
  const { upstream } = server(200, bundleOf(app));
  expect(await syncPull({ upstream, projectId: 'p', cwd, target: 'a' })).toMatchObject({ state: 'synced' });
  // The value tells which file survived: one restored from the earlier commit would read
  // KEY=theirs.
  expect(['.env.local', 'app/page.tsx'].map(read)).toEqual(['KEY=mine', 'Next']);
});

test('a folder whose first set-up was broken off gets the app that it had fetched, also offline', async () => {
  const project = folder({ 'plan.md': '' });
  git(project, 'init', '-q');
  // The outer repository's commit is remembered to show at the end that git worked only in the
  // nested one.
  const before = commit(project);
  const cwd = folder(NEW_FOLDER, join(project, 'shop'));
  git(cwd, 'init', '-q', '-b', 'main');
  commit(cwd);
  // This leaves what a broken-off set-up leaves: the server's branch is known under a remote ref,
  // while HEAD and the files are still the folder's own.
  git(cwd, 'fetch', '-q', generated(), 'dev:refs/remotes/brimlet/dev');
  const offline = server(502);
  expect(await seed(cwd, offline)).toMatchObject({ ok: true, seeded: true, ready: true });
  expect(offline.call).not.toHaveBeenCalled();
  expect(readFileSync(join(cwd, 'AGENTS.md'), 'utf8')).toBe('Mine');
  expect(git(cwd, 'symbolic-ref', '--short', 'HEAD')).toBe('main');
  expect(git(project, 'rev-parse', 'HEAD')).toBe(before);
});

test('a history that the server cut off is taken as it is', async () => {
  const app = generated();
  writeFileSync(join(app, 'app/page.tsx'), 'Newest');
  commit(app);
  const short = join(root, 'short');
  git(root, 'clone', '-q', '--depth', '1', `file://${app}`, short);
  const reply = { ...bundleOf(short), shallowBoundaries: [git(short, 'rev-parse', 'HEAD')] };
  const cwd = folder(NEW_FOLDER);
  // The same folder is used again below, so a refused boundary must not spoil it for the next
  // attempt.
  expect(await seed(cwd, server(200, { ...reply, shallowBoundaries: ['x'] }))).toMatchObject({
    ok: false,
    message: expect.stringMatching(/^invalid shallow metadata from server — /),
  });
  expect(await seed(cwd, server(200, reply))).toMatchObject({ ready: true });
  expect(readFileSync(join(cwd, 'app/page.tsx'), 'utf8')).toBe('Newest');
  // The app has two commits by now, so a count of 1 shows that the history ends at the boundary.
  expect(git(cwd, 'rev-list', '--count', 'HEAD')).toBe('1');
});

test('says whether waiting can help when no code came', async () => {
  const refused = server(401, undefined, 'unauthorized');
  const cwd = folder(NEW_FOLDER);
  const nothing = { seeded: false, ready: false };
  expect(await seed(cwd, refused)).toMatchObject({
    ok: false,
    retryable: true,
    message: expect.stringMatching(/unauthorized/),
    ...nothing,
  });
  expect(refused.call).toHaveBeenCalledTimes(1);
  expect(await seed(cwd, server(404))).toMatchObject({
    ok: true,
    retryable: true,
    state: 'empty',
    ...nothing,
  });
  // No repository is created until code has arrived.
  expect(readdirSync(cwd)).not.toContain('.git');

  // Somebody's own code is no place for a generated app.
  const own = folder({ 'index.html': 'Mine' });
  git(own, 'init', '-q');
  // The app's code was never committed here, yet it counts as somebody's own, and waiting wouldn't
  // change that.
  expect(await seed(own, server(200, bundleOf(generated())))).toMatchObject({
    ok: false,
    retryable: false,
    state: 'diverged',
    ...nothing,
  });
  expect(existsSync(join(own, 'app'))).toBe(false);
});

test('nothing is asked of the server for a folder or an app that isn’t sure', async () => {
  const { call, upstream } = server(200);
  const app = folder({ 'index.html': '', '.brimlet-app': '{"appId":"shop"}' });
  const request = { upstream, projectId: 'p', cwd: app, target: ' ' };
  for (const verb of [syncPull, syncPush, syncBoth]) {
    await expect(verb(request)).rejects.toThrow(/primary app/);
    await expect(verb({ ...request, target: 'blog' })).rejects.toThrow(/is not this app's/);
  }
  const project = folder({ '.brimlet-project': '{}', 'plan.md': '' });
  await expect(syncPull({ ...request, target: 'shop', cwd: project })).rejects.toThrow(/is not this app's/);
  // This marker names no app, so the target passes and the push gets as far as the check for code,
  // which comes before the first request.
  const empty = folder(NEW_FOLDER);
  await expect(syncPush({ ...request, target: 'shop', cwd: empty })).rejects.toThrow(
    /nothing in this folder yet/,
  );
  expect(call).not.toHaveBeenCalled();
});

test('without any git there is nothing to wait for', async () => {
  // The root holds no git program, so the lookup finds none. The cache has to be emptied after the
  // change, or a git found by an earlier test would still be used. The `git` helper can't run
  // until PATH is restored.
  vi.stubEnv('PATH', root);
  resetGitBinCache();
  const call = vi.fn();
  const request = { upstream: { call }, projectId: 'p', webAppId: 'a' };
  const seeded = await seedAppFolder({ ...request, cwd: folder({}) });
  const exchange = { ...request, cwd: folder({ 'index.html': '' }), target: { webAppId: 'a' } };
  await expect(syncPush(exchange)).rejects.toThrow(NO_GIT_MESSAGE);
  await expect(switchBranch({ ...exchange, branch: 'next' })).rejects.toThrow(NO_GIT_MESSAGE);
  // Push and branch switch reject, whereas a pull resolves to a result that carries the message.
  expect((await syncPull(exchange)).message).toBe(NO_GIT_MESSAGE);
  expect(seeded).toMatchObject({ ok: false, retryable: false, message: NO_GIT_MESSAGE });
  expect(call).not.toHaveBeenCalled();
  vi.unstubAllEnvs();
  resetGitBinCache();
});
