import { resolveAppTypeKey } from '@/common/apps/app-types.pure';
import type { DevServer } from '@/common/apps/dev-server';
import type { ActiveRunSummary } from '@/common/daemon/active-run';
import type {
  ConsoleActiveTask,
  ConsoleAgent,
  ConsoleApp,
  ConsoleAsk,
  ConsolePayload,
  HandoverItem,
} from '@/common/daemon/console';
import { isRecord } from '@/common/daemon/json.pure';
import { ProjectTask } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { WITHOUT_PLAN } from '@/common/tasks/attention-words.pure';
import { devServerOutput, listDevServers } from '@/quarn/daemon/apps/dev-servers';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { readWorkRecords, type WorkRecords, workOf } from '@/quarn/daemon/planning/task-work';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { listAsks, type PendingAsk } from '@/quarn/daemon/runs/agent-asks';
import { agentRequestHref } from '@/quarn/daemon/runs/run-notices.pure';
import { listCommandActivities } from '@/quarn/daemon/server/command-center-activity';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import {
  type BoardRow,
  consoleActiveTasks,
  consoleHandovers,
  consoleTaskAttention,
  consoleWorkCounts,
  textIn,
} from './console-attention';
import { readWrittenQuestions, unansweredNow, type WrittenQuestion } from './written-questions';

/**
 * One snapshot of a project for the command center. The cloud knows the apps and the board, this process the agents at
 * work, their questions and the dev servers. Both are joined here, at one moment, or a card would show an agent on a
 * server that has since stopped. What the cloud said last is kept, so that a change here can be shown at once.
 */

const BOARD_LIMIT = 300;
/** How long what was found in the talks counts, unless something happens here. */
const QUESTIONS_MS = 15_000;

/** What the cloud contributes. */
interface CloudPart {
  apps: BoardRow[];
  board: BoardRow[];
  /** What the cloud knows of the work on each task. */
  work: WorkRecords;
  /** Names by channel id. */
  channels: ReadonlyMap<string, string>;
  questions: { found: readonly WrittenQuestion[]; until: number };
  /** Tasks that agents work on and that the board doesn't list; an empty entry for one that doesn't exist. */
  tasks: Map<string, TaskName>;
}

interface TaskName {
  title?: string;
  channelId?: string;
}

type ServerOfApp = NonNullable<ConsoleApp['server']>;

const kept = new Map<string, CloudPart>();

/** Another project or another account: what the cloud said before counts no more. */
export function forgetConsoles(): void {
  kept.clear();
}

/** Agents began or ended here, or were answered: the talks are read again. */
export function questionsMayDiffer(): void {
  for (const part of kept.values()) part.questions.until = 0;
}

/** Reads the project's snapshot. The cloud's refusal is handed on: a project that can't be read is not an empty one. */
export async function readConsole(
  upstream: UpstreamLike,
  projectId: string,
): Promise<UpstreamResult<ConsolePayload>> {
  const [apps, board] = await Promise.all([
    upstream.call({ path: '/apps', query: { project: projectId } }),
    upstream.call({
      path: '/project-tasks',
      query: { project: projectId, includeArchived: false, limit: BOARD_LIMIT },
    }),
  ]);
  if (!apps.ok) return apps;
  if (!board.ok) return board;
  const before = kept.get(projectId);
  // Of a computer that is linked to another project, the board could be that one's.
  const rows = rowsIn(board.data).filter(({ project_id = projectId }) => project_id === projectId);
  const part: CloudPart = {
    apps: rowsIn(apps.data).filter(({ id }) => textOf(id)),
    board: rows,
    work: await readWorkRecords(
      upstream,
      projectId,
      rows.flatMap((row) => readAs(ProjectTask, row) ?? []),
    ),
    channels: before?.channels ?? new Map(),
    questions: before?.questions ?? { found: [], until: 0 },
    tasks: before?.tasks ?? new Map(),
  };
  await Promise.all([readTalks(upstream, projectId, part), nameTasks(upstream, part, runsOf(projectId))]);
  kept.set(projectId, part);
  return { ok: true, status: 200, data: join(projectId, part) };
}

/** The snapshot from what the cloud said last; nothing before the first read. */
export function consoleNow(projectId: string): ConsolePayload | undefined {
  const part = kept.get(projectId);
  return part && join(projectId, part);
}

