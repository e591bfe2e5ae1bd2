import type { Dirent } from 'node:fs';
import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { FileTreeEntry } from '@/common/channels/files';
import { inListing } from '@/common/files/listing-order.pure';
import { HEAVY_DIRS } from '@/common/files/made-folders.pure';
import { validatePath } from './access-roots';

const MAX_DEPTH = 15;

/** The whole tree as one list, each folder followed by what it holds. */
export async function listDirectory(target: string): Promise<FileTreeEntry[]> {
  const folder = await validatePath(target);
  const listed: FileTreeEntry[] = [];
  await listInto(listed, folder, '', []);
  return listed;
}

export async function listDirectoryShallow(target: string): Promise<FileTreeEntry[]> {
  const entries = await readSorted(await validatePath(target));
  return entries.map(({ link, ...entry }) => ({ relativePath: entry.name, ...entry }));
}

/**
 * Adds what lies at a path within the root to one list that all folders share. `above` are the folders on the way here as
 * they really lie, so that links can't lead round in circles.
 */
async function listInto(listed: FileTreeEntry[], root: string, path: string, above: readonly string[]) {
  const folder = join(root, path);
  const place = await realpath(folder);
  if (above.includes(place)) return;
  for (const { link, ...entry } of await readSorted(folder)) {
    const relativePath = path ? `${path}/${entry.name}` : entry.name;
    listed.push({ relativePath, ...entry });
    if (!entry.isDirectory || HEAVY_DIRS.has(entry.name) || above.length >= MAX_DEPTH) continue;
    if (link && !(await isReachable(join(root, relativePath)))) continue;
    await listInto(listed, root, relativePath, [...above, place]).catch((error) => {
      console.error(`[Collab] Failed to read directory ${join(root, relativePath)}:`, error);
    });
  }
}

type Entry = Omit<FileTreeEntry, 'relativePath'> & { link: boolean };
type Kind = Pick<Dirent, 'isDirectory' | 'isFile' | 'isSymbolicLink'>;

/** Asking for the size of every single file is most of what a listing costs; of so many nobody looks at it. */
const MOST_SIZED = 5_000;

/** Those of a folder's entries that have one of these names. */
export async function listNamed(folder: string, names: readonly string[]): Promise<FileTreeEntry[]> {
  const found = await Promise.all(
    names.map(async (name) => {
      const kind = await lstat(join(folder, name)).catch(() => undefined);
      return kind ? [await examine(folder, name, kind, true)] : [];
    }),
  );
  return found.flat().map(({ link, ...entry }) => ({ relativePath: entry.name, ...entry }));
}

async function readSorted(folder: string): Promise<Entry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const isSized = entries.length <= MOST_SIZED;
  const examined = await Promise.all(entries.map((entry) => examine(folder, entry.name, entry, isSized)));
  return examined.sort(inListing);
}

/** A link counts as what it leads to; one that leads nowhere as a file without a size. */
async function examine(folder: string, name: string, kind: Kind, isSized: boolean): Promise<Entry> {
  const link = kind.isSymbolicLink();
  if (kind.isDirectory()) return { name, isDirectory: true, size: null, link };
  if (!isSized && kind.isFile()) return { name, isDirectory: false, size: null, link };
  const target = await stat(join(folder, name)).catch(() => undefined);
  const isDirectory = target?.isDirectory() ?? false;
  return { name, isDirectory, size: isDirectory ? null : (target?.size ?? null), link };
}

const isReachable = (path: string) =>
  validatePath(path).then(
    () => true,
    () => false,
  );
