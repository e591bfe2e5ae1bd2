import { join } from 'node:path';
import { getBridgeClient } from '@/bridge/bridge-ipc';
import { grantFileForRead } from '@/collab/read-grants';
import { appServesAPage } from '@/common/apps/app-types.pure';
import { app } from '@/main/desktop';
import { openPageWindow } from '@/main/page-windows';
import { noteAgentRun } from '@/quarn/daemon/agents/agent-availability';
import { flushPendingSettlements } from '@/quarn/daemon/agents/gateway-credential';
import { getDevServer, resolveAppPort } from '@/quarn/daemon/apps/dev-servers';
import { getUpstream, upstreamUntil } from '@/quarn/daemon/cloud/upstream';
import { startHealthWatch } from '@/quarn/daemon/console/health-watch';
import { writeProjectSkills } from '@/quarn/daemon/context/agent-doc-files';
import { managerBriefing } from '@/quarn/daemon/context/manager-briefing';
import { stopAllPreviewRoots } from '@/quarn/daemon/design/preview-server';
import { latestDecisionForConversation } from '@/quarn/daemon/memory/memory-store';
import { skillsForTurn } from '@/quarn/daemon/memory/skill-index';
import { startPackInstall } from '@/quarn/daemon/memory/skill-pack-install';
import { ROUTES } from '@/quarn/daemon/routes';
import { getActiveRun } from '@/quarn/daemon/runs/active-runs';
import { provideTurnServices } from '@/quarn/daemon/runs/turn-services';
import type { DaemonHooks, DaemonParts } from '@/quarn/daemon/server/types';
import { syncChanges, syncPull } from '@/quarn/daemon/shipping/git-sync';
import { checkTurnPage, verifyTurn } from '@/quarn/daemon/workbench/turn-checks';

/** What the daemon's server calls of the areas above it, one line each. */
export const daemonHooks: Omit<DaemonHooks, 'sessionChanged'> = {
  routes: ROUTES,
  getActiveRun,
  flushPendingSettlements,
  startHealthWatch,
  stopAllPreviewRoots,
};

/** What the daemon gets of the desktop around it. */
export const desktopParts = (): Pick<DaemonParts, 'dataFolder' | 'desktop'> => ({
  dataFolder: join(app.getPath('userData'), 'quarn'),
  desktop: { openPageWindow, toolEngine: getBridgeClient, grantFile: grantFileForRead },
});

/** Hands the areas of the daemon what they use of each other and of the desktop. */
export function connectAreas(daemon: DaemonParts): void {
  // An agent that has hit its limit is left alone for a while.
  provideTurnServices({
    noteAgentRun,
    latestDecision: latestDecisionForConversation,
    skillIndex: skillsForTurn,
    managerBriefing,
    // An agent may start the app itself: where it was told to, the app must be looked for ever after.
    appPort: resolveAppPort,
    syncPull: ({ folder: cwd, webAppId: target, projectId }, signal) =>
      syncPull({ upstream: upstreamUntil(signal, getUpstream()), projectId, cwd, target }),
    syncPush: ({ folder: cwd, webAppId: target, projectId }) =>
      syncChanges({ upstream: getUpstream(), projectId, cwd, target }),
    localAppUrl(webAppId) {
      const server = getDevServer(webAppId);
      return appServesAPage(server?.kind) ? server?.url : undefined;
    },
    verify: verifyTurn,
    checkPage: (url, signal) => checkTurnPage(daemon, url, signal),
  });
}

/**
 * A project's agents are taught the commands of this version. A new team also gets its default skills, while the first
 * work is already under way.
 */
export function equipFolder(folder: string, isNew: boolean): void {
  void writeProjectSkills(folder).then(() => (isNew ? startPackInstall(folder) : undefined));
}
