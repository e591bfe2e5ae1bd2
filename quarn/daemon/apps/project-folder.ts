import { homedir } from 'node:os';
import { basename, dirname } from 'node:path';
import { textOf } from '@/common/daemon/json.pure';
import { Project } from '@/common/records/project';
import { PROJECT_MARKER, readMarker, UNKNOWN_ORG } from '@/quarn/daemon/server/folder-markers';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import {
  defaultProjectFolder,
  type FolderNames,
  findProjectFolder,
  prepareProjectFolder,
} from './app-workspace';

export type ProjectFolder = { ok: true; path: string; created: boolean } | { ok: false; message: string };

type FolderFinder = Pick<DaemonParts, 'upstream' | 'openProject'>;
/** Whoever makes a project's folder also has it equipped. */
export type FolderMaker = Pick<DaemonParts, 'upstream' | 'openProject' | 'equipFolder'>;

/**
 * The folder for work on a whole project, made when there is none yet. A folder that is marked as the project's counts
 * wherever it lies. Only a new one needs to know the organization: under a placeholder it would be found for ever.
 */
export async function ensureProjectFolder(
  daemon: FolderMaker,
  projectId: string,
  projectName = '',
  home = homedir(),
): Promise<ProjectFolder> {
  const target = await projectTarget(daemon, projectId, projectName, home);
  if (!target.ok) return target;
  const prepared = prepareProjectFolder(target.path, target.names);
  if (prepared.ok) {
    daemon.equipFolder(prepared.path, prepared.created);
    return { ok: true, path: prepared.path, created: prepared.created };
  }
  return { ok: false, message: prepared.reason || "Couldn't use that folder." };
}

export type ProjectTarget = { ok: true; path: string; names: FolderNames } | { ok: false; message: string };

/** Where the project's folder is or would be. Makes nothing. */
export async function projectTarget(
  daemon: FolderFinder,
  projectId: string,
  projectName = '',
  home = homedir(),
): Promise<ProjectTarget> {
  const found = findProjectFolder({ home }, projectId);
  const marker = found ? readMarker(found, PROJECT_MARKER) : undefined;
  const name = projectName || textOf(marker?.projectName);
  const orgId = textOf(marker?.orgId);
  const names: FolderNames =
    found && orgId && !hasNoOrg(found)
      ? { projectId, projectName: name, orgId }
      : await lookupProject(daemon, projectId, name);
  const target = found ?? defaultProjectFolder({ home }, names);
  if (!names.orgId && hasNoOrg(target)) {
    const message =
      "Couldn't reach Brimlet to find out which organization this project belongs to, so there is nowhere to put its folder yet. Check your connection and try again.";
    return { ok: false, message };
  }
  return { ok: true, path: target, names };
}

const hasNoOrg = (folder: string) => basename(dirname(folder)) === UNKNOWN_ORG;

/** The names that make up the path of a new folder. The project that is open in the app is known already. */
async function lookupProject(
  { upstream, openProject }: FolderFinder,
  projectId: string,
  projectName: string | undefined,
): Promise<FolderNames> {
  const open = openProject.getActiveScope();
  if (open.projectId === projectId && open.orgId && (projectName || open.projectName)) {
    return { projectId, projectName: projectName || open.projectName, orgId: open.orgId };
  }
  const { data: project } = await upstream.call({
    path: upstreamPath('projects', projectId),
    reads: Project,
  });
  const name = projectName || project?.name || projectId.slice(0, 8);
  return { projectId, projectName: name, orgId: project?.organization_id || undefined };
}
