import { AGENT_TOOLS, agentTool, offeredAgent } from './tools';
import { type DetectorId, ROLE_AGENTS, type RoleAgent } from './tools/agent-tool';

/**
 * Two vocabularies name the same agent tools. Detection, usage and installing speak of `claude`;
 * the team configuration and the backend store `claude_code`. All other ids are the same in both.
 * Translate where the two meet, never in between.
 */
export { type DetectorId, ROLE_AGENTS, type RoleAgent } from './tools/agent-tool';

/** Who takes a step when neither of the teammate's own agents can. */
export const AUTO_BACKUP_ORDER: readonly RoleAgent[] = ROLE_AGENTS.toSorted(
  (a, b) => AGENT_TOOLS[a].backupPlace - AGENT_TOOLS[b].backupPlace,
);

export function isRoleAgent(id: unknown): id is RoleAgent {
  return (ROLE_AGENTS as readonly unknown[]).includes(id);
}

/** Unknown ids come back unchanged: whoever looks them up finds nothing and says so. */
export function toDetectorId(agent: RoleAgent): DetectorId;
export function toDetectorId(agent: string): string;
export function toDetectorId(agent: string): string {
  return isRoleAgent(agent) ? AGENT_TOOLS[agent].id : agent;
}

/** Old records without an id, and ids this build doesn't offer, such as a tool that was switched off, mean Claude Code. */
export const toRoleAgent = (id: string | null | undefined): RoleAgent => offeredAgent(id) ?? 'claude_code';

/** Runs on models that Brimlet lends, at the cost of the account's credit. */
export const isManagedAgent = (id: string | null | undefined): boolean => agentTool(id)?.managed === true;

/** The main agent to propose to someone who hasn't chosen one. Being signed out doesn't rule a tool out. */
export function defaultMainAgent(
  detected: readonly { id: string; installed: boolean }[] | null | undefined,
): RoleAgent | null {
  const installed = new Set(detected?.filter((agent) => agent.installed).map((agent) => agent.id));
  return ROLE_AGENTS.find((agent) => !isManagedAgent(agent) && installed.has(toDetectorId(agent))) ?? null;
}

export const newRoleId = () => `role_${randomSuffix()}`;
/** The id of a catalogue role that nobody has saved yet: whoever saves it first gives it the same one. */
export const catalogueRoleId = (role: string) => `role_${role}`;
export const newMcpId = () => `mcp_${randomSuffix()}`;

const randomSuffix = () => Math.random().toString(36).slice(2, 10);
