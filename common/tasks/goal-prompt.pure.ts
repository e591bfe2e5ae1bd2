import type { WorkspaceGoal } from '@/common/records/workspace-agent';

/** With what the work on a goal begins. Later turns only remind its agent of it. */
export const goalPrompt = ({
  name,
  agentMessage,
  description,
  successCriteria,
}: Pick<WorkspaceGoal, 'name' | 'agentMessage' | 'description' | 'successCriteria'>): string =>
  `[Goal] ${name}\n\n${agentMessage}\n\nObjective: ${description}\nSuccess Criteria: ${successCriteria}`;
