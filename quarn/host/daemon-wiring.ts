import { join } from 'node:path';
import { getBridgeClient } from '@/bridge/bridge-ipc';
import { app } from '@/desktop/runtime';
import { flushPendingSettlements } from '@/quarn/daemon/agents/gateway-credential';
import { startHealthWatch } from '@/quarn/daemon/console/health-watch';
import { writeProjectSkills } from '@/quarn/daemon/context/agent-doc-files';
import { stopAllPreviewRoots } from '@/quarn/daemon/design/preview-server';
import { startPackInstall } from '@/quarn/daemon/memory/skill-pack-install';
import { ROUTES } from '@/quarn/daemon/routes';
import { projectFinders } from '@/quarn/daemon/routes/project-finders';
import { getActiveRun } from '@/quarn/daemon/runs/active-runs';
import type { DaemonHooks, DaemonParts, OpenPageWindow } from '@/quarn/daemon/server/types';

/** What the daemon's server calls of the areas above it, one line each. */
export const daemonHooks: Omit<DaemonHooks, 'sessionChanged'> = {
  routes: ROUTES,
  projectFinders,
  getActiveRun,
  flushPendingSettlements,
  startHealthWatch,
  stopAllPreviewRoots,
};

/** What the daemon gets of the desktop around it. */
export const desktopForDaemon = (
  openPageWindow: OpenPageWindow,
): Pick<DaemonParts, 'dataFolder' | 'desktop'> => ({
  dataFolder: join(app.getPath('userData'), 'quarn'),
  desktop: { openPageWindow, toolEngine: getBridgeClient },
});

/**
 * A project's agents are taught the commands of this version. A new team also gets its default skills, while the first
 * work is already under way.
 */
export function equipFolder(folder: string, isNew: boolean): void {
  void writeProjectSkills(folder).then(() => (isNew ? startPackInstall(folder) : undefined));
}
