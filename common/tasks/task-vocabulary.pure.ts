import { agentProductName } from '@/common/agents/agent-catalogue';
import { appTypeMeta, resolveAppTypeKey } from '@/common/apps/app-types.pure';
import type { ProjectTask, TaskTarget } from '@/common/records/project-task';
import { isClosed, isFinished, isInProgress, type TaskStatus } from '@/common/tasks/task-status.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { isOpenAutomaticIncident } from './project-task';
import { roleLabel } from './roles.pure';
import { isBeingPlanned } from './task-work';

/** The words and marks of project tasks, the same on every page. Icons are names in the icon set. */
export interface TaskWord {
  icon: string;
  label: string;
}

export const CATEGORY_META: Readonly<Record<string, TaskWord>> = {
  data_reports: { icon: 'ChartLine', label: 'Data & reports' },
  web: { icon: 'Globe', label: 'Web' },
  mobile: { icon: 'Smartphone', label: 'Mobile' },
  service: { icon: 'Server', label: 'Service' },
  automation: { icon: 'Workflow', label: 'Automation' },
  docs: { icon: 'FileText', label: 'Docs' },
  incident: { icon: 'TriangleExclamationPoint', label: 'Incident' },
};

export const TASK_CATEGORY_OPTIONS = Object.entries(CATEGORY_META).map(([value, { label }]) => ({
  value,
  label,
}));

/** What the apps of a project share, and a task can be about. */
export const INFRA_OPTIONS: readonly (TaskWord & { ref: string })[] = [
  { ref: 'database', icon: 'Database', label: 'Database' },
  { ref: 'storage', icon: 'HardDrive', label: 'File storage' },
  { ref: 'auth', icon: 'Key', label: 'User sign-in' },
  { ref: 'hosting', icon: 'Cloud', label: 'Hosting' },
  { ref: 'jobs', icon: 'Clock', label: 'Background jobs' },
];
const infra = (ref: string | null) => INFRA_OPTIONS.find((option) => option.ref === ref);

export const STATUS_LABEL: Readonly<Record<TaskStatus, string>> = {
  backlog: 'Backlog',
  todo: 'To do',
  working: 'Working',
  checking: 'Checking',
  ready: 'Ready for you',
  accepted: 'Accepted',
  failed: "Didn't finish",
  archived: 'Archived',
};
/** A word that a newer version has is shown as it is. */
export const statusLabel = (status: string) => entry(STATUS_LABEL, status) ?? status;

type Standing = Pick<ProjectTask, 'status' | 'work'> &
  Partial<Pick<ProjectTask, 'category' | 'createdByKind' | 'approvalState' | 'stoppedAt' | 'subtaskTotal'>>;

/** It reads as being worked on, and nobody is left who does it. */
export const isLeftAlone = ({ status, work }: Standing) => isInProgress(status) && work.workers.length === 0;

type Decided = { status?: string | null; approvalState?: string | null; subtaskTotal?: number };

/** The owner has put it away, or it was done at once and handed in: no plan is left that would need their word. */
const isPastDeciding = ({ status, subtaskTotal }: Decided) =>
  isClosed(status) || (status === 'ready' && subtaskTotal === 0);

/** The owner has yet to say whether its plan is carried out. */
export const isUndecided = (task: Decided) => task.approvalState === 'awaiting' && !isPastDeciding(task);

/** The owner said "Not now" to its plan: it rests until they approve it after all, or have it done without that. */
export const isPutOff = ({ approvalState, status }: Decided) =>
  approvalState === 'declined' && !isFinished(status);
/** There is a plan that they can have back. */
export const isParked = (task: Decided & { subtaskTotal: number }) => isPutOff(task) && task.subtaskTotal > 0;
export const PUT_OFF = 'Parked';

/** The word for where a task or a step of a plan stands. */
export function taskStatusWord(task: Standing): string {
  const { status, category = null, createdByKind = null } = task;
  if (isPutOff(task)) return PUT_OFF;
  if (isUndecided(task)) {
    if (isBeingPlanned(task.work)) return 'Being planned';
    return task.subtaskTotal ? 'Awaiting approval' : 'No plan yet';
  }
  // Its agent may take a moment to end.
  if (task.stoppedAt && status === 'todo') return task.work.workers.length === 0 ? 'Stopped' : 'Stopping…';
  if (!isLeftAlone(task)) return statusLabel(status);
  return isOpenAutomaticIncident({ status, category, createdByKind }) ? 'Open problem' : 'Stopped';
}

/** The columns of a board, in the order in which work passes them. */
export const BOARD_COLUMNS = [
  'backlog',
  'todo',
  'working',
  'checking',
  'failed',
  'ready',
  'accepted',
] as const satisfies readonly TaskStatus[];

const words = (id: string) => titleCase(id.replace(/[_-]+/g, ' '));
const entry = <T>(table: Readonly<Record<string, T>>, key: string | null | undefined): T | undefined =>
  key && Object.hasOwn(table, key) ? table[key] : undefined;

export function categoryMeta(category: string | null | undefined): TaskWord | null {
  if (!category) return null;
  return entry(CATEGORY_META, category) ?? { icon: 'Box', label: words(category) };
}

export function targetIcon({ kind, ref, appType, appFramework }: TaskTarget): string {
  if (kind === 'app')
    return resolveAppTypeKey(appType, appFramework) ? appTypeMeta(appType, appFramework).icon : 'Box';
  if (kind === 'infra') return infra(ref)?.icon ?? 'Server';
  return kind === 'workflow' ? 'Workflow' : 'Box';
}

export function targetLabel({ kind, ref, appName }: TaskTarget): string {
  if (kind === 'app') return appName || 'App';
  if (kind === 'infra') return infra(ref)?.label ?? words(ref || kind);
  return words(ref || kind);
}

export const subtaskProgress = ({
  subtaskTotal,
  subtaskDone,
}: Pick<ProjectTask, 'subtaskTotal' | 'subtaskDone'>) =>
  subtaskTotal > 0 ? `${subtaskDone} of ${subtaskTotal} subtasks` : null;

/** An app's chip in the colours of its kind; others keep those of every chip. */
export function targetChipStyle({ kind, appType, appFramework }: TaskTarget) {
  if (kind !== 'app' || !resolveAppTypeKey(appType, appFramework)) return undefined;
  const { accent } = appTypeMeta(appType, appFramework);
  // As bright as the page's own text needs it, in light and dark.
  const color = `color-mix(in oklab, ${accent.accent} 55%, var(--bm-text))`;
  return { color, backgroundColor: accent.tint };
}

/** Who does it: "Software Tester · Codex · gpt-5". */
export function agentLine({
  role,
  agentType,
  agentModel,
}: Pick<ProjectTask, 'role' | 'agentType' | 'agentModel'>): string | null {
  const parts = [role && roleLabel(role), agentType && agentProductName(agentType), agentModel];
  return parts.filter(Boolean).join(' · ') || null;
}
