/**
 * Two vocabularies name the same agent tools. Detection, usage and installing speak of `claude`;
 * the team configuration and the backend store `claude_code`. All other ids are the same in both.
 * Translate where the two meet, never in between.
 */

/** The agents a role may run on, in the order pickers list them. */
export const ROLE_AGENTS = ['claude_code', 'codex', 'opencode', 'brimlet_code', 'cursor', 'copilot'] as const;
export type RoleAgent = (typeof ROLE_AGENTS)[number];

export type DetectorId = 'claude' | Exclude<RoleAgent, 'claude_code'>;

/**
 * Who takes a step when neither of the teammate's own agents can. The owner pays a flat price for the
 * first five; `brimlet_code` spends prepaid credit and so is always the last resort.
 */
export const AUTO_BACKUP_ORDER: readonly RoleAgent[] = [
  'claude_code',
  'codex',
  'cursor',
  'copilot',
  'opencode',
  'brimlet_code',
];

const MAIN_AGENT_ORDER: readonly RoleAgent[] = ['claude_code', 'codex', 'opencode', 'cursor', 'copilot'];

export function isRoleAgent(id: unknown): id is RoleAgent {
  return (ROLE_AGENTS as readonly unknown[]).includes(id);
}

/** Unknown ids come back unchanged: whoever looks them up finds nothing and says so. */
export function toDetectorId(agent: RoleAgent): DetectorId;
export function toDetectorId(agent: string): string;
export function toDetectorId(agent: string): string {
  return agent === 'claude_code' ? 'claude' : agent;
}

/** Ids this build doesn't offer, such as a tool that was switched off, run on Claude Code. */
export function toRoleAgent(id: string): RoleAgent {
  return isRoleAgent(id) ? id : 'claude_code';
}

/** The main agent to propose to someone who hasn't chosen one. Being signed out doesn't rule a tool out. */
export function defaultMainAgent(
  detected: readonly { id: string; installed: boolean }[] | null | undefined,
): RoleAgent | null {
  const installed = new Set(detected?.filter((agent) => agent.installed).map((agent) => agent.id));
  return MAIN_AGENT_ORDER.find((agent) => installed.has(toDetectorId(agent))) ?? null;
}

export const newRoleId = () => `role_${randomSuffix()}`;
export const newMcpId = () => `mcp_${randomSuffix()}`;

const randomSuffix = () => Math.random().toString(36).slice(2, 10);
