import { type DetectorId, isRoleAgent, ROLE_AGENTS, toDetectorId } from '@/common/agents/agent-ids.pure';
import { detectAgent, detectAgents } from '@/quarn/cli/agent-detector';
import { agentAvailability } from '@/quarn/daemon/agents/agent-availability';
import type { AgentsHere } from './who-runs.pure';

/**
 * Which agents can take work here. A list says "missing" of a tool that is slow to answer; work must not pass over the
 * agents it is meant for on such grounds, so those that are `named` are waited for, and all of them where a team names
 * nobody. When nothing can be found out, everything counts as being there.
 */
export async function taskRunnerAvailability(
  named?: readonly (string | null | undefined)[],
): Promise<AgentsHere> {
  const detected = await detectAgents().catch(() => undefined);
  const here =
    detected && new Set(detected.filter(({ installed }) => installed).map(({ id }) => id as string));
  if (here) {
    const meant = named?.some(isRoleAgent) ? named : ROLE_AGENTS;
    const waitedFor = named ? meant.filter(isRoleAgent) : [];
    const missing = new Set(waitedFor.map((agent) => toDetectorId(agent)));
    for (const id of here) missing.delete(id as DetectorId);
    for (const agent of await Promise.all([...missing].map((id) => detectAgent(id))))
      if (agent?.installed) here.add(agent.id);
  }
  const resting = new Set(
    agentAvailability().flatMap(({ agentId, state }) => (state === 'resting' ? [toDetectorId(agentId)] : [])),
  );
  return {
    installed: (agent) => here?.has(toDetectorId(agent)) ?? true,
    resting: (agent) => resting.has(toDetectorId(agent)),
  };
}
