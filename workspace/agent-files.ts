import { readdir, realpath, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { WorkspaceFileEntry } from '@/common/channels/workspace';
import { atHome, workspaceRoot } from '@/system/home-paths';
import { isInside, safeLeafName } from '@/system/safe-path';

export const OUTSIDE_WORKSPACE = 'Access denied: path must be within the Brimlet workspace';

/** The folder that a project has in the local workspace. */
export const workspaceProjectFolder = (projectId: string) =>
  below(join(workspaceRoot(), 'projects'), projectId);

/** A folder named by an id. Anything but a plain name would lead elsewhere. */
export function below(folder: string, id: string): string {
  if (id === '' || safeLeafName(id) !== id) throw new Error(OUTSIDE_WORKSPACE);
  return join(folder, id);
}

/** Names that nobody looks for, whether of a folder or a file. */
const LEFT_OUT = new Set(['node_modules', '__pycache__', 'dist', 'build']);
const isListed = (name: string) =>
  name.startsWith('.') ? name === '.env' || name === '.env.local' : !LEFT_OUT.has(name);

const byPath = new Intl.Collator().compare;

/** All that lies below a folder of the workspace as one list, folders first. A missing folder holds nothing. */
export async function listDirectoryFiles(path: string): Promise<WorkspaceFileEntry[]> {
  const folder = resolve(atHome(path));
  if (!isInside(workspaceRoot(), folder)) throw new Error(OUTSIDE_WORKSPACE);
  const top = await stat(folder).catch(() => undefined);
  if (!top?.isDirectory()) return [];
  const found: WorkspaceFileEntry[] = [];
  await collect(folder, '', [], found);
  return found.sort(
    (a, b) => Number(b.isDirectory) - Number(a.isDirectory) || byPath(a.relativePath, b.relativePath),
  );
}

/** `above` are the folders on the way here as they really lie: links are followed, but not round in circles. */
async function collect(
  root: string,
  at: string,
  above: string[],
  found: WorkspaceFileEntry[],
): Promise<void> {
  const place = await realpath(join(root, at));
  if (above.includes(place)) return;
  for (const name of (await readdir(place)).filter(isListed)) {
    const relativePath = join(at, name);
    const entry = await stat(join(root, relativePath)).catch(() => undefined);
    if (!entry) continue;
    const isDirectory = entry.isDirectory();
    found.push({ relativePath, name, isDirectory, size: isDirectory ? null : entry.size });
    if (isDirectory) await collect(root, relativePath, [...above, place], found).catch(() => {});
  }
}
