import type { McpConnection, RoleConfig, RoleReference } from '@/common/agents/agent-config';
import { type RoleAgent, toRoleAgent } from '@/common/agents/agent-ids.pure';
import { parseArgs } from '@/common/agents/argument-text.pure';
import { agentTool } from '@/common/agents/tools';
import { isSameJson } from '@/common/daemon/json-changes.pure';
import type { TaskRunner } from '@/common/records/project-task';
import type { SkillPacks } from '@/common/workspace/skill-packs';

/** A teammate as the team page holds it. `known`: the catalogue has its role. */
export type TeamMember = RoleConfig & { known: boolean };

export interface TeamGroup {
  key: string;
  label: string;
  members: TeamMember[];
}

const packOf = (role: string, packs: SkillPacks | undefined) =>
  packs && Object.hasOwn(packs, role) ? packs[role]! : [];

/** Everybody the catalogue knows, as saved or as they would start, then those it doesn't. */
export function buildTeam(
  catalogue: readonly { id: string }[],
  saved: readonly RoleConfig[],
  idFor: (role: string) => string,
  packs?: SkillPacks,
  /** What the manager runs on now, who also does the work of those nobody set up. */
  manager?: TaskRunner,
): TeamMember[] {
  const byRole = new Map(saved.map((member) => [member.role, member]));
  const ids = new Set(catalogue.map(({ id }) => id));
  const known = catalogue.map(({ id: role }): TeamMember => {
    const member = byRole.get(role);
    if (member) return { ...member, known: true };
    const skills = packOf(role, packs);
    return {
      id: idFor(role),
      role,
      agent: toRoleAgent(manager?.agentType),
      backupAgent: null,
      enabled: true,
      known: true,
      // A saved card is all that the manager goes by; the others take over what it says.
      ...(role === 'pm' && manager?.model && { model: manager.model }),
      ...(role === 'pm' && manager?.effort && { effort: manager.effort }),
      ...(skills.length > 0 && { skills: [...skills] }),
    };
  });
  const others = saved.filter(({ role }) => !ids.has(role)).map((member) => ({ ...member, known: false }));
  return [...known, ...others];
}

export function groupTeam(
  team: readonly TeamMember[],
  familyOf: (role: string) => string | undefined,
  groups: readonly { key: string; label: string }[],
  otherLabel: string,
): TeamGroup[] {
  const families = groups.map((group) => ({
    ...group,
    members: team.filter(({ known, role }) => known && familyOf(role) === group.key),
  }));
  const others = { key: 'other', label: otherLabel, members: team.filter(({ known }) => !known) };
  return [...families, others].filter(({ members }) => members.length > 0);
}

/** Adds what members lack of their role's default skills. */
export const applyPack = (team: readonly TeamMember[], packs: SkillPacks): TeamMember[] =>
  team.map((member) => {
    const missing = packOf(member.role, packs).filter((skill) => !member.skills?.includes(skill));
    return missing.length > 0 ? { ...member, skills: [...(member.skills ?? []), ...missing] } : member;
  });

export const toSaved = (team: readonly TeamMember[]): RoleConfig[] =>
  team.map(({ known, ...member }) => member);

export const isDirty = (team: readonly TeamMember[], saved: readonly RoleConfig[]) =>
  !isSameJson(toSaved(team), saved);

/** How much of a teammate was set up by hand. */
export function settingCount({ instructions, references, skills, mcp, apps, advanced }: TeamMember): number {
  const lists = [references, skills, mcp, apps].reduce((sum, list) => sum + (list?.length ?? 0), 0);
  return (
    lists + (instructions?.trim() ? 1 : 0) + (advanced?.extraArgs?.length ? 1 : 0) + (advanced?.env ? 1 : 0)
  );
}

/** The one agent that everybody runs on; nothing for a small or a mixed team. */
export function vendorSpread(
  team: readonly TeamMember[],
): { agent: RoleAgent; onOne: number; total: number } | null {
  const active = team.filter(({ enabled }) => enabled);
  const [first] = active;
  if (!first || active.length < 3 || active.some(({ agent }) => agent !== first.agent)) return null;
  return { agent: first.agent, onOne: active.length, total: active.length };
}

/** Whether the agent gets a teammate's MCP servers as tools. */
export const wiresMcp = (agent: string) => agentTool(agent)?.takesMcp === true;

/** The entry that the agent's tool is given, with its secrets hidden, or why it is given none. */
export function mcpPreview({ name, transport, command, args, url, env }: McpConnection): string {
  const target = (transport === 'stdio' ? command : url)?.trim();
  if (!target) {
    return `Add a ${transport === 'stdio' ? 'command' : 'URL'} — this server will be skipped.`;
  }
  const hidden = Object.fromEntries(Object.keys(env ?? {}).map((key) => [key, '••••']));
  const entry =
    transport === 'stdio'
      ? {
          command: target,
          ...(args?.length && { args }),
          ...(Object.keys(hidden).length > 0 && { env: hidden }),
        }
      : { type: transport, url: target };
  return JSON.stringify({ [name.trim() || 'unnamed']: entry }, null, 2);
}

/**
 * Guides to a server print the whole line that starts it: program and arguments, which belong into fields of their own.
 * A path may hold spaces itself, so it stays as it is.
 */
export function partedCommand({ command = '', args = [] }: McpConnection) {
  const [program = '', ...rest] = parseArgs(command);
  if (rest.length === 0 || /[\\/]/.test(program)) return undefined;
  return { command: program, args: [...rest, ...args] };
}

export interface EnvRow {
  id: string;
  key: string;
  value: string;
}

export const envToRows = (
  env: Record<string, string> | undefined,
  idFor: (index: number) => string,
): EnvRow[] => Object.entries(env ?? {}).map(([key, value], index) => ({ id: idFor(index), key, value }));

/** A row without a name is still being written and counts for nothing. */
export function rowsToEnv(rows: readonly EnvRow[]): Record<string, string> | undefined {
  const named = rows.flatMap(({ key, value }) => (key.trim() ? [[key.trim(), value] as const] : []));
  return named.length > 0 ? Object.fromEntries(named) : undefined;
}

export const blankReference = (id: string, kind: RoleReference['kind']): RoleReference => ({
  id,
  kind,
  value: '',
});