/** The task that a run's card opens: the plan, never the step that holds the agent. */
export const consoleRunTaskId = (
  run: Pick<ActiveRunSummary, 'parentTaskId' | 'projectTaskId' | 'taskId'>,
): string | undefined => run.parentTaskId || run.projectTaskId || run.taskId || undefined;

/** A run that never said where it belongs is shown everywhere, so that it can be seen and stopped. */
const runsOf = (projectId: string) =>
  listActiveRuns().filter((run) => !run.projectId || run.projectId === projectId);

/** What is said in the project. It is never worth a failure of the whole: what was known before stays. */
async function readTalks(upstream: UpstreamLike, projectId: string, part: CloudPart): Promise<void> {
  if (Date.now() < part.questions.until) return;
  const answer = await upstream.call({ path: '/project-channels', query: { project: projectId } });
  if (!answer.ok) return;
  part.channels = new Map(
    rowsIn(answer.data).flatMap((row) => {
      const [id, name] = [textIn(row, 'id'), textIn(row, 'name')];
      return id && name ? [[id, name] as const] : [];
    }),
  );
  const until = Date.now() + QUESTIONS_MS;
  const found = await readWrittenQuestions(upstream, projectId, part.channels.keys()).catch(() => null);
  if (found) part.questions = { found, until };
}

async function nameTasks(
  upstream: UpstreamLike,
  { board, tasks }: CloudPart,
  runs: readonly ActiveRunSummary[],
): Promise<void> {
  const listed = new Set(board.map(({ id }) => id));
  const ids = new Set(runs.flatMap((run) => consoleRunTaskId(run) ?? []));
  const unknown = [...ids].filter((id) => !listed.has(id) && !tasks.has(id));
  await Promise.all(
    unknown.map(async (id) => {
      const { ok, status, data } = await upstream.call({ path: upstreamPath('project-tasks', id) });
      if (ok || status === 404) tasks.set(id, isRecord(data) ? taskName(data) : {});
    }),
  );
}

const taskName = (row: BoardRow): TaskName => ({
  title: textIn(row, 'title'),
  channelId: textIn(row, 'channel_id', 'channelId'),
});

const serverCard = ({ adopted = false, ...server }: DevServer): ServerOfApp => ({
  ...server,
  adopted,
  output: devServerOutput(server.webAppId),
});

/** Everything this process knows is read here, in one go. */
function join(projectId: string, part: CloudPart): ConsolePayload {
  const runs = runsOf(projectId);
  const board = part.board.map((row) => {
    const task = readAs(ProjectTask, row);
    return task ? { ...row, work: workOf(task, part.work) } : row;
  });
  const servers = new Map(listDevServers().map((server) => [server.webAppId, serverCard(server)]));
  const cards = runs.map((run) => ({ run, card: agentCard(run, part) }));
  const onApp = new Map(cards.flatMap((entry) => (entry.run.webAppId ? [[entry.run.webAppId, entry]] : [])));
  const apps = part.apps.map((row) => {
    const id = textOf(row.id);
    return appCard(row, servers.get(id) ?? null, onApp.get(id)?.card ?? null);
  });
  const shown = new Set(apps.map(({ agent }) => agent).filter((agent) => agent !== null));
  const names = new Map(apps.map(({ appId, name }) => [appId, name]));
  const asks = asksOf(projectId, runs);
  const activeTasks = consoleActiveTasks(board);
  const waiting = new Set(
    runs.filter(({ key }) => asks.some(({ runKey }) => runKey === key)).map(consoleRunTaskId),
  );
  return {
    projectId,
    apps,
    asks: [
      ...asks.map(askCard),
      ...activeTasks.filter(({ taskId }) => !waiting.has(taskId)).flatMap((task) => askedIn(projectId, task)),
      ...unansweredNow(part.questions.found),
    ],
    attention: consoleTaskAttention(board),
    activeTasks,
    handedOver: consoleHandovers(board).map((item) => withApp(item, apps)),
    work: consoleWorkCounts(board),
    activities: listCommandActivities(projectId, [...names.keys()]).map((activity) => {
      const appName = activity.appName ?? names.get(activity.appId ?? '');
      return appName ? { ...activity, appName } : activity;
    }),
    // Whatever is on no card of an app, so that every agent can be seen and stopped.
    unattached: cards.flatMap(({ card }) => (shown.has(card) ? [] : [card])),
    note: apps.length === 0 ? 'This project has no apps yet.' : null,
  };
}

