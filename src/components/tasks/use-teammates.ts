'use client';

import { useMemo } from 'react';
import type { AgentConfig, RoleConfig } from '@/common/agents/agent-config';
import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import { ROLES } from '@/common/tasks/roles.pure';
import { useDefaultComputerAgent } from '@/src/components/agents/use-default-model';
import type { CloudAgent, Teammates } from '@/src/components/composer/send-target.pure';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * Who can be addressed in a project: its teammates on this computer, and where `hosted` says that they answer there,
 * the account's hosted employees.
 */
export function useTeammates(
  projectId: string,
  config: AgentConfig | null,
  { hosted = false }: { hosted?: boolean } = {},
): Teammates {
  const { data } = useQuarnFetch<CloudAgent[]>(hosted ? '/agent-cloud' : null, {
    query: { project_id: projectId },
  });
  const { agent } = useDefaultComputerAgent();
  const mainAgent = config?.mainAgent ?? agent;
  return useMemo(
    () => ({
      roles: config?.roles.some(({ role }) => role !== 'pm') ? config.roles : everyRole(mainAgent),
      cloudAgents: Array.isArray(data) ? data : [],
    }),
    [config, data, mainAgent],
  );
}

/** A project whose team nobody put together has every teammate, all on the agent that works for the manager. */
const everyRole = (mainAgent: string | null | undefined): RoleConfig[] =>
  ROLES.filter(({ id }) => id !== 'pm').map(({ id }) => ({
    id,
    role: id,
    enabled: true,
    agent: toRoleAgent(mainAgent || 'claude_code'),
    backupAgent: null,
  }));
