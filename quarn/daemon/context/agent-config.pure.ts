import type {
  AdvancedSettings,
  AgentConfig,
  MainAgentSettings,
  McpConnection,
  RoleConfig,
  RoleReference,
} from '@/common/agents/agent-config';
import { AUTO_BACKUP_ORDER, isRoleAgent, type RoleAgent, toRoleAgent } from '@/common/agents/agent-ids.pure';
import { isForeignModel } from '@/common/agents/model-ids.pure';
import { anyText, firstText, given, proseIn, recordOf } from '@/common/daemon/json.pure';
import { withChanges } from '@/common/daemon/json-changes.pure';
import { roleIdFor } from '@/common/tasks/roles.pure';

/**
 * The team configuration: read defensively from what the backend stores, and asked who does the work.
 * Repairs (a tool this build doesn't offer, a model of another maker's tool) are never written back, so
 * switching back finds everything as it was.
 */

export function normalizeConfig(raw: unknown): AgentConfig {
  const { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig, roles } = renamed(raw);
  return given({
    mainAgent: offered(mainAgent),
    backupAgent: offered(backupAgent),
    mainAgentConfig: readSettings(mainAgentConfig, mainAgent),
    backupAgentConfig: readSettings(backupAgentConfig, backupAgent),
    roles: Array.isArray(roles) ? withKnownRoles(roles.map(readRole)) : [],
  });
}

/** A subagent called like a teammate of the catalogue is that one, unless the team has them already: each card stays. */
function withKnownRoles(cards: readonly RoleConfig[]): RoleConfig[] {
  const taken = new Set(cards.map(({ role }) => role));
  return cards.map((card) => {
    const role = roleIdFor(card.role);
    if (taken.has(role)) return card;
    taken.add(role);
    return { ...card, role };
  });
}

/** The team to store when somebody saves one that `normalizeConfig` read: what they left as it was stays as stored. */
export function withStoredValues(raw: unknown, saved: Record<string, unknown>): Record<string, unknown> {
  const { mainAgent, backupAgent, mainAgentConfig, backupAgentConfig, roles } = renamed(raw);
  const stored = {
    mainAgent,
    backupAgent,
    mainAgentConfig: mainAgentConfig && renamed(mainAgentConfig),
    backupAgentConfig: backupAgentConfig && renamed(backupAgentConfig),
    roles: Array.isArray(roles) ? roles.map(renamed) : [],
  };
  const joined = withChanges<Record<string, unknown>>(stored, { ...normalizeConfig(raw) }, saved);
  if (!Array.isArray(joined.roles)) return joined;
  const former = new Map(stored.roles.map((card) => [card.id, card]));
  return { ...joined, roles: joined.roles.map((card) => withFormerRoles(card, former.get(card.id))) };
}

function withFormerRoles(card: Record<string, unknown>, before: Record<string, unknown> | undefined) {
  if (isBlank(before?.role) || before?.role === card.role) return card;
  return { ...card, formerRoles: [...new Set([...(textsIn(before?.formerRoles) ?? []), before?.role])] };
}

/** A team without what its tools are started with, where keys can stand anywhere. */
export const withoutKeys = (team: AgentConfig): AgentConfig => ({
  ...team,
  mainAgentConfig: team.mainAgentConfig && keyless(team.mainAgentConfig),
  backupAgentConfig: team.backupAgentConfig && keyless(team.backupAgentConfig),
  roles: team.roles.map(keyless),
});

const keyless = <T extends MainAgentSettings | RoleConfig>(agent: T): T => ({
  ...agent,
  mcp: agent.mcp?.map(({ id, name, transport, enabled }) => ({ id, name, transport, enabled })),
  advanced: undefined,
});

const OLD_NAMES: Readonly<Record<string, string>> = {
  main_agent: 'mainAgent',
  backup_agent: 'backupAgent',
  main_agent_config: 'mainAgentConfig',
  backup_agent_config: 'backupAgentConfig',
  backup_model: 'backupModel',
  avatar_url: 'avatarUrl',
};

