import { changes, looks, shows } from './line';

export const workbenchLines = {
  // app_verify
  'POST /apps/:appId/verify': changes('tasks'),

  // verify
  'POST /verify': looks().takes<{ cwd?: string; only?: string }>(),

  // agent_chat
  'GET /agent-chat/health': looks(),
  'POST /agent-chat': looks(),

  // agent_shape
  'GET /apps/:appId/agent-shape': shows('app-files'),

  // api_catalog
  'GET /projects/:projectId/api-catalog': shows('app-files'),

  // api_console
  'GET /apps/:appId/api/requests': shows('app-files'),
  'POST /apps/:appId/api/call': changes('app-files'),

  // channel_sim
  'GET /apps/:appId/channel-sim': shows('app-files'),
  'POST /apps/:appId/channel-sim/:channel': changes('app-files'),
  'GET /apps/:appId/replays': shows('app-files'),
  'POST /apps/:appId/replays/:replayId': changes('app-files'),

  // channel_scaffold
  'POST /apps/:appId/channels/:channelId/scaffold': changes('app-files'),

  // agent_schedule_scaffold
  'POST /apps/:appId/schedules': changes('app-files'),

  // subagent_scaffold
  'POST /apps/:appId/subagents': changes('app-files'),

  // memory_scaffold
  'POST /apps/:appId/memory': changes('app-files'),

  // schedule
  'GET /apps/:appId/schedule': shows('app-files'),

  // walkthrough
  'GET /apps/:appId/walkthrough': shows('app-files'),
  'POST /apps/:appId/walkthrough/capture': changes('app-files'),

  // reports
  'GET /apps/:appId/reports': shows('app-files'),
  'GET /apps/:appId/reports/:reportId': shows('app-files'),
  'GET /apps/:appId/reports/:reportId/csv': shows('app-files'),

  // eval_run
  'GET /apps/:appId/evals/run': shows('app-files'),
  'POST /apps/:appId/evals/run': changes('app-files'),
  'DELETE /apps/:appId/evals/run': changes('app-files'),

  // analysis
  'GET /apps/:appId/analysis/runtime': shows('app-files'),
  'GET /apps/:appId/analysis/scripts': shows('app-files'),
  'GET /apps/:appId/analysis/runs': shows('app-files'),
  'POST /apps/:appId/analysis/run': changes('app-files'),
  'GET /apps/:appId/analysis/workflows': shows('app-files'),
  'POST /apps/:appId/analysis/workflows': changes('app-files'),
  'DELETE /apps/:appId/analysis/workflows/:workflowId': changes('app-files'),
  'POST /apps/:appId/analysis/workflow-runs': changes('app-files'),
};
