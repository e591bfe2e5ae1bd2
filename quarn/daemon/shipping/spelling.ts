import { rename } from 'node:fs/promises';
import { dirname, join } from 'node:path/posix';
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
  const renamed = respelled(folder, await list('--cached'), unknown);
  if (renamed.length === 0) return;
  // Git spells the folder of a new file as it knows it from others, also from those that are gone.
  await updateIndex(folder, '--force-remove', await list('--deleted'), options);
  await renameInGit(folder, renamed, options);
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
  const files = namesIn(now);
  const renamed = respelled(folder, withFolders(files), withFolders(namesIn(then)));
  for (const [from, to] of renamed) await rename(join(folder, from), join(folder, to));
  const known = new Set(files);
  await renameInGit(
    folder,
    renamed.filter(([from]) => known.has(from)),
    options,
  );
}

/** A folder is there under one spelling, also where the two states have no file of it in common. */
function withFolders(files: readonly string[]): string[] {
  const all = new Set(files);
  for (const file of files) {
    for (let at = dirname(file); at !== '.' && !all.has(at); at = dirname(at)) all.add(at);
  }
  return [...all];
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

async function renameInGit(
  folder: string,
  renamed: readonly Respelled[],
  options?: GitOptions,
): Promise<void> {
  const before = renamed.map(([name]) => name);
  const now = renamed.map(([, name]) => name);
  await updateIndex(folder, '--force-remove', before, options);
  await updateIndex(folder, '--add', now, options);
}

async function updateIndex(
  folder: string,
  how: '--add' | '--force-remove',
  names: readonly string[],
  options?: GitOptions,
): Promise<void> {
  if (names.length === 0) return;
  await git(folder, ['update-index', how, '-z', '--stdin'], { ...options, input: names.join('\0') });
}
