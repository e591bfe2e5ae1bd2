'use client';

import { useMemo } from 'react';
import type { RoleConfig } from '@/common/agents/agent-config';
import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import { HostedAgent } from '@/common/records/hosted-agent';
import { listOf } from '@/common/records/schema';
import { ROLES } from '@/common/tasks/roles.pure';
import type { Teammates } from '@/src/components/composer/send-target.pure';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { usePmRunOn } from './use-pm-run-on';

/**
 * Who can be addressed in a project: its teammates on this computer, and where `hosted` says that they answer there,
 * the account's hosted employees.
 */
export function useTeammates(
  projectId: string,
  { config, agentType }: ReturnType<typeof usePmRunOn>,
  { hosted = false }: { hosted?: boolean } = {},
): Teammates {
  const { data } = useQuarnFetch(hosted && '/agent-cloud', {
    reads: listOf(HostedAgent),
    query: { project_id: projectId },
  });
  return useMemo(
    () => ({
      roles: everybody(config?.roles ?? [], agentType),
      cloudAgents: data ?? [],
    }),
    [config, data, agentType],
  );
}

/** Those whom nobody set up are on the team as well, on the agent that works for the manager. */
function everybody(saved: readonly RoleConfig[], agentType: string | null): RoleConfig[] {
  const missing = ROLES.filter(({ id }) => id !== 'pm' && !saved.some(({ role }) => role === id));
  const usual = { enabled: true, agent: toRoleAgent(agentType), backupAgent: null };
  return [...missing.map(({ id }) => ({ id, role: id, ...usual })), ...saved];
}
