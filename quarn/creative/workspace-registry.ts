import { existsSync, readdirSync, statSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { toSlashes } from '@/common/files/path-text.pure';
import type { VideoFolder } from '@/common/records/video-workspace';
import { canUseWithoutAsking, defaultTargetState } from '@/quarn/daemon/apps/folder-target.pure';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import {
  defaultWorkspacePath,
  isWorkspaceKind,
  markerText,
  WORKSPACE_KINDS,
  WORKSPACE_MARKER,
  type WorkspaceKind,
  workspaceLabel,
} from './workspace-paths';

/**
 * The folders in which a project's videos are made. The cloud knows which there are, so that they can be mentioned from
 * everywhere; where one lies is this computer's own matter, and its folder can be used without the cloud.
 */

const storeFile = () => brimletFile('creative-workspaces.json');
const keyOf = (projectId: string, kind: WorkspaceKind) => `${projectId}::${kind}`;

const probe = {
  exists: existsSync,
  isDirectory: (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false,
  readdir: (path: string) => readdirSync(path),
};

/** The folder that is offered before anybody has chosen one, and what stands there now. */
function suggestion(kind: WorkspaceKind) {
  const target = defaultTargetState(defaultWorkspacePath(kind, { home: homedir() }), probe, WORKSPACE_MARKER);
  const reason = target.state === 'occupied' ? { reason: target.reason } : {};
  return { path: target.path, state: target.state, usable: canUseWithoutAsking(target), ...reason };
}

/** Nothing when the cloud can't say. */
export async function listWorkspaces(upstream: UpstreamLike, projectId: string, kind?: string) {
  const answer = await upstream.call({
    path: '/creative/workspaces',
    query: { project: projectId, kind },
  });
  if (!answer.ok) return undefined;
  const { workspaces: known } = recordOf(answer.data);
  return {
    workspaces: (Array.isArray(known) ? known.filter(isRecord) : []).map((workspace) => {
      const path = textOf(workspace.local_path);
      return { ...workspace, onThisComputer: Boolean(path && existsSync(path)) };
    }),
    suggested: isWorkspaceKind(kind) ? suggestion(kind) : null,
  };
}

const words = (name: string) =>
  name
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)
    .join(' ');

/** The workspace of this computer that somebody means by a name, however they wrote its capitals and spaces. */
export async function findWorkspace(upstream: UpstreamLike, projectId: string, name: string) {
  const saved = recordOf(await readJsonFile(storeFile()));
  const here = WORKSPACE_KINDS.flatMap((kind) => {
    const path = textOf(saved[keyOf(projectId, kind)]);
    return path && existsSync(path) ? [{ kind, path }] : [];
  });
  if (here.length === 0) return undefined;
  const known = (await listWorkspaces(upstream, projectId))?.workspaces.map(recordOf) ?? [];
  for (const { kind, path } of here) {
    const row = known.find((one) => one.kind === kind && one.local_path === path) ?? {};
    const label = workspaceLabel(kind, Number(row.ordinal) || 1);
    const own = textOf(row.name) || label;
    if ([own, label].some((one) => words(one) === words(name))) {
      return { ...row, kind, name: own, local_path: path };
    }
  }
  return undefined;
}

/** The folders in which a project's workspaces lie on this computer. */
export async function workspaceFolders(projectId: string): Promise<string[]> {
  const saved = recordOf(await readJsonFile(storeFile()));
  return WORKSPACE_KINDS.flatMap((kind) => textOf(saved[keyOf(projectId, kind)]) || []);
}

/** `chosen` tells the project's own folder from the usual one, where another project's videos may lie. */
export async function getWorkspace(projectId: string, kind: WorkspaceKind): Promise<VideoFolder> {
  const saved = textOf(recordOf(await readJsonFile(storeFile()))[keyOf(projectId, kind)]);
  // Its files are its owner's: it isn't looked into again.
  if (saved) return { path: saved, state: 'ours', kind, chosen: true };
  const { usable, path, ...offer } = suggestion(kind);
  const label = toSlashes(defaultWorkspacePath(kind, { home: '~' }));
  return { ...offer, path: usable ? path : null, label, kind };
}

/** Makes a folder the project's workspace. Throws when it can't be one. */
export async function takeFolder(projectId: string, kind: WorkspaceKind, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true }).catch((error) => {
    const isFile = error.code === 'EEXIST' || error.code === 'ENOTDIR';
    throw isFile ? new Error('There is a file in that place. Choose a folder.') : error;
  });
  await writeFile(join(folder, WORKSPACE_MARKER), markerText(kind), { flag: 'wx' }).catch((error) => {
    if (error.code !== 'EEXIST') throw error;
  });
  await updateJsonFile(storeFile(), (known) => ({
    ...recordOf(known),
    [keyOf(projectId, kind)]: folder,
  }));
}

/** Tells the cloud of it. What a page selects next is always there, also when that failed. */
export async function registerWorkspace(
  upstream: UpstreamLike,
  workspace: { projectId: string; kind: WorkspaceKind; localPath: string; name?: string },
) {
  const { projectId, kind, localPath: path } = workspace;
  const answer = await upstream.call({ path: '/creative/workspaces', body: workspace, changes: [] });
  const taken = { path, state: 'ours', kind } as const;
  if (answer.ok) return { ...taken, workspace: answer.data };
  return {
    ...taken,
    workspace: {
      id: `local:${projectId}:${kind}`,
      name: workspaceLabel(kind),
      kind,
      ordinal: 0,
      local_path: path,
      onThisComputer: true,
    },
    detail: "Saved on this computer, but couldn't register it for @mentions.",
  };
}
