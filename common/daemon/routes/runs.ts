import type { AskOutcome } from '@/common/cards/ai-request';
import type { ConsolePayload } from '@/common/daemon/console';
import type { JobRun } from '@/common/records/job-run';
import type { ActivityPage } from '@/common/records/project-activity';
import type { RunArtifactKind } from '@/common/steps/run-records';
import type { TurnStart } from './conversations';
import { changes, looks, shows } from './line';

export interface TurnOnTask {
  prompt: string;
  projectId?: string;
  /** Where the agent works. */
  cwd?: string;
  /** Folders that the owner pointed at: the agent works there, too. */
  folders?: readonly string[];
  autonomy?: string;
  agentType?: string;
  model?: string;
  effort?: string;
  /** The thread's first task, in whose session the agent goes on. */
  sessionTaskId?: string;
  resumeSessionId?: string;
  origin?: string;
}

export const runsLines = {
  // jobs
  'GET /jobs': shows('runs').gives<{ jobs: JobRun[] }>(),
  'GET /jobs/:jobId': shows('runs').gives<JobRun>(),
  'POST /jobs/:jobId/retry': changes('runs')
    /** Who answers now, where the owner has chosen somebody since. What a teammate was asked stays with them. */
    .takes<{ agentType?: string; model?: string; effort?: string }>()
    .gives<{ retried: true; jobId: string; runKey: string }>(),

  // runs
  'GET /runs/:runId': shows('runs').gives<{
    runId: string;
    active: true;
    taskId?: string;
    conversationId?: string;
    projectId: string;
    cwd: string;
    agent?: string;
  }>(),
  'POST /runs/:runId/artifacts': changes('results')
    .takes<{
      path?: string;
      url?: string;
      kind?: string;
      title?: string;
      description?: string;
      data?: unknown;
      /** Hands it over with the task, not only with its step. */
      promote?: boolean;
    }>()
    .gives<{
      registered: true;
      kind: RunArtifactKind;
      title: string;
      runId: string;
      /** Where it has to lie, for the owner can't open it where it is. */
      belongsIn?: string;
    }>(),
  'POST /runs/:runId/steps': changes('talk')
    .takes<{
      title: string;
      refType: string;
      refId?: string;
      type?: string;
      status?: string;
      output?: object;
    }>({ refId: null })
    .gives<{ recorded: true; stepId: string | null; runId: string }>(),
  'POST /runs/:runId/ask': changes('asks')
    .takes<{
      type?: string;
      title: string;
      message: string;
      options?: string[];
      appType?: string;
      appName?: string;
      priority?: string;
      timeoutSeconds?: number;
    }>()
    .gives<AskOutcome>(),

  // run_journal
  'GET /run-journal': looks().asks<'minRuns' | 'role'>(),

  // tasks
  'GET /tasks/:taskId/run': shows('runs').asks<'agent'>().gives<{ active: boolean; supported: boolean }>(),
  'POST /tasks/:taskId/run': changes('runs')
    .takes<TurnOnTask>({ resumeSessionId: null, sessionTaskId: 'ai-task' })
    .gives<TurnStart>(),
  'POST /tasks/:taskId/run/stop': changes('runs').gives<{ stopped: boolean }>(),

  // console
  // "1": what the cloud said a moment ago will do.
  'GET /projects/:projectId/console': looks().asks<'recent'>().gives<ConsolePayload>(),
  'POST /projects/:projectId/console/pause': changes('runs').gives<{ stopped: number }>(),

  // project_activity
  'GET /project-activity': shows('tasks')
    .asks<'projectId' | 'days' | 'limit' | 'offset'>()
    .relays<ActivityPage>(),
};
