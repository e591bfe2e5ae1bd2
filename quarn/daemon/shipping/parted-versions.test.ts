/*
 * Plays two computers in one temporary repository: a branch stands for the other one, and LAST_MET
 * points at its commit. The versions part, are merged and part again, which shows when the owner
 * hears of it and whose notes survive.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { LAST_MET } from './git-adopt';
import { teachGit } from './own-files';
import { isNewsThatTheyPart } from './parted-versions';
import { ensureRepository, gitDo } from './repository';

test('versions that part are news once, and what Brimlet noted down in each is no conflict', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'parted-'));
  const notes = join(folder, '.brimlet/memory/project.json');
  await ensureRepository(folder);
  const commit = async (text: string) => {
    mkdirSync(join(notes, '..'), { recursive: true });
    writeFileSync(notes, JSON.stringify({ recent: [text] }));
    await gitDo(folder, ['add', '-A']);
    await gitDo(folder, ['commit', '--quiet', '-m', text]);
    return gitDo(folder, ['rev-parse', 'HEAD']);
  };
  /** Another computer goes on from here, too. */
  const part = async (name: string) => {
    await gitDo(folder, ['checkout', '--quiet', '-b', name]);
    // The commit is made first, while the new branch is checked out, so the ref names that side's
    // version.
    await gitDo(folder, ['update-ref', LAST_MET, await commit(`${name} there`)]);
    await gitDo(folder, ['checkout', '--quiet', '-']);
    await commit(`${name} here`);
  };
  await gitDo(folder, ['commit', '--quiet', '--allow-empty', '-m', 'both']);

  await part('first');
  // The first call notes the met commit as told; the second finds it still outside HEAD.
  expect([await isNewsThatTheyPart(folder), await isNewsThatTheyPart(folder)]).toEqual([true, false]);
  // Both sides added the notes with different text, so without the merge driver set here the merge
  // would conflict.
  await teachGit(folder);
  await gitDo(folder, ['merge', '--quiet', '--no-edit', 'first']);
  expect(JSON.parse(readFileSync(notes, 'utf8'))).toEqual({ recent: ['first here'] });

  await part('second');
  // The merge brought the told commit into HEAD, so parting counts as news again.
  expect(await isNewsThatTheyPart(folder)).toBe(true);
});
