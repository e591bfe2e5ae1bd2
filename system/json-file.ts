import { mkdir, readFile, rename } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { parseJson } from '@/common/daemon/json.pure';
import { serialQueue } from './serial-queue';
import { writeWholeFile } from './whole-file';

export interface WriteJsonOptions {
  /** 0600 for anything secret. */
  mode?: number;
  indent?: number;
  trailingNewline?: boolean;
}

/** Files that were there but could not be understood: they are set aside before they are written again. */
const unreadable = new Set<string>();
const queue = serialQueue();

/**
 * Reads one of our small state files. A missing file gives `undefined`; so does one that is no JSON,
 * which then stays on disk under another name when the file is next written. Another version or a person may have written
 * it: whoever reads it makes sure of what is in it.
 */
export async function readJsonFile(path: string): Promise<unknown> {
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') unreadable.add(resolve(path));
    return undefined;
  }
  const value = parseJson(text);
  if (value !== undefined) unreadable.delete(resolve(path));
  else if (text.trim() !== '') unreadable.add(resolve(path));
  return value;
}

/** Writes the file whole: readers see the old text or the new one, never half of it. */
export function writeJsonFile(path: string, value: unknown, options: WriteJsonOptions = {}): Promise<void> {
  return queue(resolve(path), () => write(path, value, options));
}

/** Reads, changes and writes the file as one step; concurrent updates follow one another. */
export function updateJsonFile<T>(
  path: string,
  change: (current: unknown) => T,
  options: WriteJsonOptions = {},
): Promise<T> {
  return queue(resolve(path), async () => {
    const next = change(await readJsonFile(path));
    await write(path, next, options);
    return next;
  });
}

async function write(path: string, value: unknown, options: WriteJsonOptions): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  if (unreadable.delete(resolve(path))) {
    await rename(path, `${path}.unreadable-${Date.now()}`).catch(() => {});
  }
  const text = JSON.stringify(value, null, options.indent ?? 2) + (options.trailingNewline ? '\n' : '');
  await writeWholeFile(path, text, options.mode === undefined ? {} : { mode: options.mode });
}
