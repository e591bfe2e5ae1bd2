/*
 * Declares the requests for tasks, their steps, goals, and the attempts and artifacts that belong
 * to them. Writes that can move a goal along with a task name both `tasks` and `goals`, so that
 * reads of either kind are renewed; starting, retrying and stopping name `tasks` alone. Tasks and
 * steps share the record kind `task`, whether they are reached by `/project-tasks/:taskId` or
 * `/project-subtasks/:taskId`. The ids in bodies are explained by the maps beside them, above all
 * by IN_TASK, which creating and changing a task share.
 */
import type { ConversationArtifact, ConversationStep } from '@/common/records/conversation';
import type { EvidenceByPart, Goal } from '@/common/records/goal';
import type { ProjectTask, SentTask, TaskBoard, TaskDetail, TaskPage } from '@/common/records/project-task';
import type { StepAttempt } from '@/common/records/step-attempt';
import type { DispatchResult } from '@/common/tasks/held-step.pure';
import { changes, looks, shows } from './line';

/**
 * Taken by `POST /project-tasks` alone; the PATCH takes the plain SentTask with the same map of
 * ids.
 */
interface NewTask extends SentTask {
  title: string;
  /**
   * Not in IN_TASK, and the types don't ask for it: `HoldsId` leaves projects out, as they are
   * asked for in every request.
   */
  projectId?: string | null;
  /** Of a step: the task whose plan it belongs to. */
  parentTaskId?: string;
  /** The message that asks for it. */
  channelMessageId?: string;
  createdByKind?: 'owner' | 'agent';
}

/**
 * All optional, so that a PATCH can send a single field. The POST makes `title` required by
 * intersecting it.
 */
interface SentGoal {
  title?: string;
  outcome?: string;
  /**
   * Criteria are sent as bare texts, without ids; a single one is marked as met through its own
   * line, by `:criterionId` in the path.
   */
  phases?: { name: string; criteria: string[] }[];
  /**
   * Each line that takes a SentGoal has to map this to `channel` itself, since goals share no map
   * as tasks do.
   */
  channelId?: string;
}

/**
 * Without `as const` the values would widen to string and no longer fit RecordKind. `dependsOn`
 * doesn't end like an id, so the types wouldn't miss it if it were dropped. Lists and dotted ways
 * are followed: `dependsOn` of "t1" and "t2" with an `appId` "a1" under `targets` gives two tasks
 * and one app. The same task under `parentTaskId` and `taskId` counts once, as records are kept by
 * kind and id.
 */
const IN_TASK = {
  channelId: 'channel',
  channelMessageId: 'message',
  dependsOn: 'task',
  goalId: 'goal',
  parentTaskId: 'task',
  // Another word for the same.
  taskId: 'task',
  'targets.appId': 'app',
} as const;

/**
 * `parent` in the list's query names a task, except for the text "null", which `recordsNamed`
 * skips. A project in a body is invisible to `changedBy`, which sees only the address.
 */
