/*
 * Reads a project's goals, open tasks and apps side by side and words them as one text for a
 * manager's prompt. The fetching half turns a failed or empty answer into an empty list and lets
 * the caller's function fill in the tasks' work; the rendering half reads nothing and only picks,
 * caps and words rows. A list with no rows loses its section, and with no section left the answer
 * is undefined instead of a text.
 */
import { AppList, type AppRecord } from '@/common/records/app';
import { Goal } from '@/common/records/goal';
import { ProjectTask } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { anyStatusOf } from '@/common/tasks/task-status.pure';
import { isLeftAlone, isPutOff, isUndecided, taskStatusWord } from '@/common/tasks/task-vocabulary.pure';
import { isBeingPlanned } from '@/common/tasks/task-work';
import { inOneLine } from '@/common/text/text-clamp.pure';
import { readOpenTasks } from '@/quarn/daemon/cloud/task-lists';
import type { UpstreamLike, UpstreamRequest } from '@/quarn/daemon/cloud/upstream';

/**
 * Where a project stands, as one block of bounded size. Without it a manager begins every answer with a dozen commands
 * that find out the same each time. Worth having and never worth failing for.
 */

const MAX_GOALS = 4;
const MAX_TASKS = 12;
const MAX_APPS = 8;
/**
 * More than are shown: subtasks and closed tasks drop out only after reading, and the surplus is
 * counted in the line about more open tasks.
 */
const TASKS_ASKED = 100;

export async function fetchProjectBrief(
  upstream: UpstreamLike,
  projectId: string | undefined,
  /** Finds out what goes on with each task. */
  withWork: (tasks: ProjectTask[]) => Promise<ProjectTask[]>,
): Promise<string | undefined> {
  if (!projectId) return undefined;
  // Each list has its own catch, so one that fails arrives empty and the Promise.all below still
  // delivers the others.
  const read = async <T>(request: UpstreamRequest<T[]>): Promise<T[]> => {
    try {
      return (await upstream.call(request)).data ?? [];
    } catch {
      return [];
    }
  };
  const project = { project: projectId };
  const [goals, tasks, apps] = await Promise.all([
    read({ path: '/project-goals', query: { projectId }, reads: listOf(Goal) }),
    readOpenTasks(upstream, projectId, ProjectTask, TASKS_ASKED).then(
      ({ data }) => data?.items ?? [],
      () => [],
    ),
    read({ path: '/apps', query: project, reads: AppList }),
  ]);
  // Runs on the tasks as they were read, before the cap, because stateOf needs the work to tell
  // planning from waiting.
  return renderProjectBrief(goals, await withWork(tasks), apps);
}

/** Some rows have words of older versions. */
const isPutAway = anyStatusOf('accepted', 'archived', 'done', 'cancelled');
const isReached = ({ status }: Goal) => status === 'delivered' || status === 'abandoned';

export function renderProjectBrief(
  goals: readonly Goal[],
  tasks: readonly ProjectTask[],
  apps: readonly AppRecord[],
): string | undefined {
  const open = tasks.filter((task) => !task.parentTaskId && !isPutAway(task.status));
  // Negative when fewer are open than fit: 15 open tasks give 3 and the extra line, 5 give -7 and
  // no line.
  const more = open.length - MAX_TASKS;
  const plans = goals.filter((goal) => !isReached(goal));
  const sections = [
    section('Plans underway:', plans.slice(0, MAX_GOALS).map(goalLine)),
    section('Open work:', [
      ...open.slice(0, MAX_TASKS).map(taskLine),
      ...(more > 0 ? [`  - …and ${more} more open tasks.`] : []),
    ]),
    section('Apps in this project:', apps.slice(0, MAX_APPS).map(appLine)),
  ].filter((text) => text !== '');
  // Otherwise the heading and the closing advice would stand alone and claim that there is nothing
  // left to look up.
  if (sections.length === 0) return undefined;
  return [
    'WHERE THIS PROJECT STANDS RIGHT NOW. Read from the project a moment ago, for this turn.',
    ...sections,
    `This is current. Do not spend commands on finding it out again: for what stands above, ` +
      '`brimlet goal list`, `brimlet task list`, `brimlet urls`, `brimlet deployments` and `brimlet project` have nothing to add. Go straight to the part of the request that this does not answer, which is ' +
      'usually the code. Run one of them ONLY when you need a detail that this summary does not carry, such as the steps of ' +
      'one task or the logs of one deployment, and never twice in a turn.',
  ].join('\n\n');
}

const section = (title: string, lines: string[]) => (lines.length > 0 ? [title, ...lines].join('\n') : '');

function goalLine({ title, currentPhase, taskDone, taskTotal }: Goal): string {
  const phase = currentPhase && ` — now on "${inOneLine(currentPhase)}"`;
  // A total of 0 or none at all leaves a falsy value that the last line turns into no text; a
  // total of 5 with no done count reads 0/5.
  const tasks = taskTotal && ` (${taskDone ?? 0}/${taskTotal} tasks done)`;
  return `  - ${inOneLine(title)}${phase || ''}${tasks || ''}`;
}

function taskLine(task: ProjectTask): string {
  const { key, title, role } = task;
  return `  - ${key ?? '(no key)'}  ${inOneLine(title)}  [${stateOf(task)}${role ? ` · ${role}` : ''}]`;
}

/** What waits for the owner is the first thing to know about a task, whatever its status says. */
function stateOf(task: ProjectTask): string {
  // The first match wins, so an undecided task is never shown as put off or left alone, even where
  // those tests would hold as well.
  if (isUndecided(task)) return isBeingPlanned(task.work) ? 'being planned' : 'waiting for the owner';
  if (isPutOff(task)) return 'put off by the owner';
  if (isLeftAlone(task)) return `${taskStatusWord(task).toLowerCase()}, nobody is on it`;
  return task.status || 'todo';
}

function appLine({ name, type, productionUrl, previewUrl }: AppRecord): string {
  const where = productionUrl
    ? `live at ${productionUrl}`
    : previewUrl
      ? `not live yet; preview at ${previewUrl}`
      : 'no public address yet';
  return `  - ${inOneLine(name)} (${type}) — ${where}`;
}
