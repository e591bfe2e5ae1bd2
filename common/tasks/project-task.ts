import { readAgentText } from '@/common/cards/agent-text.pure';
import { isRecord } from '@/common/daemon/json.pure';
import { readTaskWork, type TaskWork, workOfStep } from './task-work';

/** What a task works on: an app of the project, a part of its shared setup, or a workflow. */
export interface TaskTarget {
  kind: 'app' | 'infra' | 'workflow' | (string & {});
  appId: string | null;
  /** What it is when it is no app: "database", a workflow's id ... */
  ref: string | null;
  appName: string | null;
  appType: string | null;
  appFramework: string | null;
  isPrimary: boolean;
  /** It comes from a step of the plan, not from the task itself. */
  inherited: boolean;
}

/** Material that a task was filed with. */
interface TaskAttachment {
  type: 'file' | 'url' | (string & {});
  value: string;
  label: string | null;
  note: string | null;
}

export interface TaskRunner {
  agentType: string | null;
  model: string | null;
  effort: string | null;
}

/** A task of a project, or a step of its plan: both are rows of one kind, a step names its task as parent. */
export interface ProjectTask {
  id: string;
  /** Short and fixed, for people: "ABC-12". */
  key: string | null;
  projectId: string | null;
  parentTaskId: string | null;
  conversationId: string | null;
  channelId: string | null;
  goalId: string | null;
  phase: string | null;
  title: string;
  summary: string | null;
  category: string | null;
  priority: string | null;
  status: string;
  approvalState: 'awaiting' | 'approved' | 'declined' | null;
  role: string | null;
  labels: string[];
  dependsOn: string[];
  /** The files that are its own while it runs, relative to its folder. */
  scopePaths: string[];
  /** Its size: "10m", "30m", "45m", "1h" or "1h+". */
  estimate: string | null;
  targets: TaskTarget[];
  attachments: TaskAttachment[];
  /** What it ran on; `plannedRunner` is what it would run on now. */
  agentType: string | null;
  agentModel: string | null;
  agentEffort: string | null;
  /** Chosen for this step alone, each by itself; it outranks what the team is set to. */
  override: TaskRunner;
  plannedRunner: TaskRunner | null;
  resultSummary: string | null;
  /** Who filed it: "owner", "agent" or "system". */
  createdByKind: string | null;
  /** What goes on with it now; its status alone doesn't say. */
  work: TaskWork;
  subtaskTotal: number;
  subtaskDone: number;
  approvedAt: string | null;
  stoppedAt: string | null;
  startedAt: string | null;
  endedAt: string | null;
  acceptedAt: string | null;
  createdAt: string | null;
  updatedAt: string | null;
}

export interface TaskDetail extends ProjectTask {
  /** In the order of the plan. */
  subtasks: ProjectTask[];
  /** Sent along with the next read, which then costs nothing while the task is the same. */
  detailVersion: string | null;
}

type Row = Record<string, unknown>;

const snake = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
const field = (row: Row, name: string) => row[name] ?? row[snake(name)];
const text = (row: Row, name: string) => {
  const value = field(row, name);
  return typeof value === 'string' && value !== '' ? value : null;
};
const count = (row: Row, name: string) => {
  const value = field(row, name);
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
};
const texts = (row: Row, name: string) => {
  const value = field(row, name);
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
};
const rows = (row: Row, name: string) => {
  const value = field(row, name);
  return Array.isArray(value) ? value.filter(isRecord) : [];
};

/** An agent's last words as people and other agents read them; the cards and questions in them show in its messages. */
const inProse = (reply: string | null) => readAgentText(reply).words || null;

