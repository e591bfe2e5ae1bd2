'use client';

import { useMemo } from 'react';
import { type AgentModelOption, NO_MODELS } from '@/common/agents/detection';
import { modelsFor } from '@/src/constants/model-options';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** One agent tool, as this computer has it and the account knows it. */
export interface LocalAgent {
  /** As teams store it: `claude_code`. */
  agentId: string;
  /** As detection reports it: `claude`. */
  id: string;
  /** "connected": the account works with it. */
  status: string;
  installed: boolean;
  authed: boolean | 'unknown';
  version?: string | null;
}

/** It can take work: it is here and signed in, whether or not the account was ever told of it. */
export const isConnected = (agent: LocalAgent | undefined): boolean =>
  Boolean(agent?.installed && (agent.status === 'connected' || agent.authed !== false));

interface Answer {
  agents: LocalAgent[];
  hasConnectedAgent: boolean;
  defaultAgent: string | null;
  /** The account couldn't be asked: what it is connected with isn't known. */
  registryUnavailable?: boolean;
}

export function useLocalAgents({ enabled = true }: { enabled?: boolean } = {}) {
  const { data, reload } = useQuarnFetch<Answer>('/local-agents', { enabled });
  return useMemo(() => {
    const agents = data?.agents ?? [];
    return {
      /** Until then nothing is known, which isn't the same as "none". */
      resolved: data !== null,
      accountKnown: data !== null && !data.registryUnavailable,
      get: (agentId: string) => agents.find((agent) => agent.agentId === agentId),
      connected: agents.filter(isConnected),
      defaultAgent: data?.defaultAgent ?? null,
      hasConnectedAgent: data?.hasConnectedAgent ?? false,
      refresh: reload,
    };
  }, [data, reload]);
}

interface AgentModels {
  models: AgentModelOption[] | null;
  /** Why there are none. */
  diagnostic?: string | null;
}

/** The models that an agent's tool reports here; until it has, or where it can't, the ones known of it. */
export function useAgentModels(
  agentId: string | null | undefined,
  enabled = true,
): { models: readonly AgentModelOption[]; loading: boolean; isUnread: boolean } {
  const path = agentId ? `/local-agents/${encodeURIComponent(agentId)}/models` : null;
  const { data, error, loading } = useQuarnFetch<AgentModels>(path, { enabled });
  const models = data?.models?.length ? data.models : agentId && !loading ? modelsFor(agentId) : [];
  const isUnread = data ? Boolean(data.diagnostic) && data.diagnostic !== NO_MODELS : error !== null;
  return { models, loading, isUnread };
}
