import { pageActions } from './page-actions';
import type * as server from './server/ai-agent-tasks';

export type { TaskHead } from './server/ai-agent-tasks';

export const {
  getAiAgentTasksByProjectId,
  getTaskHeads,
  getAiAgentTaskById,
  getAiAgentTaskSteps,
  createAiAgentTask,
  cancelAiAgentTask,
  getAiAgentTaskArtifacts,
  getAiAgentTaskHistoryWithSteps,
} = pageActions<typeof server>('ai-agent-tasks');