/** A row of the backend, whose keys come in either spelling; nothing for what has no id. */
export function readProjectTask(row: unknown): ProjectTask | undefined {
  if (!isRecord(row)) return undefined;
  const id = text(row, 'id');
  if (!id) return undefined;
  const planned = field(row, 'plannedRunner');
  return {
    id,
    key: text(row, 'key'),
    projectId: text(row, 'projectId'),
    parentTaskId: text(row, 'parentTaskId') ?? text(row, 'taskId'),
    conversationId: text(row, 'conversationId'),
    channelId: text(row, 'channelId'),
    goalId: text(row, 'goalId'),
    phase: text(row, 'phase'),
    title: text(row, 'title') ?? 'Untitled',
    summary: text(row, 'summary'),
    category: text(row, 'category'),
    priority: text(row, 'priority'),
    status: text(row, 'status') ?? '',
    approvalState: text(row, 'approvalState') as ProjectTask['approvalState'],
    role: text(row, 'role'),
    labels: texts(row, 'labels'),
    dependsOn: texts(row, 'dependsOn'),
    scopePaths: texts(row, 'scopePaths'),
    estimate: text(row, 'estimate'),
    targets: rows(row, 'targets').map(readTarget),
    attachments: rows(row, 'attachments').map((entry) => ({
      type: text(entry, 'type') ?? 'file',
      value: text(entry, 'value') ?? '',
      label: text(entry, 'label'),
      note: text(entry, 'note'),
    })),
    agentType: text(row, 'agentType'),
    agentModel: text(row, 'agentModel'),
    agentEffort: text(row, 'agentEffort'),
    override: {
      agentType: text(row, 'agentOverride')?.trim() || null,
      model: text(row, 'agentModelOverride'),
      effort: text(row, 'agentEffortOverride'),
    },
    plannedRunner: isRecord(planned)
      ? {
          agentType: text(planned, 'agentType'),
          model: text(planned, 'model'),
          effort: text(planned, 'effort'),
        }
      : null,
    resultSummary: inProse(text(row, 'resultSummary')),
    createdByKind: text(row, 'createdByKind'),
    work: readTaskWork(row.work),
    subtaskTotal: count(row, 'subtaskTotal'),
    subtaskDone: count(row, 'subtaskDone'),
    approvedAt: text(row, 'approvedAt'),
    stoppedAt: text(row, 'stoppedAt'),
    startedAt: text(row, 'startedAt'),
    endedAt: text(row, 'endedAt'),
    acceptedAt: text(row, 'acceptedAt'),
    createdAt: text(row, 'createdAt'),
    updatedAt: text(row, 'updatedAt'),
  };
}

const readTarget = (row: Row): TaskTarget => ({
  kind: text(row, 'kind') ?? 'app',
  appId: text(row, 'appId'),
  ref: text(row, 'ref'),
  appName: text(row, 'appName'),
  appType: text(row, 'appType'),
  appFramework: text(row, 'appFramework'),
  isPrimary: field(row, 'isPrimary') === true,
  inherited: row.inherited === true,
});

export function readTaskDetail(row: unknown): TaskDetail | undefined {
  const task = readProjectTask(row);
  if (!task) return undefined;
  const subtasks = rows(row as Row, 'subtasks').flatMap((step) => readProjectTask(step) ?? []);
  return withWork({ ...task, subtasks, detailVersion: text(row as Row, 'detailVersion') }, task.work);
}

/** A task with its plan, and what goes on with each of them. */
export const withWork = (task: TaskDetail, work: TaskWork): TaskDetail => ({
  ...task,
  work,
  subtasks: task.subtasks.map((step) => ({ ...step, work: workOfStep(work, step.id) })),
});

/** A problem that the system filed by itself. Its "working" says that the problem persists, not that somebody is on it. */
export const isOpenIncident = ({ category, createdByKind, status }: Incident) =>
  category === 'incident' && createdByKind === 'system' && status !== 'accepted' && status !== 'archived';

type Incident = Pick<ProjectTask, 'category' | 'createdByKind' | 'status'>;

/** The owner put the plan off, and can have it back. */
export const isParked = ({ approvalState, status, subtasks }: TaskDetail) =>
  approvalState === 'declined' && subtasks.length > 0 && status !== 'accepted' && status !== 'archived';

/** The app a task is mainly about: the one marked so, else the first. */
export function primaryApp(targets: readonly TaskTarget[]): (TaskTarget & { appId: string }) | undefined {
  const apps = targets.filter(
    (target): target is TaskTarget & { appId: string } => target.kind === 'app' && target.appId !== null,
  );
  return apps.find(({ isPrimary }) => isPrimary) ?? apps[0];
}

/** The apps that a task and the steps of its plan are about, each once. */
export function appsOf({ targets, subtasks }: TaskDetail): { appId: string; appName: string }[] {
  const all = [...targets, ...subtasks.flatMap((step) => step.targets)];
  const names = new Map(all.flatMap(({ appId, appName }) => (appId ? [[appId, appName ?? 'App']] : [])));
  return [...names].map(([appId, appName]) => ({ appId, appName }));
}
