import type { RoleConfig } from '@/common/agents/agent-config';
import type { RoleAgent } from '@/common/agents/agent-ids.pure';
import { agentTool } from '@/common/agents/tools';
import type { ProjectTask } from '@/common/tasks/project-task';
import { resolveEffectiveRoleAgent } from '@/quarn/daemon/context/agent-config.pure';
import type { RunnerContext } from './plan-context';

/** Who runs a step, and with what. */
export interface StepAssignment {
  agentType: string;
  model?: string;
  effort?: string;
  /** Only when the step runs as that teammate. */
  roleConfig?: RoleConfig;
}

export type AgentTest = (agent: RoleAgent) => boolean;

/** Roles that only read and report. */
const ECONOMY_ROLES: ReadonlySet<string> = new Set(['qa', 'security', 'sre', 'analyst']);

/** A cheaper model where nobody chose one. */
const economyModelFor = (role: string | null | undefined, agent: string): string | undefined =>
  role && ECONOMY_ROLES.has(role) ? agentTool(agent)?.reportingModel : undefined;

/**
 * What is chosen for the step wins, then its teammate's setting, then the conversation's own. A model only ever goes with
 * the tool it was chosen for: handed to another, it is a failed start.
 */
export function assignmentFor(
  step: Pick<ProjectTask, 'role' | 'override'>,
  context: RunnerContext,
  isInstalled: AgentTest,
  isResting: AgentTest = () => false,
): StepAssignment {
  const { agentType, model, effort } = step.override;
  if (agentType) return drop({ agentType, model, effort });
  const team = teamAssignment(step.role?.trim(), context, isInstalled, isResting);
  return drop({ ...team, model: model ?? team.model, effort: effort ?? team.effort });
}

function teamAssignment(
  role: string | undefined,
  { agentType, model, effort, roles }: RunnerContext,
  isInstalled: AgentTest,
  isResting: AgentTest,
): StepAssignment {
  const fallback = { agentType, model: economyModelFor(role, agentType) ?? model, effort };
  const teammate = roles.find((one) => role && (one.role === role || one.id === role));
  // A step of somebody who was switched off still runs, or an approved plan would be stuck.
  if (!teammate || teammate.enabled === false) return fallback;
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

function storedModel(teammate: RoleConfig, agent: RoleAgent): string | undefined {
  if (agent === teammate.agent) return teammate.model;
  return agent === teammate.backupAgent ? teammate.backupModel : undefined;
}

/**
 * The detail of a task as the cloud sent it, with who would run it and each of its steps now. The settings of the team
 * stay out: they hold instructions and keys.
 */
export function withPlannedRunners(
  detail: Record<string, unknown>,
  read: (row: unknown) => ProjectTask | undefined,
  context: RunnerContext | null,
  isInstalled: AgentTest,
  isResting?: AgentTest,
): Record<string, unknown> {
  const plan = (row: unknown) => {
    const step = read(row);
    if (!context || !step) return null;
    const { agentType, model = null, effort = null } = assignmentFor(step, context, isInstalled, isResting);
    return { agentType, model, effort };
  };
  const { subtasks } = detail;
  return {
    ...detail,
    planned_runner: plan(detail),
    ...(Array.isArray(subtasks) && {
      subtasks: subtasks.map((row) => ({ ...row, planned_runner: plan(row) })),
    }),
  };
}

const drop = (fields: { [K in keyof StepAssignment]: StepAssignment[K] | null }): StepAssignment =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value)) as unknown as StepAssignment;
