/*
 * Compares paths as text without looking at the disk, so a row counts even when its folder is
 * gone.
 */
import { resolve } from 'node:path';
import type { AppFolderLink } from '@/common/records/app-folder';

/** The app whose folder holds `cwd`; of nested ones the innermost. */
export function appOfFolder(
  rows: readonly AppFolderLink[],
  cwd: string,
  platform = process.platform,
): string | undefined {
  const normal = (path: string) => {
    const absolute = resolve(path).replace(/(?<![\\/])[\\/]+$/, '');
    return platform === 'linux' ? absolute : absolute.toLowerCase();
  };
  if (!cwd.trim()) return undefined;
  const here = normal(cwd);
  let best: { appId: string; length: number } | undefined;
  for (const { web_app_id: appId, local_path: path } of rows) {
    if (!appId || !path) continue;
    const folder = normal(path);
    // The separator keeps "/p/shop" from holding "/p/shop-2".
    const holds = here === folder || here.startsWith(`${folder}/`) || here.startsWith(`${folder}\\`);
    // The root "/" is trimmed to an empty string of length 0, so the start value must be below 0.
    if (holds && folder.length > (best?.length ?? -1)) best = { appId, length: folder.length };
  }
  return best?.appId;
}