const isBlank = (value: unknown) => !value || (typeof value === 'string' && !value.trim());

/** Rows of older versions name some fields otherwise. What has both names is read by the present one. */
function renamed(raw: unknown): Record<string, unknown> {
  const stored = recordOf(raw);
  const present = { ...stored };
  for (const [old, name] of Object.entries(OLD_NAMES)) {
    delete present[old];
    const value = isBlank(stored[name]) ? stored[old] : stored[name];
    if (value) present[name] = value;
  }
  return present;
}

const offered = (agent: unknown): RoleAgent | null => (isRoleAgent(agent) ? agent : null);

/** Models are judged against the tool they were stored for, also when this build doesn't offer it. */
const isForeign = (model: string | undefined, agent: unknown) =>
  isForeignModel(model ?? '', typeof agent === 'string' ? agent : '');

function readSettings(raw: unknown, agent: unknown): MainAgentSettings | undefined {
  const stored = renamed(raw);
  const model = firstText(stored.model);
  const foreign = isForeign(model, agent);
  const settings = given<MainAgentSettings>({
    instructions: proseIn(stored.instructions),
    model: foreign ? undefined : model,
    effort: foreign ? undefined : firstText(stored.effort),
    mcp: readMcp(stored.mcp),
    skills: readSkills(stored.skills),
    displayName: firstText(stored.displayName),
    avatarUrl: readAvatar(stored.avatarUrl),
  });
  return Object.keys(settings).length > 0 ? settings : undefined;
}

function readRole(raw: unknown): RoleConfig {
  const stored = renamed(raw);
  const agent = stored.agent ?? toRoleAgent(null);
  const { backupAgent } = stored;
  const model = firstText(stored.model);
  const backupModel = firstText(stored.backupModel);
  const foreign = isForeign(model, agent);
  return given<RoleConfig>({
    id: String(stored.id ?? ''),
    role: String(stored.role ?? ''),
    formerRoles: textsIn(stored.formerRoles),
    agent: offered(agent) ?? toRoleAgent(null),
    backupAgent: offered(backupAgent),
    instructions: anyText(stored.instructions),
    enabled: stored.enabled !== false,
    model: foreign ? undefined : model,
    backupModel: isForeign(backupModel, backupAgent) ? undefined : backupModel,
    effort: foreign ? undefined : firstText(stored.effort),
    apps: textsIn(stored.apps),
    mcp: readMcp(stored.mcp),
    skills: readSkills(stored.skills),
    references: readReferences(stored.references),
    advanced: readAdvanced(stored.advanced),
    avatarUrl: readAvatar(stored.avatarUrl),
  });
}

const textsIn = (raw: unknown) => (Array.isArray(raw) ? raw.map(String).filter(Boolean) : undefined);

function readMcp(raw: unknown): McpConnection[] | undefined {
  if (!Array.isArray(raw)) return undefined;
  return raw.flatMap((entry) => {
    const stored = recordOf(entry);
    const id = firstText(stored.id);
    const name = firstText(stored.name);
    if (!id || !name) return [];
    const env = recordOf(stored.env);
    return given<McpConnection>({
      id,
      name,
      transport: stored.transport === 'http' || stored.transport === 'sse' ? stored.transport : 'stdio',
      command: anyText(stored.command),
      args: Array.isArray(stored.args) ? stored.args.map(String) : undefined,
      url: anyText(stored.url),
      env: stored.env ? (env as Record<string, string>) : undefined,
      enabled: stored.enabled !== false,
    });
  });
}

const REFERENCE_KINDS = ['folder', 'file', 'url', 'doc'] as const;

function readReferences(raw: unknown): RoleReference[] | undefined {
  if (!Array.isArray(raw)) return undefined;
  const references = raw.flatMap((entry) => {
    const stored = recordOf(entry);
    const value = firstText(stored.value);
    if (!value) return [];
    return given<RoleReference>({
      id: String(stored.id ?? ''),
      kind: REFERENCE_KINDS.find((kind) => kind === stored.kind) ?? 'doc',
      value,
      description: firstText(stored.description),
    });
  });
  return references.length > 0 ? references : undefined;
}

