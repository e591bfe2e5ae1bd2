import { homedir } from 'node:os';
import { dirname, resolve } from 'node:path';
import { APP_MARKER, PROJECT_LINK, PROJECT_MARKER, readMarker } from './folder-markers';
import { UNSCOPED } from './project-scope.pure';
import type { RequestScope } from './types';

const MAX_FOLDERS = 64;

/** The project open in the desktop. It stands in for callers whose folder belongs to no project. */
let active = UNSCOPED;

/** Without a project id nothing stays selected, as after a sign-out. */
export function setActiveScope(input: {
  projectId?: string | null;
  orgId?: string | null;
  projectName?: string | null;
}): void {
  const projectId = input.projectId?.trim();
  const orgId = input.orgId?.trim();
  const projectName = input.projectName?.trim();
  active = projectId
    ? { source: 'active', projectId, ...(orgId && { orgId }), ...(projectName && { projectName }) }
    : UNSCOPED;
}

export function getActiveScope(): RequestScope {
  return active;
}

export function resetActiveScope(): void {
  active = UNSCOPED;
}

/** The scope of a caller that stands in this folder. The folder wins over what the desktop shows. */
export function resolveRequestScope(cwd: string | undefined): RequestScope {
  const folder = readFolderScope(cwd);
  return folder.projectId ? folder : active;
}

/**
 * Finds the project of a folder by the markers in it and above it, up to the home folder: a marker above
 * home would claim the whole computer. A project marker anywhere above counts before an app's own, which
 * decides only for an app that was moved out of its project's folder.
 */
export function readFolderScope(cwd: string | undefined): RequestScope {
  if (!cwd) return UNSCOPED;
  let folder: string;
  try {
    folder = resolve(cwd);
  } catch {
    return UNSCOPED;
  }
  const home = homedir();
  let app: { folder: string; marker: Record<string, unknown> } | undefined;
  for (let visited = 0; visited < MAX_FOLDERS; visited++) {
    if (!app) {
      const marker = readMarker(folder, APP_MARKER);
      if (typeof marker?.appId === 'string') app = { folder, marker };
    }
    const scope =
      scopeFrom(folder, readMarker(folder, PROJECT_LINK)) ??
      scopeFrom(folder, readMarker(folder, PROJECT_MARKER));
    if (scope) return scope;
    const parent = dirname(folder);
    if (folder === home || parent === folder) break;
    folder = parent;
  }
  return (app && scopeFrom(app.folder, app.marker)) ?? UNSCOPED;
}

function scopeFrom(folder: string, marker: Record<string, unknown> | undefined): RequestScope | undefined {
  const { projectId, orgId, projectName } = marker ?? {};
  if (typeof projectId !== 'string') return undefined;
  return {
    source: 'folder',
    projectId,
    ...(typeof orgId === 'string' && { orgId }),
    ...(typeof projectName === 'string' && { projectName }),
    projectRoot: folder,
  };
}
