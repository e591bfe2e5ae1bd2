import { existsSync } from 'node:fs';
import type { TaskDetail } from '@/common/records/project-task';
import { appsOf } from '@/common/tasks/project-task';
import { linkAppFolder } from '@/quarn/daemon/apps/app-folder-links';
import { type LocalAppEntry, listProjectApps, localApp } from '@/quarn/daemon/apps/app-workspace';
import { makeAppFolder } from '@/quarn/daemon/apps/new-app-folder';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { fillAppFolder } from '@/quarn/daemon/shipping/tracked-sync';
import type { DispatchContext } from './plan-context';

/**
 * The apps of a plan on this computer, wherever their owner keeps them. Folders that are missing are made, with their code,
 * whoever starts the plan: agents would write it into the project's own folder. One that can't be made is no reason to hold up
 * the rest.
 */
export async function appsOfPlan(
  task: TaskDetail,
  { daemon, projectId, cwd }: DispatchContext,
): Promise<LocalAppEntry[]> {
  const here = new Set(listProjectApps(cwd).map(({ appId }) => appId));
  const elsewhere: LocalAppEntry[] = [];
  for (const { appId: webAppId, appName } of appsOf(task)) {
    if (here.has(webAppId)) continue;
    try {
      const kept = await resolveAppFolder(daemon, webAppId);
      if (kept && existsSync(kept)) {
        elsewhere.push(localApp(webAppId, kept));
        continue;
      }
      const made = await makeAppFolder(daemon, { projectId, webAppId, appName }, {});
      if (!made.ok) throw new Error(made.message);
      await linkAppFolder(daemon.upstream, { projectId, webAppId, localPath: made.path });
      await fillAppFolder(daemon, { projectId, webAppId, cwd: made.path }, false);
    } catch (error) {
      console.warn(`[Brimlet Code] The folder of app ${webAppId} could not be made ready:`, error);
    }
  }
  return [...listProjectApps(cwd), ...elsewhere];
}
