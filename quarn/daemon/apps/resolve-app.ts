import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { AppList, AppRecord } from '@/common/records/app';
import { type AppFolderLink, AppFolders } from '@/common/records/app-folder';
import { readAs } from '@/common/records/schema';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { isProjectWorkspace, PROJECT_MARKER, readMarker } from '@/quarn/daemon/server/folder-markers';
import { forgetApp, readKnownApps, rememberApps, soon } from '@/quarn/daemon/server/known-apps';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { Call } from '@/quarn/daemon/server/types';
import { isInside } from '@/system/safe-path';
import { appOfFolder } from './app-of-folder.pure';
import {
  findMarkedApp,
  findProjectFolder,
  type LocalAppEntry,
  listAppsAround,
  localApp,
  readAppMarker,
  sortedByName,
} from './app-workspace';
import { type FolderFilter, foldersHere, rememberFolders } from './folders-here';

/**
 * Which app a folder is, and where an app or a project lies on this computer. A wrong answer would write into
 * the wrong repository or ship the wrong app, so what can't be told is refused with a sentence, never guessed.
 */

export interface WithUpstream {
  upstream: UpstreamLike;
}

export type AppResolution = { webAppId: string; error?: undefined } | { webAppId?: undefined; error: string };

export interface ResolveAppOptions {
  webAppId?: string | null;
  cwd?: string | null;
  /** What the app is wanted for, in the refusal's words. */
  verb?: string;
}

export async function resolveAppForFolder(
  { upstream }: WithUpstream,
  projectId: string,
  { webAppId, cwd, verb = 'do that' }: ResolveAppOptions = {},
): Promise<AppResolution> {
  const named = webAppId?.trim();
  if (named) return { webAppId: named };

  if (cwd) {
    const standing = appOfFolder(await readFolders(upstream, { project: projectId }), cwd);
    if (standing) return { webAppId: standing };
  }

  const answer = await upstream.call({ path: '/apps', query: { project: projectId }, reads: AppList });
  if (!answer.ok) return { error: answer.errorMessage };
  const [only, ...others] = answer.data;
  if (only && others.length === 0) return { webAppId: only.id };
  if (!only) return { error: 'This project has no app yet.' };
  return { error: `Couldn't tell which app to ${verb}. Run this from the app's folder, or say which app.` };
}

/** The app's folder on this device; having none is an ordinary state. */
export async function resolveAppFolder(
  { upstream }: WithUpstream,
  appId: string,
): Promise<string | undefined> {
  const rows = await readFolders(upstream, { webAppId: appId });
  // Never another's, nor the project's: it would be written into, or shipped, in this app's place.
  const linked = rows.find((row) => row.web_app_id === appId)?.local_path || undefined;
  // Its owner may have renamed it a moment ago: the folder itself says whose it is.
  const renamed = linked && !existsSync(linked) ? findMarkedApp({ home: homedir() }, appId) : undefined;
  return renamed ?? linked;
}

/** An app's record as the cloud has it or, while that is away or slow, as far as it was last heard of. */
export async function readAppSoon(upstream: UpstreamLike, appId: string): Promise<UpstreamResult<AppRecord>> {
  const asked = askForApp(upstream, appId);
  const answer = await soon(asked);
  if (answer) return answer;
  const known = readAs(AppRecord, { id: appId, ...(await readKnownApps()).get(appId) });
  return known?.projectId ? { ok: true, status: 200, data: known } : asked;
}

/** An app's record as the cloud has it now. */
export async function askForApp(upstream: UpstreamLike, appId: string): Promise<UpstreamResult<AppRecord>> {
  const answer = await upstream.call({ path: upstreamPath('apps', appId), reads: AppRecord });
  if (answer.ok) await rememberRecords([answer.data]);
  else if (answer.status === 404) await forgetApp(appId);
  return answer;
}

/** Whose the apps are, and of which kind, for while the cloud is away. */
export const rememberRecords = (apps: readonly AppRecord[]): Promise<void> =>
  rememberApps(
    new Map(
      apps.flatMap(({ id, projectId, organizationId, type, framework }) =>
        projectId ? [[id, { projectId, organizationId, type, framework }]] : [],
      ),
    ),
  );

/** The project an app is in, which need not be the one that is open. That one stands in when nobody ever said. */
export async function projectOfApp(
  { upstream, host }: WithUpstream & Pick<Call, 'host'>,
  appId: string,
): Promise<string | undefined> {
  const app = await readAppSoon(upstream, appId);
  return app.data?.projectId || host.getDefaultProjectId();
}

export interface AppOnDisk {
  webAppId: string;
  folder: string;
}

/** The apps of a project that lie on this computer. A link outlives a folder that was deleted by hand. */
export async function appsOnDisk({ upstream }: WithUpstream, projectId: string): Promise<AppOnDisk[]> {
  const found = new Map<string, AppOnDisk>();
  for (const row of await readFolders(upstream, { project: projectId })) {
    const webAppId = row.web_app_id?.trim();
    const folder = row.local_path?.trim();
    if (webAppId && folder && !found.has(webAppId) && existsSync(folder)) {
      found.set(webAppId, { webAppId, folder });
    }
  }
  return [...found.values()];
}

/**
 * The apps that whoever works in a folder of the project can open. Where their owner chose a folder counts: the one that an app
 * had before still lies beside the others.
 */
export async function projectApps(
  from: WithUpstream,
  projectId: string | undefined,
  folder: string | undefined,
): Promise<LocalAppEntry[]> {
  const beside = listAppsAround(folder);
  const isProjects = folder && (beside.length > 0 || isProjectWorkspace(folder) || readAppMarker(folder));
  if (!projectId || !isProjects) return beside;
  const linked = await appsOnDisk(from, projectId);
  const ids = new Set(linked.map(({ webAppId }) => webAppId));
  const apps = linked.map((app) => localApp(app.webAppId, app.folder));
  return sortedByName([...apps, ...beside.filter(({ appId }) => !ids.has(appId))]);
}

/** The project's own folder, beside its apps: files written into an app would be published with it. */
export async function resolveProjectWorkspace(
  { upstream }: WithUpstream,
  projectId: string | null | undefined,
): Promise<string | undefined> {
  if (!projectId) return undefined;
  const rows = await readFolders(upstream, { project: projectId });
  const parents = new Set(
    rows.flatMap(({ local_path: path }) => (path && isAbsolute(path) ? [dirname(path)] : [])),
  );
  const marked = [...parents].find((parent) => readMarker(parent, PROJECT_MARKER)?.projectId === projectId);
  if (marked) return marked;
  const home = homedir();
  // Elsewhere an app may lie among things that aren't the project's, as one in the home folder does.
  const [shared] = [...parents].filter((parent) => isInside(join(home, 'brimlet'), dirname(parent)));
  if (parents.size === 1 && shared && existsSync(shared)) return shared;
  return findProjectFolder({ home }, projectId);
}

/** What the cloud answers; while it is away or slow, what this computer knows by itself. */
async function readFolders(upstream: UpstreamLike, filter: FolderFilter): Promise<readonly AppFolderLink[]> {
  const asked = upstream
    .call({ path: '/app-folders', query: { ...filter }, reads: AppFolders })
    .catch(() => undefined);
  const answer = await soon(asked);
  if (!answer) {
    const here = await foldersHere(filter);
    if (here.length > 0) return here;
  }
  const said = await asked;
  if (!said?.data) return [];
  await rememberFolders(said.data);
  return said.data;
}
