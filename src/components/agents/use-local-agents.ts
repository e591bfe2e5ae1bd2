'use client';

import { useMemo } from 'react';
import {
  type AgentDetection,
  type AgentModelOption,
  type LocalAgent,
  NO_MODELS,
} from '@/common/agents/detection';
import { to } from '@/common/daemon/routes';
import { modelsFor } from '@/src/constants/model-options';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { useSharedRead } from '@/src/quarn-client/shared-read';
import { useQuarnAvailable, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** It can take work: it is here and signed in, whether or not the account was ever told of it. */
export const isAgentReady = (agent: LocalAgent | undefined): boolean => agent?.usable ?? false;

export function useLocalAgents({ enabled = true }: { enabled?: boolean } = {}) {
  const { data } = useQuarnFetch('/local-agents', { enabled });
  return useMemo(() => {
    const agents = data?.agents ?? [];
    return {
      /** Until then nothing is known, which isn't the same as "none". */
      resolved: data !== null,
      get: (agentId: string) => agents.find((agent) => agent.agentId === agentId),
      connected: agents.filter(isAgentReady),
      defaultAgent: data?.defaultAgent ?? null,
      hasConnectedAgent: data?.hasConnectedAgent ?? false,
    };
  }, [data]);
}

/** The agent tools of this computer. Each reading looks for them anew. */
export function useDetectedAgents() {
  const available = useQuarnAvailable();
  return useSharedRead<AgentDetection[]>(
    available ? 'detected agents' : null,
    async () => (await quarnApi()?.detectAgents()) ?? [],
    { about: { kind: 'agent-tools' } },
  );
}

/** The models that an agent's tool reports here; until it has, or where it can't, the ones known of it. */
export function useAgentModels(
  agentId: string | null | undefined,
  enabled = true,
): { models: readonly AgentModelOption[]; loading: boolean; isUnread: boolean } {
  const { data, error, loading, refreshing } = useQuarnFetch(
    agentId && to('/local-agents/:agent/models', { agent: agentId }),
    { enabled },
  );
  const models = data?.models?.length ? data.models : agentId && !loading ? modelsFor(agentId) : [];
  const isUnread = data ? Boolean(data.diagnostic) && data.diagnostic !== NO_MODELS : error !== null;
  // A tool that was just installed is asked again.
  return { models, loading: loading || (refreshing && models.length === 0), isUnread };
}
