import { mkdirSync, readFileSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import { messageOf } from '@/common/text/error-message.pure';
import { brimletFile } from '@/system/home-paths';
import { writeWholeFileSync } from '@/system/whole-file';

export interface StateList<T> {
  get(): readonly T[];
  /** Keeps the list at once, in memory whatever the disk says. */
  set(entries: readonly T[]): void;
}

/**
 * A short list that outlives the app, in a file beside its others. It is read when it is first needed; from then on what
 * is in memory counts. Neither reading nor writing ever fails: the work that it is about is worth more.
 */
export function stateList<T>(name: string, isEntry: (value: unknown) => value is T): StateList<T> {
  let entries: readonly T[] = [];
  let readFrom: string | undefined;
  return {
    get() {
      const path = brimletFile(name);
      if (readFrom !== path) {
        readFrom = path;
        entries = read(path).filter(isEntry);
      }
      return entries;
    },
    set(next) {
      const path = brimletFile(name);
      readFrom = path;
      entries = next;
      try {
        mkdirSync(dirname(path), { recursive: true });
        writeWholeFileSync(path, JSON.stringify(next));
      } catch (error) {
        console.warn(`[Brimlet Code] Could not keep ${name}:`, messageOf(error));
      }
    },
  };
}

function read(path: string): unknown[] {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch {
    return [];
  }
  try {
    const value: unknown = JSON.parse(text);
    if (Array.isArray(value)) return value;
  } catch {
    // Set aside below.
  }
  try {
    renameSync(path, `${path}.unreadable-${Date.now()}`);
  } catch {
    // It will be written over.
  }
  return [];
}
