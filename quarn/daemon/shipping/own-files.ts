import { constants, existsSync } from 'node:fs';
import { access, lstat } from 'node:fs/promises';
import { join, relative, resolve } from 'node:path';
import { changeUserFile } from '@/quarn/cli/user-file';
import {
  BESIDE_CODE,
  NEVER_BUNDLE,
  NEVER_TRACKED,
  PAGES_MANIFEST,
  SECRETS,
} from '@/quarn/daemon/apps/app-source';
import { listProjectApps } from '@/quarn/daemon/apps/app-workspace';
import { NOT_RUN, type RunResult } from '@/system/run-process';
import { isInside } from '@/system/safe-path';
import { git, gitFile, namesIn, WRITTEN_AT_ONCE } from './repository';
import type { GitOptions } from './run-git';
import { noteSpelling } from './spelling';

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

/** The same without what Brimlet puts beside an app's code: nobody who uses the app sees anything of it. */
export const codeFiles = (root: string): string[] => [
  ...ownFiles(root),
  ...[...BESIDE_CODE, PAGES_MANIFEST].map((name) => `:(exclude,literal)${name}`),
];

/** The rest of a folder that is a repository: what can be staged there and isn't its own. */
export const foreignFiles = (root: string): string[] => [
  '--',
  ...anywhere(NEVER_BUNDLE, 'glob'),
  ...listProjectApps(root).map(({ path }) => `:(literal)${relative(root, path)}`),
];

/**
 * Stages all that belongs to a folder; past `until` it begins nothing more, and the next try goes on from there. Many tools
 * that generate code make a repository of it; git would only note the name of such a folder, and refuse everything while it
 * has no commit. To its owner it is code like any other.
 */
export async function stageAll(
  folder: string,
  options: GitOptions = {},
  until = Number.POSITIVE_INFINITY,
): Promise<RunResult> {
  const files = ownFiles(folder);
  await noteSpelling(folder, files, options);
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
  const generated = await withoutSubmodules(folder, [...unknown, ...named]);
  const nested = (await Promise.all(generated.map((path) => codeIn(folder, path)))).flat();
  const own = changed.filter((path) => !isRepository(path));
  if (!(await stageInPortions(folder, { nested, own }, options, until)))
    return { ...NOT_RUN, timedOut: true };
  const add = (...how: string[]) =>
    git(folder, [...UNPACKED, ...WRITTEN_AT_ONCE, 'add', '-A', ...how, ...files], options);
  let added = await add();
  // Programs write a file beside the one they mean and rename it. One that is gone when git reads it ends everything.
  for (let tries = 0; tries < 5 && added.code === FATAL; tries++) added = await add();
  if (added.code !== FATAL) return added;
  // A database that runs in the folder may keep its files to itself. They are no code, unless they were known before.
  const partly = await add('--ignore-errors');
  if (partly.code !== SOME_LEFT) return partly;
  const left = await git(folder, ['diff', '--name-only', '--relative', '-z', ...files], options);
  const locked = await Promise.all(namesIn(left.stdout).map((path) => isLocked(join(folder, path))));
  return { ...partly, ok: left.ok && !locked.includes(true) };
}

/** A film would be packed for longer than anybody waits, and be no smaller. */
const UNPACKED = ['-c', 'pack.compression=0'];

/** Thousands of small files become one: each takes long to make, and longer where something looks through all that is new. */
const TOGETHER = ['-c', 'core.bigFileThreshold=1', '-c', 'pack.compression=1'];

/** What git stages at once. It keeps nothing of what it has done when it is ended on the way. */
const PORTION = { files: 5_000, bytes: 200_000_000 };
/** After each portion git writes down all that is staged, so they grow where they go quickly. */
const MOST_FILES = 20_000;
const QUICK_MS = 5_000;
/** A millisecond's work on a slow disk. A large file can't be staged in parts, so it gets the time that it needs. */
const SLOW_BYTES = 20_000;

/**
 * Stages many files, or large ones, so that whoever breaks off has got further than before. Answers whether there was time
 * for all of them; what git refuses is left for the caller's own try.
 */
