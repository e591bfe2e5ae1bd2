import { type AgentTool, ROLE_AGENTS, type RoleAgent } from './agent-tool';
import { brimletCode } from './brimlet-code';
import { claudeCode } from './claude-code';
import { codex } from './codex';
import { copilot } from './copilot';
import { cursor } from './cursor';
import { opencode } from './opencode';

export const AGENT_TOOLS: Readonly<Record<RoleAgent, AgentTool>> = {
  claude_code: claudeCode,
  codex,
  opencode,
  brimlet_code: brimletCode,
  cursor,
  copilot,
};

/** The agent of an id that a team stores or detection reports; nothing for a tool that this build doesn't offer. */
export const offeredAgent = (id: string | null | undefined): RoleAgent | undefined =>
  ROLE_AGENTS.find((agent) => agent === id || AGENT_TOOLS[agent].id === id);

/** Its record. */
export function agentTool(id: string | null | undefined): AgentTool | undefined {
  const agent = offeredAgent(id);
  return agent && AGENT_TOOLS[agent];
}
