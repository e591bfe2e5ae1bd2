import { readAgentText } from '@/common/cards/agent-text.pure';
import {
  count,
  flag,
  id,
  listIn,
  listOf,
  maybe,
  number,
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
import { NO_WORK, TaskWork, workOfStep } from './task-work';

/** What a task works on: an app of the project, a part of its shared setup, or a workflow. */
const TaskTarget = record({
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
const TaskAttachment = record({
  /** "file" or "url". */
  type: textOr('file'),
  value: textOr(''),
  label: text(),
  note: text(),
});

const TaskRunner = record({ agentType: text(), model: text(), effort: text() });
/** `isMissing`: that agent isn't on this computer, so the step waits for it. */
const PlannedRunner = record({ agentType: text(), model: text(), effort: text(), isMissing: flag() });

/**
 * What is said of a task when it is filed, and may be changed: all that the cloud takes. A card of the board draws each of
 * these and `brimlet task` words it, or expressly doesn't: the type check names the place that a new one lacks.
 */
export const taskBrief = {
  title: textOr('Untitled'),
  summary: text(),
  category: text(),
  priority: text(),
  role: text(),
  labels: texts(),
  dependsOn: texts(),
  /** The files that are its own while it runs, relative to its folder. */
  scopePaths: texts(),
  /** Its size: "10m", "30m", "45m", "1h" or "1h+". */
  estimate: text(),
  targets: listIn(TaskTarget),
  attachments: listIn(TaskAttachment),
  goalId: text(),
  phase: text(),
  channelId: text(),
};

export type TaskBrief = keyof typeof taskBrief;

/** A task as it arrives: the parent of a step may be called its task, and what was chosen for it stands in three fields. */
export const TaskRow = record(
  {
    ...taskBrief,
    id: id(),
    /** Short and fixed, for people: "ABC-12". */
    key: text(),
    projectId: text(),
    parentTaskId: text(),
    conversationId: text(),
    status: textOr(''),
    approvalState: oneOf('awaiting', 'approved', 'declined'),
    /** What it ran on; `plannedRunner` is what it would run on now. */
    agentType: text(),
    agentModel: text(),
    agentEffort: text(),
    agentOverride: text(),
    agentModelOverride: text(),
    agentEffortOverride: text(),
    plannedRunner: maybe(PlannedRunner),
    /** An agent's last words as people and other agents read them; the cards and questions in them show in its messages. */
    resultSummary: shaped(text(), (reply) => readAgentText(reply).words || null),
    /** Who filed it: "owner", "agent" or "system". */
    createdByKind: text(),
    /** What goes on with it now; its status alone doesn't say. */
    work: withDefault(TaskWork, NO_WORK),
    subtaskTotal: count(),
    subtaskDone: count(),
    approvedAt: text(),
    stoppedAt: text(),
    startedAt: text(),
    endedAt: text(),
    acceptedAt: text(),
    createdAt: text(),
    updatedAt: text(),
  },
  { parentTaskId: 'taskId' },
);

/** A task of a project, or a step of its plan: both are rows of one kind, a step names its task as parent. */
export const ProjectTask = shaped(
  TaskRow,
  ({ agentOverride, agentModelOverride, agentEffortOverride, ...task }) => ({
    ...task,
    /** Chosen for this step alone, each by itself; it outranks what the team is set to. */
    override: {
      agentType: agentOverride?.trim() || null,
      model: agentModelOverride,
      effort: agentEffortOverride,
    } satisfies TaskRunner,
  }),
);

/** Some tasks of a project, and how many there are in all; null where the cloud doesn't say. */
export const TaskPage = record({ items: listOf(ProjectTask), total: number() });

/** All open tasks of a project and those that were accepted last. */
export const TaskBoard = record({
  tasks: listOf(ProjectTask),
  /** How many were accepted in all; null where the cloud doesn't say. */
  acceptedTotal: number(),
});

export type TaskPage = Read<typeof TaskPage>;
export type TaskBoard = Read<typeof TaskBoard>;
export type TaskTarget = Read<typeof TaskTarget>;
export type TaskAttachment = Read<typeof TaskAttachment>;
export type TaskRunner = Read<typeof TaskRunner>;
export type TaskRow = Read<typeof TaskRow>;
export type ProjectTask = Read<typeof ProjectTask>;
export type TaskDetail = ProjectTask & { subtasks: ProjectTask[]; detailVersion: string | null };

/** What is sent of a task where it is filed or changed. */
export type SentTask = Partial<
  Omit<Pick<TaskRow, TaskBrief>, 'targets' | 'attachments'> &
    Pick<TaskRow, 'agentOverride' | 'agentModelOverride' | 'agentEffortOverride' | 'resultSummary'>
> & { targets?: Partial<TaskTarget>[]; attachments?: Partial<TaskAttachment>[] };

/** A task with its plan, whose steps stand in their order. */
export const TaskDetail = shaped(
  withMore(ProjectTask, {
    subtasks: listIn(ProjectTask),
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
