import type { ProjectTask, TaskDetail, TaskTarget } from '@/common/records/project-task';
import { isClosed } from '@/common/tasks/task-status.pure';

/** A problem that the system filed by itself. Its "working" says that the problem persists, not that somebody is on it. */
export const isOpenAutomaticIncident = ({ category, createdByKind, status }: Incident) =>
  category === 'incident' && createdByKind === 'system' && !isClosed(status);

type Incident = Pick<ProjectTask, 'category' | 'createdByKind' | 'status'>;

/** The app a task is mainly about: the one marked so, else the first. */
export function primaryApp(targets: readonly TaskTarget[]): (TaskTarget & { appId: string }) | undefined {
  const apps = targets.filter(
    (target): target is TaskTarget & { appId: string } => target.kind === 'app' && target.appId !== null,
  );
  return apps.find(({ isPrimary }) => isPrimary) ?? apps[0];
}

/** The apps that a task and the steps of its plan are about, each once. */
export function appsOfTask({ targets, subtasks }: TaskDetail): { appId: string; appName: string }[] {
  const all = [...targets, ...subtasks.flatMap((step) => step.targets)];
  const names = new Map(all.flatMap(({ appId, appName }) => (appId ? [[appId, appName ?? 'App']] : [])));
  return [...names].map(([appId, appName]) => ({ appId, appName }));
}
