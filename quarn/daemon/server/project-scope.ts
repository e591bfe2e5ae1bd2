import { homedir } from 'node:os';
import { dirname, resolve } from 'node:path';
import { projectOfFolder } from '@/common/daemon/folder-project.pure';
import { readMarker } from './folder-markers';
import { type RequestScope, UNSCOPED } from './project-scope.pure';

/** The project open in the desktop. It stands in for callers whose folder belongs to no project. */
export class OpenProject {
  private scope: RequestScope = UNSCOPED;

  getActiveScope(): RequestScope {
    return this.scope;
  }

  /** Without a project id nothing stays open, as after a sign-out. */
  setActiveScope(input: {
    projectId?: string | null;
    orgId?: string | null;
    projectName?: string | null;
  }): void {
    const projectId = input.projectId?.trim();
    const orgId = input.orgId?.trim();
    const projectName = input.projectName?.trim();
    this.scope = projectId
      ? { source: 'active', projectId, ...(orgId && { orgId }), ...(projectName && { projectName }) }
      : UNSCOPED;
  }
}

/** The scope of a caller that stands in this folder. The folder wins over what the desktop shows. */
export function resolveRequestScope(cwd: string | undefined, openProject: OpenProject): RequestScope {
  const folder = readFolderScope(cwd);
  return folder.projectId ? folder : openProject.getActiveScope();
}

/** The scope that the markers of a folder give. */
export function readFolderScope(cwd: string | undefined): RequestScope {
  const folder = absolute(cwd);
  const found = folder && projectOfFolder(folder, { home: homedir(), parentOf: dirname, readMarker });
  if (!found) return UNSCOPED;
  const { projectId, root, marker } = found;
  const { orgId, projectName } = marker;
  return {
    source: 'folder',
    projectId,
    ...(typeof orgId === 'string' && { orgId }),
    ...(typeof projectName === 'string' && { projectName }),
    projectRoot: root,
  };
}

/** Nothing for a relative path when the folder this process was started in is gone. */
function absolute(path: string | undefined): string | undefined {
  try {
    return path && resolve(path);
  } catch {
    return undefined;
  }
}
