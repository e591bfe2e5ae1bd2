import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { git, gitDo, markOf, namesIn } from './repository';
import type { GitOptions } from './run-git';

/**
 * On a Mac and on Windows a file is found under any spelling of its name, and git goes on calling it as it first knew it. Where an
 * app is built and served, whoever asks for "header.tsx" gets no "Header.tsx".
 */
const caseCounts = () => process.platform === 'linux';

type Respelled = readonly [before: string, now: string];

/** Has git call files as they are called now. */
export async function noteSpelling(
  folder: string,
  files: readonly string[],
  options?: GitOptions,
): Promise<void> {
  if (caseCounts()) return;
  const list = async (...which: string[]) => {
    const args = ['-c', 'core.ignorecase=false', 'ls-files', '-z', ...which, ...files];
    return namesIn((await git(folder, args, options)).stdout);
  };
  const unknown = await list('--others', '--exclude-standard');
  if (unknown.length === 0) return;
  await renameInGit(folder, respelled(folder, await list('--cached'), unknown), options);
}

/**
 * Gives files the spelling that they had at a commit. Git, which puts them back, would write each under its old name and then delete
 * the new one: the same file.
 */
export async function takeSpelling(folder: string, commit: string, options?: GitOptions): Promise<void> {
  if (caseCounts()) return;
  const [now, then] = await Promise.all([
    gitDo(folder, ['ls-files', '-z'], options),
    gitDo(folder, ['ls-tree', '-r', '--name-only', '-z', commit], options),
  ]);
  const renamed = respelled(folder, namesIn(now), namesIn(then));
  for (const [from, to] of renamed) await renameOnDisk(folder, from, to);
  await renameInGit(folder, renamed, options);
}

function respelled(folder: string, before: readonly string[], now: readonly string[]): Respelled[] {
  const known = new Set(before);
  const next = new Map(now.filter((name) => !known.has(name)).map((name) => [name.toLowerCase(), name]));
  return before.flatMap((name): Respelled[] => {
    const other = next.get(name.toLowerCase());
    const file = other && markOf(join(folder, name));
    // Where somebody has set up a disk on which case counts, these may be two.
    return file && file === markOf(join(folder, other)) ? [[name, other]] : [];
  });
}

/** With the folders that it lies in. */
async function renameOnDisk(folder: string, from: string, to: string): Promise<void> {
  const names = to.split('/');
  for (const [depth, name] of from.split('/').entries()) {
    const place = join(folder, ...names.slice(0, depth));
    if (name !== names[depth]) await rename(join(place, name), join(place, names[depth]!));
  }
}

async function renameInGit(
  folder: string,
  renamed: readonly Respelled[],
  options?: GitOptions,
): Promise<void> {
  if (renamed.length === 0) return;
  const update = (how: string, names: readonly string[]) =>
    git(folder, ['update-index', how, '-z', '--stdin'], { ...options, input: names.join('\0') });
  await update(
    '--force-remove',
    renamed.map(([before]) => before),
  );
  await update(
    '--add',
    renamed.map(([, now]) => now),
  );
}
