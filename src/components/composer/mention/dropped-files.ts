import { fileNameOf } from '@/common/files/path-text.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';

export interface DroppedPath {
  path: string;
  name: string;
  type: 'file' | 'directory';
}

/** Only while it is dropped can a folder be told from a file. */
export function splitDropped({ files, items }: Pick<DataTransfer, 'files' | 'items'>) {
  const entries = [...(items ?? [])].filter(({ kind }) => kind === 'file');
  const isFolder = (_: File, place: number) => entries[place]?.webkitGetAsEntry?.()?.isDirectory ?? false;
  const folders = [...files].filter(isFolder);
  return { folders, files: [...files].filter((file) => !folders.includes(file)) };
}

/** Where dropped files and folders lie on this computer. What is gone by now is left out. */
export async function dropPaths(files: readonly File[]): Promise<DroppedPath[]> {
  const desktop = desktopApi();
  const paths = files.flatMap((file) => desktop?.getPathForFile(file) || []);
  if (paths.length === 0 || !desktop) return [];
  const classified = await desktop
    .classifyPaths(paths)
    .catch(() => paths.map((path) => ({ path, name: fileNameOf(path), type: 'file' as const })));
  return classified.flatMap(({ path, name, type }) => (type === 'unknown' ? [] : [{ path, name, type }]));
}
