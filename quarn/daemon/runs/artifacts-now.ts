import { basename, isAbsolute } from 'node:path';
import { firstText, isRecord, recordOf } from '@/common/daemon/json.pure';
import type { MadeFile } from '@/common/files/made-file';
import { findMoved } from '@/quarn/daemon/shipping/moved-files';
import { grantArtifactRead } from './artifact-location';

/**
 * What agents made, as it lies now: their records stay as they were written, but files are renamed and removed later. What the
 * web has too is there in any case.
 */
export async function artifactsNow(rows: unknown): Promise<unknown> {
  if (!Array.isArray(rows)) return rows;
  const files = rows.flatMap((row) => {
    const path = pathIn(row);
    return path ? [{ row, path, madeAt: firstText(row.created_at) }] : [];
  });
  const places = new Map((await placesNow(files)).map((place, at) => [files[at]?.row, place]));
  return rows.flatMap((row) => {
    const path = pathIn(row);
    const now = places.get(row);
    if (!path || now === path) return [row];
    if (!now) return [];
    const title = row.title === basename(path) ? basename(now) : row.title;
    const { localPath, ...data } = recordOf(row.data);
    return [{ ...row, title, local_path: now, data: localPath ? { ...data, localPath: now } : row.data }];
  });
}

function pathIn(row: unknown): string | undefined {
  if (!isRecord(row)) return undefined;
  const { localPath, cloudUrl, url, href } = recordOf(row.data);
  const path = firstText(row.local_path, localPath);
  return path && isAbsolute(path) && !firstText(row.cloud_url, cloudUrl, url, href) ? path : undefined;
}

/** New names, which pages may read since this start. */
const granted = new Set<string>();

/** Where files lie now, so that pages may show them; null for those that were removed. */
export async function placesNow(files: readonly MadeFile[]): Promise<(string | null)[]> {
  const places = await findMoved(files);
  for (const [at, place] of places.entries()) {
    if (!place || place === files[at]?.path || granted.has(place)) continue;
    grantArtifactRead(place);
    granted.add(place);
  }
  return places;
}
