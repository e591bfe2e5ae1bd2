import { AppVariable, AppVariableValue } from '@/common/records/app-variable';
import { listOf } from '@/common/records/schema';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { atMost } from '@/system/at-most';
import { unfinishedFolders } from '@/system/unfinished-folders';
import { type EnvUpdate, hasLocalEnvFile, writeAppEnv } from './env-file';

export interface EnvSyncOptions {
  upstream: UpstreamLike;
  projectId: string;
  webAppId: string;
  localPath: string;
  framework?: string | null;
  /** Also what is set on this computer already. */
  overwrite?: boolean;
}

export type EnvSyncResult =
  | {
      ok: true;
      pulled: number;
      skipped: string[];
      /** Those whose value the cloud didn't tell. */
      unread: string[];
    }
  | { ok: false };

/** The owner waits for them, with a slow connection for each. */
const SIDE_BY_SIDE = 6;

/** They still lack settings that couldn't be read. */
const incomplete = unfinishedFolders('incomplete-env');

/** Whether an app's folder is to get the settings that the cloud has: it never did, or not all of them. */
export const lacksCloudEnv = async (folder: string): Promise<boolean> =>
  !hasLocalEnvFile(folder) || (await incomplete.has(folder));

/**
 * Copies the app's settings in the cloud into its folder, so that it runs here without another step. The values only reach
 * the owner's own file, so nobody is asked. Also when there are none the file is made: it says that this was done.
 */
export async function syncCloudEnvToLocal(options: EnvSyncOptions): Promise<EnvSyncResult> {
  const result = await sync(options);
  const isIncomplete = !result.ok || result.unread.length > 0;
  if (isIncomplete || (await lacksCloudEnv(options.localPath)))
    await incomplete.note(options.localPath, isIncomplete);
  return result;
}

async function sync(options: EnvSyncOptions): Promise<EnvSyncResult> {
  const { upstream, projectId, webAppId, localPath, framework, overwrite = false } = options;
  const path = upstreamPath('projects', projectId, 'env');
  const query = { webAppId };
  try {
    const listed = await upstream.call({ path, query, reads: listOf(AppVariable) });
    if (!listed.ok) return { ok: false };
    const updates: EnvUpdate[] = [];
    const unread: string[] = [];
    const next = atMost(SIDE_BY_SIDE);
    const readValue = (key: string) =>
      next(() => upstream.call({ path: path + upstreamPath(key), query, reads: AppVariableValue }));
    const values = await Promise.all(
      listed.data.map(async ({ key }) => ({ key, ...(await readValue(key)) })),
    );
    for (const { key, data } of values) {
      const here = data?.hasPreviewOverride ? (data.previewValue ?? data.value) : data?.value;
      // No value isn't an empty one: it would take the place of a good one.
      if (here !== undefined) updates.push({ key, value: here });
      else unread.push(key);
    }
    // The cloud went away. An empty file would say for good that there is nothing.
    if (listed.data.length > 0 && updates.length === 0) return { ok: false };
    const { written, skipped } = writeAppEnv(localPath, updates, { framework, skipExisting: !overwrite });
    return { ok: true, pulled: written, skipped, unread };
  } catch {
    return { ok: false };
  }
}