function agentCard(run: ActiveRunSummary, { board, channels, tasks }: CloudPart): ConsoleAgent {
  const taskId = consoleRunTaskId(run);
  const row = board.find(({ id }) => id === taskId);
  const task = row ? taskName(row) : taskId ? tasks.get(taskId) : undefined;
  const channelId = run.projectChannelId ?? task?.channelId;
  const { agent, model, effort, role, startedAt, subtaskId, traceRunId, conversationId, headline } = run;
  return {
    runKey: run.key,
    agent,
    model,
    effort,
    role,
    startedAt,
    taskId,
    taskTitle: run.stepTitle || task?.title,
    subtaskId,
    traceRunId,
    conversationId,
    headline,
    channelId,
    channelName: channels.get(channelId ?? ''),
    messageId: run.projectChannelMessageId,
  };
}

function appCard(row: BoardRow, server: ServerOfApp | null, agent: ConsoleAgent | null): ConsoleApp {
  const previewUrl = textIn(row, 'previewUrl', 'preview_url') ?? null;
  const liveUrl = textIn(row, 'productionUrl', 'production_url') ?? null;
  const type = textIn(row, 'type');
  const idle = server
    ? 'Running, with nobody on it. Nothing in this task touches it.'
    : 'Nothing in this task touches it, so nobody was spun up for it.';
  return {
    appId: textOf(row.id),
    name: textIn(row, 'name') ?? 'Untitled app',
    type: resolveAppTypeKey(type, textIn(row, 'framework')) ?? type ?? null,
    previewUrl,
    previewEmbedUrl: textIn(row, 'previewDeploymentUrl', 'preview_deployment_url') ?? previewUrl,
    liveUrl,
    liveEmbedUrl: textIn(row, 'productionDeploymentUrl', 'production_deployment_url') ?? liveUrl,
    server,
    agent,
    idleReason: agent ? null : idle,
  };
}

/**
 * A question is shown where it belongs: in the project that it names, else in the one its run named. A decision in front
 * of another project's owner would be worse than a missing row.
 */
function asksOf(projectId: string, runs: readonly ActiveRunSummary[]): PendingAsk[] {
  const own = new Set(runs.filter((run) => run.projectId === projectId).map(({ key }) => key));
  return listAsks({ all: true }).filter((ask) => ask.projectId === projectId || own.has(ask.runKey));
}

const askCard = (ask: PendingAsk): ConsoleAsk => {
  const { id, runKey, conversationId, taskId, type, title, message, options, createdAt, metadata } = ask;
  const card = { id, runKey, conversationId, taskId, type, title, message, options, createdAt };
  return type === 'create_app' ? { ...card, metadata } : card;
};

/** What a task under way has written down as a question; the other tasks are shown for what they wait for themselves. */
const askedIn = (
  projectId: string,
  { taskId, title, work, updatedAt = '' }: ConsoleActiveTask,
): ConsoleAsk[] =>
  work.questions.length === 0
    ? []
    : [
        {
          id: `task ${taskId}`,
          type: 'input',
          title,
          message: WITHOUT_PLAN.asks,
          createdAt: updatedAt,
          href: agentRequestHref({ projectId, projectTaskId: taskId }),
        },
      ];

/** Finished work is often a document; when it is an app, one can look at it from here. */
function withApp(item: HandoverItem, apps: readonly ConsoleApp[]): HandoverItem {
  const named = (name: string) => apps.findLast((app) => sameName(app.name, name));
  const app = item.targets.map(named).find((found) => found !== undefined);
  const previewUrl = app && (app.previewEmbedUrl ?? app.previewUrl ?? app.liveEmbedUrl);
  return app ? { ...item, appId: app.appId, ...(previewUrl && { previewUrl }) } : item;
}

const sameName = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase();
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const rowsIn = (data: unknown): BoardRow[] => (Array.isArray(data) ? data.filter(isRecord) : []);
