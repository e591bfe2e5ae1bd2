import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { walkFolderSync } from '@/system/walk-folder';
import * as running from './run-git';
import { filesNow, recordTurn } from './turn-record';
import { keepPresent, listPoint, listRestorePoints, markRestorePoint, undoTo } from './undo';

vi.mock('./run-git', async (original) => {
  const { runGit } = await original<typeof import('./run-git')>();
  return { runGit: vi.fn(runGit) };
});
const git = vi.mocked(running.runGit);

const root = mkdtempSync(join(tmpdir(), 'untouched-'));
const now = Date.now;
beforeAll(() => {
  // What was written within the last seconds is always looked at.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 10_000);
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

function appFolder(name: string): string {
  const app = join(root, name);
  mkdirSync(join(app, 'src'), { recursive: true });
  writeFileSync(join(app, '.brimlet-app'), '{"appId":"a"}');
  writeFileSync(join(app, 'page.txt'), 'one');
  writeFileSync(join(app, 'src/old.txt'), 'old');
  return app;
}

const keep = async (app: string, label = 'A question') => {
  const point = await keepPresent(app, label);
  if (typeof point === 'string') throw new Error(point);
  return point;
};

const who = ['-c', 'user.name=A', '-c', 'user.email=a@b'];

const CHANGES: Record<string, (app: string) => void> = {
  'a file is written anew with as many letters, and gets its old time back': (app) => {
    const { atime, mtime } = statSync(join(app, 'page.txt'));
    writeFileSync(join(app, 'page.txt'), 'two');
    utimesSync(join(app, 'page.txt'), atime, mtime);
  },
  'a file becomes a program': (app) => chmodSync(join(app, 'page.txt'), 0o755),
  'a file further down is renamed': (app) => renameSync(join(app, 'src/old.txt'), join(app, 'src/new.txt')),
  'a file goes': (app) => rmSync(join(app, 'src/new.txt')),
  'a folder comes that is a repository': (app) => {
    execFileSync('git', ['init', '-q', join(app, 'made')]);
    writeFileSync(join(app, 'made/by-tool.txt'), '');
  },
  'a file is ignored no more': (app) => writeFileSync(join(app, '.git/info/exclude'), ''),
  'a file changes in a folder that is named like a secret and was brought along': (app) =>
    writeFileSync(join(app, '.envs/site.txt'), 'two'),
  'the history is deleted': (app) => rmSync(join(app, '.git'), { recursive: true }),
  'somebody commits': (app) => {
    execFileSync('git', [...who, 'commit', '-q', '--allow-empty', '-m', 'Mine'], { cwd: app });
  },
};

/** All files with their texts and whether they are programs. */
const contentOf = (app: string) =>
  [...walkFolderSync(app, { skips: (name) => name === '.git' })]
    .filter(({ entry }) => entry.isFile())
    .map(({ path }) => [path, readFileSync(join(app, path), 'utf8'), statSync(join(app, path)).mode & 0o100])
    .sort();

test('git isn’t asked about a folder that nobody touched, and any change is kept', async () => {
  const app = appFolder('shop');
  await keep(app);
  writeFileSync(join(app, '.git/info/exclude'), 'hidden.txt\n');
  writeFileSync(join(app, 'hidden.txt'), '');
  mkdirSync(join(app, '.envs'));
  writeFileSync(join(app, '.envs/site.txt'), 'one');
  execFileSync('git', ['add', '--force', '.envs'], { cwd: app });
  const turn = async () => {
    const { ref } = await keep(app);
    await recordTurn(app, ref, (await filesNow(app))!);
    return ref;
  };
  for (const [what, change] of Object.entries(CHANGES)) {
    await turn();
    await turn();
    git.mockClear();
    await turn();
    expect([what, git.mock.calls.length]).toEqual([what, 0]);

    change(app);
    const changed = contentOf(app);
    const ref = await turn();
    rmSync(join(app, 'src'), { recursive: true, force: true });
    writeFileSync(join(app, 'page.txt'), 'broken');
    expect(await undoTo(app, ref)).toMatchObject({ ok: true });
    expect([what, contentOf(app)]).toEqual([what, changed]);
  }
});

test('agents that begin at once share a restore point, which bears the words of the one that changed something', async () => {
  const app = appFolder('mail');
  await keep(app, 'First');
  writeFileSync(join(app, 'page.txt'), 'two');
  git.mockClear();
  const one = await keep(app, 'Alone');
  const costs = git.mock.calls.length;
  writeFileSync(join(app, 'page.txt'), 'three');
  git.mockClear();
  const points = await Promise.all(Array.from({ length: 30 }, (_, index) => keep(app, `Agent ${index}`)));
  expect(new Set(points.map(({ ref }) => ref)).size).toBe(1);
  expect(points[0]!.ref).not.toBe(one.ref);
  expect(git.mock.calls.length).toBeLessThanOrEqual(2 * costs);

  const labels = async () => (await listRestorePoints(app)).map(({ label }) => label);
  await listPoint(app, points[7]!);
  expect(await labels()).toContain('Agent 7');
  // Whoever asks for one by hand finds it, although nothing has changed.
  await markRestorePoint(app, 'Before lunch');
  expect(await labels()).toContain('Before lunch');
});
