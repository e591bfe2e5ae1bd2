import { isRecord } from '@/common/daemon/json.pure';
import { ProjectTask, TaskDetail } from '@/common/records/project-task';
import { id, readAs, record, textOr } from '@/common/records/schema';
import { readList } from '@/quarn/daemon/cloud/lists';
import { readAcceptedTasks, readOpenTasks } from '@/quarn/daemon/cloud/task-lists';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { taskRunnerAvailability } from '@/quarn/daemon/context/agents-here';
import {
  readTaskRecords,
  readWorkRecords,
  taskRunnerContext,
  withPlannedRunners,
  workOf,
} from '@/quarn/daemon/planning/project-task-runner';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { pickQuery, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import type { Call } from '@/quarn/daemon/server/types';
import { meantProject } from './task-changes';

/** Tasks as they are handed out: the cloud's rows, with what only this computer finds out about each. */

const FILTERS = ['project', 'projectId', 'status', 'parent', 'label', 'includeArchived', 'order'];

export async function answerTasks(call: Call): Promise<void> {
  const { response, upstream } = call;
  const project = meantProject(call);
  const query = { project, ...pickQuery(call.query, ...FILTERS) };
  if (call.query.get('withTotal') === '1') return answerPage(call, query);
  const window = pickQuery(call.query, 'limit', 'offset');
  const answer = await upstream.call({ path: '/project-tasks', query: { ...query, ...window } });
  if (!answer.ok || !Array.isArray(answer.data)) return relayUpstream(response, answer);
  sendData(response, await rowsWithWork(upstream, project, answer.data.filter(isRecord)));
}

/** What the cloud gives whoever names no limit. */
const USUAL = 100;
const Row = record({ id: id(), status: textOr('') });

async function answerPage({ response, upstream, query: asked }: Call, query: Record<string, unknown>) {
  const numberOf = (name: string) => Math.max(0, Math.trunc(Number(asked.get(name))) || 0);
  const limit = numberOf('limit') || USUAL;
  const statuses = asked.get('status')?.split(',');
  const keeps = ({ status }: { status: string }) => !statuses || statuses.includes(status);
  const window = { limit, offset: numberOf('offset'), keeps, usual: USUAL };
  const answer = await readList(upstream, { path: '/project-tasks', query, reads: Row }, window);
  if (!answer.ok) return relayUpstream(response, answer);
  const { items, total } = answer.data;
  sendData(response, { items: await rowsWithWork(upstream, String(query.project ?? ''), items), total });
}

const ACCEPTED = 50;

/** Everything that is open, and what was accepted last: as one answer, or a task that moves would be in both or in none. */
export async function answerBoard({ response, upstream, query, projectId }: Call<'projectId'>) {
  const most = Math.max(1, Math.trunc(Number(query.get('accepted'))) || ACCEPTED);
  const [open, accepted] = await Promise.all([
    readOpenTasks(upstream, projectId, Row),
    readAcceptedTasks(upstream, projectId, Row, most),
  ]);
  if (!open.ok) return relayUpstream(response, open);
  if (!accepted.ok) return relayUpstream(response, accepted);
  const rows = new Map([...open.data.items, ...accepted.data.items].map((row) => [row.id, row]));
  sendData(response, {
    tasks: await rowsWithWork(upstream, projectId, [...rows.values()]),
    acceptedTotal: accepted.data.total,
  });
}

async function rowsWithWork(upstream: UpstreamLike, project: string | undefined, sent: readonly object[]) {
  const rows = sent.flatMap((row) => {
    const task = readAs(ProjectTask, row);
    return task ? [{ row, task }] : [];
  });
  const tasks = rows.map(({ task }) => task);
  const records = await readWorkRecords(upstream, tasks[0]?.projectId ?? project, tasks);
  const runs = listActiveRuns();
  return rows.map(({ row, task }) => ({ ...row, work: workOf(task, records, runs) }));
}

/** The tasks that pages have open, as they were read last. */
const open = new Map<string, { version: unknown; task: TaskDetail }>();
const MOST_OPEN = 50;

/** A task with its plan, and who would run each step now. `since` may find all but the work on it unchanged. */
export async function answerTask(call: Call<'taskId'>): Promise<void> {
  const { response, upstream, query, taskId } = call;
  const since = query.get('since');
  const known = open.get(taskId);
  const readRunner = (projectId: string) => taskRunnerContext(upstream, projectId).catch(() => null);
  // Nearly always it is a task of the project that is open. A page that has it already mostly finds it unchanged.
  const project = since ? undefined : call.daemon.openProject.getActiveScope().projectId;
  const [answer, early, here] = await Promise.all([
    upstream.call({
      path: upstreamPath('project-tasks', taskId),
      // Whoever has a task that is not known here gets all of it, to be known from then on.
      query: since && known?.version === since ? { since } : undefined,
    }),
    project ? readRunner(project) : null,
    taskRunnerAvailability(),
  ]);
  const detail = isRecord(answer.data) ? answer.data : {};
  const isUnchanged = answer.ok && detail.unchanged === true;
  const task = isUnchanged ? known?.task : answer.ok ? readAs(TaskDetail, detail) : undefined;
  if (!task) return relayUpstream(response, answer);
  const work = workOf(task, await readTaskRecords(upstream, task));
  if (isUnchanged) return sendData(response, { unchanged: true, work });
  open.delete(taskId);
  open.set(taskId, { version: detail.detailVersion, task });
  for (const key of open.keys()) if (open.size > MOST_OPEN) open.delete(key);
  const runner = task.projectId === project ? early : await readRunner(task.projectId ?? '');
  sendData(response, { ...withPlannedRunners(detail, runner?.team ?? null, here), work });
}
