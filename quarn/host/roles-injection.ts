import type { AgentConfig } from '@/common/agents/agent-config';
import { toDetectorId } from '@/common/agents/agent-ids.pure';
import type { InjectRolesResult } from '@/common/channels/quarn';
import { isRecord } from '@/common/daemon/json.pure';
import { injectRoles } from '@/quarn/cli/teaching-layer';
import type { QuarnDaemon } from '@/quarn/daemon/server/server';

/** The team's configuration as the daemon answers it; null when it can't be read, as before sign-in. */
async function fetchResolvedAgents(daemon: QuarnDaemon | undefined): Promise<AgentConfig | null> {
  try {
    const reply = await daemon?.requestSelf({ path: '/v1/agents' });
    if (!reply?.ok || !reply.text) return null;
    const body: unknown = JSON.parse(reply.text);
    return (isRecord(body) && 'data' in body ? body.data : body) as AgentConfig | null;
  } catch {
    return null;
  }
}

/**
 * Tells the main agent who else is on the team, in its own teaching file. Without a configuration the agent
 * just connected is the main one.
 */
export async function injectRolesIntoMainAgent(
  daemon: QuarnDaemon | undefined,
  { fallbackMain, projectDir }: { fallbackMain?: string; projectDir?: string } = {},
): Promise<InjectRolesResult> {
  const config = await fetchResolvedAgents(daemon);
  const main = config?.mainAgent ? toDetectorId(config.mainAgent) : fallbackMain;
  if (!main) return { ok: false, reason: 'No main agent configured.' };
  const result = injectRoles(main, config?.roles, projectDir);
  return { ok: !result.error, result, ...(result.error && { reason: result.error }) };
}
