import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { anyText } from '@/common/daemon/json.pure';
import { AppRecord } from '@/common/records/app';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { isAppSource } from './app-source';
import {
  appFolderState,
  defaultAgentFolder,
  defaultAppFolder,
  type FolderNames,
  type FolderPrepareResult,
  holdsProjects,
  listProjectApps,
  prepareAgentFolder,
  prepareAppFolder,
  readAppMarker,
  releaseAppFolder,
  spareAppFolder,
} from './app-workspace';
import { type FolderTargetState, HOLDS_FILES } from './folder-target.pure';
import { ensureProjectFolder, type FolderMaker, projectTarget } from './project-folder';
import type { WithUpstream } from './resolve-app';

/** Where the folder of an app or of an agent is made, and how it gets its marker. */

export interface NewFolder {
  projectId: string;
  projectName?: string;
}

export interface NewAppFolder extends NewFolder {
  webAppId: string;
  appName?: string;
}

type Refused = { ok: false; message: string; adoptable?: boolean };

/** Where the app's folder would be made, and whether it could be. Makes nothing. */
export async function proposeAppFolder(
  daemon: FolderMaker,
  app: NewAppFolder,
): Promise<{ ok: true; target: FolderTargetState } | Refused> {
  const project = await projectTarget(daemon, app.projectId, app.projectName);
  if (!project.ok) return project;
  const names = await appNames(daemon, app, project.names);
  return { ok: true, target: appFolderState(usualFolder(names)) };
}

/** In its usual place there may still be what the app was before its owner gave it another folder. */
function usualFolder(names: FolderNames): string {
  const home = { home: homedir() };
  const usual = defaultAppFolder(home, names);
  return appFolderState(usual).state === 'occupied' ? spareAppFolder(home, names) : usual;
}

export interface ChosenFolder {
  /** The owner's choice in place of the usual one. */
  localPath?: string;
  /** The owner wants it although it holds files already. */
  adopt?: boolean;
}

export async function makeAppFolder(
  daemon: FolderMaker,
  app: NewAppFolder,
  { localPath, adopt }: ChosenFolder,
): Promise<{ ok: true; path: string; created: boolean; projectName?: string } | Refused> {
  const project = await projectTarget(daemon, app.projectId, app.projectName);
  if (!project.ok && !localPath) return project;
  const known = project.ok ? project.names : { projectId: app.projectId, projectName: app.projectName };
  const names = await appNames(daemon, app, known);
  if (!localPath) {
    // Its marker comes first, or the project would be looked for by its folder's name ever after.
    const ready = await ensureProjectFolder(daemon, app.projectId, app.projectName);
    if (!ready.ok) return ready;
  }
  const target = localPath || usualFolder(names);
  const taken = await whyTaken(daemon, target, app.webAppId, adopt);
  if (taken) return { ok: false, ...taken };
  const prepared = prepareAppFolder(target, names, adopt);
  return prepared.ok ? { ...prepared, projectName: names.projectName ?? undefined } : refusal(prepared);
}

/** Why an app can't have a folder: the code of others lies there. What a deleted app has left is anybody's. */
export async function whyTaken(
  { upstream }: WithUpstream,
  folder: string,
  appId: string,
  adopt = false,
): Promise<{ message: string; adoptable: boolean } | undefined> {
  const never = (message: string) => ({ message, adoptable: false });
  if (holdsProjects({ home: homedir() }, folder))
    return never(
      'Brimlet keeps the apps of your projects in that folder. Choose one that holds the code of this app alone.',
    );
  const marker = readAppMarker(folder);
  const owner = anyText(marker?.appId);
  if (owner === appId) return undefined;
  if (holdsOnlyApps(folder))
    return never('Other apps lie in that folder. Choose the one inside it that holds the code of this app.');
  if (!owner) return undefined;
  const known = await upstream.call({ path: upstreamPath('apps', owner), reads: AppRecord });
  if (known.status !== 404) {
    const other = known.data?.name ?? anyText(marker?.appName) ?? 'another app';
    return never(`That folder holds the code of ${other}. Two apps can't share one: choose another folder.`);
  }
  // Until the owner has said yes, it stays as it is: it may be an app's of another account.
  if (!adopt) return { message: HOLDS_FILES, adoptable: true };
  releaseAppFolder(folder);
  return undefined;
}

/** Who looks for their code among several projects easily stops one folder too early. */
function holdsOnlyApps(folder: string): boolean {
  const apps = listProjectApps(folder).map(({ dir }) => dir);
  return apps.length > 0 && !isAppSource(readdirSync(folder).filter((name) => !apps.includes(name)));
}

export async function makeAgentFolder(
  daemon: FolderMaker,
  agent: NewFolder & { agentId: string; agentName?: string },
): Promise<{ ok: true; path: string; created: boolean } | Refused> {
  const { projectId, projectName, agentId, agentName } = agent;
  const ready = await ensureProjectFolder(daemon, projectId, projectName);
  const project = ready.ok ? await projectTarget(daemon, projectId, projectName) : ready;
  if (!project.ok) return project;
  const names = { ...project.names, agentId, agentName };
  const prepared = prepareAgentFolder(defaultAgentFolder({ home: homedir() }, names), names);
  return prepared.ok ? prepared : refusal(prepared);
}

const refusal = ({ reason, adoptable }: Extract<FolderPrepareResult, { ok: false }>): Refused => ({
  ok: false,
  message: reason || "Couldn't use that folder.",
  adoptable,
});

/** An app without a name only gets a folder that is harder to recognise. */
async function appNames(
  { upstream }: WithUpstream,
  { projectId, webAppId, appName }: NewAppFolder,
  project: FolderNames,
): Promise<FolderNames> {
  const names = { ...project, appId: webAppId };
  if (appName) return { ...names, appName };
  const path = upstreamPath('projects', projectId, 'web-apps', webAppId);
  const { data: app } = await upstream.call({ path, reads: AppRecord });
  return { ...names, appName: app?.name ?? null };
}
