import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { git } from './repository';

/**
 * What lies in an app's folder without being its code: what is installed or built from it, and the secrets of this
 * computer. None of it is ever committed, sent, or touched when other code comes in.
 */
export const NEVER_BUNDLE: readonly string[] = [
  ...['node_modules/', '.pnpm-store/', '.venv/', 'venv/', '__pycache__/'],
  ...['.next/', '.nuxt/', '.svelte-kit/', '.output/', '.expo/', '.turbo/', 'dist/'],
  ...['.env', '.env.local', '.env.*.local', '*.log', '.DS_Store'],
];

/** It finds the block again that an earlier version wrote, so it never changes. */
const EXCLUDE_HEADER = '# Managed by Brimlet: what is never part of an app’s code';

/** The same files as arguments for git, below any folder. */
export const localFiles = (magic: 'glob' | 'exclude,glob'): string[] =>
  NEVER_BUNDLE.map((pattern) => `:(${magic})**/${pattern}${pattern.endsWith('/') ? '**' : ''}`);

/**
 * Keeps these files out of the repository, without a file of ours among the user's own. Those that were committed once
 * stay on disk and leave the next commit.
 */
export async function keepLocalFilesOut(folder: string): Promise<void> {
  const { ok, stdout } = await git(folder, ['rev-parse', '--git-path', 'info/exclude']);
  if (ok) await writeExcludes(resolve(folder, stdout.trim())).catch(() => {});
  await git(folder, ['rm', '-r', '--cached', '--quiet', '--ignore-unmatch', '--', ...localFiles('glob')]);
}

async function writeExcludes(file: string): Promise<void> {
  const before = await readFile(file, 'utf8').catch(() => '');
  const theirs = before.split(EXCLUDE_HEADER, 1)[0]!.trimEnd();
  const after = `${theirs && `${theirs}\n\n`}${[EXCLUDE_HEADER, ...NEVER_BUNDLE].join('\n')}\n\n`;
  if (after === before) return;
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, after);
}
