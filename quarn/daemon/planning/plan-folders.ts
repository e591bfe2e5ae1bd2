import { existsSync } from 'node:fs';
import type { TaskDetail } from '@/common/records/project-task';
import { appsOfTask } from '@/common/tasks/project-task';
import { linkAppFolder } from '@/quarn/daemon/apps/app-folder-links';
import { type LocalAppEntry, localApp } from '@/quarn/daemon/apps/app-workspace';
import { makeAppFolder, type NewAppFolder } from '@/quarn/daemon/apps/new-app-folder';
import { projectApps, resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import type { DaemonParts } from '@/quarn/daemon/server/types';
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
  const apps = new Map((await projectApps(daemon, projectId, cwd)).map((app) => [app.appId, app]));
  for (const { appId: webAppId, appName } of appsOfTask(task)) {
    if (apps.has(webAppId)) continue;
    try {
      const kept = await resolveAppFolder(daemon, webAppId);
      const path =
        kept && existsSync(kept) ? kept : await makeFolder(daemon, { projectId, webAppId, appName });
      apps.set(webAppId, localApp(webAppId, path));
    } catch (error) {
      console.warn(`[Brimlet Code] The folder of app ${webAppId} could not be made ready:`, error);
    }
  }
  return [...apps.values()];
}

async function makeFolder(daemon: DaemonParts, app: NewAppFolder): Promise<string> {
  const made = await makeAppFolder(daemon, app, {});
  if (!made.ok) throw new Error(made.message);
  const { projectId, webAppId } = app;
  await linkAppFolder(daemon.upstream, { projectId, webAppId, localPath: made.path });
  await fillAppFolder(daemon, { projectId, webAppId, cwd: made.path }, false);
  return made.path;
}
