import { chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { onPlatform } from '@/test/on-platform';
import { bundledGitPath, gitBin, gitEnv, resetGitBinCache, withGitOnPath, workingGitOnPath } from './git-bin';
import { gitBashIn } from './git-env.pure';
import { runGit } from './run-git';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'brimlet-git-'));
  resetGitBinCache();
});
afterEach(() => vi.unstubAllEnvs());

/** A program called git that prints a version, or fails as a stub does. */
function fakeGit(name: string, exitCode: number): string {
  const bin = join(folder, name);
  mkdirSync(bin, { recursive: true });
  writeFileSync(join(bin, 'git'), `#!/bin/sh\necho git version 9.9\nexit ${exitCode}\n`);
  chmodSync(join(bin, 'git'), 0o755);
  return bin;
}

it.each([
  ['for one user', ['cmd\\git.exe', 'bin\\bash.exe'], 'cmd', 'bin\\bash.exe'],
  [
    'with all its tools on the PATH',
    ['mingw64\\bin\\git.exe', 'bin\\bash.exe'],
    'mingw64\\bin',
    'bin\\bash.exe',
  ],
  ['by scoop', ['shims\\git.exe', 'shims\\bash.exe'], 'shims', 'shims\\bash.exe'],
  ['without a Bash', ['cmd\\git.exe'], 'cmd', undefined],
])('finds the Bash of a git that was installed %s', (_how, files, onPath, bash) => {
  const root = 'C:\\Users\\ann\\Git\\';
  // That of the system starts a Linux.
  const there = new Set(['C:\\Windows\\System32\\bash.exe', ...files.map((file) => root + file)]);
  const found = gitBashIn(['C:\\Windows\\System32', root + onPath], (path) => there.has(path));
  expect(found).toBe(bash && root + bash);
});

it('commits what is on disk, under the product’s name, whatever the user’s global settings say', async () => {
  const home = join(folder, 'home');
  const hooks = join(home, 'hooks');
  mkdirSync(hooks, { recursive: true });
  writeFileSync(join(hooks, 'pre-commit'), `#!/bin/sh\ntouch ${home}/hook-ran\nexit 1\n`, { mode: 0o755 });
  writeFileSync(join(home, 'ignore'), 'config/\n');
  writeFileSync(
    join(home, '.gitconfig'),
    `[user]\nname=Someone\nemail=someone@example.com\n[commit]\ngpgsign=true\n[core]\nhooksPath=${hooks}\nexcludesFile=${home}/ignore\nautocrlf=true\nsafecrlf=true\n[status]\nshowUntrackedFiles=no\n[filter "lfs"]\nclean=false\nrequired=true\n`,
  );
  vi.stubEnv('HOME', home);
  vi.stubEnv('GIT_AUTHOR_EMAIL', 'someone@example.com');
  // Brimlet was started in a shell in which another repository is at work.
  vi.stubEnv('GIT_DIR', join(home, 'dotfiles.git'));
  const repository = join(folder, 'app');
  mkdirSync(join(repository, 'config'), { recursive: true });
  writeFileSync(join(repository, 'config/a.txt'), 'one\r\ntwo\r\n');
  writeFileSync(join(repository, '.gitattributes'), '*.txt filter=lfs\n*.csv text\n');
  writeFileSync(join(repository, 'b.csv'), 'one\r\n');
  for (const args of [
    ['init', '-q'],
    ['add', '-A'],
    ['commit', '-qm', 'First'],
  ]) {
    expect(await runGit(repository, args)).toMatchObject({ ok: true });
  }
  expect([join(home, 'hook-ran'), join(home, 'dotfiles.git')].filter(existsSync)).toEqual([]);
  expect((await runGit(repository, ['show', 'HEAD:config/a.txt'])).stdout).toBe('one\r\ntwo\r\n');
  writeFileSync(join(repository, 'new.txt'), '');
  expect((await runGit(repository, ['status', '--porcelain'])).stdout).toBe('?? new.txt\n');
  expect((await runGit(repository, ['log', '-1', '--format=%an %ae %ce'])).stdout.trim()).toBe(
    'Brimlet brimlet@localhost brimlet@localhost',
  );
  expect(readFileSync(join(home, '.gitconfig'), 'utf8')).toContain('Someone');
});

