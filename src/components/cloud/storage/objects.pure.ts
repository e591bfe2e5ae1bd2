import { byFileName } from '@/common/files/listing-order.pure';
import type { StoredObject } from '@/common/records/stored-object';

/** Stored files by their keys, which read like paths. */

export const objectName = (key: string) => key.slice(key.lastIndexOf('/') + 1);

/** With the slash at its end; nothing for what lies in no folder. */
export const objectFolder = (key: string) => key.slice(0, key.lastIndexOf('/') + 1);

/** What one sees in a folder: the folders in it, and its own files. */
export function listFolder(objects: readonly StoredObject[], folder: string) {
  const inside = objects.filter(({ key }) => key.startsWith(folder));
  const below = inside
    .map(({ key }) => key.slice(folder.length))
    .filter((rest) => rest.includes('/'))
    .map((rest) => rest.slice(0, rest.indexOf('/') + 1));
  return {
    folders: [...new Set(below)].sort(byFileName),
    files: inside.filter(({ key }) => objectFolder(key) === folder).sort((a, b) => byFileName(a.key, b.key)),
    /** What there is in it, also further down. */
    total: { files: inside.length, size: inside.reduce((sum, { size }) => sum + (size ?? 0), 0) },
  };
}
