import { randomUUID } from 'node:crypto';
import type { SeedResult, SyncedApp, SyncResult } from '@/common/apps/source-sync';
import { AppRecord } from '@/common/records/app';
import { messageOf } from '@/common/text/error-message.pure';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import { appFolderOwner } from '@/quarn/daemon/apps/app-workspace';
import { syncCloudEnvToLocal } from '@/quarn/daemon/apps/local-env-sync';
import { appsOnDisk, resolveAppFolder, type WithUpstream } from '@/quarn/daemon/apps/resolve-app';
import {
  type CommandActivityInput,
  listCommandActivities,
  recordCommandActivity,
} from '@/quarn/daemon/server/command-center-activity';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { seedAppFolder } from './git-seed';
import { type SyncRequest, switchBranch, syncBoth, syncPull, syncPush } from './git-sync';
import { managedFolder } from './undo';

/** Syncing as somebody asked for it, which the command center shows while it goes on and after it has ended. */

export type SyncVerb = 'push' | 'pull' | 'sync' | 'switch';
type SyncAnswer = SyncResult | { ref: string };

const IN_SYNC = 'Source is in sync.';

const VERBS: Record<SyncVerb, { title: string; run(request: SyncRequest): Promise<SyncAnswer> }> = {
  push: { title: 'Send source to Brimlet', run: syncPush },
  pull: { title: 'Bring source to this computer', run: syncPull },
  sync: { title: 'Sync app source', run: syncBoth },
  switch: {
    title: 'Switch source branch',
    run: ({ branch = '', ...request }) => switchBranch({ ...request, branch }),
  },
};

export function runTrackedSync(verb: SyncVerb, request: SyncRequest): Promise<SyncAnswer> {
  const { projectId, target } = request;
  const { title, run } = VERBS[verb];
  const appId = typeof target === 'string' ? target : 'webAppId' in target ? target.webAppId : undefined;
  const activity = { id: `source-${verb}:${randomUUID()}`, kind: 'sync', title, projectId, appId } as const;
  const words = {
    running: "Reconciling the app's source safely. You can wait.",
    succeeded: IN_SYNC,
    failed: 'Source sync stopped and needs review.',
  };
  return track(activity, words, () => run(request));
}

/** Code that has arrived by another way, with an agent's work or to be published, waits for nobody any more. */
export function settleFailedSyncs(projectId: string, appId: string): void {
  for (const activity of listCommandActivities(projectId, [appId])) {
    const { appId: whose, kind, status } = activity;
    if (whose !== appId || kind !== 'sync' || status !== 'failed') continue;
    const now = { updatedAt: null, finishedAt: null };
    recordCommandActivity({ ...activity, ...now, status: 'succeeded', detail: IN_SYNC, error: null });
  }
}

/**
 * Brings the code and the settings of an app into its new folder, as often as it is asked to; a folder with code stays as it
 * is. Without `needsCode` an app that has none yet is fine, and not waited for long.
 */
export async function fillAppFolder(
  { upstream }: WithUpstream,
  app: { projectId: string; webAppId: string; cwd: string },
  needsCode: boolean,
): Promise<SeedResult> {
  const seed = async (): Promise<SeedResult> => {
    const result = await seedAppFolder({ upstream, ...app, ...(!needsCode && { timeoutMs: 5_000 }) });
    return needsCode && !result.ready ? { ...result, ok: false } : result;
  };
  const { projectId, webAppId, cwd: localPath } = app;
  if (hasAppSource(localPath)) return seed();
  const activity = {
    id: `app-setup:${randomUUID()}`,
    kind: 'setup',
    title: 'Bring an app to this computer',
    projectId,
    appId: webAppId,
  } as const;
  const words = {
    running: 'Its code is on the way. You can wait.',
    succeeded: 'Its folder is ready.',
    failed: "Its code hasn't arrived.",
  };
  const result = await track(activity, words, seed);
  if (result.seeded) {
    const { data } = await upstream.call({ path: upstreamPath('apps', webAppId), reads: AppRecord });
    await syncCloudEnvToLocal({ upstream, projectId, webAppId, localPath, framework: data?.framework });
  }
  return result;
}

type Answer = { ok: boolean; message?: string } | { ref: string };

/** Has the command center show an operation from its beginning to its end, however that comes. */
async function track<T extends Answer>(
  activity: Omit<CommandActivityInput, 'status'>,
  words: Record<'running' | 'succeeded' | 'failed', string>,
  run: () => Promise<T>,
): Promise<T> {
  const record = (status: keyof typeof words, error?: string) =>
    recordCommandActivity({ ...activity, status, detail: words[status], error });
  record('running');
  try {
    const answer = await run();
    const error = failureOf(answer);
    if (error === undefined) record('succeeded');
    else record('failed', error);
    return answer;
  } catch (error) {
    record('failed', messageOf(error));
    throw error;
  }
}

const failureOf = (answer: Answer): string | undefined =>
  'ok' in answer && !answer.ok ? answer.message || 'Source sync failed.' : undefined;

/** Every app of the project that lies on this computer, each in its own folder. One that fails holds up no other. */
export async function syncAllApps(
  { upstream }: WithUpstream,
  projectId: string,
  verb: 'push' | 'pull' | 'sync',
  branch?: string,
): Promise<SyncedApp[]> {
  const results: SyncedApp[] = [];
  for (const { webAppId, folder: cwd } of await appsOnDisk({ upstream }, projectId)) {
    const error = await runTrackedSync(verb, { upstream, projectId, cwd, branch, target: webAppId }).then(
      failureOf,
      (error: Error) => error.message,
    );
    results.push({ webAppId, cwd, ok: error === undefined, ...(error !== undefined && { error }) });
  }
  return results;
}

/**
 * The app's folder on this computer: the one somebody stands in, however deep, else the one that is linked. Any other place
 * would be sent, or filled, as the app's code.
 */
export async function folderOfApp(
  context: WithUpstream,
  webAppId: string,
  standing?: string,
): Promise<string | undefined> {
  const root = managedFolder(standing);
  return root && appFolderOwner(root) === webAppId ? root : resolveAppFolder(context, webAppId);
}
