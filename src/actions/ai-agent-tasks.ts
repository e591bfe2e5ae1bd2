import { pageActions } from './page-actions';
import type * as server from './server/ai-agent-tasks';

export type { CreatedTask } from './server/ai-agent-tasks';

export const {
  getAiAgentTasksByProjectId,
  getAiAgentTasksByWorkflowExecution,
  getAiAgentTaskById,
  getAiAgentTaskSteps,
  createAiAgentTask,
  cancelAiAgentTask,
  createAiAgentTaskArtifact,
  getAiAgentTaskArtifacts,
  getAiAgentTaskArtifact,
  updateAiAgentTaskArtifact,
  deleteAiAgentTaskArtifact,
  getAiAgentTaskHistory,
  getAiAgentTaskHistoryWithSteps,
  fetchFileContentFromUrl,
} = pageActions<typeof server>('ai-agent-tasks');