async function stageInPortions(
  folder: string,
  { nested, own }: { nested: readonly string[]; own: readonly string[] },
  options: GitOptions,
  until: number,
): Promise<boolean> {
  const most = { ...PORTION };
  let hasBegun = false;
  for await (const { paths, bytes } of portionsOf(folder, [...nested, ...own], most)) {
    const isLarge = bytes > PORTION.bytes;
    // So few are no work.
    if (!isLarge && nested.length === 0 && paths.length === own.length) return true;
    if (hasBegun && Date.now() > until) return false;
    hasBegun = true;
    const begin = Date.now();
    const how = isLarge ? UNPACKED : TOGETHER;
    const args = [...how, 'update-index', '--add', '--remove', '--replace', '-z', '--stdin'];
    const { timedOut } = await git(folder, args, {
      ...options,
      ...(options.timeoutMs && { timeoutMs: options.timeoutMs + bytes / SLOW_BYTES }),
      input: paths.map((path) => `${path}\0`).join(''),
    });
    if (timedOut) return false;
    if (Date.now() - begin < QUICK_MS) most.files = Math.min(most.files * 2, MOST_FILES);
  }
  return true;
}

interface Portion {
  paths: string[];
  bytes: number;
}

/** The largest files come last, each by itself: one that can't be staged in time holds up no other. */
async function* portionsOf(
  folder: string,
  paths: readonly string[],
  most: Readonly<typeof PORTION>,
): AsyncGenerator<Portion> {
  const large: Portion[] = [];
  for (let start = 0; start < paths.length; ) {
    const some = paths.slice(start, start + most.files);
    start += some.length;
    const sizes = await Promise.all(some.map((path) => sizeOf(join(folder, path))));
    let portion: Portion = { paths: [], bytes: 0 };
    for (const [index, path] of some.entries()) {
      const size = sizes[index];
      // It would keep the others out.
      if (size === undefined) continue;
      if (size > most.bytes) {
        large.push({ paths: [path], bytes: size });
        continue;
      }
      if (portion.bytes + size > most.bytes) {
        yield portion;
        portion = { paths: [], bytes: 0 };
      }
      portion.paths.push(path);
      portion.bytes += size;
    }
    if (portion.paths.length > 0) yield portion;
  }
  yield* large;
}

/** Nothing for a file that can't be read, or that has become a folder; one that is gone has no size. */
async function sizeOf(path: string): Promise<number | undefined> {
  const found = await lstat(path).catch(() => null);
  return found?.isDirectory() || (await isLocked(path)) ? undefined : (found?.size ?? 0);
}

const isLocked = (path: string): Promise<boolean> =>
  access(path, constants.R_OK).then(
    () => false,
    (error: NodeJS.ErrnoException) => error.code !== 'ENOENT',
  );

const FATAL = 128;
const SOME_LEFT = 1;

/** Git lists the files of a folder one by one, but not those of another repository. */
const isRepository = (path: string) => path.endsWith('/');

/**
 * The history of a submodule lies with that of the repository around it. It stays behind where an older version is checked out
 * that has none yet: with its files in a commit there, git would delete them on the way back.
 */
async function withoutSubmodules(folder: string, repositories: readonly string[]): Promise<string[]> {
  if (repositories.length === 0) return [];
  const { stdout } = await git(folder, ['rev-parse', '--git-path', 'modules']);
  const modules = resolve(folder, stdout.trim());
  return repositories.filter((path) => !isInside(modules, gitFile(join(folder, path), '')));
}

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
  await teachGit(folder);
  const args = ['rm', '-r', '--cached', '--quiet', '--ignore-unmatch', '--'];
  await git(folder, [...args, ...anywhere(NEVER_TRACKED, 'glob')]);
}

/** What git has to know of our files: also for whoever commits and merges by themselves, an agent or the owner. */
export async function teachGit(folder: string): Promise<void> {
  const files = ['--git-path', 'info/exclude', '--git-path', 'info/attributes'];
  const { ok, stdout } = await git(folder, ['rev-parse', ...files]);
  if (!ok) return;
  const [exclude = '', attributes = ''] = stdout.trim().split('\n');
  try {
    changeUserFile(resolve(folder, exclude), withOurExcludes);
    if (changeUserFile(resolve(folder, attributes), withOurMerging))
      await git(folder, ['config', `merge.${KEEPS_OURS}.driver`, 'true']);
  } catch {
    // A file that can't be read or written stays as it is.
  }
}

const KEEPS_OURS = 'brimlet-notes';
/**
 * What Brimlet notes down after every turn, on each computer and branch for itself. Whoever merges keeps what is there: nobody
 * could settle it line by line, and it isn't worth it.
 */
export const OWN_NOTES = '.brimlet/memory/project.json';
const MERGE_NOTES = `/${OWN_NOTES} merge=${KEEPS_OURS}`;

const withOurMerging = (text: string): string =>
  text.split('\n').includes(MERGE_NOTES) ? text : `${text && `${text.trimEnd()}\n`}${MERGE_NOTES}\n`;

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
