import { roleAgentName } from '@/common/agents/agent-catalogue';
import type { AgentConfig, MainAgentSettings, RoleConfig } from '@/common/agents/agent-config';
import {
  defaultMainAgent,
  isRoleAgent,
  ROLE_AGENTS,
  type RoleAgent,
  toDetectorId,
  toRoleAgent,
} from '@/common/agents/agent-ids.pure';
import { isForeignModel } from '@/common/agents/model-ids.pure';
import {
  type IsInstalled,
  pmRole,
  resolveEffectiveRoleAgent,
  resolvePmRunOn,
  teammateCalled,
} from './agent-config.pure';
import { assignmentFor, storedModel } from './step-assignment.pure';

/** The agents of this computer, as far as they can take work. */
export interface AgentsHere {
  installed: IsInstalled;
  /** It has just hit its limit: steps of a plan go to another one, if there is any. */
  resting: IsInstalled;
}

/** A piece of work, and what was chosen for it alone. */
export interface Wanted {
  /** The teammate it is for; the manager when it names none. */
  role?: string | null;
  agentType?: string | null;
  /** An empty text is a choice, too: the tool's own default. */
  model?: string | null;
  effort?: string | null;
  /** Who worked there before, for a team that names nobody. */
  before?: string | null;
  /** A step of a plan; nobody is there who could choose another agent for it. */
  isStep?: boolean;
}

/** Who does it: on which tool, with which model and effort, and who takes over when that fails. */
export interface Runner {
  agentType: RoleAgent;
  model?: string;
  effort?: string;
  backupAgentType?: RoleAgent;
  /** The teammate, with their settings for either tool; for the manager the card of the team page. */
  role?: string;
  roleConfig?: RoleConfig;
  /** The manager's own settings, for the tool that begins and the one that takes over. */
  mainAgentConfig?: MainAgentSettings;
  backupAgentConfig?: MainAgentSettings;
}

/** Nobody can, and why. */
interface Nobody {
  ok: false;
  message: string;
  /** What the owner can do, as part of a sentence. */
  remedy: string;
  /** Whom it is meant for, who isn't here. */
  agentType?: string;
}

export type WhoRuns = { ok: true; runner: Runner } | Nobody;

/**
 * Decides who runs a piece of work, for all that agents do here. What was chosen for it wins, then what the team says,
 * then whoever is installed; a model or an effort only goes with the tool that it was chosen for.
 */
export function whoRuns(team: AgentConfig, here: AgentsHere, wanted: Wanted = {}): WhoRuns {
  if (wanted.isStep) return forStep(team, here, wanted);
  const role = wanted.role === 'pm' ? undefined : wanted.role || undefined;
  const card = teammateCalled(
    team.roles.filter(({ enabled }) => enabled),
    role,
  );
  const who = card
    ? forTeammate(team, card, here, wanted)
    : withCard(forManager(team, here, wanted), role ? undefined : pmRole(team.roles));
  return who.ok ? { ok: true, runner: { ...who.runner, role } } : who;
}

function forManager(team: AgentConfig, here: AgentsHere, wanted: Wanted): WhoRuns {
  const { agent, model, effort } = resolvePmRunOn(team, wanted);
  const first = agent ?? whoeverIsHere(here, wanted.before);
  if (!first) return nobody();
  const card = pmRole(team.roles);
  const backup = installedBackup(first, [card?.backupAgent, team.backupAgent], here);
  if (!here.installed(first) && !backup) return nobody(first);

  const isBusy = (one: RoleAgent) => wanted.isStep === true && here.resting(one);
  const mustYield = backup && (!here.installed(first) || (isBusy(first) && !isBusy(backup)));
  // A tool that was chosen for this very work is replaced by the turn itself, which says so.
  if (mustYield && !wanted.agentType) {
    const stored = backup === card?.backupAgent ? { model: card.backupModel } : team.backupAgentConfig;
    return runsOn(backup, stored, { mainAgentConfig: managerSettings(team, backup) });
  }
  return runsOn(
    first,
    { model, effort },
    {
      backupAgentType: backup,
      mainAgentConfig: managerSettings(team, first),
      backupAgentConfig: backup && { ...managerSettings(team, backup), ...backupRunsOn(team, backup) },
    },
  );
}

/**
 * What the manager is told and given holds on any tool, unless the backup has something of its own. Which model it runs on
 * is decided here.
 */
function managerSettings(team: AgentConfig, agent: RoleAgent): MainAgentSettings | undefined {
  const isBackup = agent === team.backupAgent && agent !== team.mainAgent;
  const settings = { ...team.mainAgentConfig, ...(isBackup && team.backupAgentConfig) };
  return { ...settings, model: undefined, effort: undefined };
}

