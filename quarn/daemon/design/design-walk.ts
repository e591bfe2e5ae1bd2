import { basename, dirname, join, relative } from 'node:path';
import type { DesignFile, DesignGroup, DesignKind } from '@/common/design/design-records';
import { EXTENSIONS, extensionOf } from '@/common/files/extensions.pure';
import { MADE_IN_APPS } from '@/common/files/made-folders.pure';
import { type Walk, walkFolderSync } from '@/system/walk-folder';
import { examine } from './board-files';

/** Finds the design files of a project. Its folder can hold whole checkouts, so the look around is a short one. */

const MAX_DEPTH = 4;
export const MAX_FILES = 300;
const MAX_GROUPS = 40;

/** `assets` and `public` hold what pages are made of, which is no screen of its own. */
const SKIP_DIRS: ReadonlySet<string> = new Set([...MADE_IN_APPS, 'public', 'assets']);

const PICTURES: ReadonlySet<string> = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'svg']);

export function designKindOf(name: string): DesignKind | undefined {
  const extension = extensionOf(name);
  if ((EXTENSIONS.page as readonly string[]).includes(extension)) return 'page';
  return PICTURES.has(extension) ? 'picture' : undefined;
}

const { compare } = new Intl.Collator(undefined, { numeric: true });
/** "2-cart" before "10-thanks": a numbered set is read in that order. */
export const compareNames = (one: string, other: string) => compare(one, other);

/** The folder's design files by the folders they lie in, the one worked on last first. */
export function scanDesignFiles(folder: string): DesignGroup[] {
  const groups = new Map<string, DesignFile[]>();
  let taken = 0;
  for (const { path: below, entry } of walkFolderSync(folder, WALK)) {
    const kind = entry.isFile() && designKindOf(entry.name);
    if (!kind) continue;
    const path = join(folder, below);
    const files = groups.get(dirname(path)) ?? [];
    if (taken >= MAX_FILES || (files.length === 0 && groups.size >= MAX_GROUPS)) break;
    const found = examine(path);
    if (!found) continue;
    taken += 1;
    files.push({ path, name: entry.name, kind, modifiedAt: found.mtimeMs, bytes: found.size });
    groups.set(dirname(path), files);
  }
  return [...groups]
    .map(([dir, files]) => ({
      dir,
      name: basename(dir) || dir,
      relative: relative(folder, dir) || '.',
      // "page" comes before "picture" in the alphabet too.
      files: files.sort(
        (one, other) => one.kind.localeCompare(other.kind) || compareNames(one.name, other.name),
      ),
      modifiedAt: Math.max(...files.map(({ modifiedAt }) => modifiedAt)),
    }))
    .sort((one, other) => other.modifiedAt - one.modifiedAt);
}

const WALK: Walk = {
  skips: (name) => name.startsWith('.') || SKIP_DIRS.has(name.toLowerCase()),
  deepest: MAX_DEPTH,
  // So that the limits leave out what lies deepest.
  order: (one, other) => Number(one.isDirectory()) - Number(other.isDirectory()),
};
