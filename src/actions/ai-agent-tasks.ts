import { pageActions } from './page-actions';
import type * as server from './server/ai-agent-tasks';

export type { CreatedTask, TaskHead } from './server/ai-agent-tasks';

export const {
  getAiAgentTasksByProjectId,
  getTaskHeads,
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
