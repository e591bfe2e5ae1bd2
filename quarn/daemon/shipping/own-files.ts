import { accessSync, constants, existsSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join, relative, resolve } from 'node:path';
import { changeUserFile } from '@/quarn/cli/user-file';
import { NEVER_BUNDLE, SECRETS } from '@/quarn/daemon/apps/app-source';
import { listProjectApps } from '@/quarn/daemon/apps/app-workspace';
import { NOT_RUN, type RunResult } from '@/system/run-process';
import { git, namesIn } from './repository';
import type { GitOptions } from './run-git';

/** It finds the block again that an earlier version wrote, so it never changes. */
const EXCLUDE_HEADER = '# Managed by Brimlet: what is never part of an app’s code';

/** Patterns as arguments for git, below any folder. */
const anywhere = (patterns: readonly string[], magic: 'glob' | 'exclude,glob'): string[] =>
  patterns.map((pattern) => `:(${magic})**/${pattern}${pattern.endsWith('/') ? '**' : ''}`);

export const secretFiles = (): string[] => ['--', ...anywhere(SECRETS, 'glob')];

/**
 * What belongs to a folder, as arguments for git. The apps below a project are repositories of their own, and neither
 * what is installed or built nor the secrets of this computer are kept.
 */
export const ownFiles = (root: string): string[] => [
  '--',
  '.',
  ...anywhere(NEVER_BUNDLE, 'exclude,glob'),
  ...listProjectApps(root).map(({ path }) => `:(exclude,literal)${relative(root, path)}`),
];

/**
 * Stages all that belongs to a folder; past `until` it begins nothing more, and the next try goes on from there. Many tools that generate code make a repository of it; git would only note the name
 * of such a folder, and refuse everything while it has no commit. To its owner it is code like any other.
 */
export async function stageAll(
  folder: string,
  options: GitOptions = {},
  until = Number.POSITIVE_INFINITY,
): Promise<RunResult> {
  const files = ownFiles(folder);
  const list = async (...which: string[]) => {
    const args = ['ls-files', '-z', ...which, ...files];
    return namesIn((await git(folder, args, { ...options, maxChars: Number.POSITIVE_INFINITY })).stdout);
  };
  const changed = await list('--others', '--modified', '--exclude-standard');
  const unknown = changed.filter(isRepository);
  // Where somebody works with submodules, the names are what is wanted.
  const noted = existsSync(join(folder, '.gitmodules')) ? [] : await list('--stage');
  const named = noted
    .filter((entry) => entry.startsWith('160000 '))
    .map((entry) => `${entry.slice(entry.indexOf('\t') + 1)}/`)
    .filter((path) => existsSync(join(folder, path, '.git')));
  const input = (await Promise.all([...unknown, ...named].map((path) => codeIn(folder, path)))).flat();
  if (input.length > 0) {
    const args = ['update-index', '--add', '--remove', '--replace', '-z', '--stdin'];
    await git(folder, args, { ...options, input: input.map((path) => `${path}\0`).join('') });
  }
  const codeFiles = changed.filter((path) => !isRepository(path));
  if (!(await stageInPortions(folder, codeFiles, options, until))) return { ...NOT_RUN, timedOut: true };
  const add = (...how: string[]) => git(folder, [...UNPACKED, 'add', '-A', ...how, ...files], options);
  let added = await add();
  // Programs write a file beside the one they mean and rename it. One that is gone when git reads it ends everything.
  for (let tries = 0; tries < 5 && added.code === FATAL; tries++) added = await add();
  if (added.code !== FATAL) return added;
  // A database that runs in the folder may keep its files to itself. They are no code, unless they were known before.
  const partly = await add('--ignore-errors');
  if (partly.code !== SOME_LEFT) return partly;
  const left = await git(folder, ['diff', '--name-only', '--relative', '-z', ...files], options);
  return { ...partly, ok: left.ok && !namesIn(left.stdout).some((path) => isLocked(join(folder, path))) };
}

/** A film would be packed for longer than anybody waits, and be no smaller. */
const UNPACKED = ['-c', 'pack.compression=0'];

/** What git stages at once. It keeps nothing of what it has done when it is ended on the way. */
const PORTION = { files: 5_000, bytes: 200_000_000 };

/**
 * Stages many files, or large ones, so that whoever breaks off has got further than before. Answers whether there was time
 * for all of them; what git refuses is left for the caller's own try.
 */
