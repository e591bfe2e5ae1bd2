import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { normalizeConfig } from '@/quarn/daemon/context/agent-config.pure';
import { readTeam } from '@/quarn/daemon/context/stored-team';
import type { RunnerContext } from './plan-context';

/**
 * The team as it is saved for the project. It rejects when that can't be read: running the owner's work on a model that
 * nobody assigned is worse than asking for another try.
 */
export async function taskRunnerContext(
  upstream: UpstreamLike,
  projectId: string,
  ask: (read: () => Promise<UpstreamResult>) => Promise<UpstreamResult> = (read) => read(),
): Promise<RunnerContext> {
  const answer = await ask(() => readTeam(upstream, projectId));
  if (!answer.ok) throw new Error("Unable to read the project's agent assignments. Please retry.");
  return { team: normalizeConfig(answer.data) };
}
