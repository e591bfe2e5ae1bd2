import { type Dirent, readdirSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * All that lies below a folder, each folder ahead of what it holds. Links are told of and never followed, so a walk ends and
 * stays where it is. Who has enough breaks off: nothing is read ahead.
 */
export interface WalkedEntry {
  /** From the folder that is walked, with forward slashes. */
  path: string;
  entry: Dirent;
}

export interface Walk {
  /** Folders that are told of but not looked into, by their names or by their paths. */
  skips?: (name: string, path: string) => boolean;
  /** How many folders down it still looks into one. */
  deepest?: number;
  /** The order within a folder, else that of the disk. */
  order?: (one: Dirent, other: Dirent) => number;
  /** Told of a folder that can't be listed, and may throw. Without it such a folder holds nothing. */
  unreadable?: (error: NodeJS.ErrnoException) => void;
}

export async function* walkFolder(folder: string, walk: Walk = {}): AsyncGenerator<WalkedEntry> {
  const list = (path: string) =>
    readdir(join(folder, path), { withFileTypes: true }).catch((error) => nothing(error, walk));
  const ahead = foundIn('', await list(''), walk);
  for (let found = ahead.pop(); found; found = ahead.pop()) {
    yield found;
    if (isOpened(found, walk))
      for (const one of foundIn(found.path, await list(found.path), walk)) ahead.push(one);
  }
}

/** For callers that can't wait. They must have an end: everything else waits for them. */
export function* walkFolderSync(folder: string, walk: Walk = {}): Generator<WalkedEntry> {
  const list = (path: string) => {
    try {
      return readdirSync(join(folder, path), { withFileTypes: true });
    } catch (error) {
      return nothing(error as NodeJS.ErrnoException, walk);
    }
  };
  const ahead = foundIn('', list(''), walk);
  for (let found = ahead.pop(); found; found = ahead.pop()) {
    yield found;
    if (isOpened(found, walk)) for (const one of foundIn(found.path, list(found.path), walk)) ahead.push(one);
  }
}

function nothing(error: NodeJS.ErrnoException, { unreadable }: Walk): Dirent[] {
  unreadable?.(error);
  return [];
}

/** The next one last. */
function foundIn(path: string, entries: Dirent[], { order }: Walk): WalkedEntry[] {
  if (order) entries.sort(order);
  return entries.reverse().map((entry) => ({ path: path ? `${path}/${entry.name}` : entry.name, entry }));
}

const isOpened = ({ path, entry }: WalkedEntry, { skips, deepest = Number.POSITIVE_INFINITY }: Walk) =>
  entry.isDirectory() && !skips?.(entry.name, path) && path.split('/').length <= deepest;
