import type { AgentConfig } from '@/common/agents/agent-config';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { type AgentsHere, whoRuns } from '@/quarn/daemon/context/who-runs.pure';

/** Who would run a step now, just as when it starts. */
export const whoRunsStep = (
  team: AgentConfig,
  here: AgentsHere,
  { role, override }: Pick<ProjectTask, 'role' | 'override'>,
) => whoRuns(team, here, { role, ...override, isStep: true });

/**
 * The detail of a task as the cloud sent it, with who would run it and each of its steps now. The settings of the team
 * stay out: they hold instructions and keys.
 */
export function withPlannedRunners(
  detail: Record<string, unknown>,
  team: AgentConfig | null,
  here: AgentsHere,
): Record<string, unknown> {
  const plan = (row: unknown) => {
    const step = readAs(ProjectTask, row);
    const who = team && step ? whoRunsStep(team, here, step) : undefined;
    if (!who || !step) return null;
    if (who.ok) {
      const { agentType, model = null, effort = null } = who.runner;
      return { agentType, model, effort };
    }
    const { agentType } = who;
    return agentType ? { ...step.override, agentType, isMissing: true } : null;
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
