import { noteAgentRun } from '@/quarn/daemon/agents/agent-availability';
import { resolveAppPort } from '@/quarn/daemon/apps/dev-servers';
import { managerBriefing } from '@/quarn/daemon/context/manager-briefing';
import { latestDecisionForConversation } from '@/quarn/daemon/memory/memory-store';
import { skillsForTurn } from '@/quarn/daemon/memory/skill-index';
import { syncChanges, syncPull } from '@/quarn/daemon/shipping/git-sync';
import { verifyTurn } from '@/quarn/daemon/workbench/turn-checks';
import { checkTurnPage, lookBeforeTurn } from '@/quarn/daemon/workbench/turn-page';

/** What a turn has done by other areas. Where one is absent the turn leaves that part out, and claims nothing in its place. */
export type TurnServices = Partial<typeof turnServices>;

export const turnServices = {
  /** An agent may start the app itself: where it was told to, the app must be looked for ever after. */
  appPort: resolveAppPort,
  syncPull,
  syncPush: syncChanges,
  verify: verifyTurn,
  checkPage: checkTurnPage,
  lookBefore: lookBeforeTurn,
  latestDecision: latestDecisionForConversation,
  skillIndex: skillsForTurn,
  managerBriefing,
  /** An agent that has hit its limit is left alone for a while. */
  noteAgentRun,
};