it('works with apps that came over from another installation, and with nobody else’s folders', async () => {
  vi.stubEnv('HOME', folder);
  const place = (name: string) => {
    mkdirSync(join(folder, name), { recursive: true });
    return join(folder, name);
  };
  const places = [place('brimlet/work/shop'), place('shared/shop'), place('brimlet/work/new')];
  // The last one has none yet, and somebody has put theirs above all of them.
  for (const cwd of [...places.slice(0, 2), folder]) await runGit(cwd, ['init', '-q']);
  // Git’s own way to have it seem so.
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  const answers = await Promise.all(places.map((cwd) => runGit(cwd, ['status'])));
  expect(answers.map(({ ok }) => ok)).toEqual([true, false, false]);
});

it('leaves nobody a place for hooks of their own', () => {
  const env = gitEnv({});
  const key = Object.keys(env).find((name) => env[name] === 'core.hooksPath')!;
  const hooks = env[key.replace('KEY', 'VALUE')]!;
  expect(() => mkdirSync(hooks, { recursive: true })).toThrow();
});

it('keeps the settings a caller brings for git, without a gap behind them', () => {
  const env = gitEnv({ GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'user.email', GIT_CONFIG_VALUE_0: 'a@b' });
  const count = Number(env.GIT_CONFIG_COUNT);
  expect(env.GIT_CONFIG_KEY_0).toBe('user.email');
  expect(Array.from({ length: count + 1 }, (_, i) => env[`GIT_CONFIG_KEY_${i}`] !== undefined)).toEqual([
    ...Array(count).fill(true),
    false,
  ]);
});

describe('which git', () => {
  it('skips an override that doesn’t run', () => {
    vi.stubEnv('BRIMLET_GIT', join(fakeGit('broken', 1), 'git'));
    expect(gitBin()?.source).not.toBe('override');
  });

  it('never reaches a checkout from a packaged app', () => {
    const shipped = join(folder, 'resources/git/bin');
    mkdirSync(shipped, { recursive: true });
    writeFileSync(join(shipped, 'git'), '');
    expect(bundledGitPath({ cwd: folder, isPackaged: false })).toBe(join(shipped, 'git'));
    expect(bundledGitPath({ cwd: folder, isPackaged: true, resourcesPath: '/nowhere' })).toBeNull();
  });

  it('leaves the user’s working git in front, but not a stub', () => {
    const ours = fakeGit('ours', 0);
    const theirs = fakeGit('theirs', 0);
    const stub = fakeGit('stub', 1);
    vi.stubEnv('BRIMLET_GIT', join(ours, 'git'));
    const path = (entries: string[], first = false) =>
      withGitOnPath({ PATH: entries.join(delimiter) }, { first }).PATH?.split(delimiter);
    expect(path([theirs])).toEqual([theirs, ours]);
    expect(path([theirs, ours])).toEqual([theirs, ours]);
    expect(path([stub])).toEqual([ours, stub]);
    expect(path([theirs, ours], true)).toEqual([ours, theirs]);
    expect(workingGitOnPath([stub, theirs].join(delimiter))).toBe(join(theirs, 'git'));
  });

  it.skipIf(!existsSync('/usr/bin/git'))(
    'doesn’t start the one of a Mac that only offers to install it',
    async () => {
      const findWhere = (exitCode: number) => {
        writeFileSync(join(folder, 'xcode-select'), `#!/bin/sh\nexit ${exitCode}\n`, { mode: 0o755 });
        vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
        resetGitBinCache();
        return workingGitOnPath('/usr/bin');
      };
      const found = await onPlatform('darwin', () => [2, 0].map(findWhere));
      expect(found).toEqual([null, '/usr/bin/git']);
    },
  );
});
