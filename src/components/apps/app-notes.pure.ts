import type { ProjectTask } from '@/common/records/project-task';

const MOST = 12;

const isAbout = ({ targets }: ProjectTask, appId: string) => targets.some((target) => target.appId === appId);
const newestFirst = (a: ProjectTask, b: ProjectTask) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? '');

/** The tasks whose steps may tell of an app. */
export const tasksOnApp = (tasks: readonly ProjectTask[], appId: string) =>
  tasks
    .filter((task) => isAbout(task, appId))
    .sort(newestFirst)
    .slice(0, MOST);

/** The steps that were about an app, the last touched first. One without a target is about what its task is about. */
export function notesOnApp(plans: readonly { task: ProjectTask; steps: ProjectTask[] }[], appId: string) {
  return plans
    .flatMap(({ task, steps }) => steps.map((row) => ({ row, parent: task })))
    .filter(({ row, parent }) => isAbout(row.targets.length > 0 ? row : parent, appId))
    .sort((a, b) => newestFirst(a.row, b.row))
    .slice(0, MOST);
}
