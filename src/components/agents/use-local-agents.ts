'use client';

import { useCallback, useMemo } from 'react';
import { toast } from 'sonner';
import { AGENTS, roleAgentName } from '@/common/agents/agent-catalogue';
import { toDetectorId } from '@/common/agents/agent-ids.pure';
import type { AgentModelOption } from '@/common/agents/detection';
import { openExternalUrl } from '@/src/components/common/open-links';
import { modelsFor } from '@/src/constants/model-options';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { announceAgentSetupChanged } from './use-default-model';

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
}

export function useLocalAgents({ enabled = true }: { enabled?: boolean } = {}) {
  const { data, reload } = useQuarnFetch<Answer>('/local-agents', { enabled });
  return useMemo(() => {
    const agents = data?.agents ?? [];
    return {
      /** Until then nothing is known, which isn't the same as "none". */
      resolved: data !== null,
      get: (agentId: string) => agents.find((agent) => agent.agentId === agentId),
      connected: agents.filter(isConnected),
      defaultAgent: data?.defaultAgent ?? null,
      hasConnectedAgent: data?.hasConnectedAgent ?? false,
      refresh: reload,
    };
  }, [data, reload]);
}

/** The models that an agent's tool reports here; until it has, or where it can't, the ones known of it. */
export function useAgentModels(
  agentId: string | null | undefined,
  enabled = true,
): { models: readonly AgentModelOption[]; loading: boolean } {
  const path = agentId ? `/local-agents/${encodeURIComponent(agentId)}/models` : null;
  const { data, loading } = useQuarnFetch<{ models: AgentModelOption[] | null }>(path, { enabled });
  const models = data?.models?.length ? data.models : agentId && !loading ? modelsFor(agentId) : [];
  return { models, loading };
}

/**
 * Brings an agent one step further: an installed one is connected to the account with one press, the others
 * need a command of their own tool, which is said and can be copied.
 */
export function useAgentSetup(): (agent: LocalAgent | undefined, agentId: string) => Promise<boolean> {
  const call = useQuarnAction();
  return useCallback(
    async (agent, agentId) => {
      const name = roleAgentName(agentId);
      const entry = AGENTS[toDetectorId(agentId)];
      const command = agent?.installed ? entry?.loginCmd : entry?.installHint;
      if (!agent?.installed || (agent.authed === false && command)) {
        toast.info(agent?.installed ? `Sign in to ${name} first` : `${name} isn’t installed yet`, {
          description: `Run in a terminal: ${command}`,
          action: { label: 'Open guide', onClick: () => openExternalUrl(entry?.installUrl) },
        });
        return false;
      }
      const path = `/local-agents/${encodeURIComponent(agentId)}/connect`;
      const reply = await call({ path, method: 'POST', body: {} });
      if (reply.ok) {
        toast.success(`${name} is connected`);
        announceAgentSetupChanged();
      } else toast.error(reply.error?.message || `${name} couldn’t be connected. Try again.`);
      return reply.ok;
    },
    [call],
  );
}
