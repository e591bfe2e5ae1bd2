'use client';

import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { AgentConfig, RoleConfig } from '@/common/agents/agent-config';
import { catalogueRoleId, type RoleAgent, toRoleAgent } from '@/common/agents/agent-ids.pure';
import type { TaskRunner } from '@/common/records/project-task';
import { useResolvedAgents } from '@/src/components/agents/use-default-model';
import { askDaemon } from '@/src/quarn-client/ask-daemon';

const NOBODY: TaskRunner = { agentType: null, model: null, effort: null };

const isManager = ({ role }: RoleConfig) => role === 'pm';

type Runner = Pick<RoleConfig, 'model' | 'effort'> & { agent: RoleAgent };

/** What a choice makes of what was set. Another agent starts from its own defaults. */
function withChange(old: Runner, change: Partial<TaskRunner>): Runner {
  const agent = change.agentType ? toRoleAgent(change.agentType) : old.agent;
  const kept = agent === old.agent ? old : undefined;
  return {
    agent,
    model: (change.model ?? kept?.model) || undefined,
    effort: (change.effort ?? kept?.effort) || undefined,
  };
}

/** The team with another runner for its manager. */
function withManagerRunOn(
  config: AgentConfig,
  change: Partial<TaskRunner>,
  /** What a new card begins with. */
  skills?: readonly string[],
): AgentConfig {
  const card = config.roles.find(isManager);
  const main = toRoleAgent(config.mainAgent);
  // Switched off, their card says nothing: the manager runs on the project's main agent.
  if (card && !card.enabled) {
    const { agent, ...settings } = withChange({ ...config.mainAgentConfig, agent: main }, change);
    return { ...config, mainAgent: agent, mainAgentConfig: { ...config.mainAgentConfig, ...settings } };
  }
  const manager: RoleConfig = card ?? {
    id: catalogueRoleId('pm'),
    role: 'pm',
    agent: main,
    backupAgent: null,
    enabled: true,
    ...(skills && { skills: [...skills] }),
  };
  const others = config.roles.filter((role) => !isManager(role));
  return { ...config, roles: [{ ...manager, ...withChange(manager, change) }, ...others] };
}

/** What was chosen for the manager, where it is kept. */
function managerRunOn({ roles, mainAgent, mainAgentConfig }: AgentConfig): TaskRunner {
  const card = roles.find(isManager);
  const { agent, model, effort } = card?.enabled ? card : { ...mainAgentConfig, agent: mainAgent };
  return { agentType: agent, model: model ?? null, effort: effort ?? null };
}

/**
 * What the project's manager runs on, and the choice of it: shown at once, saved for the whole project. A choice that
 * couldn't be saved is taken back, and says so.
 */
export function usePmRunOn(projectId: string | null | undefined) {
  const { data, loading, error, reload } = useResolvedAgents(projectId ?? null);
  const [chosen, setChosen] = useState<{ projectId: string; change: Partial<TaskRunner> } | null>(null);
  const saving = useRef<Promise<unknown>>(null);
  const own = chosen?.projectId === projectId ? chosen?.change : undefined;
  const config = useMemo(() => {
    return data && own ? withManagerRunOn(data, own) : data;
  }, [data, own]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what was just read has the choice in it
  useEffect(() => {
    if (!saving.current) setChosen(null);
  }, [data]);

  const setControl = useCallback(
    async (change: Partial<TaskRunner>) => {
      if (!projectId) return;
      setChosen({ projectId, change });
      // One after another, each on the team as it is then: others may have changed it since this page read it.
      const save = Promise.resolve(saving.current).then(() => saveRunOn(projectId, change));
      saving.current = save;
      const failure = await save;
      if (saving.current !== save) return;
      saving.current = null;
      if (failure) {
        setChosen(null);
        toast.error('Your choice of agent couldn’t be saved. Choose it again.', { description: failure });
      }
      reload();
    },
    [projectId, reload],
  );

  const clearOverride = useCallback(() => setChosen(null), []);

  return useMemo(() => {
    return {
      ...NOBODY,
      ...(own && config ? managerRunOn(config) : data?.managerRunsOn),
      config,
      hasOverride: own !== undefined,
      note: 'Your choice holds for the whole project.',
      loading,
      error,
      reload,
      setControl,
      clearOverride,
    };
  }, [config, data, own, loading, error, reload, setControl, clearOverride]);
}

/** Answers why it couldn't be saved. */
async function saveRunOn(projectId: string, change: Partial<TaskRunner>): Promise<string | null> {
  const team = { path: '/agent-config', query: { projectId } } as const;
  const stored = await askDaemon(team);
  if (!stored.ok) return stored.error.message;
  const packs = stored.data.roles.some(isManager) ? null : await askDaemon({ path: '/skills/packs' });
  const { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig, roles } = withManagerRunOn(
    stored.data,
    change,
    packs?.data?.roles.pm,
  );
  const body = { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig, roles };
  const saved = await askDaemon({ ...team, method: 'PUT', body });
  return saved.ok ? null : saved.error.message;
}
