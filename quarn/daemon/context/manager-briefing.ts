import { setTimeout as sleep } from 'node:timers/promises';
import type { RoleConfig } from '@/common/agents/agent-config';
import { ROLE_AGENTS, toDetectorId } from '@/common/agents/agent-ids.pure';
import { taskToPlan } from '@/common/tasks/planning-request.pure';
import { PLAN_AGENT_BUILD_RULES } from '@/common/tasks/planning-rules.pure';
import { detectAgents } from '@/quarn/cli/agent-detector';
import { readAgentUsage } from '@/quarn/cli/agent-usage';
import { agentAvailability } from '@/quarn/daemon/agents/agent-availability';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { matchmakingBlock } from './agent-matchmaking.pure';
import { appTypePlaybook } from './app-type-playbook.pure';
import { fetchProjectAppTypes } from './project-app-types';

/** How long a turn waits for an agent to say how much of its plan is used. A late answer serves the next turn. */
const USAGE_PATIENCE_MS = 1_500;

interface ManagedTurn {
  projectId?: string;
  roles?: readonly RoleConfig[];
  prompt?: string;
  projectChannelId?: string;
}

/** What a manager is told before it plans: who can do the work here, and what finishes it for each kind of app. */
export async function managerBriefing(
  upstream: UpstreamLike,
  { projectId, roles = [], prompt = '', projectChannelId }: ManagedTurn,
) {
  // A channel's manager is given all rules of planning with the message, and whoever plans a task with the request.
  const hasRules = Boolean(projectChannelId || taskToPlan(prompt));
  const [detected, appTypes] = await Promise.all([detectAgents(), fetchProjectAppTypes(upstream, projectId)]);
  const here = new Set(detected.filter(({ installed }) => installed).map(({ id }) => id));
  const installed = ROLE_AGENTS.filter((agent) => here.has(toDetectorId(agent)));
  return {
    orchestration: matchmakingBlock({
      installed,
      availability: agentAvailability(),
      usage: await usageOf([...here]),
      roles: roles.filter(({ role }) => role !== 'pm'),
    }),
    playbook: appTypePlaybook(appTypes),
    agentRouting: hasRules ? undefined : PLAN_AGENT_BUILD_RULES.map((rule) => `- ${rule}`).join('\n'),
  };
}

async function usageOf(agents: readonly string[]) {
  const inTime = agents.map(async (id) => {
    const usage = await Promise.race([
      readAgentUsage(id),
      sleep(USAGE_PATIENCE_MS, undefined, { ref: false }),
    ]);
    return [id, usage] as const;
  });
  return Object.fromEntries(await Promise.all(inTime));
}
