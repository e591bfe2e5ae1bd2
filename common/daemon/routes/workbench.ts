/*
 * Declares the requests for working on an app itself: verifying it, talking to its agent, calling
 * its API, scaffolding parts, and reading its reports, evals and analyses. Most of them hang
 * together by the single kind `app-files`: what scaffolds, runs an analysis or saves a workflow
 * changes it, and what reads schedules, reports, replays or scripts shows it. Lines built with
 * `looks` name no kind, even where they are a POST, so `changedBy` has no change to report for a
 * check, a chat message or an eval run. A line that starts to write into the app's folder
 * therefore has to move from `looks` to `changes`.
 */
import type { AgentChatReply, AgentLook, AgentTarget, ChannelReply, Replay } from '@/common/apps/agent-reply';
import type { AgentShapeAnswer, EvalRun } from '@/common/apps/agent-shape';
import type { PythonRunResult, RuntimeDescription } from '@/common/apps/analysis';
import type {
  ApiCallRequest,
  ApiCallResult,
  ApiCatalogAnswer,
  SavedRequestsAnswer,
} from '@/common/apps/api-calls';
import type { ReportDetail, ReportList } from '@/common/apps/reports';
import type { ScaffoldResult } from '@/common/apps/scaffold-result';
import type { ScheduleAnswer } from '@/common/apps/schedule';
import type { VerifyResult } from '@/common/apps/verify-result';
import type { WalkthroughAnswer, WalkthroughShots } from '@/common/apps/walkthrough';
import type { AnalysisDraft, AnalysisRunRecord, AnalysisWorkflow } from '@/common/records/analysis';
import { changes, looks, shows } from './line';

/**
 * `/apps/:appId` is entered as `app` in NAMED_IN_PATHS, so lines below it needn't explain that id;
 * those without it map `webAppId` or `appId` to `app` themselves. Ids further down the path have
 * no entry: deleting `/apps/a1/analysis/workflows/w1` names the app "a1" and no workflow. Ids in
 * bodies, such as `checkId`, `savedWorkflowId` or a plain `id`, still have to be mentioned,
 * because `Naming` demands a map once a type holds one. Null there means that they add no record
 * of their own, so the app in the path remains the only one named.
 */
export const workbenchLines = {
  // app_verify
  'POST /apps/:appId/verify': looks()
    .takes<{ checkId?: string; deployUrl?: string }>({ checkId: null })
    .gives<VerifyResult>(),

  // verify
  'POST /verify': looks().takes<{ cwd?: string; only?: string[] }>().gives<VerifyResult>(),

  // agent_chat
  'GET /agent-chat/health': looks().asks<'webAppId'>({ webAppId: 'app' }).gives<AgentLook>(),
  'POST /agent-chat': looks()
    .takes<{ webAppId: string; message: string }>({ webAppId: 'app' })
    .gives<AgentChatReply & Pick<AgentTarget, 'where'>>(),

  // agent_shape
  'GET /apps/:appId/agent-shape': shows('app-files').gives<AgentShapeAnswer>(),

  // api_catalog
  'GET /projects/:projectId/api-catalog': shows('app-files')
    .asks<'appId' | 'environment'>({ appId: 'app' })
    .gives<ApiCatalogAnswer>(),

  // api_console
  'GET /apps/:appId/api/requests': shows('app-files').gives<SavedRequestsAnswer>(),
  'POST /apps/:appId/api/call': looks().takes<ApiCallRequest>().gives<ApiCallResult>(),

  // channel_sim
  'GET /apps/:appId/channel-sim': looks().gives<{ appId: string; channels: string[]; note: string }>(),
  'POST /apps/:appId/channel-sim/:channel': looks().takes<{ text: string }>().gives<ChannelReply>(),
  'GET /apps/:appId/replays': shows('app-files').gives<{ appId: string; replays: Replay[] }>(),
  'POST /apps/:appId/replays/:replayId': looks().gives<ChannelReply>(),

  // channel_scaffold
  'POST /apps/:appId/channels/:channelId/scaffold': changes('app-files').gives<ScaffoldResult>(),

  // agent_schedule_scaffold
  'POST /apps/:appId/schedules': changes('app-files')
    .takes<{ id: string; cron: string; prompt: string }>({ id: null })
    .gives<ScaffoldResult>(),

  // subagent_scaffold
  'POST /apps/:appId/subagents': changes('app-files')
    .takes<{ id: string; description: string }>({ id: null })
    .gives<ScaffoldResult>(),

  // memory_scaffold
  'POST /apps/:appId/memory': changes('app-files')
    .takes<{ description: string; backend: string }>()
    .gives<ScaffoldResult>(),

  // schedule
  'GET /apps/:appId/schedule': shows('app-files').gives<ScheduleAnswer>(),

  // walkthrough
  'GET /apps/:appId/walkthrough': shows('app-files').gives<WalkthroughAnswer>(),
  'POST /apps/:appId/walkthrough/capture': looks().gives<WalkthroughShots>(),

  // reports
  'GET /apps/:appId/reports': shows('app-files').gives<ReportList>(),
  'GET /apps/:appId/reports/:reportId': shows('app-files').gives<ReportDetail>(),
  // A table of a lone number, or of nothing, arrives as such.
  'GET /apps/:appId/reports/:reportId/csv': shows('app-files').gives<string | number | undefined>(),

  // eval_run
  'GET /apps/:appId/evals/run': looks().gives<EvalRun>(),
  'POST /apps/:appId/evals/run': looks().gives<EvalRun>(),
  'DELETE /apps/:appId/evals/run': looks().gives<{ stopped: boolean }>(),

  // analysis
  'GET /apps/:appId/analysis/runtime': shows('app-files').gives<RuntimeDescription>(),
  'GET /apps/:appId/analysis/scripts': shows('app-files').gives<{ scripts: string[] }>(),
  'GET /apps/:appId/analysis/runs': shows('app-files').gives<{ runs: AnalysisRunRecord[] }>(),
  'POST /apps/:appId/analysis/run': changes('app-files')
    .takes<{ code: string; timeoutMs?: number }>()
    .gives<PythonRunResult>(),
  'GET /apps/:appId/analysis/workflows': shows('app-files').gives<{ workflows: AnalysisWorkflow[] }>(),
  'POST /apps/:appId/analysis/workflows': changes('app-files')
    .takes<AnalysisDraft & { id?: string }>({ id: null })
    .gives<AnalysisWorkflow>(),
  'DELETE /apps/:appId/analysis/workflows/:workflowId': changes('app-files').gives<{ deleted: string }>(),
  'POST /apps/:appId/analysis/workflow-runs': changes('app-files')
    .takes<{ workflow: AnalysisDraft; inputs: Record<string, string>; savedWorkflowId?: string | null }>({
      savedWorkflowId: null,
    })
    .gives<AnalysisRunRecord>(),
};
