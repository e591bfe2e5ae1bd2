import { toDetectorId } from '@/common/agents/agent-ids.pure';
import { detectAgents } from '@/quarn/cli/agent-detector';
import { agentAvailability } from '@/quarn/daemon/agents/agent-availability';
import { normalizeConfig, resolvePmRunOn } from '@/quarn/daemon/context/agent-config.pure';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/server/upstream';
import type { RunnerContext } from './plan-context';
import type { AgentTest } from './step-assignment.pure';

/**
 * The team as it is saved for the project. It rejects when that can't be read: running the owner's work on a model that
 * nobody assigned is worse than asking for another try.
 */
export async function taskRunnerContext(
  upstream: UpstreamLike,
  projectId: string,
  ask: (read: () => Promise<UpstreamResult>) => Promise<UpstreamResult> = (read) => read(),
): Promise<RunnerContext> {
  const path = projectId ? `/agent-config?projectId=${encodeURIComponent(projectId)}` : '/agent-config';
  const answer = await ask(() => upstream.call({ path }));
  if (!answer.ok) throw new Error("Unable to read the project's agent assignments. Please retry.");
  const config = normalizeConfig(answer.data);
  const { agent, model, effort } = resolvePmRunOn(config);
  return { agentType: agent ?? 'claude_code', model, effort, roles: config.roles };
}

export interface RunnerAvailability {
  installed: AgentTest;
  resting: AgentTest;
}

/** When it can't be found out what is installed, everything counts as being there. */
export async function taskRunnerAvailability(): Promise<RunnerAvailability> {
  const detected = await detectAgents().catch(() => undefined);
  const here =
    detected && new Set(detected.filter(({ installed }) => installed).map(({ id }) => id as string));
  const resting = new Set(
    agentAvailability().flatMap(({ agentId, state }) => (state === 'resting' ? [toDetectorId(agentId)] : [])),
  );
  return {
    installed: (agent) => here?.has(toDetectorId(agent)) ?? true,
    resting: (agent) => resting.has(toDetectorId(agent)),
  };
}
