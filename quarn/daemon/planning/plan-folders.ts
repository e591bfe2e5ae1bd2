import { existsSync } from 'node:fs';
import type { TaskDetail } from '@/common/records/project-task';
import { appsOf } from '@/common/tasks/project-task';
import { linkAppFolder } from '@/quarn/daemon/apps/app-folder-links';
import { listProjectApps } from '@/quarn/daemon/apps/app-workspace';
import { makeAppFolder } from '@/quarn/daemon/apps/new-app-folder';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { fillAppFolder } from '@/quarn/daemon/shipping/tracked-sync';
import type { DispatchContext } from './plan-context';

/**
 * Makes the folders that the apps of a plan lack on this computer, with their code, whoever starts the plan: agents would
 * write it into the project's own folder. A folder that can't be made is no reason to hold up the rest.
 */
export async function makeMissingFolders(
  task: TaskDetail,
  { daemon, projectId, cwd }: DispatchContext,
): Promise<void> {
  const here = new Set(listProjectApps(cwd).map(({ appId }) => appId));
  for (const { appId: webAppId, appName } of appsOf(task)) {
    if (here.has(webAppId)) continue;
    try {
      const elsewhere = await resolveAppFolder(daemon, webAppId);
      if (elsewhere && existsSync(elsewhere)) continue;
      const made = await makeAppFolder(daemon, { projectId, webAppId, appName }, {});
      if (!made.ok) throw new Error(made.message);
      await linkAppFolder(daemon.upstream, { projectId, webAppId, localPath: made.path });
      await fillAppFolder(daemon, { projectId, webAppId, cwd: made.path }, false);
    } catch (error) {
      console.warn(`[Brimlet Code] The folder of app ${webAppId} could not be made ready:`, error);
    }
  }
}
