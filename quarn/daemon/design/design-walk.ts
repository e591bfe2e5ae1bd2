import { type Dirent, readdirSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import type { DesignFile, DesignGroup, DesignKind } from '@/common/design/design-records';
import { EXTENSIONS, extensionOf } from '@/common/files/extensions.pure';
import { examine } from './board-files';

/** Finds the design files of a project. Its folder can hold whole checkouts, so the look around is a short one. */

const MAX_DEPTH = 4;
export const MAX_FILES = 300;
const MAX_GROUPS = 40;

/** `assets` and `public` hold what pages are made of, which is no screen of its own. */
const SKIP_DIRS: ReadonlySet<string> = new Set([
  'node_modules',
  '.git',
  '.next',
  '.expo',
  '.turbo',
  '.cache',
  'dist',
  'build',
  'out',
  'coverage',
  '__pycache__',
  '.venv',
  'venv',
  '.brimlet',
  'public',
  'assets',
]);

const PICTURES: ReadonlySet<string> = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'svg']);

export function designKindOf(name: string): DesignKind | undefined {
  const extension = extensionOf(name);
  if ((EXTENSIONS.page as readonly string[]).includes(extension)) return 'page';
  return PICTURES.has(extension) ? 'picture' : undefined;
}

const { compare } = new Intl.Collator(undefined, { numeric: true });
/** "2-cart" before "10-thanks": a numbered set is read in that order. */
export const byName = (one: string, other: string) => compare(one, other);

/** The folder's design files by the folders they lie in, the one worked on last first. */
export function scanDesignFiles(folder: string): DesignGroup[] {
  const groups: DesignGroup[] = [];
  let taken = 0;

  const visit = (dir: string, depth: number): void => {
    if (depth > MAX_DEPTH || taken >= MAX_FILES || groups.length >= MAX_GROUPS) return;
    const below: string[] = [];
    const files: DesignFile[] = [];
    for (const entry of entriesOf(dir)) {
      const { name } = entry;
      const path = join(dir, name);
      if (entry.isDirectory()) {
        if (!name.startsWith('.') && !SKIP_DIRS.has(name.toLowerCase())) below.push(path);
        continue;
      }
      const kind = entry.isFile() && designKindOf(name);
      if (!kind || taken >= MAX_FILES) continue;
      const found = examine(path);
      if (!found) continue;
      taken += 1;
      files.push({ path, name, kind, modifiedAt: found.mtimeMs, bytes: found.size });
    }
    if (files.length > 0) {
      // "page" comes before "picture" in the alphabet too.
      files.sort((one, other) => one.kind.localeCompare(other.kind) || byName(one.name, other.name));
      groups.push({
        dir,
        name: basename(dir) || dir,
        relative: relative(folder, dir) || '.',
        files,
        modifiedAt: Math.max(...files.map(({ modifiedAt }) => modifiedAt)),
      });
    }
    for (const next of below) visit(next, depth + 1);
  };

  visit(folder, 0);
  return groups.sort((one, other) => other.modifiedAt - one.modifiedAt);
}

function entriesOf(dir: string): Dirent[] {
  try {
    return readdirSync(dir, { withFileTypes: true });
  } catch {
    return [];
  }
}
