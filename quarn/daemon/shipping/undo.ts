import { existsSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { GOING_BACK, LABEL_KEPT, type Restored, type RestorePoint } from '@/common/apps/restore-point';
import { contentTypeFor } from '@/common/files/mime-types.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { isWrittenByBrimlet } from '@/quarn/daemon/apps/app-source';
import { OWNER_MARKERS } from '@/quarn/daemon/server/folder-markers';
import { withFolderLock } from '@/system/folder-lock';
import { appsRoot } from '@/system/home-paths';
import type { RunResult } from '@/system/run-process';
import { isInside } from '@/system/safe-path';
import { noteUndone } from './moved-files';
import { foreignFiles, ownFiles, stageAll, teachGit } from './own-files';
import {
  commitAt,
  copyIndex,
  git,
  gitDo,
  gitFile,
  gitWords,
  hasBrokenCommits,
  headSha,
  ignoredInTheWay,
  isGitRepo,
  isInUse,
  leaveBrokenCommits,
  namesIn,
  removeOldLocks,
  unfinishedWork,
  WRITTEN_AT_ONCE,
  withOwnIndex,
  writeTree,
} from './repository';
import { type GitOptions, runGit } from './run-git';
import { takeSpelling } from './spelling';
import { changedByHand, filesOf, recordTurn } from './turn-record';
import { untilTouched } from './untouched';

/**
 * People keep asking for changes when they trust that a bad one can be taken back. So before an agent touches a
 * folder, what is in it becomes an ordinary commit, and the change can be measured and undone against it. This only
 * ever happens in folders that the app manages: nobody else's folder becomes a repository, or gets our commits.
 */

const GIT_TIMEOUT_MS = 30_000;
/** How long an agent waits until all of a large folder is kept. */
const PATIENCE_MS = 60_000;
const OWN_POINTS = 'refs/brimlet/points';
const OTHER_VERSIONS = 'refs/brimlet/versions';
const ALL_POINTS = [OWN_POINTS, OTHER_VERSIONS];
const LISTED = 10;

/** The app's or project's folder that a folder lies in, or nothing for a folder of somebody else's. */
export function managedFolder(folder: string | undefined): string | undefined {
  if (!folder || !isAbsolute(folder) || !existsSync(folder)) return undefined;
  for (let at = folder; ; at = dirname(at)) {
    if (OWNER_MARKERS.some((marker) => existsSync(join(at, marker)))) return at;
    if (dirname(at) === at) return undefined;
  }
}

/** Why there is no way back to a folder's present state. */
export type Unkept = 'nothing' | 'unfinished' | 'full' | 'failed';

export const DISK_FULL = 'There is hardly any room left on this computer’s disk. Make some, then try again.';
/** With less than this, whatever couldn't be written failed for want of it. */
const HARDLY_ANY_ROOM = 50 * 1024 * 1024;

const isDiskFull = (folder: string): Promise<boolean> =>
  statfs(folder).then(
    ({ bavail, bsize }) => bavail * bsize < HARDLY_ANY_ROOM,
    () => false,
  );

/**
 * Keeps the folder's present state. There may be nothing to keep, or nowhere to keep it; or so much of it that this try only
 * got some way, and the next one goes on from there.
 */
export async function keepPresent(folder: string | undefined, label: string): Promise<RestorePoint | Unkept> {
  const root = managedFolder(folder);
  if (!root) return 'nothing';
  const keep = () =>
    withFolderLock(root, async () => {
      await keepInSubmodules(root, label);
      return keepAsPoint(root, label);
    });
  const isKept = (state: Kept | Unkept) => typeof state !== 'string';
  const state = await untilTouched(root, 'restore point', keep, isKept).catch((error): Unkept => {
    console.warn(`[Brimlet Code] Could not keep the state of ${root}:`, error);
    return 'failed';
  });
  if (state === 'failed' && (await isDiskFull(root))) return 'full';
  return typeof state === 'string' ? state : { ref: state.ref, at: new Date().toISOString(), label };
}

async function keepAsPoint(root: string, label: string): Promise<Kept | Unkept> {
  const kept = await keepAll(root, subjectFor(label));
  if (typeof kept === 'string') return kept;
  if (kept.isNew) {
    // The branch alone would lose it where an agent resets that, and with it what its owner had never committed.
    await gitDo(root, ['update-ref', `${OWN_POINTS}/${kept.ref}`, kept.ref]);
  } else {
    const [latest] = await logPoints(root, 1, [OWN_POINTS], '%T');
    // The list has this state already, if under other words.
    if (latest === (await filesOf(root, kept.ref))) return kept;
    await listCommit(root, `${OWN_POINTS}/${kept.ref}`, kept.ref, label);
  }
  listed.set(root, nameOf(kept.ref, label));
  return kept;
}

/**
 * A submodule has a history of its own, into which nothing of ours belongs. But what its owner has changed there and not
 * committed yet is nowhere else. New files stay out: builds leave gigabytes of them.
 */
async function keepInSubmodules(root: string, label: string): Promise<void> {
  for (const path of await changedSubmodules(root)) {
    const folder = join(root, path);
    // For one that was deleted, git would answer with the repository around it.
    if (!existsSync(join(folder, '.git'))) continue;
    await keepInSubmodules(folder, label);
    await keepUncommitted(folder, label).catch((error) => {
      console.warn(`[Brimlet Code] Could not keep what is changed in the submodule ${folder}:`, error);
    });
  }
}

/** Leaves the repository's own index alone: its owner may be merging there, or a git that broke off have left its lock. */
async function keepUncommitted(folder: string, label: string): Promise<void> {
  const files = await withOwnIndex(async (env) => {
    await copyIndex(folder, env.GIT_INDEX_FILE);
    await gitDo(folder, ['add', '--update'], { env });
    return writeTree(folder, { env });
  });
  if (files === (await filesOf(folder, 'HEAD'))) return;
  const commit = await gitDo(folder, ['commit-tree', files, '-p', 'HEAD', '-m', subjectFor(label)]);
  // By its files: most often they are the same as the last time.
  await gitDo(folder, ['update-ref', `${OWN_POINTS}/${files}`, commit]);
}

/** Those that are not as a commit names them, or as they were last added. */
async function changedSubmodules(root: string, commit?: string): Promise<string[]> {
  if (!existsSync(join(root, '.gitmodules'))) return [];
  // Unlike `git diff`, these read no files. In a folder that was copied, that would be all of them.
  const compare = commit ? ['diff-index', commit] : ['diff-files'];
  const how = ['--raw', '--relative', '--no-renames', '--ignore-submodules=untracked', '-z'];
  const words = namesIn((await git(root, [...compare, ...how])).stdout);
  return words.filter((_, at) => /^:(\d+ )?160000 /.test(words[at - 1] ?? ''));
}

/** As what each folder's latest point is listed. */
const listed = new Map<string, string>();
const nameOf = (ref: string, label: string) => `${ref} ${subjectFor(label)}`;

/**
 * Has the list name a point as it is called here. Of all requests that began with the same state, that is the one which has
 * changed it.
 */
export async function listPoint(folder: string, { ref, label, at }: RestorePoint): Promise<void> {
  const root = managedFolder(folder) ?? folder;
  const name = nameOf(ref, label);
  // Another request may have begun meanwhile, and its point be the latest.
  const isListed = listed.get(root) === name || (await listedAs(root, ref)).includes(subjectFor(label));
  if (!isListed) await listCommit(root, `${OWN_POINTS}/${ref}`, ref, label, at);
  listed.set(root, name);
}

/** What the list calls a state: by the commit itself, and by the one that stands for it beside the branch. */
async function listedAs(root: string, ref: string): Promise<string[]> {
  const beside = await commitAt(root, `${OWN_POINTS}/${ref}`);
  const commits = beside ? [ref, beside] : [ref];
  return (await gitDo(root, ['log', '--no-walk', '--format=%s', ...commits])).split('\n');
}

/** The same for whoever needs to know no more than whether there is a way back. */
export async function markRestorePoint(
  folder: string | undefined,
  label: string,
): Promise<RestorePoint | null> {
  const kept = await keepPresent(folder, label);
  if (!folder || typeof kept === 'string') return null;
  await listPoint(folder, kept);
  return kept;
}

const subjectFor = (label: string) =>
  `Brimlet: before "${beginningOf(label.replace(/\p{Cc}+/gu, ' '), LABEL_KEPT)}"`;

const MARKED = /^Brimlet: before "(.*)"$/;

/** By the first line of a commit. */
export const isRestorePoint = (subject: string): boolean => MARKED.test(subject);

/** Keeps a version that was made elsewhere among those that the folder can go back to. */
export async function keepVersion(root: string, commit: string, label: string): Promise<void> {
  const ref = `${OTHER_VERSIONS}/${commit}`;
  if (!(await commitAt(root, ref))) await listCommit(root, ref, commit, label);
}

/** Beside the branch, so that the folder itself counts as unchanged. */
async function listCommit(
  root: string,
  ref: string,
  commit: string,
  label: string,
  at?: string,
): Promise<void> {
  const args = ['commit-tree', `${commit}^{tree}`, '-p', commit, '-m', subjectFor(label)];
  const env = at ? { GIT_AUTHOR_DATE: at, GIT_COMMITTER_DATE: at } : undefined;
  await gitDo(root, ['update-ref', ref, await gitDo(root, args, { env })]);
}

/** Newest first. */
export const listRestorePoints = (folder: string | undefined, limit = LISTED): Promise<RestorePoint[]> =>
  readPoints(folder, limit, ALL_POINTS);

/** The state before the last change that was made here. */
export const lastRestorePoint = async (folder: string | undefined): Promise<RestorePoint | undefined> =>
  (await readPoints(folder, 1, [OWN_POINTS]))[0];

/**
 * The same without the folder's present state, which a request that changed nothing leaves behind: nobody goes back to where
 * they are.
 */
export async function listWaysBack(
  folder: string | undefined,
  limit = LISTED,
): Promise<{ points: RestorePoint[]; last: RestorePoint | undefined }> {
  const root = managedFolder(folder);
  const present = root && (await hasOwnHistory(root)) ? await filesAsCommitted(root) : undefined;
  const [points, [last]] = await Promise.all([
    readPoints(folder, limit, ALL_POINTS, present),
    readPoints(folder, 1, [OWN_POINTS], present),
  ]);
  return { points, last };
}

/**
 * The folder's files, if they are those of its last commit. To say so git reads none that it doesn't know yet, and a large
 * one would take longer than a list may.
 */
async function filesAsCommitted(root: string): Promise<string | undefined> {
  // A turn may begin to keep the folder just now: this look must not stand in its way.
  const status = ['--no-optional-locks', 'status', '--porcelain', '--no-renames', '-z'];
  const { ok, stdout } = await git(root, [...status, '--ignore-submodules=dirty', ...ownFiles(root)]);
  const isUnchanged = ok && namesIn(stdout).every((entry) => isWrittenByBrimlet(entry.slice(3)));
  return isUnchanged ? (await git(root, ['log', '-1', '--format=%T'])).stdout.trim() : undefined;
}

/**
 * Those of some states that are the present one but for what Brimlet itself writes. It notes down what came of every turn, also
 * of one that changed nothing.
 */
async function sameAs(present: string, states: readonly string[], root: string): Promise<Set<string>> {
  // Only what lies at the top at first: of a state from long ago, thousands of files can be others.
  const near = await statesWhere((name) => name.startsWith('.brimlet'), present, states, root);
  return new Set([present, ...(await statesWhere(isWrittenByBrimlet, present, near, root, ['-r']))]);
}

/** The states of which `fits` holds for each name that is another in the present one. */
async function statesWhere(
  fits: (name: string) => boolean,
  present: string,
  states: readonly string[],
  root: string,
  how: readonly string[] = [],
): Promise<string[]> {
  if (states.length === 0) return [];
  const args = ['diff-tree', '--stdin', '--name-only', '--no-renames', '-z', ...how];
  const input = states.map((state) => `${state} ${present}\n`).join('');
  const { stdout } = await git(root, args, { input });
  // The two that are compared stand before the names of what differs.
  const [, ...answers] = stdout.split(/([0-9a-f]{40,}) [0-9a-f]{40,}\n/);
  return answers.filter((_, at) => at % 2 === 0 && namesIn(answers[at + 1]!).every(fits));
}

const MOST_LISTED = 50;

async function readPoints(
  folder: string | undefined,
  limit: number,
  besideBranch: readonly string[],
  /** Points with these files are left out. */
  present?: string,
): Promise<RestorePoint[]> {
  const root = managedFolder(folder);
  if (!root || !(await hasOwnHistory(root))) return [];
  if (await hasBrokenCommits(root)) await withFolderLock(root, () => leaveBrokenCommits(root));
  const count = Math.min(MOST_LISTED, Math.max(1, Math.trunc(limit) || 1));
  const read = present ? MOST_LISTED : count;
  const lines = await logPoints(root, read, besideBranch, '%H%x00%aI%x00%T%x00%s');
  const states = lines.flatMap((line) => line.split('\0')[2] ?? []);
  const left = present ? await sameAs(present, states, root) : new Set<string>();
  const points = lines.flatMap((line) => {
    const [ref, at = '', files = '', subject = ''] = line.split('\0');
    if (!ref || left.has(files)) return [];
    return [{ ref, at, label: MARKED.exec(subject)?.[1] ?? 'a change' }];
  });
  return points.slice(0, count);
}

/** Git would answer for a new app with the history of the project that it lies in. */
const hasOwnHistory = async (root: string) => !isInside(appsRoot(), root) || (await isGitRepo(root));

async function logPoints(root: string, count: number, besideBranch: readonly string[], format: string) {
  // Two of the same second stand in the order in which they came.
  const args = ['log', `-${count}`, '--date-order', '--grep=^Brimlet: before ', `--format=${format}`, 'HEAD'];
  const { stdout } = await git(root, [...args, ...besideBranch.map((refs) => `--glob=${refs}`)]);
  return stdout.split('\n');
}

export type UndoResult = ({ ok: true } & Restored) | { ok: false; error: string };

/**
 * Puts a folder's files back to what they were at a commit. Nothing is ever lost by it: the present state is committed
 * first, and the return is one more commit on top.
 */
export async function undoTo(
  folder: string,
  ref: string,
  /** Ends what may have data of the folder open. Windows replaces no such file. */
  letGo?: () => Promise<unknown>,
): Promise<UndoResult> {
  const root = managedFolder(folder);
  if (!root || !(await hasOwnHistory(root)) || !(await headSha(root))) {
    return { ok: false, error: 'This app has no folder to restore on this computer.' };
  }
  return withFolderLock(root, async () => {
    const target = await commitAt(root, ref);
    if (!target) return { ok: false, error: "That earlier version isn't in this folder any more." };
    const saved =
      (await stageReplaced(root, target)) && (await commitAll(root, 'Brimlet: state before undo'));
    if (!saved) {
      const next = (await isDiskFull(root)) ? DISK_FULL : 'Try again.';
      return { ok: false, error: `What is there now couldn't be saved, so nothing was put back. ${next}` };
    }
    // Whoever changes their mind tomorrow finds it as well.
    const listed = await logPoints(root, LISTED, ALL_POINTS, '%T');
    const isListed = listed.includes(await gitDo(root, ['rev-parse', `${saved.ref}^{tree}`]));
    if (!isListed) await keepVersion(root, saved.ref, GOING_BACK);
    if (process.platform === 'win32' && (await differInData(root, saved.ref, target))) await letGo?.();
    const files = filesToRestore(root);
    let left: string[] = [];
    const putBack = async (options?: GitOptions) => {
      await takeSpelling(root, target, options);
      left = await leaveIgnored(root, target, saved.ref, options);
      // What lies in a submodule is kept by nobody here, whatever its owner's git does elsewhere.
      return git(root, ['restore', '--no-recurse-submodules', `--source=${target}`, ...files], options);
    };
    // Only files that git knows go. Where somebody is merging, it doesn't know the new ones.
    const isBeside = saved.ref !== (await headSha(root));
    const restored = await (isBeside ? withIndexOf(root, saved.ref, putBack) : putBack());
    if (!restored.ok) return { ok: false, error: gitWords(restored) || "Couldn't put the files back." };
    const now = await commitAll(root, `Brimlet: undo — back to ${target.slice(0, 7)}`);
    // Between the two commits: files that came back are as new to git as those that an agent writes.
    const between = [
      'diff',
      '--name-only',
      '--relative',
      '--no-renames',
      '-z',
      saved.ref,
      now?.ref ?? target,
    ];
    const differing = namesIn((await git(root, [...between, ...files])).stdout);
    const changed = differing.filter((name) => !left.includes(name) && !isWrittenByBrimlet(name));
    const written = await changedByHand(root, target, saved.ref).catch((): string[] => []);
    const byHand = changed.filter((name) => written.includes(name));
    const submodules = await changedSubmodules(root, target);
    if (now) {
      await recordTurn(root, saved.ref, now.ref).catch(() => {});
      await noteUndone({ folder: root, start: saved.ref, end: now.ref }).catch(() => {});
    }
    return {
      ok: true,
      savedAs: saved.ref,
      ...(now && { restoredTo: now.ref }),
      ...(changed.length > 0 && { filesChanged: changed.length }),
      ...(byHand.length > 0 && { byHand }),
      ...(submodules.length > 0 && { submodules }),
    };
  });
}

/** Whether two states differ in what a server may have open, such as its database: neither in texts nor in pictures. */
export async function differInData(folder: string, from: string, to = 'HEAD'): Promise<boolean> {
  const { stdout } = await git(folder, ['diff', '--numstat', '--no-renames', '-z', from, to]);
  // Git counts no lines in what is no text.
  return stdout
    .split('\0')
    .some((file) => file.startsWith('-\t-\t') && contentTypeFor(file) === 'application/octet-stream');
}

/** A state can be older than the folder's marker, or come from elsewhere. The folder stays whose it is. */
const filesToRestore = (root: string): string[] => [
  ...ownFiles(root),
  ...OWNER_MARKERS.map((marker) => `:(exclude,literal)${marker}`),
];

/** Has the next commit hold what would be replaced by going to another one, although it is ignored by now. */
async function stageReplaced(root: string, target: string): Promise<boolean> {
  const paths = await ignoredInTheWay(root, 'HEAD', target, filesToRestore(root)).catch(() => undefined);
  if (!paths?.length) return paths !== undefined;
  const input = paths.map((path) => `${path}\0`).join('');
  return (await git(root, ['update-index', '--add', '-z', '--stdin'], { input })).ok;
}

/**
 * Git knows nothing of files that were ignored at a commit, but they were there. Those that it has come to know since, because
 * an agent changed what is ignored, stay where they are. Answers which.
 */
async function leaveIgnored(
  root: string,
  target: string,
  present: string,
  options: GitOptions = {},
): Promise<string[]> {
  // By the rules of that commit. It may have none.
  await git(root, ['restore', `--source=${target}`, '--', ':(glob)**/.gitignore'], options);
  const paths = await ignoredInTheWay(root, target, present, filesToRestore(root));
  const input = paths.map((path) => `${path}\0`).join('');
  if (input) await gitDo(root, ['update-index', '--force-remove', '-z', '--stdin'], { ...options, input });
  return paths;
}

interface Kept {
  ref: string;
  isNew: boolean;
}

/** The commit that holds what is on disk now: a new one, or the last one when nothing has changed since. */
export async function commitAll(root: string, message: string): Promise<Kept | null> {
  const kept = await keepAll(root, message);
  return typeof kept === 'string' ? null : kept;
}

async function keepAll(root: string, message: string): Promise<Kept | Unkept> {
  const options = { timeoutMs: GIT_TIMEOUT_MS };
  const git = async (...args: string[]) => ended(root, await runGit(root, args, options));
  await removeOldLocks(root);
  const isOurs = isInside(appsRoot(), root);
  // A folder `.git` may have been left half made.
  let isOwn = await isGitRepo(root);
  if (isOwn) await leaveBrokenCommits(root);
  // An app that somebody keeps inside a repository of their own stays there; ours never joins one around it.
  if (!isOwn && (isOurs || !(await git('rev-parse', '--git-dir')).ok)) {
    if (!(await git('init', '-q')).ok) return 'failed';
    isOwn = true;
  }
  if (isOwn) await teachGit(root);
  if ((await unfinishedWork(root)) || isInUse(root)) return saveBeside(root, message).catch(() => 'failed');
  const staged = await ended(root, await stageAll(root, options, Date.now() + PATIENCE_MS));
  if (!staged.ok) return staged.timedOut ? 'unfinished' : 'failed';
  const files = ownFiles(root);
  // Two versions that were brought together become one commit with both histories, also where one of them won.
  const isMerging = isOwn && existsSync(gitFile(root, 'MERGE_HEAD'));
  // What of a change isn't staged by now lies in a repository of its own.
  if (!isMerging && (await git('diff', '--cached', '--quiet', ...files)).ok) {
    const ref = await headSha(root);
    return ref ? { ref, isNew: false } : 'nothing';
  }
  // For chosen files git reads each of them once more, which takes longer than anybody waits where there are many.
  const isAll = isMerging || (isOwn && (await git('diff', '--cached', '--quiet', ...foreignFiles(root))).ok);
  if ((await git(...WRITTEN_AT_ONCE, 'commit', '-q', '-m', message, ...(isAll ? [] : files))).ok) {
    const ref = await headSha(root);
    return ref ? { ref, isNew: true } : 'failed';
  }
  if (isMerging) return 'failed';
  // Git can't commit chosen files where a folder has taken the place of one.
  const beside = await saveBeside(root, message).catch(() => null);
  return beside && (await git('update-ref', 'HEAD', beside.ref)).ok ? beside : 'failed';
}

/**
 * A git that was ended on the way can leave its lock. There was none when it began; but in a folder of their own, somebody may
 * have begun something since.
 */
async function ended(root: string, result: RunResult): Promise<RunResult> {
  if (result.timedOut && isInside(appsRoot(), root)) await removeOldLocks(root, 0);
  return result;
}

/** A commit that git doesn't take for the end of what was begun, and that needs nothing of what somebody else is writing. */
async function saveBeside(root: string, message: string): Promise<Kept> {
  const tree = await withIndexOf(root, 'HEAD', async (options) => {
    await stageAll(root, options);
    return writeTree(root, options);
  });
  const ref = await gitDo(root, ['commit-tree', tree, '-p', 'HEAD', '-m', message]);
  await gitDo(root, ['update-ref', `${OWN_POINTS}/${ref}`, ref]);
  return { ref, isNew: true };
}

/** Has git take the folder for what it was at a commit, and leaves what is staged there as it is. */
const withIndexOf = <T>(root: string, commit: string, task: (options: GitOptions) => Promise<T>) =>
  withOwnIndex(async (env) => {
    await copyIndex(root, env.GIT_INDEX_FILE);
    await gitDo(root, ['read-tree', '--reset', commit], { env });
    return task({ env });
  });
