import { mkdirSync, readFileSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { app } from '@/desktop/runtime';
import { writeWholeFileSync } from '@/system/whole-file';

const MOST = 1_000;

/**
 * Files or folders that the owner handed over, known again after a restart. The first is the one handed over longest
 * ago, and the first to be forgotten. A path counts by where it leads: a link put in its place later is another one.
 */
export function pathMemory(fileName: string, what: string) {
  const paths = new Set<string>();
  let loaded = false;

  function load(): void {
    const file = loaded ? undefined : fileIn(fileName);
    if (!file) return;
    loaded = true;
    try {
      const saved: unknown = JSON.parse(readFileSync(file, 'utf8'));
      const recent = [...paths];
      paths.clear();
      for (const path of [...(Array.isArray(saved) ? saved : []), ...recent]) {
        if (typeof path === 'string') paths.add(path);
      }
    } catch {
      // None saved yet, or nothing that can be understood: the next one writes the file anew.
    }
  }

  function save(): void {
    const file = fileIn(fileName);
    if (!file) return;
    try {
      mkdirSync(dirname(file), { recursive: true });
      writeWholeFileSync(file, JSON.stringify([...paths]));
    } catch (error) {
      console.warn(`[Collab] Could not persist ${what}:`, error);
    }
  }

  return {
    /** Never fails: what can't be saved holds until the app ends. */
    add(path: string): void {
      load();
      const place = placeOf(resolve(path));
      paths.delete(place);
      paths.add(place);
      for (const oldest of paths) {
        if (paths.size <= MOST) break;
        paths.delete(oldest);
      }
      save();
    },
    has(path: string): boolean {
      load();
      return paths.has(placeOf(resolve(path)));
    },
  };
}

/** The path with its links followed, as far as it exists. */
function placeOf(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return dirname(path) === path ? path : join(placeOf(dirname(path)), basename(path));
  }
}

/** Nothing while the runtime can't name its data folder yet. */
function fileIn(fileName: string): string | undefined {
  try {
    return join(app.getPath('userData'), fileName);
  } catch {
    return undefined;
  }
}
