import { type CommandShell, quotedFor } from '@/common/text/shell-quoting.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { ROLE_AGENTS } from './agent-ids.pure';
import { AGENT_TOOLS, agentTool } from './tools';
import type { AgentTool } from './tools/agent-tool';

/** The order of agents in every picker, by the ids that detection reports. */
export const AGENT_ORDER = ROLE_AGENTS.map((agent) => AGENT_TOOLS[agent].id);

/** The local coding-agent tools as pages name, install and start them, by the ids that detection reports. */
export const AGENTS: Readonly<Record<string, AgentTool>> = Object.fromEntries(
  Object.values(AGENT_TOOLS).map((tool) => [tool.id, tool]),
);

/** The tool that has to be installed for an agent: the included one runs on the program of another. */
export function installedWith(id: string): AgentTool {
  const tool = AGENTS[id]!;
  return tool.runsOn ? AGENT_TOOLS[tool.runsOn] : tool;
}

/** How the hosted agents are called on screen. */
export const AGENT_CLOUD_NAME = 'Zeraz Urova';

/** The command that opens an interactive session, with the prompt as one word for the shell in use. */
export function launchWithPrompt(agentId: string, prompt: string, shell: CommandShell = 'posix'): string {
  const launch = AGENTS[agentId]?.launchCmd ?? agentId;
  // There a line break would end the command.
  const text = shell === 'cmd' ? prompt.trim().replace(/\s*\n\s*/g, ' ') : prompt.trim();
  return text === '' ? launch : `${launch} ${quotedFor[shell](text)}`;
}

/** Name of an agent by the id a team stores (`claude_code`) or detection reports; else the id itself. */
export const roleAgentName = (agentId: string): string => agentTool(agentId)?.name ?? agentId;

/** The short product name on task cards. */
export function agentProductName(agentId: string): string {
  const tool = agentTool(agentId);
  return tool ? (tool.productName ?? tool.name) : titleCase(agentId.replace(/[_-]+/g, ' '));
}