async function stageInPortions(
  folder: string,
  paths: readonly string[],
  options: GitOptions,
  until: number,
): Promise<boolean> {
  let hasBegun = false;
  for await (const portion of portionsOf(folder, paths)) {
    // So few are no work.
    if (portion.length === paths.length) return true;
    if (hasBegun && Date.now() > until) return false;
    hasBegun = true;
    const args = [...UNPACKED, 'update-index', '--add', '--remove', '--replace', '-z', '--stdin'];
    const { timedOut } = await git(folder, args, {
      ...options,
      input: portion.map((path) => `${path}\0`).join(''),
    });
    if (timedOut) return false;
  }
  return true;
}

/** The largest files come last, each by itself: one that can't be staged in time holds up no other. */
async function* portionsOf(folder: string, paths: readonly string[]): AsyncGenerator<string[]> {
  const large: string[] = [];
  for (let start = 0; start < paths.length; start += PORTION.files) {
    const some = paths.slice(start, start + PORTION.files);
    const sizes = await Promise.all(
      some.map((path) =>
        lstat(join(folder, path)).then(
          ({ size }) => size,
          () => 0,
        ),
      ),
    );
    let portion: string[] = [];
    let bytes = 0;
    for (const [index, path] of some.entries()) {
      const size = sizes[index]!;
      if (size > PORTION.bytes) {
        large.push(path);
        continue;
      }
      if (bytes + size > PORTION.bytes) {
        yield portion;
        portion = [];
        bytes = 0;
      }
      portion.push(path);
      bytes += size;
    }
    if (portion.length > 0) yield portion;
  }
  for (const path of large) yield [path];
}

function isLocked(path: string): boolean {
  try {
    accessSync(path, constants.R_OK);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT';
  }
}

const FATAL = 128;
const SOME_LEFT = 1;

/** Git lists the files of a folder one by one, but not those of another repository. */
const isRepository = (path: string) => path.endsWith('/');

async function codeIn(folder: string, repository: string): Promise<string[]> {
  const args = ['ls-files', '--cached', '--others', '--exclude-standard', '-z'];
  const { stdout } = await git(join(folder, repository), [...args, ...ownFiles(join(folder, repository))]);
  const paths = [...new Set(namesIn(stdout))].map((path) => repository + path);
  const files = paths.map(async (path) => (isRepository(path) ? codeIn(folder, path) : [path]));
  return (await Promise.all(files)).flat();
}

/**
 * Keeps these files out of the repository, without a file of ours among the user's own. Those that were committed once
 * stay on disk and leave the next commit.
 */
export async function keepLocalFilesOut(folder: string): Promise<void> {
  await ignoreLocalFiles(folder);
  const args = ['rm', '-r', '--cached', '--quiet', '--ignore-unmatch', '--'];
  await git(folder, [...args, ...anywhere(NEVER_BUNDLE, 'glob')]);
}

/** Also for an agent that commits everything by itself. */
export async function ignoreLocalFiles(folder: string): Promise<void> {
  const { ok, stdout } = await git(folder, ['rev-parse', '--git-path', 'info/exclude']);
  if (!ok) return;
  try {
    changeUserFile(resolve(folder, stdout.trim()), withOurExcludes);
  } catch {
    // A file that can't be read or written stays as it is.
  }
}

/** What the block held in earlier versions and is said otherwise by now. */
const FORMER = [
  '.env',
  '.env.*.local',
  '.env.local',
  ...'dev development test staging preview prod production bak backup old'
    .split(' ')
    .map((name) => `.env.${name}`),
];
const OURS: ReadonlySet<string> = new Set([...NEVER_BUNDLE, ...FORMER]);
/** Nobody writes these by hand. */
const FORMER_PATTERN = /^\.\[eE\]\[nN\]\[vV\]|^\.env\S*(?:\[!\S+\]|\?)\*$/;
const isOurs = (line: string) => OURS.has(line) || FORMER_PATTERN.test(line);

/** Every line that isn't ours is the owner's, wherever it stands. */
function withOurExcludes(before: string): string {
  const [above = '', ...block] = before.split(EXCLUDE_HEADER);
  const lines = block.join('\n').split('\n');
  const below = lines
    .filter((line) => !isOurs(line.trim()))
    .join('\n')
    .trim();
  const parts = [above.trimEnd(), [EXCLUDE_HEADER, ...NEVER_BUNDLE].join('\n'), below];
  return `${parts.filter(Boolean).join('\n\n')}\n`;
}
