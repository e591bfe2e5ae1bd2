import { resolve } from 'node:path';
import type { ProjectTask } from '@/common/records/project-task';
import type { LocalAppEntry } from '@/quarn/daemon/apps/app-workspace';

export interface StepScope {
  cwd: string;
  /** The app the step is bound to: it decides on port, deploy and history, also without a folder here. */
  webAppId?: string;
}

/** Where a step runs: in the folder of its app when it is about exactly one, else in that of the project. */
export function stepScope(
  { targets }: Pick<ProjectTask, 'targets'>,
  { cwd }: { cwd: string },
  apps: readonly LocalAppEntry[],
): StepScope {
  const ids = new Set(targets.flatMap(({ kind, appId }) => (kind === 'app' && appId ? [appId] : [])));
  const [webAppId] = ids;
  if (ids.size !== 1 || !webAppId) return { cwd };
  return { cwd: apps.find(({ appId }) => appId === webAppId)?.path ?? cwd, webAppId };
}

/** The files and folders that a step which runs in `cwd` has to itself; of a pattern, the folder that it looks in. */
export const claimsIn = (cwd: string, { scopePaths }: Pick<ProjectTask, 'scopePaths'>): string[] =>
  scopePaths.map((path) => resolve(cwd, path.replace(/[^/\\]*\*.*/s, '')));
