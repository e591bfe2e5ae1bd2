import { readAgentText } from '@/common/cards/agent-text.pure';
import {
  count,
  flag,
  id,
  listIn,
  maybe,
  oneOf,
  type Read,
  record,
  shaped,
  text,
  textOr,
  texts,
  withDefault,
  withMore,
} from './schema';
import { NO_WORK, type TaskWork, taskWork, workOfStep } from './task-work';

/** What a task works on: an app of the project, a part of its shared setup, or a workflow. */
const taskTarget = record({
  /** "app", "infra" or "workflow". */
  kind: textOr('app'),
  appId: text(),
  /** What it is when it is no app: "database", a workflow's id ... */
  ref: text(),
  appName: text(),
  appType: text(),
  appFramework: text(),
  isPrimary: flag(),
  /** It comes from a step of the plan, not from the task itself. */
  inherited: flag(),
});

/** Material that a task was filed with. */
const taskAttachment = record({
  /** "file" or "url". */
  type: textOr('file'),
  value: textOr(''),
  label: text(),
  note: text(),
});

const taskRunner = record({ agentType: text(), model: text(), effort: text() });

/** A task as it arrives: the parent of a step may be called its task, and what was chosen for it stands in three fields. */
const taskRow = record({
  id: id(),
  /** Short and fixed, for people: "ABC-12". */
  key: text(),
  projectId: text(),
  parentTaskId: text(),
  taskId: text(),
  conversationId: text(),
  channelId: text(),
  goalId: text(),
  phase: text(),
  title: textOr('Untitled'),
  summary: text(),
  category: text(),
  priority: text(),
  status: textOr(''),
  approvalState: oneOf('awaiting', 'approved', 'declined'),
  role: text(),
  labels: texts(),
  dependsOn: texts(),
  /** The files that are its own while it runs, relative to its folder. */
  scopePaths: texts(),
  /** Its size: "10m", "30m", "45m", "1h" or "1h+". */
  estimate: text(),
  targets: listIn(taskTarget),
  attachments: listIn(taskAttachment),
  /** What it ran on; `plannedRunner` is what it would run on now. */
  agentType: text(),
  agentModel: text(),
  agentEffort: text(),
  agentOverride: text(),
  agentModelOverride: text(),
  agentEffortOverride: text(),
  plannedRunner: maybe(taskRunner),
  /** An agent's last words as people and other agents read them; the cards and questions in them show in its messages. */
  resultSummary: shaped(text(), (reply) => readAgentText(reply).words || null),
  /** Who filed it: "owner", "agent" or "system". */
  createdByKind: text(),
  /** What goes on with it now; its status alone doesn't say. */
  work: withDefault(taskWork, NO_WORK),
  subtaskTotal: count(),
  subtaskDone: count(),
  approvedAt: text(),
  stoppedAt: text(),
  startedAt: text(),
  endedAt: text(),
  acceptedAt: text(),
  createdAt: text(),
  updatedAt: text(),
});

/** A task of a project, or a step of its plan: both are rows of one kind, a step names its task as parent. */
export const projectTask = shaped(
  taskRow,
  ({ taskId, agentOverride, agentModelOverride, agentEffortOverride, ...task }) => ({
    ...task,
    parentTaskId: task.parentTaskId ?? taskId,
    /** Chosen for this step alone, each by itself; it outranks what the team is set to. */
    override: {
      agentType: agentOverride?.trim() || null,
      model: agentModelOverride,
      effort: agentEffortOverride,
    } satisfies TaskRunner,
  }),
);

export type TaskTarget = Read<typeof taskTarget>;
export type TaskRunner = Read<typeof taskRunner>;
export type ProjectTask = Read<typeof projectTask>;
export type TaskDetail = ProjectTask & { subtasks: ProjectTask[]; detailVersion: string | null };

/** A task with its plan, whose steps stand in their order. */
export const taskDetail = shaped(
  withMore(projectTask, {
    subtasks: listIn(projectTask),
    /** Sent along with the next read, which then costs nothing while the task is the same. */
    detailVersion: text(),
  }),
  (task) => withWork(task, task.work),
);

/** A task with its plan, and what goes on with each of them. */
export const withWork = (task: TaskDetail, work: TaskWork): TaskDetail => ({
  ...task,
  work,
  subtasks: task.subtasks.map((step) => ({ ...step, work: workOfStep(work, step.id) })),
});
