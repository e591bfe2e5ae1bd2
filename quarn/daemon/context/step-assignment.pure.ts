import type { RoleConfig } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { agentTool } from '@/common/agents/tools';
import type { ProjectTask } from '@/common/records/project-task';
import { type IsInstalled, resolveEffectiveRoleAgent, teammateCalled } from './agent-config.pure';

/** Who runs a step, and with what. */
export interface StepAssignment {
  /** Absent when it falls to the manager's agent, and that has none. */
  agentType?: string;
  model?: string;
  effort?: string;
  /** Only when the step runs as that teammate. */
  roleConfig?: RoleConfig;
}

/** What the manager runs on, whom steps fall back to, and the team. */
interface StepContext {
  agentType?: string;
  model?: string;
  effort?: string;
  roles: readonly RoleConfig[];
}

/** Roles that only read and report. */
const ECONOMY_ROLES: ReadonlySet<string> = new Set(['qa', 'security', 'sre', 'analyst']);

/** A cheaper model where nobody chose one. */
const economyModelFor = (role: string | null | undefined, agent: string | undefined): string | undefined =>
  role && ECONOMY_ROLES.has(role) ? agentTool(agent)?.reportingModel : undefined;

/**
 * What is chosen for the step wins, then its teammate's setting, then the conversation's own. A model only ever goes with
 * the tool it was chosen for: handed to another, it is a failed start.
 */
export function assignmentFor(
  step: Pick<ProjectTask, 'role' | 'override'>,
  context: StepContext,
  isInstalled: IsInstalled,
  isResting: IsInstalled = () => false,
): StepAssignment {
  const { agentType, model, effort } = step.override;
  if (agentType) return drop({ agentType, model, effort });
  const team = teamAssignment(step.role?.trim(), context, isInstalled, isResting);
  return drop({ ...team, model: model ?? team.model, effort: effort ?? team.effort });
}

function teamAssignment(
  role: string | undefined,
  { agentType, model, effort, roles }: StepContext,
  isInstalled: IsInstalled,
  isResting: IsInstalled,
): StepAssignment {
  const fallback = { agentType, model: economyModelFor(role, agentType) ?? model, effort };
  const teammate = teammateCalled(roles, role) ?? roles.find(({ id }) => role && id === role);
  // A step of somebody who was switched off still runs, or an approved plan would be stuck.
  if (!teammate?.enabled) return fallback;
  const agent = resolveEffectiveRoleAgent(teammate, isInstalled, { isResting });
  if (!agent) return { ...fallback, roleConfig: teammate };
  const isShared = agent === agentType;
  return {
    agentType: agent,
    model: storedModel(teammate, agent) || economyModelFor(role, agent) || (isShared ? model : undefined),
    effort: teammate.effort || (isShared ? effort : undefined),
    roleConfig: teammate,
  };
}

/** The model that the owner chose for a teammate on one of its tools. */
export function storedModel(teammate: RoleConfig, agent: RoleAgent): string | undefined {
  if (agent === teammate.agent) return teammate.model;
  return agent === teammate.backupAgent ? teammate.backupModel : undefined;
}

const drop = (fields: { [K in keyof StepAssignment]: StepAssignment[K] | null }): StepAssignment =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
