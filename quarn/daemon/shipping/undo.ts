import { existsSync } from 'node:fs';
import { dirname, isAbsolute, join, relative } from 'node:path';
import { listProjectApps } from '@/quarn/daemon/apps/app-workspace';
import { APP_MARKER, PROJECT_MARKER } from '@/quarn/daemon/server/folder-markers';
import { withFolderLock } from '@/system/folder-lock';
import { appsRoot } from '@/system/home-paths';
import { isInside } from '@/system/safe-path';
import { runGit } from './run-git';

/**
 * People keep asking for changes when they trust that a bad one can be taken back. So before an agent touches a
 * folder, what is in it becomes an ordinary commit, and the change can be measured and undone against it. This only
 * ever happens in folders that the app manages: nobody else's folder becomes a repository, or gets our commits.
 */
export interface RestorePoint {
  /** The commit. */
  ref: string;
  /** ISO time. */
  at: string;
  label: string;
}

const GIT_TIMEOUT_MS = 30_000;
const MAX_SUBJECT_LABEL = 60;

/** The app's or project's folder that a folder lies in, or nothing for a folder of somebody else's. */
export function managedFolder(folder: string | undefined): string | undefined {
  if (!folder || !isAbsolute(folder) || !existsSync(folder)) return undefined;
  for (let at = folder; ; at = dirname(at)) {
    if (existsSync(join(at, APP_MARKER)) || existsSync(join(at, PROJECT_MARKER))) return at;
    if (dirname(at) === at) return undefined;
  }
}

/**
 * What belongs to a folder, as arguments for git. The apps below a project are repositories of their own, and
 * installed packages are made again, not kept.
 */
export const ownFiles = (root: string): string[] => [
  '--',
  '.',
  ':(exclude,glob)**/node_modules/**',
  ...listProjectApps(root).map(({ path }) => `:(exclude)${relative(root, path)}`),
];

/** Keeps the folder's present state. Null when there is nothing to keep, or nowhere to keep it. */
export async function markRestorePoint(
  folder: string | undefined,
  label: string,
): Promise<RestorePoint | null> {
  const root = managedFolder(folder);
  if (!root) return null;
  const ref = await withFolderLock(root, () => commitAll(root, subjectFor(label)));
  return ref ? { ref, at: new Date().toISOString(), label } : null;
}

const subjectFor = (label: string) => `Brimlet: before "${label.slice(0, MAX_SUBJECT_LABEL)}"`;

/** The commit that holds what is on disk now: a new one, or the last one when nothing has changed since. */
async function commitAll(root: string, message: string): Promise<string | null> {
  const git = (...args: string[]) => runGit(root, args, { timeoutMs: GIT_TIMEOUT_MS });
  const isOurs = isInside(appsRoot(), root);
  // An app that somebody keeps inside a repository of their own stays there; ours never joins one around it.
  if (!existsSync(join(root, '.git')) && (isOurs || !(await git('rev-parse', '--git-dir')).ok)) {
    if (!(await git('init', '-q')).ok) return null;
  }
  const files = ownFiles(root);
  const status = await git('status', '--porcelain=v2', '--branch', ...files);
  if (!status.ok) return null;
  const lines = status.stdout.trim().split('\n');
  if (lines.every((line) => line.startsWith('#'))) {
    return /^# branch\.oid ([0-9a-f]+)$/m.exec(status.stdout)?.[1] ?? null;
  }
  if (!(await git('add', '-A', ...files)).ok) return null;
  if (!(await git('commit', '-q', '-m', message, ...files)).ok) return null;
  return (await git('rev-parse', 'HEAD')).stdout.trim() || null;
}
