/*
 * Finds, shows and moves project tasks, whose steps are rows of the same kind with a parent. The
 * views are computed on reading: counts and inherited targets come from the steps and are not
 * stored on the task. Changes of status go through `moveStoredTask`, which keeps the dates in step
 * with the status; `reopenSteps` builds on it and on the newest attempt of each step.
 */
import type { CloudCall } from './call';
import { conflict, notFound } from './failure';
import type { AppRow, AttemptRow, ProjectTaskRow, StoredTarget, StoredTaskStatus } from './rows';
import type { Store } from './store';

/** The rules of project tasks and their plans. Who may ask for a change is its caller's rule. */

export const STATUSES: StoredTaskStatus[] = [
  'backlog',
  'todo',
  'working',
  'checking',
  'ready',
  'accepted',
  'archived',
  'failed',
];

export const DONE: StoredTaskStatus[] = ['ready', 'accepted', 'archived'];

export const stepsOfTask = (store: Store, task: string) => store.list('project_task', { under: task });

/** A task or step by its id or its key, which is looked up in the sender's own project first. */
export function findTask(call: CloudCall, name: string): ProjectTaskRow {
  // A name that is an existing id is left to `call.need` and is not tried as a key.
  if (call.store.get('project_task', name)) return call.need('project_task', name);
  const key = name.toUpperCase();
  const own = call.who.project;
  const projects = call.organizations.flatMap((under) => call.store.list('project', { under }));
  const order = [...projects.filter(({ id }) => id === own), ...projects.filter(({ id }) => id !== own)];
  for (const project of order) {
    // The hyphen belongs to the comparison: with it, a project with the prefix `MF` does not match
    // the key `MFP-1`.
    if (!key.startsWith(`${project.key_prefix}-`)) continue;
    const found = call.store.first('project_task', { project: project.id, where: { key } });
    if (found) return found;
  }
  throw notFound('task');
}

/**
 * The app's fields are spread after the stored target, so the current name, type and framework win
 * over what was stored with it.
 */
function shown(store: Store, target: StoredTarget, inherited: boolean): StoredTarget {
  const app: AppRow | undefined = target.appId ? store.get('app', target.appId) : undefined;
  return {
    ...target,
    ...(app && { appName: app.name, appType: app.type, appFramework: app.framework }),
    isPrimary: target.isPrimary ?? false,
    inherited,
  };
}

const nameOf = (target: StoredTarget) => `${target.kind}:${target.appId ?? target.ref}`;

/** A task works on its own targets and on those of its steps, as long as there are these apps. */
function targetsOf(store: Store, task: ProjectTaskRow, steps: ProjectTaskRow[]): StoredTarget[] {
  const isThere = ({ appId }: StoredTarget) => !appId || Boolean(store.get('app', appId));
  const own = task.targets.filter(isThere).map((target) => shown(store, target, false));
  const seen = new Set(own.map(nameOf));
  const inherited = steps
    .flatMap((step) => step.targets)
    .filter(isThere)
    .filter((target) => {
      // Looked up before it is added, so the first step that names a target brings it in and later
      // ones do not repeat it. The task's own targets are in `seen` from the start and thus count
      // as own, not inherited.
      const fresh = !seen.has(nameOf(target));
      seen.add(nameOf(target));
      return fresh;
    });
  return [...own, ...inherited.map((target) => shown(store, target, true))];
}

/** Many at once: their steps are looked up together. */
export function taskViews(store: Store, tasks: readonly ProjectTaskRow[]) {
  // Each task starts with an empty list, so one without steps still hands `taskView` an array and
  // does not trigger its separate lookup.
  const steps = new Map<string | null, ProjectTaskRow[]>(tasks.map(({ id }) => [id, []]));
  for (const step of store.list('project_task', { under: [...steps.keys()].map(String) }))
    steps.get(step.parent_task_id)?.push(step);
  return tasks.map((task) => taskView(store, task, steps.get(task.id)));
}

export function taskView(
  store: Store,
  task: ProjectTaskRow,
  steps = task.parent_task_id ? [] : stepsOfTask(store, task.id),
) {
  return {
    ...task,
    targets: targetsOf(store, task, steps),
    subtaskTotal: steps.length,
    subtaskDone: steps.filter(({ status }) => DONE.includes(status)).length,
  };
}

/**
 * `started_at` keeps the first start, however often the task returns to work, while the end dates
 * are cleared when it is taken up again. `checking` and `archived` change nothing but the status.
 * The first work on a goal that is only proposed or agreed sets that goal working as well.
 */
export function moveStoredTask(store: Store, task: ProjectTaskRow, status: StoredTaskStatus): ProjectTaskRow {
  const now = store.now();
  const changes: Partial<ProjectTaskRow> = { status };
  if (status === 'working')
    Object.assign(changes, { started_at: task.started_at ?? now, ended_at: null, stopped_at: null });
  if (status === 'todo' || status === 'backlog') Object.assign(changes, { ended_at: null, stopped_at: null });
  if (status === 'ready' || status === 'failed') changes.ended_at = now;
  if (status === 'accepted') Object.assign(changes, { ended_at: now, accepted_at: now });
  const goal = status === 'working' && task.goal_id ? store.get('goal', task.goal_id) : undefined;
  if (goal && ['proposed', 'agreed'].includes(goal.status))
    store.change('goal', goal.id, { status: 'working' });
  return store.change('project_task', task.id, changes);
}

export const lastStoredAttempt = (store: Store, step: string): AttemptRow | undefined =>
  store.first('attempt', { under: step, order: 'newest' });

const isOpen = (attempt: AttemptRow | undefined) => attempt?.status === 'running';

/**
 * Only the newest attempt of each step counts; an older one does not block.
 */
export function refuseWhileOpen(store: Store, steps: { id: string }[]): void {
  if (steps.some(({ id }) => isOpen(lastStoredAttempt(store, id))))
    throw conflict('An agent is still working on this. Stop it first.', 'attempt_open');
}

/**
 * Sends steps back to be done again. A step that an agent still works on stays as it is; a failed one that
 * waited for a reopened one is freed with it.
 */
export function reopenSteps(
  store: Store,
  task: ProjectTaskRow,
  steps: ProjectTaskRow[],
  note: string,
): ProjectTaskRow[] {
  const reopened: ProjectTaskRow[] = [];
  for (const step of steps) {
    const attempt = lastStoredAttempt(store, step.id);
    if (isOpen(attempt)) continue;
    if (attempt) store.change('attempt', attempt.id, { status: 'changes_requested', reason: note });
    reopened.push(moveStoredTask(store, step, 'todo'));
  }
  // With nothing reopened, because each step is still being worked on or none was given, the task
  // keeps its status too.
  if (reopened.length === 0) return reopened;
  const freed = new Set(reopened.map(({ id }) => id));
  // The steps are read again after the moves above. Only those that depend directly on a reopened
  // step are freed: if B failed waiting for A, and C waiting for B, reopening A frees B but not C.
  // Freed steps are not part of the result.
  for (const step of stepsOfTask(store, task.id))
    if (step.status === 'failed' && step.depends_on?.some((id) => freed.has(id)))
      moveStoredTask(store, step, 'todo');
  if (['ready', 'failed', 'accepted'].includes(task.status)) moveStoredTask(store, task, 'working');
  return reopened;
}
