import { homedir } from 'node:os';
import type { SetProjectInput, SetProjectReply } from '@/common/channels/quarn';
import type { ActiveScope } from '@/common/daemon/session';
import { findProjectFolder, prepareProjectFolder } from '@/quarn/daemon/apps/app-workspace';
import type { OpenProject } from '@/quarn/daemon/server/project-scope';
import { pageChannels } from '@/system/page-channels';
import type { AppDaemon } from './app-daemon';

/** The project the user has open, as windows read it. */
export function activeScope(openProject: OpenProject): ActiveScope {
  const { projectId = null, orgId = null, projectName = null } = openProject.getActiveScope();
  return { projectId, orgId, projectName };
}

/**
 * Points the daemon at the project the user selected, or at none. It never waits: of two calls the later
 * one's project stands.
 */
export function setActiveProject(
  { parts: { openProject }, server, feed }: AppDaemon,
  input: SetProjectInput,
): SetProjectReply {
  // Another project can be another organization, and none can be a sign-out: what was known of either ends.
  server?.orgIndex.resetOrgIndex();
  const before = openProject.getActiveScope().projectId;
  openProject.setActiveScope(input);
  const scope = activeScope(openProject);
  pageChannels().broadcast('quarn:scope:changed', scope);
  // Pages also say again which one is open. What has just come up in it stays news then.
  if (openProject.getActiveScope().projectId !== before) feed.resetConsoleFeed();
  if (!scope.projectId) return { ok: true, scoped: false };
  return { ok: true, scoped: true, projectFolder: refreshFolder(scope.projectId, scope) };
}

/** Brings the names in the marker of the project's folder up to date. It makes no folder. */
function refreshFolder(projectId: string, names: ActiveScope): string | null {
  try {
    const folder = findProjectFolder({ home: homedir() }, projectId);
    if (!folder) return null;
    const prepared = prepareProjectFolder(folder, names);
    return prepared.ok ? prepared.path : null;
  } catch {
    return null;
  }
}