export const tasksLines = {
  // project_tasks
  'GET /project-tasks': shows('tasks')
    .asks<
      | 'project'
      | 'projectId'
      | 'status'
      | 'parent'
      | 'label'
      | 'includeArchived'
      | 'limit'
      | 'offset'
      // "accepted": what was accepted last comes first.
      | 'order'
      // "1": the rows come with how many there are in all.
      | 'withTotal'
    >({ parent: 'task' })
    .relays<ProjectTask[] | TaskPage>(),
  // `accepted`: how many of those that are over.
  'GET /projects/:projectId/task-board': shows('tasks').asks<'accepted'>().relays<TaskBoard>(),
  'POST /project-tasks': changes('tasks', 'goals').takes<NewTask>(IN_TASK).relays<ProjectTask>(),
  'POST /project-tasks/archive-accepted': changes('tasks', 'goals').takes<{ projectId?: string }>(),
  // With `since`, a task that is still the same comes as `{ unchanged: true, work }`.
  'GET /project-tasks/:taskId': shows('tasks').asks<'since'>().relays<TaskDetail>(),
  'PATCH /project-tasks/:taskId': changes('tasks', 'goals').takes<SentTask>(IN_TASK).relays<ProjectTask>(),
  'DELETE /project-tasks/:taskId': changes('tasks', 'goals', 'results').relays<ProjectTask>(),
  'POST /project-tasks/:taskId/move': changes('tasks', 'goals')
    .takes<{ status: string }>()
    .relays<ProjectTask>(),
  'POST /project-tasks/:taskId/approval': changes('tasks')
    .takes<{ decision: 'approved' | 'declined'; note?: string }>()
    .relays<ProjectTask>(),
  'POST /project-tasks/:taskId/dispatch-check': looks().relays<{ approved: boolean }>(),
  'POST /project-tasks/:taskId/dispatch': changes('tasks')
    .takes<{
      /**
       * Named beside the task in the path: dispatching "t1" with "c1" here gives a task and a
       * conversation.
       */
      conversationId?: string;
      /** Where the agents work. */
      cwd?: string;
      projectId?: string | null;
      /** The owner wants to hear of it in any case. */
      byOwner?: boolean;
      /** A page that shows the plan has seen it move. */
      isUnasked?: boolean;
    }>({ conversationId: 'conversation' })
    .gives<DispatchResult>(),
  'POST /project-tasks/:taskId/retry': changes('tasks').gives<{
    /**
     * Says nothing of whether work began. That is for `started`, where 0 and null differ.
     */
    queued: true;
    /** How many steps began; null where nobody tried to start any. */
    started: number | null;
  }>(),
  'POST /project-tasks/:taskId/stop': changes('tasks').gives<{ stopped: boolean }>(),
  'GET /project-tasks/:taskId/stopped-steps': shows('tasks').gives<{ ids: string[] }>(),

  // project_goals
  'GET /project-goals': shows('goals').asks<'projectId'>().relays<Goal[]>(),
  'POST /project-goals': changes('goals')
    .takes<SentGoal & { title: string; projectId: string }>({ channelId: 'channel' })
    .relays<Goal>(),
  'GET /project-goals/active': shows('goals').asks<'limit'>().relays<Goal[]>(),
  'GET /project-goals/:goalId': shows('goals').relays<Goal>(),
  'PATCH /project-goals/:goalId': changes('goals')
    .takes<SentGoal & { status?: string; currentPhase?: string }>({ channelId: 'channel' })
    .relays<Goal>(),
  'GET /project-goals/:goalId/*': shows('goals').relays<Goal>(),
  'PATCH /project-goals/:goalId/*': changes('goals').takes<SentGoal>({ channelId: 'channel' }).relays<Goal>(),
  'GET /project-goals/:goalId/evidence': shows('goals').relays<EvidenceByPart>(),
  'POST /project-goals/:goalId/criteria/:criterionId': changes('goals')
    .takes<{ met: boolean; note?: string; phase?: string }>()
    .relays<Goal>(),

  // subtask_trace
  'GET /project-subtasks/:taskId/runs': shows('tasks').asks<'runId'>({ runId: null }).relays<StepAttempt[]>(),
  'GET /project-subtasks/:taskId/artifacts': shows('results')
    .asks<'runId'>({ runId: null })
    .relays<ConversationArtifact[]>(),
  'POST /project-subtasks/:taskId/reopen': changes('tasks', 'goals')
    .takes<{ reason: string }>()
    .relays<ProjectTask>(),
  'GET /project-tasks/:taskId/runs': shows('tasks').relays<StepAttempt[]>(),
  'GET /project-tasks/:taskId/artifacts': shows('results').asks<'scope'>().relays<ConversationArtifact[]>(),
  'GET /project-tasks/:taskId/activity': shows('talk').asks<'limit' | 'afterSeq'>(),
  'POST /project-tasks/:taskId/send-back': changes('tasks', 'goals').takes<{
    note: string;
    /**
     * Each entry names a task of its own, in addition to the one in the path; left out, only that
     * one is named.
     */
    subtaskIds?: readonly string[];
  }>({ subtaskIds: 'task' }),
  'GET /project-artifacts': shows('results').asks<'project' | 'limit'>().relays<ConversationArtifact[]>(),
  'GET /project-subtask-runs/:runId/steps': shows('talk').relays<ConversationStep[]>(),
  'GET /project-subtask-runs/:runId/artifacts': shows('results').relays<ConversationArtifact[]>(),
  'PATCH /project-subtask-artifacts/:artifactId/promotion': changes('results', 'goals')
    .takes<{ promoted?: boolean; note?: string }>()
    .relays<ConversationArtifact>(),
};
