import { AppVariable, AppVariableValue } from '@/common/records/app-variable';
import { listOf } from '@/common/records/schema';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { atMost } from '@/system/at-most';
import { unfinishedFolders } from '@/system/unfinished-folders';
import { type EnvUpdate, hasLocalEnvFile, readAppEnv, writeAppEnv } from './env-file';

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
      const here = valueHere(data);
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

/** On this computer an app runs as its preview does. */
const valueHere = (data: AppVariableValue | undefined) =>
  data?.hasPreviewOverride ? (data.previewValue ?? data.value) : data?.value;

const DATABASE = 'DATABASE_URL';

/**
 * Once the cloud lets apps into their database with another password, the app in this folder gets it, too. One that its owner has
 * led to another database stays there. Answers whether there was something to change.
 */
export async function syncDatabaseLogin(options: Omit<EnvSyncOptions, 'overwrite'>): Promise<boolean> {
  const { upstream, projectId, webAppId, localPath, framework } = options;
  const here = readAppEnv(localPath).find(({ key }) => key === DATABASE)?.value;
  if (!here) return false;
  const path = upstreamPath('projects', projectId, 'env', DATABASE);
  const { data } = await upstream.call({ path, query: { webAppId }, reads: AppVariableValue });
  const value = withLogin(here, valueHere(data));
  if (!value) return false;
  writeAppEnv(localPath, [{ key: DATABASE, value }], { framework });
  return true;
}

/** Nothing where both say the same, or lead to different databases. */
function withLogin(here: string, online = ''): string | undefined {
  if (!URL.canParse(online) || !URL.canParse(here)) return undefined;
  const [now, known] = [new URL(online), new URL(here)];
  const isSame = now.host === known.host && now.pathname === known.pathname;
  if (!isSame || (now.username === known.username && now.password === known.password)) return undefined;
  known.username = now.username;
  known.password = now.password;
  return known.href;
}
