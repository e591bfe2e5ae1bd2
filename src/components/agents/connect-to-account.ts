import { isManagedAgent, type RoleAgent } from '@/common/agents/agent-ids.pure';
import { to } from '@/common/daemon/routes';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { type ModelChoice, withMainAgent } from './own-team.pure';

/** Tells the account that it works with an agent. Which one it is and how it runs is all that leaves this computer. */
export async function connectToAccount(
  agent: RoleAgent,
  choice: ModelChoice = {},
): Promise<{ ok: true } | { ok: false; reason: string }> {
  const path = to('/local-agents/:agent/connect', { agent });
  const reply = await askDaemon({ path, method: 'POST', body: choice });
  return reply.ok ? { ok: true } : { ok: false, reason: reply.error.message };
}

/** Brimlet lends its own agent the models, and may have none on offer: new work couldn't run on it then. */
export async function hasModels(agent: RoleAgent): Promise<boolean> {
  if (!isManagedAgent(agent)) return true;
  const { data } = await askDaemon({ path: to('/local-agents/:agent/models', { agent }) });
  return Boolean(data?.models?.length);
}

/** Has new work run on an agent. Answers whether it does now: nothing is written over a team that can't be read. */
export async function makeDefaultAgent(agent: RoleAgent, choice: ModelChoice = {}): Promise<boolean> {
  const stored = await askDaemon({ path: '/agent-config' });
  if (!stored.ok) return false;
  const body = withMainAgent(stored.data, agent, choice);
  return (await askDaemon({ path: '/agent-config', method: 'PUT', body })).ok;
}
