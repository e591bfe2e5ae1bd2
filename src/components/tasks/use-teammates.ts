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
      roles: config?.roles.some(({ role }) => role !== 'pm') ? config.roles : everyRole(agentType),
      cloudAgents: data ?? [],
    }),
    [config, data, agentType],
  );
}

/** A project whose team nobody put together has every teammate, all on the agent that works for the manager. */
const everyRole = (agentType: string | null): RoleConfig[] =>
  ROLES.filter(({ id }) => id !== 'pm').map(({ id }) => ({
    id,
    role: id,
    enabled: true,
    agent: toRoleAgent(agentType),
    backupAgent: null,
  }));
