import { lstat, realpath, stat } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import type { FileOutcome } from '@/common/channels/files';
import { appsRoot } from '@/system/home-paths';
import { assertPossible, isInside, resolveInside } from '@/system/safe-path';
import { askInBox } from './ask-owner';
import { done } from './done';
import { pathMemory } from './path-memory';
import { isGrantedForRead } from './read-grants';

/**
 * The folders in which pages may do everything, until the app ends. Only the owner adds one: by choosing it in the
 * system's picker, or by saying yes when a page asks for it.
 */
const approvedRoots = new Set([appsRoot()]);
const chosenFolders = pathMemory('chosen-folders.json', 'chosen folders');

/** The owner chose this folder outside the pages, so that a page may ask for it without a question. */
export const rememberChosenFolder = (folder: string): void => chosenFolders.add(folder);

/** What comes along while somebody types, such as a list of files, asks nobody: then only what was chosen before is opened. */
export const approveDirectory = (folder: string, mayAsk = true): Promise<FileOutcome> =>
  done(async () => {
    const path = resolve(folder);
    if (!(await stat(path)).isDirectory()) throw new Error('Path is not a directory');
    const isKnown = (await isApproved(path)) || chosenFolders.has(path);
    if (!isKnown && !(mayAsk && (await askFor(path)))) {
      throw new Error(`Brimlet was not allowed to work in ${path}.`);
    }
    chosenFolders.add(path);
    approvedRoots.add(path);
    console.log(`[Collab] Approved directory: ${path}`);
  });

export const forgetApprovedRoots = (): void => approvedRoots.clear();

/** The absolute path of something in an approved folder, wherever dots and links lead; fails for anything else. */
export async function validatePath(target: string): Promise<string> {
  const path = resolve(target);
  assertPossible(path);
  if (await isApproved(path)) return path;
  throw await whyNot(path);
}

/** For reading only: the single files that were granted count as well. */
export async function validateReadPath(target: string): Promise<string> {
  return isGrantedForRead(target) ? resolve(target) : validatePath(target);
}

/** For moving or removing something. That changes the folder it lies in, and a link itself, not what it leads to. */
export async function validateEntry(target: string): Promise<string> {
  const path = resolve(target);
  assertPossible(path);
  if (await isApproved(dirname(path))) return path;
  throw await whyNot(path);
}

async function isApproved(path: string): Promise<boolean> {
  for (const root of approvedRoots) if (await resolveInside(root, path)) return true;
  return false;
}

/** Where nothing can be, such as behind a file or under too long a name, the system says so. */
async function whyNot(path: string): Promise<Error> {
  const isMeant = [...approvedRoots].some((root) => isInside(root, path));
  const fault: NodeJS.ErrnoException | null = isMeant
    ? await lstat(path).then(
        () => null,
        (error) => error,
      )
    : null;
  return fault && fault.code !== 'ENOENT'
    ? fault
    : new Error(`Access denied: path "${path}" is not under an approved directory`);
}

/** Names the folder that a link leads to, since that is what would be opened up. */
async function askFor(path: string): Promise<boolean> {
  const folder = await realpath(path);
  return askInBox({
    message: `Let Brimlet work in “${basename(folder) || folder}”?`,
    detail: `It could then read, change and delete everything in ${folder}.`,
    yes: 'Allow',
  });
}
