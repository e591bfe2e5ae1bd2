import type { AgentConfig } from '@/common/agents/agent-config';
import { type RoleAgent, toDetectorId, toRoleAgent } from '@/common/agents/agent-ids.pure';
import { detectAgent, detectAgents } from '@/quarn/cli/agent-detector';
import {
  normalizeConfig,
  pmRole,
  resolveEffectiveRoleAgent,
  resolvePmRunOn,
} from '@/quarn/daemon/context/agent-config.pure';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/server/upstream';

/** Who takes a turn, on which tool: what the request asked for, completed from the project's team. */

/** A project's team; without a project the user's own, which new projects start from. */
export function readTeam(upstream: UpstreamLike, projectId?: string): Promise<UpstreamResult> {
  return upstream.call({ path: '/agent-config', query: { projectId: projectId?.trim() || undefined } });
}

/** The same for a turn, which starts without a team rather than not at all. */
export async function teamOf(upstream: UpstreamLike, projectId?: string): Promise<AgentConfig | undefined> {
  try {
    const answer = await readTeam(upstream, projectId);
    return answer.ok ? normalizeConfig(answer.data) : undefined;
  } catch {
    return undefined;
  }
}

export interface RunsOn {
  agentType?: string;
  /** The teammate who was addressed; the manager when nobody was. */
  agentRole?: string;
  model?: string;
  effort?: string;
}

type TurnTeam = Pick<
  RunTurnOpts,
  | 'agentType'
  | 'backupAgentType'
  | 'model'
  | 'effort'
  | 'role'
  | 'roleConfig'
  | 'roles'
  | 'mainAgentConfig'
  | 'backupAgentConfig'
>;

/** What is chosen for the turn wins; a stored model only goes with the tool it was stored for. */
export function teamForTurn(team: AgentConfig | undefined, wanted: RunsOn): TurnTeam {
  const { agentType, agentRole, model, effort } = wanted;
  const isTeammate = Boolean(agentRole) && agentRole !== 'pm';
  const role = isTeammate ? agentRole : undefined;
  if (!team) return { agentType, model, effort, role };

  const { roles, mainAgentConfig, backupAgentConfig } = team;
  const card = isTeammate ? roles.find((one) => one.role === agentRole && one.enabled) : pmRole(roles);
  const common = { role, roleConfig: card, roles, mainAgentConfig, backupAgentConfig };
  if (!isTeammate || !card) {
    const { agent, ...chosen } = resolvePmRunOn(team, wanted);
    return {
      ...common,
      ...chosen,
      agentType: agent ?? undefined,
      backupAgentType: backupFor(agent, team.backupAgent),
    };
  }
  const agent = agentType ? toRoleAgent(agentType) : card.agent;
  const stored = agent === card.agent ? card : undefined;
  return {
    ...common,
    agentType: agent,
    backupAgentType: backupFor(agent, card.backupAgent ?? team.backupAgent),
    model: model ?? stored?.model,
    effort: effort ?? stored?.effort,
  };
}

const backupFor = (agent: string | null, backup: RoleAgent | null) =>
  backup && backup !== agent ? backup : undefined;

/** Whether the turn's agent, or the one that takes over from it, is on this computer. */
export async function canRunHere({ agentType, backupAgentType }: TurnTeam): Promise<boolean> {
  const agents = [agentType ?? 'claude_code', backupAgentType].filter((agent) => agent !== undefined);
  const found = await Promise.all(agents.map((agent) => detectAgent(toDetectorId(agent))));
  return found.some((agent) => agent?.installed);
}

/**
 * Puts the turn on a tool that is here: the manager's backup, and for a teammate also any other. A tool that takes over
 * while a turn runs says so; one that isn't here at all would have it said in every answer.
 */
export async function replaceMissing(runsOn: TurnTeam): Promise<TurnTeam> {
  const { agentType = 'claude_code', backupAgentType, backupAgentConfig, role, roleConfig } = runsOn;
  const detected = await detectAgents();
  const isHere = (agent: string) =>
    detected.some(({ id, installed }) => installed && id === toDetectorId(agent));
  if (isHere(agentType)) return runsOn;
  const agent = role && roleConfig ? resolveEffectiveRoleAgent(roleConfig, isHere) : backupAgentType;
  if (!agent || !isHere(agent)) return runsOn;
  // Models and effort were chosen for the tool that is missing.
  const model = agent === roleConfig?.backupAgent ? roleConfig.backupModel : undefined;
  return {
    ...runsOn,
    ...(!role && { mainAgentConfig: backupAgentConfig }),
    agentType: agent,
    backupAgentType: undefined,
    roleConfig: roleConfig && { ...roleConfig, model, effort: undefined },
    model: (!role && backupAgentConfig?.model) || model,
    effort: role ? undefined : backupAgentConfig?.effort,
  };
}
