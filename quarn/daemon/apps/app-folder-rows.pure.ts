import { resolve } from 'node:path';

/** One row of the backend's list of folders on this device. */
export interface AppFolderRow {
  /** Absent on a row for the project as a whole. */
  web_app_id?: string | null;
  local_path?: string | null;
  [field: string]: unknown;
}

/** The backend answers a list or `{folders}`; anything else counts as none. */
export function folderRowsOf(data: unknown): AppFolderRow[] {
  const list = Array.isArray(data) ? data : (data as { folders?: unknown } | null | undefined)?.folders;
  return Array.isArray(list) ? list.filter((row) => typeof row === 'object' && row !== null) : [];
}

/** The app whose folder holds `cwd`; of nested ones the innermost. */
export function appOfFolder(
  rows: AppFolderRow[],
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
    const holds = here === folder || here.startsWith(`${folder}/`) || here.startsWith(`${folder}\\`);
    if (holds && folder.length > (best?.length ?? -1)) best = { appId, length: folder.length };
  }
  return best?.appId;
}
