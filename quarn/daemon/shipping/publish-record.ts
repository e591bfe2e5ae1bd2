import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import { recordOf } from '@/common/daemon/json.pure';
import { PublishRecord } from '@/common/records/deployment';
import { readAs } from '@/common/records/schema';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

/**
 * What this checkout has published. The cloud commits an upload anew, so a deployment never names a commit that is known
 * here: only the computer that sent it can say whether its work is online. Nothing here ever fails a publish; without a
 * record one just can't tell.
 */

/** Within git's own folder it is never committed, and goes with the checkout. */
function fileIn(folder: string | undefined): string | undefined {
  const git = folder && join(folder, '.git');
  return git && existsSync(git) ? join(git, 'brimlet-publish.json') : undefined;
}

const recordIn = (file: unknown, webAppId: string, environment: ShipEnvironment): PublishRecord | null =>
  readAs(PublishRecord, recordOf(recordOf(file)[webAppId])[environment]) ?? null;

export async function readPublishRecord(
  folder: string | undefined,
  webAppId: string,
  environment: ShipEnvironment,
): Promise<PublishRecord | null> {
  const file = fileIn(folder);
  return file ? recordIn(await readJsonFile(file), webAppId, environment) : null;
}

/** Changes one record and leaves those of other apps and environments as they are. */
async function change(
  folder: string | undefined,
  webAppId: string,
  environment: ShipEnvironment,
  next: (current: PublishRecord | null) => PublishRecord | null,
): Promise<void> {
  const file = fileIn(folder);
  if (!file || !webAppId) return;
  try {
    await updateJsonFile(file, (stored) => {
      const all = recordOf(stored);
      const record = next(recordIn(all, webAppId, environment));
      return record ? { ...all, [webAppId]: { ...recordOf(all[webAppId]), [environment]: record } } : all;
    });
  } catch {
    // What is published stays published.
  }
}

export async function writePublishRecord(
  folder: string | undefined,
  webAppId: string,
  environment: ShipEnvironment,
  record: Omit<PublishRecord, 'at'> & { at?: string },
): Promise<void> {
  if (!record.localRef) return;
  await change(folder, webAppId, environment, () => ({
    ...record,
    at: record.at || new Date().toISOString(),
  }));
}

/** Notes how a deployment ended, unless something newer was published meanwhile. */
export async function markPublishStatus(
  folder: string | undefined,
  webAppId: string,
  environment: ShipEnvironment,
  deploymentId: string,
  { status, url }: { status: string; url?: string },
): Promise<void> {
  if (!deploymentId) return;
  await change(folder, webAppId, environment, (current) =>
    current?.deploymentId === deploymentId
      ? { ...current, status, url: url || current.url, at: new Date().toISOString() }
      : null,
  );
}
