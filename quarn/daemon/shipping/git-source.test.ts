/*
 * Runs the real git on throwaway folders to check how an app's folder becomes a commit and then a
 * bundle to send. A test fills a folder, makes it a repository where the case needs a past, and
 * calls materializeLocalGit; the ref it returns is what createBundle packs. The last test goes
 * through uploadLocalGitSource as a whole, with a made-up upstream that records what it is asked.
 * The folders lie under one temporary root that is removed at the end.
 */
import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, expect, test, vi } from 'vitest';
import type { UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import { cleanupBundle, createBundle, uploadLocalGitSource } from './git-bundle';
import { materializeLocalGit } from './git-source';

const root = mkdtempSync(join(tmpdir(), 'git-source-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));
// The size limit is read from the environment; a stub left standing would also shrink the limit
// for the tests after it.
afterEach(() => vi.unstubAllEnvs());

/**
 * A git command that exits with an error throws here, so a broken setup fails its test at once.
 */
const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, encoding: 'utf8' }).trim();

/**
 * The default of `at` is worked out anew on every call, so leaving it out gives a fresh folder,
 * while passing an existing one adds files to it.
 */
function folder(files: Record<string, string | Buffer>, at = mkdtempSync(join(root, 'app-'))): string {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(at, name)), { recursive: true });
    writeFileSync(join(at, name), content);
  }
  return at;
}

const commit = (cwd: string, message: string) => {
  // With -f ignored files go in too, so this commit holds the secrets and installed files that the
  // next one must drop.
  git(cwd, 'add', '-A', '-f');
  git(cwd, '-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', message);
  return git(cwd, 'rev-parse', 'HEAD');
};

test('commits an app’s code without what is installed, built or secret, also where that was committed once', async () => {
  const app = folder({
    'package.json': '{}',
    'app/page.tsx': 'one',
    '.env.example': 'KEY=',
    'web/.env.local.example': 'KEY=',
    '.gitignore': 'tmp\n',
    '.env': 'KEY=1',
    'api/.env.local': 'KEY=2',
    '.env.local.bak': 'KEY=3',
    '.Env.live': 'KEY=3',
    '.env.test-of-ada~': 'KEY=4',
    '.envrc': 'KEY=5',
    '.dev.vars': 'KEY=6',
    '.env.example.local': 'KEY=7',
    'node_modules/a/index.js': '',
    'web/.next/b': '',
    '.claude/worktrees/idea/package.json': '{}',
    '.claude/settings.local.json': '{}',
    'tests/access.log': 'GET /',
  });
  git(app, 'init', '-q');
  commit(app, 'With everything');
  // Written after the commit, so git doesn't know it and it stays out, whereas tests/access.log
  // was committed before and stays in.
  writeFileSync(join(app, 'debug.log'), '');
  writeFileSync(join(app, '.git/info/exclude'), 'notes\n');
  await materializeLocalGit(app);
  // As people add to it: right below what stands there.
  appendFileSync(join(app, '.git/info/exclude'), 'private/\n');
  mkdirSync(join(app, 'private'));
  writeFileSync(join(app, 'private/salaries.csv'), '1');
  await materializeLocalGit(app);
  const { ref } = await materializeLocalGit(app);
  expect(git(app, 'ls-tree', '-r', '--name-only', ref).split('\n')).toEqual([
    '.env.example',
    '.gitignore',
    'app/page.tsx',
    'package.json',
    'tests/access.log',
    'web/.env.local.example',
  ]);
  // Leaving a secret out of the commit must not delete it from the folder.
  expect(readFileSync(join(app, 'api/.env.local'), 'utf8')).toBe('KEY=2');
  // One match each for notes, private/ and node_modules/. Rules written again on a later run would
  // make a fourth, and a rule glued to the end of another line would not match.
  expect(
    readFileSync(join(app, '.git/info/exclude'), 'utf8').match(/^notes$|^private\/$|^node_modules\/$/gm),
  ).toHaveLength(3);
});

test('an app inside a project that is a repository gets its own; the project is never taken for an app', async () => {
  const project = folder({ '.brimlet-project': '{}', 'plan.md': 'Plan', 'shop/.brimlet-app': '{}' });
  await expect(materializeLocalGit(project)).rejects.toThrow(/the project's workspace, not an app's code/);
  await expect(materializeLocalGit(join(project, 'shop'))).rejects.toThrow(/no source code yet/);
  // Both refusals come before ensureRepository, so neither folder has been turned into a
  // repository.
  expect(existsSync(join(project, '.git')) || existsSync(join(project, 'shop/.git'))).toBe(false);

  git(project, 'init', '-q');
  const before = commit(project, 'Project');
  const shop = folder({ 'index.html': 'Hi', '.brimlet-project': '{}' }, join(project, 'shop'));
  const { ref } = await materializeLocalGit(shop);
  // Without a repository of its own, git in shop would answer for the project around it, and both
  // hashes would be the same.
  expect([git(shop, 'rev-parse', 'HEAD'), git(project, 'rev-parse', 'HEAD')]).toEqual([ref, before]);
});

test('code that is only too big because of its history is sent without it', async () => {
  vi.stubEnv('BRIMLET_MAX_BUNDLE_BYTES', '1000000');
  // Random bytes don't compress, so 2,000,000 of them in the history can't fit under the limit of
  // 1,000,000.
  const app = folder({ 'index.html': 'Hi', 'node_modules/big': randomBytes(2_000_000) });
  git(app, 'init', '-q');
  const first = commit(app, 'With a big file');
  const { ref } = await materializeLocalGit(app);
  const bundle = await createBundle(app, ref);
  expect(bundle.bytes.length).toBeLessThan(1_000_000);
  expect(git(app, 'bundle', 'list-heads', bundle.bundlePath)).toBe(`${bundle.head} HEAD`);
  // Only the bundle goes without history; in the folder the first commit is still the parent.
  expect(git(app, 'rev-parse', 'HEAD~1')).toBe(first);
  await cleanupBundle(bundle.bundlePath);

  // Now the big file belongs to the present code, so leaving the history out no longer helps.
  folder({ 'assets/film': randomBytes(2_000_000) }, app);
  const { ref: bigger } = await materializeLocalGit(app);
  await expect(createBundle(app, bigger)).rejects.toThrow(/^source is 2MB, over the 1MB deploy limit/);
});

test('tells what a publish is waiting for, before it waits', async () => {
  const app = folder({ 'index.html': 'Hi' });
  const seen: unknown[] = [];
  const call = async ({ query }: UpstreamRequest) => {
    // Queries and phases go into the same list, which is what proves their order.
    seen.push(query);
    return { ok: true, status: 201, data: { ref: 'f'.repeat(40) } } as const;
  };
  const onPhase = (...phase: unknown[]) => void seen.push(phase);
  const upload = (webAppId: string) => uploadLocalGitSource(app, { call } as never, 'p1', webAppId, onPhase);
  const { ref, localRef } = await upload('a1');
  expect([ref, localRef]).toEqual(['f'.repeat(40), git(app, 'rev-parse', 'HEAD')]);
  const phases = [['committing'], ['packaging'], ['uploading', expect.stringMatching(/^[\d.]+ K?B$/)]];
  // splice empties the list, so the second upload is compared from its own start.
  expect(seen.splice(0)).toEqual([...phases, { webAppId: 'a1' }]);
  await expect(upload(' ')).rejects.toThrow(/without naming the app/);
  // The blank id is refused after the phases were told but before the upstream was called: no
  // query follows them.
  expect(seen).toEqual(phases);
});
