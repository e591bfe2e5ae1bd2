import { appServesAPage } from '@/common/apps/app-types.pure';
import { noteAgentRun } from '@/quarn/daemon/agents/agent-availability';
import { getDevServer, resolveAppPort } from '@/quarn/daemon/apps/dev-servers';
import { managerBriefing } from '@/quarn/daemon/context/manager-briefing';
import { latestDecisionForConversation } from '@/quarn/daemon/memory/memory-store';
import { skillsForTurn } from '@/quarn/daemon/memory/skill-index';
import { syncChanges, syncPull } from '@/quarn/daemon/shipping/git-sync';
import { checkTurnPage, verifyTurn } from '@/quarn/daemon/workbench/turn-checks';

/** What a turn has done by other areas. Where one is absent the turn leaves that part out, and claims nothing in its place. */
export type TurnServices = Partial<typeof turnServices>;

export const turnServices = {
  /** An agent may start the app itself: where it was told to, the app must be looked for ever after. */
  appPort: resolveAppPort,
  /** Where an app that runs on this computer shows its page; nothing for one that has none. */
  localAppUrl(webAppId: string): string | undefined {
    const server = getDevServer(webAppId);
    return appServesAPage(server?.kind) ? server?.url : undefined;
  },
  syncPull,
  syncPush: syncChanges,
  verify: verifyTurn,
  checkPage: checkTurnPage,
  latestDecision: latestDecisionForConversation,
  skillIndex: skillsForTurn,
  managerBriefing,
  /** An agent that has hit its limit is left alone for a while. */
  noteAgentRun,
};
