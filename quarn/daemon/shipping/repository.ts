import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readFileSync, statSync } from 'node:fs';
import { copyFile, lstat, readdir, readFile, realpath, rm, stat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { appsRoot } from '@/system/home-paths';
import type { RunResult } from '@/system/run-process';
import { isInside } from '@/system/safe-path';
import { gitBin, NO_GIT_MESSAGE } from './git-bin';
import { type GitOptions, runGit } from './run-git';

/** What is known of the repository in a folder, and how git is asked about it. */

const GIT_TIMEOUT_MS = 120_000;
const MAX_OUTPUT_CHARS = 64 * 1024 * 1024;

/** `runGit` for commands that move or list a whole app. */
export const git = (folder: string, args: readonly string[], options: GitOptions = {}) =>
  runGit(folder, args, { timeoutMs: GIT_TIMEOUT_MS, maxChars: MAX_OUTPUT_CHARS, ...options });

/** Has git wait for the disk once, and not for each file and folder. It fails at this where it makes a pack, as of large files. */
export const WRITTEN_AT_ONCE = ['-c', 'core.fsyncMethod=batch'];

/** Writes down the files and folders that are staged, and answers under which name. */
export const writeTree = (folder: string, options?: GitOptions): Promise<string> =>
  gitDo(folder, [...WRITTEN_AT_ONCE, 'write-tree'], options);

/** Why a command failed, for the person who has to do something about it. */
export function gitWords({ stderr, stdout, timedOut, error }: RunResult): string {
  if (error?.code === 'ENOENT') return NO_GIT_MESSAGE;
  return stderr.trim() || stdout.trim() || (timedOut ? 'It took too long.' : (error?.message ?? ''));
}

/** Why code could not be made ready or sent, as a sentence for the user. */
export class GitSourceError extends Error {}

/** Without any git there is nothing to wait for, neither here nor on the server. */
export function requireGit(): void {
  if (!gitBin()) throw new GitSourceError(NO_GIT_MESSAGE);
}

/** What a command printed. Fails with git's own words. */
export async function gitDo(folder: string, args: readonly string[], options?: GitOptions): Promise<string> {
  const result = await git(folder, args, options);
  if (!result.ok) throw new GitSourceError(gitWords(result) || `git ${args[0]} failed.`);
  return result.stdout.trim();
}

/**
 * Whether the folder is a repository of its own. One that lies inside a repository is not that repository: taken for it,
 * a new app would be mixed up with all that lies around it.
 */
export async function isGitRepo(folder: string): Promise<boolean> {
  const { ok, stdout } = await git(folder, ['rev-parse', '--show-toplevel']);
  if (!ok) return false;
  const real = (path: string) => realpath(path).catch(() => resolve(path));
  return (await real(stdout.trim())) === (await real(folder));
}

/** Where git keeps a file about what is checked out in the folder. In a worktree, `.git` is a file that names the place. */
export function gitFile(folder: string, name: string): string {
  const own = join(folder, '.git');
  const isNamed = statSync(own, { throwIfNoEntry: false })?.isFile();
  const [, place] = (isNamed && /^gitdir: (.+)$/m.exec(readFileSync(own, 'utf8'))) || [];
  return join(place ? resolve(folder, place) : own, name);
}

const STARTED_AT = Date.now() - process.uptime() * 1000;
const OLD_LOCK_MS = 10 * 60_000;
/** Of one from before this start, which most likely ended with the app. */
const LEFT_LOCK_MS = 20_000;

const INDEX_LOCK = 'index.lock';

/**
 * A git that was killed leaves its locks behind, which would keep every later one out for ever, and half a pack that may be as
 * large as all it was to keep.
 */
export async function removeOldLocks(folder: string, patienceMs?: number): Promise<void> {
  const find = async (place: string, isSought: (name: string) => boolean, recursive = false) => {
    const names = await readdir(gitFile(folder, place), { recursive }).catch((): string[] => []);
    return names.filter(isSought).map((name) => gitFile(folder, join(place, name)));
  };
  // Git gives no branch a name that ends like this.
  const isLock = (name: string) => name.endsWith('.lock');
  const locks = await Promise.all([find('', isLock), find('refs', isLock, true)]);
  const halves = await find('objects/pack', (name) => name.startsWith('tmp_'));
  await Promise.all([
    ...locks.flat().map((path) => removeOld(path, patienceMs)),
    ...halves.map((path) => removeOld(path)),
  ]);
}

async function removeOld(path: string, patienceMs?: number): Promise<void> {
  const found = await stat(path).catch(() => undefined);
  if (!found?.isFile()) return;
  const patience = patienceMs ?? (found.mtimeMs < STARTED_AT ? LEFT_LOCK_MS : OLD_LOCK_MS);
  // Where the clock was set back since, it seems to come from the future.
  if (Math.abs(Date.now() - found.mtimeMs) >= patience) await rm(path, { force: true });
}

/** What Brimlet notes down beside the branches. */
const OWN_REFS = ['refs/brimlet', 'refs/remotes/brimlet'];

/** Where the folder was so many steps ago, whether or not that commit can be read. */
const headBefore = async (folder: string, steps: number) =>
  (await git(folder, ['rev-parse', '--verify', '--quiet', `HEAD@{${steps}}`])).stdout.trim();

/** A power cut can leave empty files in place of the newest commits, and git then refuses all others as well. */
export async function hasBrokenCommits(folder: string): Promise<boolean> {
  // What becomes of somebody's own repository is theirs to say.
  if (!isInside(appsRoot(), folder)) return false;
  const all = [...OWN_REFS.map((refs) => `--glob=${refs}`), 'HEAD'];
  const { ok } = await git(folder, ['rev-list', '--no-walk', '--quiet', ...all]);
  return !ok && (await headBefore(folder, 0)) !== '';
}

/** Goes on from the latest commit that is whole. The folder's files stay as they are, as changes since. */
export async function leaveBrokenCommits(folder: string): Promise<void> {
  if (!(await hasBrokenCommits(folder))) return;
  const objects = await readdir(gitFile(folder, 'objects'), { recursive: true, withFileTypes: true });
  // Beside them lie files that are to be empty: marks of packs, and what another git begins to write just now.
  const files = objects.filter((entry) => entry.isFile() && /^[0-9a-f]+$/.test(entry.name));
  const paths = files.map(({ parentPath, name }) => join(parentPath, name));
  const empty = paths.filter((path) => statSync(path).size === 0);
  if (empty.length === 0) return;
  // Git would take one for the content that it was to have, and not write that again.
  for (const path of empty) await rm(path, { force: true });
  const refs = (await gitDo(folder, ['for-each-ref', '--format=%(refname)', ...OWN_REFS])).split('\n');
  for (const ref of refs.filter(Boolean)) {
    if (!(await commitAt(folder, ref))) await gitDo(folder, ['update-ref', '-d', ref]);
  }
  if (await headSha(folder)) return;
  for (let back = 0; ; back++) {
    const commit = await headBefore(folder, back);
    if (!commit) return;
    if (!(await git(folder, ['rev-list', '--objects', '--no-walk', '--quiet', commit])).ok) continue;
    await gitDo(folder, ['read-tree', commit]);
    await gitDo(folder, ['update-ref', 'HEAD', commit]);
    return;
  }
}

/** Whether another program is changing what is staged in the folder, or has left its lock there. */
export const isInUse = (folder: string): boolean => existsSync(gitFile(folder, INDEX_LOCK));

const FALLBACK_IDENTITY = { name: 'Brimlet Quarn', email: 'brimlet@localhost' };

/** Makes the folder a repository of its own. Where nobody ever told git who they are, it gets a name to commit under. */
export async function ensureRepository(folder: string): Promise<void> {
  requireGit();
  await removeOldLocks(folder);
  if (await isGitRepo(folder)) return leaveBrokenCommits(folder);
  const made = await git(folder, ['init', '--quiet']);
  if (!made.ok) throw new GitSourceError(`git init failed: ${gitWords(made)}`);
  const { stdout: known } = await git(folder, ['config', '--name-only', '--get-regexp', '^user\\.']);
  for (const [key, value] of Object.entries(FALLBACK_IDENTITY)) {
    if (!known.includes(`user.${key}`)) await git(folder, ['config', `user.${key}`, value]);
  }
}

/** The full id of a commit, or nothing when the name stands for none. */
export async function commitAt(folder: string, name: string): Promise<string | undefined> {
  const args = ['rev-parse', '--verify', '--quiet', '--end-of-options', `${name}^{commit}`];
  const { ok, stdout } = await git(folder, args);
  return ok ? stdout.trim() || undefined : undefined;
}

/** The commit that the folder is on; nothing before the first one. */
export const headSha = (folder: string) => commitAt(folder, 'HEAD');

/** Whether the folder has gone on from a commit. */
export const isPartOf = async (folder: string, commit: string): Promise<boolean> =>
  (await git(folder, ['merge-base', '--is-ancestor', commit, 'HEAD'])).ok;

export async function currentBranch(folder: string): Promise<string | undefined> {
  const { ok, stdout } = await git(folder, ['symbolic-ref', '--quiet', '--short', 'HEAD']);
  return ok ? stdout.trim() || undefined : undefined;
}

/** Lets git stage files without a change to what is staged in the folder. */
export async function withOwnIndex<T>(task: (env: { GIT_INDEX_FILE: string }) => Promise<T>): Promise<T> {
  const index = join(tmpdir(), `brimlet-index-${randomUUID()}`);
  try {
    return await task({ GIT_INDEX_FILE: index });
  } finally {
    await rm(index, { force: true });
  }
}

/**
 * Tells another index what git knows of the folder's files, so that it needn't read them all again. By the index's time it
 * knows which of them may have changed within the same second: with a later one, such a change would be missed.
 */
export async function copyIndex(folder: string, to: string): Promise<void> {
  const index = gitFile(folder, 'index');
  const known = await stat(index).catch(() => undefined);
  if (!known) return;
  await copyFile(index, to);
  await utimes(to, known.atime, known.mtime);
}

const UNSETTLED = /^<{7} [\s\S]*^>{7} /m;

/**
 * What was begun with git in a folder and left halfway, as a sentence. Until it has been ended, the folder holds no version
 * that anybody wants: files are missing, or have both sides of a conflict in them.
 */
export async function unfinishedWork(folder: string): Promise<string | undefined> {
  const has = (name: string) => existsSync(gitFile(folder, name));
  if (has('rebase-merge') || has('rebase-apply')) {
    return 'A rebase was begun in this folder and never ended. Ask your agent to finish it, then try again.';
  }
  // Not only merges stop at a conflict: picking, reverting and taking something out of the stash do, too.
  const { stdout } = await git(folder, ['ls-files', '--unmerged', '-z']);
  const open = namesIn(stdout).map((entry) => entry.slice(entry.indexOf('\t') + 1));
  for (const path of new Set(open)) {
    if (!UNSETTLED.test(await readFile(join(folder, path), 'utf8').catch(() => ''))) continue;
    return `Two versions of this app are being brought together, and ${path} isn't settled yet. Ask your agent to finish that, then try again.`;
  }
  return undefined;
}

/** Names from output that separates them with NUL characters. */
export const namesIn = (stdout: string) => stdout.split('\0').filter(Boolean);

/** Ignored files where one commit brings some that the other lacks. Git would replace them without a word. */
export async function ignoredInTheWay(
  folder: string,
  from: string,
  to: string,
  files: readonly string[] = [],
): Promise<string[]> {
  const args = ['diff', '--name-only', '--relative', '--no-renames', '--diff-filter=A', '-z', from, to];
  const added = namesIn(await gitDo(folder, [...args, ...files]));
  return ignoredAmong(folder, await presentAmong(folder, added));
}

/** Those of some paths at which there is something. */
export async function presentAmong(folder: string, paths: readonly string[]): Promise<string[]> {
  const there = paths.map(async (path) => ((await isMissing(join(folder, path))) ? [] : [path]));
  return (await Promise.all(there)).flat();
}

/** Those of some paths that the folder's rules leave out of the code, whether or not git knows them. */
export async function ignoredAmong(folder: string, paths: readonly string[]): Promise<string[]> {
  if (paths.length === 0) return [];
  const input = paths.map((path) => `${path}\0`).join('');
  return namesIn((await git(folder, ['check-ignore', '--no-index', '-z', '--stdin'], { input })).stdout);
}

/**
 * Whether nothing is at a path, nor in the way of it, as a file can be of a folder. Asked of the disk: git would call files
 * missing that it only has not seen yet.
 */
export const isMissing = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => false,
    (error: NodeJS.ErrnoException) => error.code === 'ENOENT',
  );

/** What a file keeps under another name. Nothing where there is none. */
export function markOf(path: string): string | undefined {
  const entry = lstatSync(path, { bigint: true, throwIfNoEntry: false });
  return entry && `${entry.ino} ${entry.birthtimeNs}`;
}

export const FULL_ID = /^[0-9a-f]{40}$/i;

/** A commit with the files of one and the histories of two others. */
export const joinCommits = (folder: string, files: string, ours: string, theirs: string): Promise<string> =>
  gitDo(folder, [
    'commit-tree',
    `${files}^{tree}`,
    '-p',
    ours,
    '-p',
    theirs,
    '-m',
    'Brimlet: join histories',
  ]);
