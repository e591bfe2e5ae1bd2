import type { Dirent } from 'node:fs';
import { readdir, realpath, stat } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import type { FileTreeEntry } from '@/common/channels/files';
import { HEAVY_DIRS } from '@/common/files/made-folders.pure';
import { validatePath } from './access-roots';

const MAX_DEPTH = 15;

/** The whole tree as one list, each folder followed by what it holds. */
export async function listDirectory(target: string): Promise<FileTreeEntry[]> {
  const folder = await validatePath(target);
  return listDirectoryRecursive(folder, folder, 0);
}

export async function listDirectoryShallow(target: string): Promise<FileTreeEntry[]> {
  const entries = await readSorted(await validatePath(target));
  return entries.map(({ link, ...entry }) => ({ relativePath: entry.name, ...entry }));
}

/** `above` are the folders on the way here as they really lie, so that links can't lead round in circles. */
async function listDirectoryRecursive(
  root: string,
  folder: string,
  depth: number,
  above: readonly string[] = [],
): Promise<FileTreeEntry[]> {
  if (depth > MAX_DEPTH) return [];
  const listed: FileTreeEntry[] = [];
  try {
    const place = await realpath(folder);
    if (above.includes(place)) return [];
    for (const { link, ...entry } of await readSorted(folder)) {
      const path = join(folder, entry.name);
      listed.push({ relativePath: relative(root, path).replaceAll(sep, '/'), ...entry });
      if (!entry.isDirectory || HEAVY_DIRS.has(entry.name)) continue;
      if (link && !(await isReachable(path))) continue;
      listed.push(...(await listDirectoryRecursive(root, path, depth + 1, [...above, place])));
    }
  } catch (error) {
    console.error(`[Collab] Failed to read directory ${folder}:`, error);
  }
  return listed;
}

type Entry = Omit<FileTreeEntry, 'relativePath'> & { link: boolean };

const byName = new Intl.Collator().compare;

/** Folders first. */
async function readSorted(folder: string): Promise<Entry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const examined = await Promise.all(entries.map((entry) => examine(folder, entry)));
  return examined.sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || byName(a.name, b.name));
}

/** A link counts as what it leads to; one that leads nowhere as a file without a size. */
async function examine(folder: string, entry: Dirent): Promise<Entry> {
  const { name } = entry;
  const link = entry.isSymbolicLink();
  if (entry.isDirectory()) return { name, isDirectory: true, size: null, link };
  const target = await stat(join(folder, name)).catch(() => undefined);
  const isDirectory = target?.isDirectory() ?? false;
  return { name, isDirectory, size: isDirectory ? null : (target?.size ?? null), link };
}

const isReachable = (path: string) =>
  validatePath(path).then(
    () => true,
    () => false,
  );
