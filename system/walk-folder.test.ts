import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { type Walk, walkFolder, walkFolderSync } from './walk-folder';

const folder = mkdtempSync(join(tmpdir(), 'walk-'));
for (const path of ['b/2', 'b/1/deep/x', 'a', 'skipped/y', 'c']) {
  mkdirSync(dirname(join(folder, path)), { recursive: true });
  writeFileSync(join(folder, path), '');
}
symlinkSync(folder, join(folder, 'b/round'));

async function pathsIn(folder: string, walk?: Walk): Promise<string[]> {
  const paths: string[] = [];
  for await (const { path } of walkFolder(folder, walk)) paths.push(path);
  return paths;
}

const byName: Walk['order'] = (one, other) => (one.name < other.name ? -1 : 1);

test.each<[what: string, walk: Walk, paths: string]>([
  ['each folder ahead of what it holds', {}, 'a b b/1 b/1/deep b/1/deep/x b/2 b/round c skipped skipped/y'],
  ['so many folders down', { deepest: 1 }, 'a b b/1 b/2 b/round c skipped skipped/y'],
  [
    'nothing in what is skipped',
    { skips: (name) => ['1', 'skipped'].includes(name) },
    'a b b/1 b/2 b/round c skipped',
  ],
])('a walk finds %s, and follows no link', async (_, walk, paths) => {
  const how = { order: byName, ...walk };
  const found = await pathsIn(folder, how);
  expect(found).toEqual(paths.split(' '));
  expect(Array.from(walkFolderSync(folder, how), ({ path }) => path)).toEqual(found);
});

test('a folder that cannot be listed holds nothing, unless its caller minds', async () => {
  const gone = join(folder, 'gone');
  const unreadable = (error: Error) => {
    throw error;
  };
  expect([...walkFolderSync(gone), ...(await pathsIn(gone))]).toEqual([]);
  expect(() => [...walkFolderSync(gone, { unreadable })]).toThrow('ENOENT');
  await expect(pathsIn(gone, { unreadable })).rejects.toThrow('ENOENT');
});
