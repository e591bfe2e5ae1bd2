import { changes, looks, shows } from './line';

export const tasksLines = {
  // project_tasks
  'GET /project-tasks': shows('tasks'),
  'POST /project-tasks': changes('tasks', 'goals', 'results'),
  'POST /project-tasks/archive-accepted': changes('tasks', 'goals', 'results'),
  'GET /project-tasks/:taskId': shows('tasks'),
  'PATCH /project-tasks/:taskId': changes('tasks', 'goals', 'results'),
  'DELETE /project-tasks/:taskId': changes('tasks', 'goals', 'results'),
  'POST /project-tasks/:taskId/move': changes('tasks', 'goals', 'results'),
  'POST /project-tasks/:taskId/approval': changes('tasks', 'goals', 'results'),
  'POST /project-tasks/:taskId/dispatch-check': looks(),
  'POST /project-tasks/:taskId/dispatch': changes('tasks', 'goals', 'results'),
  'POST /project-tasks/:taskId/retry': changes('tasks', 'goals', 'results'),
  'POST /project-tasks/:taskId/stop': changes('tasks', 'goals', 'results'),
  'GET /project-tasks/:taskId/stopped-steps': shows('tasks'),

  // project_goals
  'GET /project-goals': shows('goals'),
  'POST /project-goals': changes('goals'),
  'GET /project-goals/active': shows('goals'),
  'GET /project-goals/:goalId': shows('goals'),
  'PATCH /project-goals/:goalId': changes('goals'),
  'GET /project-goals/:goalId/evidence': shows('goals'),
  'POST /project-goals/:goalId/criteria/:criterionId': changes('goals'),

  // subtask_trace
  'GET /project-subtasks/:taskId/runs': shows('tasks'),
  'GET /project-subtasks/:taskId/artifacts': shows('results'),
  'POST /project-subtasks/:taskId/reopen': changes('tasks', 'goals', 'results'),
  'GET /project-tasks/:taskId/runs': shows('tasks'),
  'GET /project-tasks/:taskId/artifacts': shows('results'),
  'GET /project-tasks/:taskId/activity': shows('tasks'),
  'POST /project-tasks/:taskId/send-back': changes('tasks', 'goals', 'results'),
  'GET /project-artifacts': shows('results'),
  'GET /project-subtask-runs/:runId/steps': shows('tasks'),
  'GET /project-subtask-runs/:runId/artifacts': shows('results'),
  'PATCH /project-subtask-artifacts/:artifactId/promotion': changes('results'),
};
