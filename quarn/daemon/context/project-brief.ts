import { firstText, isRecord } from '@/common/daemon/json.pure';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { isLeftAlone, statusWord } from '@/common/tasks/task-vocabulary.pure';
import { isBeingPlanned } from '@/common/tasks/task-work';
import { inOneLine } from '@/common/text/text-clamp.pure';
import type { UpstreamLike, UpstreamRequest } from '@/quarn/daemon/cloud/upstream';

/**
 * Where a project stands, as one block of bounded size. Without it a manager begins every answer with a dozen commands
 * that find out the same each time. Worth having and never worth failing for.
 */

const MAX_GOALS = 4;
const MAX_TASKS = 12;
const MAX_APPS = 8;
const TASKS_ASKED = 100;
const CLOSED: ReadonlySet<string> = new Set(['accepted', 'archived', 'done', 'cancelled']);
const OVER: ReadonlySet<string> = new Set(['delivered', 'abandoned']);

type Row = Record<string, unknown>;

export async function fetchProjectBrief(
  upstream: UpstreamLike,
  projectId: string | undefined,
  /** Adds to each task what goes on with it. */
  withWork: (tasks: Row[]) => Promise<Row[]> = async (tasks) => tasks,
): Promise<string | undefined> {
  if (!projectId) return undefined;
  const read = async (request: UpstreamRequest): Promise<Row[]> => {
    try {
      const { ok, data } = await upstream.call(request);
      return ok && Array.isArray(data) ? data.filter(isRecord) : [];
    } catch {
      return [];
    }
  };
  const [goals, tasks, apps] = await Promise.all([
    read({ path: '/project-goals', query: { projectId } }),
    read({
      path: '/project-tasks',
      query: { project: projectId, includeArchived: false, limit: TASKS_ASKED },
    }),
    read({ path: '/apps', query: { project: projectId } }),
  ]);
  return renderProjectBrief(goals, await withWork(tasks), apps);
}

export function renderProjectBrief(
  goals: readonly Row[],
  tasks: readonly Row[],
  apps: readonly Row[],
): string | undefined {
  const open = tasks.filter((task) => !task.parent_task_id && !CLOSED.has(textOf(task.status)));
  const more = open.length - MAX_TASKS;
  const plans = goals.filter(({ status }) => !OVER.has(textOf(status)));
  const sections = [
    section('Plans underway:', plans.slice(0, MAX_GOALS).map(goalLine)),
    section('Open work:', [
      ...open.slice(0, MAX_TASKS).map(taskLine),
      ...(more > 0 ? [`  - …and ${more} more open tasks.`] : []),
    ]),
    section('Apps in this project:', apps.slice(0, MAX_APPS).map(appLine)),
  ].filter((text) => text !== '');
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

function goalLine({ title, currentPhase, taskDone, taskTotal }: Row): string {
  const phase = textOf(currentPhase);
  const total = Number(taskTotal) || 0;
  return [
    `  - ${textOf(title) || '(untitled plan)'}`,
    phase && ` — now on "${phase}"`,
    total > 0 && ` (${Number(taskDone) || 0}/${total} tasks done)`,
  ]
    .filter(Boolean)
    .join('');
}

function taskLine(row: Row): string {
  const { key, title, role } = row;
  const state = stateOf(row);
  const who = textOf(role);
  return `  - ${textOf(key) || '(no key)'}  ${textOf(title) || '(untitled)'}  [${state}${who && ` · ${who}`}]`;
}

/** What waits for the owner is the first thing to know about a task, whatever its status says. */
function stateOf(row: Row): string {
  const task = row.work ? readAs(ProjectTask, row) : undefined;
  if (row.approval_state === 'awaiting')
    return task && isBeingPlanned(task.work) ? 'being planned' : 'waiting for the owner';
  if (task && isLeftAlone(task)) return `${statusWord(task).toLowerCase()}, nobody is on it`;
  return textOf(row.status) || 'todo';
}

function appLine(app: Row): string {
  const type = textOf(app.type);
  const live = textOf(app.production_url) || textOf(app.productionUrl);
  const preview = textOf(app.preview_url) || textOf(app.previewUrl);
  const where = live
    ? `live at ${live}`
    : preview
      ? `not live yet; preview at ${preview}`
      : 'no public address yet';
  return `  - ${textOf(app.name) || '(unnamed app)'}${type && ` (${type})`} — ${where}`;
}

const textOf = (value: unknown) => inOneLine(firstText(value) ?? '');
