import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join, relative, resolve } from 'node:path';
import { isNeverBundled } from '@/quarn/daemon/apps/app-source';
import { listProjectApps } from '@/quarn/daemon/apps/app-workspace';
import { sharedQueue } from '@/system/shared-queue';
import { walkFolder } from '@/system/walk-folder';

/**
 * Git needs many processes to say that nothing has changed. The system notes for each file when it was last written, and no
 * program can write one without that. So what git once said of a folder is remembered, and holds until somebody touches it.
 */

interface Known {
  /** What the folder looked like. */
  look: string;
  answers: Map<string, unknown>;
}

const byFiles = new Map<string, Known>();
const byCommits = new Map<string, Known>();

/**
 * Asks git about a folder's files, unless it has answered `question` since the last change of any of them. What `lasts` refuses
 * is asked for again. Whoever wants to know the same at the same time shares the answer.
 */
export function untilTouched<T>(
  folder: string,
  question: string,
  ask: () => Promise<T>,
  lasts?: (answer: T) => boolean,
): Promise<T> {
  return answerOf({ known: byFiles, look: readFiles, folder: resolve(folder), question, ask, lasts });
}

/** The same for what depends on nothing but the folder's branches. */
export function untilCommitted<T>(
  folder: string,
  question: string,
  ask: () => Promise<T>,
  lasts?: (answer: T) => boolean,
): Promise<T> {
  const look = async () => '';
  return answerOf({ known: byCommits, look, folder: resolve(folder), question, ask, lasts });
}

interface Inquiry<T> {
  known: Map<string, Known>;
  look: (folder: string) => Promise<string | undefined>;
  folder: string;
  question: string;
  ask: () => Promise<T>;
  lasts?: (answer: T) => boolean;
}

const asking = sharedQueue();

const answerOf = <T>(inquiry: Inquiry<T>): Promise<T> =>
  asking(`${inquiry.question}\n${inquiry.folder}`, () => findAnswer(inquiry));

async function findAnswer<T>(inquiry: Inquiry<T>): Promise<T> {
  const { known, look, folder, question, ask, lasts = () => true } = inquiry;
  // Before git reads them: what is written meanwhile counts as a change.
  const files = await look(folder);
  const lookWithCommits = async () => {
    const repository = files === undefined ? undefined : await repositoryOf(join(folder, '.git'));
    return repository && createHash('sha256').update(`${files}\n${repository}`).digest('base64');
  };
  const now = await lookWithCommits();
  const before = known.get(folder);
  if (now && before?.look === now && before.answers.has(question)) return before.answers.get(question) as T;
  const answer = await ask();
  // And here afterwards: whoever asks may commit.
  const after = lasts(answer) ? await lookWithCommits() : undefined;
  if (!after) return answer;
  const same = known.get(folder);
  if (same?.look === after) same.answers.set(question, answer);
  else known.set(folder, { look: after, answers: new Map([[question, answer]]) });
  return answer;
}

/** Git itself has to look where there are more. */
const MOST_FILES = 5_000;
/** Windows wait for as long as it takes to ask for so many. */
const AT_ONCE = 250;
/** Two changes within the smallest step of a disk's clock look like one. */
const CLOCK_STEP_MS = 2_000;

/** A line for each file that belongs to the folder; nothing where a further change might not show. */
async function readFiles(folder: string): Promise<string | undefined> {
  const begin = Date.now();
  const apps = new Set(listProjectApps(folder).map(({ path }) => `${relative(folder, path)}/`));
  const isOthers = (path: string) => apps.has(path) || isNeverBundled(path);
  const paths: string[] = [];
  const repositories: string[] = [];
  let isReadable = true;
  const walk = walkFolder(folder, {
    skips: (name, path) => name === '.git' || isOthers(`${path}/`),
    unreadable: () => {
      isReadable = false;
    },
  });
  for await (const { path, entry } of walk) {
    if (entry.name === '.git') repositories.push(path);
    else if (!entry.isDirectory() && !isOthers(path)) paths.push(path);
    if (paths.length > MOST_FILES) return undefined;
  }
  if (!isReadable) return undefined;
  const isSettled = (file?: Stats) => file && file.ctimeMs < begin - CLOCK_STEP_MS;
  const lines: string[] = [];
  for (let start = 0; start < paths.length; start += AT_ONCE) {
    const some = paths.slice(start, start + AT_ONCE);
    const files = await Promise.all(some.map((path) => lstat(join(folder, path)).catch(() => undefined)));
    if (!files.every(isSettled)) return undefined;
    lines.push(...some.map((path, index) => `${path} ${marksOf(files[index])}`));
  }
  // What is ignored in a repository further down is known to that one.
  const nested = repositories.filter((path) => path !== '.git');
  const inside = await Promise.all(nested.map((path) => repositoryOf(join(folder, path))));
  return [...lines, ...inside].join('\n');
}

const marksOf = (file: Stats | undefined) =>
  file && [file.ino, file.mode, file.size, file.mtimeMs, file.ctimeMs].join(' ');

/** One of these is written whenever something is staged, committed, fetched or switched to. */
const WRITTEN_BY_GIT = [
  'HEAD',
  'index',
  'MERGE_HEAD',
  'info/exclude',
  'logs/HEAD',
  'packed-refs',
  'reftable',
  'refs/heads',
  'refs/remotes/brimlet',
  'refs/brimlet/branches',
  'refs/brimlet/sent',
];

/** Nothing for a folder that is no repository of its own. */
async function repositoryOf(path: string): Promise<string | undefined> {
  const files = await Promise.all(
    WRITTEN_BY_GIT.map((name) => lstat(join(path, name)).catch(() => undefined)),
  );
  return files[0] && files.map(marksOf).join('\n');
}
