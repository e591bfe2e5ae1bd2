import type { AgentConfig } from '@/common/agents/agent-config';
import { isManagedAgent, type RoleAgent } from '@/common/agents/agent-ids.pure';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import { type ModelChoice, withMainAgent } from './own-team.pure';
import { announceAgentSetupChanged } from './use-default-model';

type Call = <T>(request: ApiFetchRequest) => Promise<ApiFetchResult<T>>;

/** Tells the account that it works with an agent. Which one it is and how it runs is all that leaves this computer. */
export async function connectToAccount(
  call: Call,
  agent: RoleAgent,
  choice: ModelChoice = {},
): Promise<{ ok: true } | { ok: false; reason: string }> {
  const path = `/local-agents/${encodeURIComponent(agent)}/connect`;
  const reply = await call({ path, method: 'POST', body: choice });
  if (reply.ok) announceAgentSetupChanged();
  return reply.ok ? { ok: true } : { ok: false, reason: reply.error.message };
}

/** Brimlet lends its own agent the models, and may have none on offer: new work couldn't run on it then. */
export async function hasModels(call: Call, agent: RoleAgent): Promise<boolean> {
  if (!isManagedAgent(agent)) return true;
  const { data } = await call<{ models: unknown[] | null }>({ path: `/local-agents/${agent}/models` });
  return Boolean(data?.models?.length);
}

/** Has new work run on an agent. Answers whether it does now: nothing is written over a team that can't be read. */
export async function makeDefaultAgent(
  call: Call,
  agent: RoleAgent,
  choice: ModelChoice = {},
): Promise<boolean> {
  const stored = await call<AgentConfig>({ path: '/agent-config' });
  if (!stored.ok) return false;
  const body = withMainAgent(stored.data, agent, choice);
  const { ok } = await call({ path: '/agent-config', method: 'PUT', body });
  if (ok) announceAgentSetupChanged();
  return ok;
}
