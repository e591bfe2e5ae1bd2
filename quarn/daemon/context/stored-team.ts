import type { AgentConfig } from '@/common/agents/agent-config';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { protectSettings } from '@/quarn/daemon/server/redact.pure';
import { normalizeConfig } from './agent-config.pure';

/** A project's team as it is stored; without a project the user's own, which new projects start from. */
export async function readTeam(upstream: UpstreamLike, projectId?: string): Promise<UpstreamResult> {
  const query = { projectId: projectId?.trim() || undefined };
  const answer = await upstream.call({ path: '/agent-config', query });
  if (answer.ok) protectKeys(normalizeConfig(answer.data));
  return answer;
}

/** Its agents work with keys that their owner gave them, for tool servers and for themselves, and may come to speak of them. */
function protectKeys({ mainAgentConfig, backupAgentConfig, roles }: AgentConfig): void {
  const servers = [mainAgentConfig, backupAgentConfig, ...roles].flatMap((agent) => agent?.mcp ?? []);
  const environments = [...servers.map(({ env }) => env), ...roles.map(({ advanced }) => advanced?.env)];
  for (const env of environments)
    protectSettings(Object.entries(env ?? {}).map(([key, value]) => ({ key, value: String(value) })));
}
