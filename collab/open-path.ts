import { realpath, stat } from 'node:fs/promises';
import { basename, resolve } from 'node:path';
import { shell } from '@/desktop/runtime';
import { askInBox } from './ask-owner';
import { startsWhenOpened } from './program-files.pure';

/**
 * Opens a file in the program that this computer uses for it, or hands it to `open`. It may lie anywhere, since only
 * its owner gets to see it. What would start instead of being shown starts only if the owner says so.
 */
export async function openOwnersFile(
  target: string,
  open: (path: string) => Promise<unknown> = openByDefault,
  { runsFiles = false } = {},
): Promise<void> {
  const path = await find(target);
  const file = await stat(path);
  const runs = startsWhenOpened(path, file.isFile() && (file.mode & 0o111) !== 0);
  if ((runs || (runsFiles && file.isFile())) && !(await askToStart(path))) {
    throw new Error(`${basename(path)} was not started.`);
  }
  await open(path);
}

/** Shows a file or folder where it lies. */
export async function revealPath(target: string): Promise<void> {
  await find(target);
  shell.showItemInFolder(resolve(target));
}

/** Where the path leads: a link can have a harmless name. */
async function find(target: string): Promise<string> {
  const path = resolve(target);
  return realpath(path).catch(() => {
    throw new Error(
      `Brimlet can't find ${path} on this computer. It may have been moved, or lie on another one of yours.`,
    );
  });
}

/** What the desktop runtime answers where the system only says that it failed. */
const WITHOUT_REASON = 'Failed to open path';

async function openByDefault(path: string): Promise<void> {
  const problem = await shell.openPath(path);
  if (problem === WITHOUT_REASON) {
    const next = 'This computer may have no program for such files: install one, then try again.';
    throw new Error(`${basename(path)} couldn’t be opened. ${next}`);
  }
  if (problem) throw new Error(problem);
}

const askToStart = (path: string) =>
  askInBox({
    message: `Start “${basename(path)}”?`,
    detail: `This is a program. Once started, it can change anything on this computer.\n\n${path}`,
    yes: 'Start it',
  });
