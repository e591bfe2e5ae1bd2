'use client';

import { useCallback, useMemo, useState } from 'react';
import type { AgentConfig, RoleConfig } from '@/common/agents/agent-config';
import { newRoleId, type RoleAgent, toRoleAgent } from '@/common/agents/agent-ids.pure';
import { useResolvedAgents } from '@/src/components/agents/use-default-model';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

const DEFAULT_AGENT = 'claude_code';

export interface RunOnChange {
  agentType?: string | null;
  model?: string | null;
  effort?: string | null;
}

const isManager = ({ role }: RoleConfig) => role === 'pm';

/** The manager's card with a change on it. Another agent starts from its own defaults. */
export function withManagerRunOn(config: AgentConfig, change: RunOnChange): AgentConfig {
  const manager: RoleConfig = config.roles.find(isManager) ?? {
    id: newRoleId(),
    role: 'pm',
    agent: config.mainAgent ?? 'claude_code',
    backupAgent: null,
    enabled: true,
  };
  const agent: RoleAgent = change.agentType ? toRoleAgent(change.agentType) : manager.agent;
  const keeps = agent === manager.agent;
  const next: RoleConfig = {
    ...manager,
    agent,
    model: (change.model ?? (keeps ? manager.model : undefined)) || undefined,
    effort: (change.effort ?? (keeps ? manager.effort : undefined)) || undefined,
  };
  const others = config.roles.filter((role) => !isManager(role));
  return { ...config, roles: [next, ...others] };
}

/** What the project's manager runs on, and the choice of it: shown at once, saved for the whole project. */
export function usePmRunOn(projectId: string | null | undefined) {
  const call = useQuarnAction();
  const { data, loading, error, reload } = useQuarnFetch<AgentConfig>(projectId ? '/agent-config' : null, {
    query: { projectId },
  });
  const { data: here } = useResolvedAgents();
  const [override, setOverride] = useState<{ projectId: string; config: AgentConfig } | null>(null);
  const own = override?.projectId === projectId ? override?.config : undefined;
  const config = own ?? data;

  const setControl = useCallback(
    async (change: RunOnChange) => {
      if (!projectId || !config) return;
      const next = withManagerRunOn(config, change);
      setOverride({ projectId, config: next });
      const { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig, roles } = next;
      await call({
        path: '/agent-config',
        method: 'PUT',
        query: { projectId },
        body: { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig, roles },
      });
      reload();
    },
    [call, projectId, config, reload],
  );
  const clearOverride = useCallback(() => setOverride(null), []);

  return useMemo(() => {
    const manager = config?.roles.find((role) => isManager(role) && role.enabled);
    const main = config?.mainAgentConfig;
    return {
      // Where nobody chose, the first usable agent of this computer works.
      agentType: manager?.agent ?? config?.mainAgent ?? here?.effectiveMainAgent ?? (config && DEFAULT_AGENT),
      model: (manager ? manager.model : main?.model) ?? null,
      effort: (manager ? manager.effort : main?.effort) ?? null,
      ...{ config: config ?? null, hasOverride: own !== undefined, loading, error },
      ...{ reload, setControl, clearOverride },
    };
  }, [config, here, own, loading, error, reload, setControl, clearOverride]);
}
