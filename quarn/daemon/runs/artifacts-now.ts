import { basename, isAbsolute } from 'node:path';
import { firstText, isRecord, recordOf } from '@/common/daemon/json.pure';
import { whereIsNow } from '@/quarn/daemon/shipping/lost-files';
import { grantArtifactRead } from './artifact-location';

/**
 * What agents made, as it lies now: their records stay as they were written, but files are renamed and removed later. What the
 * web has too is there in any case.
 */
export async function artifactsNow(rows: unknown): Promise<unknown> {
  if (!Array.isArray(rows)) return rows;
  return (await Promise.all(rows.map(artifactNow))).flat();
}

/** New names, which pages may read since this start. */
const granted = new Set<string>();

/** Where a file lies now, so that pages may show it; null when it was removed. */
export async function placeNow(path: string): Promise<string | null> {
  const now = await whereIsNow(path).catch(() => path);
  if (now && now !== path && !granted.has(now)) {
    grantArtifactRead(now);
    granted.add(now);
  }
  return now;
}

async function artifactNow(row: unknown): Promise<unknown[]> {
  if (!isRecord(row)) return [row];
  const data = recordOf(row.data);
  const path = firstText(row.local_path, data.localPath);
  if (!path || !isAbsolute(path) || firstText(row.cloud_url, data.cloudUrl, data.url, data.href))
    return [row];
  const now = await placeNow(path);
  if (now === path) return [row];
  if (now === null) return [];
  const title = row.title === basename(path) ? basename(now) : row.title;
  return [
    {
      ...row,
      title,
      local_path: now,
      ...(data.localPath !== undefined && { data: { ...data, localPath: now } }),
    },
  ];
}
