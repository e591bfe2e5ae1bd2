import type { CommandActivity, CommandActivityStatus } from '@/common/daemon/console';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { refreshConsoleFeed } from './local-work';

const MAX_ITEMS = 100;
/** How long a finished operation is still listed. */
const TERMINAL_WINDOW_MS = 30 * 60_000;
const TERMINAL: ReadonlySet<CommandActivityStatus> = new Set(['succeeded', 'failed', 'cancelled']);

const MAX_LENGTH = {
  title: 120,
  detail: 300,
  projectId: 100,
  appId: 100,
  appName: 120,
  taskId: 100,
  taskTitle: 160,
  externalUrl: 2_000,
  error: 500,
};

export type CommandActivityInput = Pick<CommandActivity, 'id' | 'kind' | 'status'> &
  Partial<{ [Field in keyof CommandActivity]: CommandActivity[Field] | null }>;

/** What the app is doing in the background, kept in memory; each operation's own module stays the truth. */
const activities = new Map<string, CommandActivity>();

/**
 * Records the state of an operation, always under the same id. It may be called as often as a poller likes:
 * a state that shows nothing new tells nobody. It never fails the operation it describes.
 */
export function recordCommandActivity(input: CommandActivityInput): void {
  const id = input.id.trim();
  if (!id) return;
  const before = activities.get(id);
  const updatedAt = input.updatedAt ?? new Date().toISOString();
  const activity: CommandActivity = {
    id,
    kind: input.kind,
    status: input.status,
    title: 'Background operation',
    // Only the press that started it knows the task; later polls don't.
    ...(before?.taskId && { taskId: before.taskId }),
    ...(before?.taskTitle && { taskTitle: before.taskTitle }),
    ...textFields(input),
    ...(Number.isFinite(input.progress) && { progress: Math.min(1, Math.max(0, Number(input.progress))) }),
    startedAt: before?.startedAt ?? input.startedAt ?? updatedAt,
    updatedAt,
    ...(TERMINAL.has(input.status) && { finishedAt: finishOf(input, before) ?? updatedAt }),
  };
  if (before && showsTheSame(before, activity)) return;
  activities.set(id, activity);
  trim();
  refreshConsoleFeed();
}

/** The operations of a project: live ones first, then what ended lately. Newest first in both. */
export function listCommandActivities(
  projectId: string,
  appIds: readonly string[],
  now = Date.now(),
): CommandActivity[] {
  const isLive = (activity: CommandActivity) => !TERMINAL.has(activity.status);
  return [...activities.values()]
    .filter(
      (activity) =>
        activity.projectId === projectId || (activity.appId !== undefined && appIds.includes(activity.appId)),
    )
    .filter(
      (activity) =>
        isLive(activity) || now - Date.parse(activity.finishedAt ?? activity.updatedAt) <= TERMINAL_WINDOW_MS,
    )
    .sort((a, b) => Number(isLive(b)) - Number(isLive(a)) || timeOf(b) - timeOf(a));
}

const timeOf = (activity: CommandActivity) => Date.parse(activity.updatedAt) || 0;

/** A repeated report of the same end without a time of its own keeps the first one. */
function finishOf(input: CommandActivityInput, before?: CommandActivity): string | null | undefined {
  return input.finishedAt ?? (before?.status === input.status ? before.finishedAt : undefined);
}

function textFields(input: CommandActivityInput): Partial<CommandActivity> {
  const fields: Partial<Record<keyof typeof MAX_LENGTH, string>> = {};
  for (const [name, length] of Object.entries(MAX_LENGTH) as [keyof typeof MAX_LENGTH, number][]) {
    const value = input[name];
    const text = typeof value === 'string' ? beginningOf(value.replace(/\s+/g, ' ').trim(), length) : '';
    if (text) fields[name] = text;
  }
  return fields;
}

function showsTheSame(a: CommandActivity, b: CommandActivity): boolean {
  const fields = new Set([...Object.keys(a), ...Object.keys(b)] as (keyof CommandActivity)[]);
  fields.delete('updatedAt');
  return [...fields].every((field) => a[field] === b[field]);
}

function trim(): void {
  if (activities.size <= MAX_ITEMS) return;
  const oldestFirst = [...activities.values()].sort((a, b) => timeOf(a) - timeOf(b));
  for (const { id } of oldestFirst.slice(0, activities.size - MAX_ITEMS)) activities.delete(id);
}
