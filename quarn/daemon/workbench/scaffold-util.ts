import { mkdir, stat } from 'node:fs/promises';
import { dirname, isAbsolute } from 'node:path';
import { Refusal } from '@/quarn/daemon/server/respond';
import { resolveInside } from '@/system/safe-path';
import { createWholeFile } from '@/system/whole-file';

/**
 * Rules for the files that Brimlet writes into an app as a start for others: nothing outside the app's folder, names of
 * one safe form, and never over a file that is there, because somebody may have made it theirs.
 */

/** The path inside the folder; null for one that would leave it, by its text or through a link. */
export async function safeJoin(folder: string, relative: string): Promise<string | null> {
  if (relative === '' || isAbsolute(relative)) return null;
  return (await resolveInside(folder, relative)) ?? null;
}

/** The form of names by which the framework finds things. */
export const isValidScaffoldId = (id: string) => /^[a-z][a-z0-9-]{0,63}$/.test(id);

export async function needPath(folder: string, relative: string, message: string): Promise<string> {
  const path = await safeJoin(folder, relative);
  if (!path) throw new Refusal(message);
  return path;
}

export const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

/** False when there is such a file, also one that somebody has made this very moment. */
export async function writeNew(path: string, text: string): Promise<boolean> {
  await mkdir(dirname(path), { recursive: true });
  return createWholeFile(path, text);
}

/** Whether something could be made, or was there. */
export const isNew = (making: Promise<unknown>) =>
  making.then(
    () => true,
    (error: NodeJS.ErrnoException) => {
      if (error.code === 'EEXIST') return false;
      throw error;
    },
  );
