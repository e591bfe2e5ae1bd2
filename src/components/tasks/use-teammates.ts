'use client';

import { useMemo } from 'react';
import type { AgentConfig } from '@/common/agents/agent-config';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { CloudAgent, Teammates } from './composer/send-target.pure';

/** Who can be addressed in a project: its teammates on this computer, and the account's hosted employees. */
export function useTeammates(projectId: string, config: AgentConfig | null): Teammates {
  const { data } = useQuarnFetch<CloudAgent[]>('/agent-cloud', { query: { project_id: projectId } });
  return useMemo(
    () => ({ roles: config?.roles ?? [], cloudAgents: Array.isArray(data) ? data : [] }),
    [config, data],
  );
}