function readAdvanced(raw: unknown): AdvancedSettings | undefined {
  const stored = recordOf(raw);
  const extraArgs = Array.isArray(stored.extraArgs)
    ? stored.extraArgs.map((argument) => String(argument).trim()).filter(Boolean)
    : [];
  const env = Object.entries(recordOf(stored.env)).flatMap(([key, value]) =>
    key.trim() && typeof value === 'string' ? [[key.trim(), value] as const] : [],
  );
  if (extraArgs.length === 0 && env.length === 0) return undefined;
  return {
    ...(extraArgs.length > 0 ? { extraArgs } : {}),
    ...(env.length > 0 ? { env: Object.fromEntries(env) } : {}),
  };
}

function readSkills(raw: unknown): string[] | undefined {
  const skills = Array.isArray(raw) ? raw.map(String).filter(Boolean) : [];
  return skills.length > 0 ? skills : undefined;
}

const MAX_AVATAR = 64_000;
const AVATAR = /^(data:image\/(png|jpeg|webp|gif|svg\+xml);base64,|https:\/\/)/;

const readAvatar = (raw: unknown) =>
  typeof raw === 'string' && raw.length <= MAX_AVATAR && AVATAR.test(raw) ? raw : undefined;

// Who does the work

/** Whom a name means. Steps and messages may have it as their owner wrote it, or as it was when they were written. */
export const teammateCalled = (
  roles: readonly RoleConfig[],
  name: string | null | undefined,
): RoleConfig | undefined =>
  name
    ? (roles.find(({ role }) => role === name) ??
      roles.find(({ role }) => role === roleIdFor(name)) ??
      roles.find(({ formerRoles }) => formerRoles?.includes(name)))
    : undefined;

export type IsInstalled = (agent: RoleAgent) => boolean;

/** The tool that drives the manager here: the configured one is named even when nothing is installed. */
export function resolveEffectiveMain(
  { mainAgent, backupAgent }: Pick<AgentConfig, 'mainAgent' | 'backupAgent'>,
  isInstalled: IsInstalled,
): RoleAgent | null {
  const configured = [mainAgent, backupAgent].filter((agent) => agent !== null);
  return configured.find(isInstalled) ?? configured[0] ?? null;
}

/** The manager's own card; switched off it leaves the manager to the main slot. */
export function pmRole(roles: readonly RoleConfig[]): RoleConfig | undefined {
  const role = roles.find((candidate) => candidate.role === 'pm');
  return role?.enabled ? role : undefined;
}

export interface RunOn {
  agent: RoleAgent | null;
  model?: string;
  effort?: string;
}

/** What a turn of the manager runs on. A stored model goes only with the tool it was stored for. */
export function resolvePmRunOn(
  config: AgentConfig,
  turn: { agentType?: string | null; model?: string | null; effort?: string | null } = {},
): RunOn {
  const row = pmRole(config.roles);
  const agent = turn.agentType ? toRoleAgent(turn.agentType) : (row?.agent ?? config.mainAgent);
  const slot = row ?? (config.mainAgent ? { agent: config.mainAgent, ...config.mainAgentConfig } : undefined);
  const stored = slot && slot.agent === agent ? slot : undefined;
  return { agent, model: turn.model ?? stored?.model, effort: turn.effort ?? stored?.effort };
}

/**
 * What a teammate's step runs on: its own tools, then the order everybody falls back to. A resting tool comes
 * later but never keeps a step from starting; null means that no tool is there at all.
 */
export function resolveEffectiveRoleAgent(
  role: Pick<RoleConfig, 'agent' | 'backupAgent'>,
  isInstalled: IsInstalled,
  { isResting = () => false }: { isResting?: (agent: RoleAgent) => boolean } = {},
): RoleAgent | null {
  const order = [role.agent, role.backupAgent, ...AUTO_BACKUP_ORDER].filter((agent) => agent !== null);
  const usable = [...new Set(order)].filter(isInstalled);
  return usable.find((agent) => !isResting(agent)) ?? usable[0] ?? null;
}
