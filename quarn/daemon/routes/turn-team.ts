import type { AgentConfig } from '@/common/agents/agent-config';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { normalizeConfig } from '@/quarn/daemon/context/agent-config.pure';
import { taskRunnerAvailability } from '@/quarn/daemon/context/agents-here';
import { readTeam } from '@/quarn/daemon/context/stored-team';
import { agentsNamed, type Wanted, type WhoRuns, whoRuns } from '@/quarn/daemon/context/who-runs.pure';

/** A project's team for a turn, which starts without a team rather than not at all. */
export async function teamOf(upstream: UpstreamLike, projectId?: string): Promise<AgentConfig> {
  const answer = await readTeam(upstream, projectId).catch(() => undefined);
  return normalizeConfig(answer?.ok ? answer.data : undefined);
}

/** Who takes a turn, of the agents that are on this computer now. */
export const whoTakes = async (team: AgentConfig, wanted: Wanted): Promise<WhoRuns> =>
  whoRuns(team, await taskRunnerAvailability(agentsNamed(team, [wanted.agentType])), wanted);
