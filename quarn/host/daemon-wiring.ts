import { app } from '@/main/desktop';
import { ROUTE_HANDLERS } from '@/quarn/daemon/routes';
import { getActiveRun } from '@/quarn/daemon/runs/active-runs';
import type { DaemonHooks, DaemonPorts } from '@/quarn/daemon/server/types';

/** What the daemon's server calls of the areas above it, one line each. */
export const daemonHooks: Omit<DaemonHooks, 'sessionChanged'> = {
  routeHandlers: ROUTE_HANDLERS,
  getActiveRun,
};

/** What the daemon may use of the desktop around it. */
export const desktopPorts = (): DaemonPorts => ({
  isPackaged: app.isPackaged,
  resourcesPath: process.resourcesPath,
  userDataPath: app.getPath('userData'),
});
