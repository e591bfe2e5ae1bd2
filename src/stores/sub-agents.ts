import { create } from 'zustand';
import type { SubAgentCopy } from '@/common/records/hosted-agent';
import { listCoreApiSubAgents } from '@/src/actions/agents';
import { useProjectStore } from './project';

interface SubAgentState {
  agentMap: Record<string, SubAgentCopy>;
  /** From what is known now; asks the cloud in the background when nothing was read yet. */
  getAgent: (id: string) => SubAgentCopy | undefined;
  loadAgents: () => Promise<void>;
  clearAgents: () => void;
}

const RETRY_MS = 15_000;
/** The project whose agents are known, or on their way. */
let loaded = '';

/** Names and pictures of the user's own cloud agents. */
export const useSubAgentStore = create<SubAgentState>()((set, get) => ({
  agentMap: {},

  getAgent(id) {
    void get().loadAgents();
    return get().agentMap[id];
  },

  async loadAgents() {
    const projectId = useProjectStore.getState().id;
    if (!projectId || loaded === projectId) return;
    loaded = projectId;
    const answer = await listCoreApiSubAgents(projectId).catch(() => null);
    if (loaded !== projectId) return;
    if (!answer?.success) {
      // Whoever asks later tries again.
      setTimeout(() => {
        if (loaded === projectId) loaded = '';
      }, RETRY_MS);
      return;
    }
    set({ agentMap: Object.fromEntries(answer.data.map((agent) => [agent.id, agent])) });
  },

  clearAgents() {
    loaded = '';
    set({ agentMap: {} });
  },
}));
