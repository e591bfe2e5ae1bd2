import { readFile, stat } from 'node:fs/promises';
import { resolveInside } from '@/system/safe-path';

/**
 * The text of a file in an app's folder; nothing for one that can't be read or is longer than asked for. Never through a
 * link that leads out of the folder: what it says is shown.
 */
export async function readAppFile(
  folder: string,
  file: string,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<string | undefined> {
  const path = await resolveInside(folder, file);
  if (!path) return undefined;
  try {
    const found = await stat(path);
    // Reading a pipe would wait for whoever writes into it.
    return found.isFile() && found.size <= maxBytes ? await readFile(path, 'utf8') : undefined;
  } catch {
    return undefined;
  }
}
