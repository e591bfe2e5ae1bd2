import { changes, looks, shows } from './line';

export const runsLines = {
  // jobs
  'GET /jobs': shows('runs'),
  'GET /jobs/:jobId': shows('runs'),
  'POST /jobs/:jobId/retry': changes('runs'),

  // runs
  'GET /runs/:runId': shows('results'),
  'POST /runs/:runId/artifacts': changes('results'),
  'POST /runs/:runId/steps': changes('results'),
  'POST /runs/:runId/ask': changes('results'),

  // run_journal
  'GET /run-journal': looks(),

  // tasks
  'GET /tasks/:taskId/run': shows('turns'),
  'POST /tasks/:taskId/run': changes('turns'),
  'POST /tasks/:taskId/run/stop': changes('turns'),

  // console
  'GET /projects/:projectId/console': looks(),
  'POST /projects/:projectId/console/pause': looks(),

  // project_activity
  'GET /project-activity': shows('tasks'),
};