function backupRunsOn(
  { backupAgent, backupAgentConfig }: AgentConfig,
  agent: RoleAgent,
): Pick<MainAgentSettings, 'model' | 'effort'> {
  const { model, effort } = (agent === backupAgent && backupAgentConfig) || {};
  return { model, effort };
}

/** The agents that work may be meant for; it must be certain whether they are here. */
export const agentsNamed = (
  { mainAgent, backupAgent, roles }: AgentConfig,
  chosen: readonly (string | null | undefined)[] = [],
) => [mainAgent, backupAgent, ...roles.flatMap((role) => [role.agent, role.backupAgent]), ...chosen];

/** Where the team names nobody. */
function whoeverIsHere({ installed }: AgentsHere, before: string | null | undefined): RoleAgent | null {
  if (isRoleAgent(before) && installed(before)) return before;
  return defaultMainAgent(
    ROLE_AGENTS.map((agent) => ({ id: toDetectorId(agent), installed: installed(agent) })),
  );
}

function forTeammate(team: AgentConfig, card: RoleConfig, here: AgentsHere, wanted: Wanted): WhoRuns {
  const asked = wanted.agentType ? toRoleAgent(wanted.agentType) : card.agent;
  // Pages name the teammate's own tool along with the teammate: that is no choice.
  const agent = asked === card.agent ? resolveEffectiveRoleAgent(card, here.installed) : asked;
  if (!agent) return nobody();
  const backup = installedBackup(agent, [card.backupAgent, team.backupAgent], here);
  if (!here.installed(agent) && !backup) return nobody(agent);
  const chosen = agent === asked ? wanted : {};
  const model = chosen.model ?? storedModel(card, agent);
  const effort = chosen.effort ?? (agent === card.agent ? card.effort : undefined);
  return withCard(runsOn(agent, { model, effort }, { backupAgentType: backup }), card);
}

/** Steps without a tool of their own run on the manager's. */
function forStep(team: AgentConfig, here: AgentsHere, wanted: Wanted): WhoRuns {
  const { role = null, agentType = null, model = null, effort = null } = wanted;
  const manager = forManager(team, here, { isStep: true });
  const assigned = assignmentFor(
    { role, override: { agentType, model, effort } },
    { ...(manager.ok && manager.runner), roles: team.roles },
    here.installed,
    here.resting,
  );
  const { agentType: agent, roleConfig: card } = assigned;
  if (!agent) return manager.ok ? nobody() : manager;
  if (!isRoleAgent(agent) || !here.installed(agent)) return nobody(agent);
  const isManagers = !agentType && !card && manager.ok;
  const { backupAgentType } = (isManagers && manager.runner) || {};
  // The manager's own words are not for steps, on no tool.
  const backupAgentConfig = backupAgentType && backupRunsOn(team, backupAgentType);
  const backup = card ? installedBackup(agent, [card.backupAgent], here) : backupAgentType;
  return withCard(runsOn(agent, assigned, { backupAgentType: backup, backupAgentConfig }), card);
}

const installedBackup = (
  agent: RoleAgent,
  candidates: readonly (RoleAgent | null | undefined)[],
  { installed }: AgentsHere,
): RoleAgent | undefined =>
  candidates.find((backup) => backup && backup !== agent && installed(backup)) ?? undefined;

interface Chosen {
  model?: string | null;
  effort?: string | null;
}

function runsOn(agentType: RoleAgent, { model, effort }: Chosen = {}, more: Partial<Runner>): WhoRuns {
  const chosen = isForeignModel(model, agentType) ? {} : { model, effort };
  return {
    ok: true,
    runner: {
      agentType,
      model: chosen.model || undefined,
      effort: chosen.effort || undefined,
      ...more,
    },
  };
}

/** A card names models for its own tools, which the work may not run on. */
function withCard(who: WhoRuns, card: RoleConfig | undefined): WhoRuns {
  if (!who.ok || !card) return who;
  const { model, effort, backupAgentType } = who.runner;
  const backupModel = backupAgentType && storedModel(card, backupAgentType);
  return { ok: true, runner: { ...who.runner, roleConfig: { ...card, model, effort, backupModel } } };
}

function nobody(agent?: string | null): Nobody {
  if (!agent) {
    return {
      ok: false,
      message: 'No agent was found on this computer. Connect one, then try again.',
      remedy: 'connect one',
    };
  }
  const name = roleAgentName(agent);
  return {
    ok: false,
    message: `${name} isn’t installed on this computer. Connect it or choose another agent, then try again.`,
    remedy: `connect ${name} or choose another one`,
    agentType: agent,
  };
}
