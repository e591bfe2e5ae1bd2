import type { AgentConfig, MainAgentSettings, McpConnection, RoleConfig } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { roleIdFor } from '@/common/tasks/roles.pure';

/** The owner's own team, which works wherever a project has none of its own. */

export type ModelChoice = Pick<MainAgentSettings, 'model' | 'effort'>;

/** Who the manager is, told and given stays; a model goes only with the tool that it was chosen for. */
const settingsFor = (settings: MainAgentSettings | undefined, choice: ModelChoice): MainAgentSettings => ({
  ...settings,
  model: choice.model,
  effort: choice.effort,
});

/** The team with another main tool. Whoever stood in for it so far and leads now can't be its own backup. */
export function withMainAgent(team: AgentConfig, agent: RoleAgent, choice: ModelChoice = {}): AgentConfig {
  if (agent === team.mainAgent)
    return { ...team, mainAgentConfig: settingsFor(team.mainAgentConfig, choice) };
  const wasBackup = agent === team.backupAgent;
  const known = choice.model || !wasBackup ? choice : (team.backupAgentConfig ?? {});
  return {
    ...team,
    mainAgent: agent,
    mainAgentConfig: settingsFor(team.mainAgentConfig, known),
    ...(wasBackup && {
      backupAgent: team.mainAgent,
      backupAgentConfig: settingsFor(team.backupAgentConfig, team.mainAgentConfig ?? {}),
    }),
  };
}

export function withBackupAgent(team: AgentConfig, agent: RoleAgent | null): AgentConfig {
  if (agent === team.backupAgent) return team;
  return { ...team, backupAgent: agent, backupAgentConfig: settingsFor(team.backupAgentConfig, {}) };
}

const said = (text: string | undefined) => text?.trim() || undefined;
const some = <T>(list: T[] | undefined) => (list?.length ? list : undefined);

/** A server without a name is still being written. */
const savedServers = (servers: McpConnection[] | undefined) =>
  some(
    servers?.flatMap((server) => {
      const { name, command, args, url } = server;
      if (!name.trim()) return [];
      return { ...server, name: name.trim(), command: said(command), args: some(args), url: said(url) };
    }),
  );

function savedSettings(settings: MainAgentSettings | undefined): MainAgentSettings | undefined {
  const saved: MainAgentSettings = {
    ...settings,
    instructions: said(settings?.instructions),
    model: said(settings?.model),
    displayName: said(settings?.displayName),
    mcp: savedServers(settings?.mcp),
    skills: some(settings?.skills?.filter(Boolean)),
  };
  return Object.values(saved).some((value) => value !== undefined) ? saved : undefined;
}

const savedRole = (role: RoleConfig): RoleConfig => ({
  ...role,
  role: role.role.trim(),
  instructions: said(role.instructions),
  model: said(role.model),
  backupModel: said(role.backupModel),
  mcp: savedServers(role.mcp),
  skills: some(role.skills?.filter(Boolean)),
  // Absent, it may use every connected app; an empty list would take them all away.
  apps: role.apps?.map((app) => app.trim()).filter(Boolean),
});

const isEmpty = (value: unknown) =>
  value === undefined || value === '' || (Array.isArray(value) && value.length === 0);

/** An empty choice of apps says something: none of them. */
function filled<T extends object>(settings: T): Partial<T> {
  const kept = Object.entries(settings).filter(([key, value]) => key === 'apps' || !isEmpty(value));
  return Object.fromEntries(kept) as Partial<T>;
}

const filledSettings = (settings: MainAgentSettings | undefined) => {
  const kept = filled(settings ?? {});
  return Object.keys(kept).length > 0 ? kept : undefined;
};

/** What was filled in and emptied again is no change. */
export const withoutEmpty = (team: AgentConfig): AgentConfig => ({
  ...team,
  mainAgentConfig: filledSettings(team.mainAgentConfig),
  backupAgentConfig: filledSettings(team.backupAgentConfig),
  roles: team.roles.map((role) => ({ ...(filled(role) as RoleConfig), role: role.role })),
});

/** The team as it is stored: without what was only begun. */
export const toStored = (team: AgentConfig): AgentConfig => ({
  mainAgent: team.mainAgent,
  backupAgent: team.backupAgent,
  mainAgentConfig: savedSettings(team.mainAgentConfig),
  backupAgentConfig: savedSettings(team.backupAgentConfig),
  roles: team.roles.filter(({ role }) => role.trim()).map(savedRole),
});

/** Whether somebody set it up beyond the choice of its tool. */
export const isCustomized = (settings: MainAgentSettings | RoleConfig | undefined): boolean =>
  Boolean(
    settings &&
      (said(settings.instructions) ||
        said(settings.model) ||
        settings.mcp?.length ||
        settings.skills?.length ||
        ('displayName' in settings && said(settings.displayName)) ||
        ('apps' in settings && settings.apps)),
  );

/** The manager can't call it yet, and it is worth more than to be left out. */
export const needsName = (role: RoleConfig): boolean =>
  !role.role.trim() && (isCustomized(role) || Boolean(role.references?.length));

/** A name that somebody has just given to a second subagent: the manager would only ever reach the first of them. */
export function sharedName(roles: readonly RoleConfig[], before: readonly RoleConfig[]): string | undefined {
  const callOf = ({ role }: RoleConfig) => roleIdFor(role).trim().toLowerCase();
  const isNew = ({ id, role }: RoleConfig) => !before.some((known) => known.id === id && known.role === role);
  const isTaken = (card: RoleConfig) =>
    roles.some((other) => other !== card && callOf(other) === callOf(card));
  return roles.findLast((card) => callOf(card) && isNew(card) && isTaken(card))?.role.trim();
}
