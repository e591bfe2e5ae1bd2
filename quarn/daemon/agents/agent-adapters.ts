import { isRoleAgent, type RoleAgent } from '@/common/agents/agent-ids.pure';
import { claudeAdapter } from './adapter-claude';
import { codexAdapter } from './adapter-codex';
import { copilotAdapter } from './adapter-copilot';
import { cursorAdapter } from './adapter-cursor';
import { opencodeAdapter } from './adapter-opencode';
import type { AgentAdapter, AgentCommand } from './adapter-types';

export type * from './adapter-types';

/** Every agent tool that can run a turn on its own, by agent id. */
const ADAPTERS: Readonly<Record<RoleAgent, AgentAdapter>> = {
  claude_code: claudeAdapter,
  codex: codexAdapter,
  opencode: opencodeAdapter,
  // The managed models run on the same program.
  brimlet_code: opencodeAdapter,
  cursor: cursorAdapter,
  copilot: copilotAdapter,
};

/** No id means the default agent; an unknown one has no adapter. */
export const getAdapter = (agentId = 'claude_code'): AgentAdapter | undefined =>
  isRoleAgent(agentId) ? ADAPTERS[agentId] : undefined;

export const supportsStructuredRun = (agentId?: string): boolean => getAdapter(agentId) !== undefined;

export const agentCommands = (agentId?: string): readonly AgentCommand[] =>
  getAdapter(agentId)?.commands ?? [];
