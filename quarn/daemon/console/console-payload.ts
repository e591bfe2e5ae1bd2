import { resolveAppTypeKey } from '@/common/apps/app-types.pure';
import type { DevServer } from '@/common/apps/dev-server';
import { type ActiveRunSummary, isOwnWork } from '@/common/daemon/active-run';
import type {
  ConsoleActiveTask,
  ConsoleAgent,
  ConsoleApp,
  ConsoleAsk,
  ConsolePayload,
  HandoverItem,
} from '@/common/daemon/console';
import { AppList, type AppRecord } from '@/common/records/app';
import { Channel } from '@/common/records/channel';
import { ProjectTask } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { WITHOUT_PLAN } from '@/common/tasks/attention-words.pure';
import { isRecent } from '@/common/time-limit';
import { devServerOutput, listDevServers } from '@/quarn/daemon/apps/dev-servers';
import { readAcceptedTasks, readOpenTasks } from '@/quarn/daemon/cloud/task-lists';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { readWorkRecords, type WorkRecords, workOf } from '@/quarn/daemon/planning/task-work';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { listAsks, type PendingAsk } from '@/quarn/daemon/runs/agent-asks';
import { agentRequestHref } from '@/quarn/daemon/runs/run-notices.pure';
import { listCommandActivities } from '@/quarn/daemon/server/command-center-activity';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import {
  consoleActiveTasks,
  consoleHandovers,
  consoleTaskAttention,
  consoleWorkCounts,
} from './console-attention';
import { readWrittenQuestions, unansweredNow } from './written-questions';

/**
 * One snapshot of a project for the command center. The cloud knows the apps and the board, this process the agents at
 * work, their questions and the dev servers. Both are joined here, at one moment, or a card would show an agent on a
 * server that has since stopped. What the cloud said last is kept, so that a change here can be shown at once.
 */

/** Those that were accepted lately are shown; of all others only the number. */
const ACCEPTED = 100;
/** Others change things as well. Looking for that is what the app costs the cloud while nobody does anything. */
const RECENT_MS = 15_000;

/** What the cloud contributes. */
interface CloudPart {
  apps: AppRecord[];
  board: ProjectTask[];
  /** How many more were accepted than stand there. */
  earlier: number;
  /** What the cloud knows of the work on each task. */
  work: WorkRecords;
  channels: readonly Channel[];
  questions: Awaited<ReturnType<typeof readWrittenQuestions>>;
  /** Tasks that agents work on and that the board doesn't list; nothing for one that doesn't exist. */
  tasks: Map<string, ProjectTask | undefined>;
}

type ServerOfApp = NonNullable<ConsoleApp['server']>;

const kept = new Map<string, CloudPart>();
/** When each project was read last, and the refusal if it was refused. */
const lastRead = new Map<string, { at: number; refusal?: UpstreamResult<ConsolePayload> }>();

/** Another project or another account: what the cloud said before counts no more. */
export function forgetConsoles(): void {
  kept.clear();
  lastRead.clear();
}

/**
 * Reads the project's snapshot. The cloud's refusal is handed on: a project that can't be read is not an empty one. With
 * `mayBeRecent`, what the cloud said a moment ago will do, also when that was a refusal.
 */
export async function readConsole(
  upstream: UpstreamLike,
  projectId: string,
  mayBeRecent = false,
): Promise<UpstreamResult<ConsolePayload>> {
  const last = lastRead.get(projectId);
  const known = kept.get(projectId);
  if (mayBeRecent && last && isRecent(last.at, RECENT_MS)) {
    if (last.refusal) return last.refusal;
    if (known) return { ok: true, status: 200, data: join(projectId, known) };
  }
  const answer = await readCloud(upstream, projectId);
  lastRead.set(projectId, { at: Date.now(), ...(!answer.ok && { refusal: answer }) });
  return answer;
}

async function readCloud(upstream: UpstreamLike, projectId: string): Promise<UpstreamResult<ConsolePayload>> {
  const [apps, open, accepted] = await Promise.all([
    upstream.call({ path: '/apps', query: { project: projectId }, reads: AppList }),
    readOpenTasks(upstream, projectId, ProjectTask),
    readAcceptedTasks(upstream, projectId, ProjectTask, ACCEPTED),
  ]);
  if (!apps.ok) return apps;
  if (!open.ok) return open;
  if (!accepted.ok) return accepted;
  const before = kept.get(projectId);
  const { items, total } = accepted.data;
  // Of a computer that is linked to another project, the board could be that one's.
  const isOwn = (task: ProjectTask) => (task.projectId ?? projectId) === projectId;
  // One may have been accepted between the two answers.
  const rows = new Map([...open.data.items, ...items].filter(isOwn).map((task) => [task.id, task]));
  const tasks = [...rows.values()];
  const part: CloudPart = {
    apps: apps.data,
    board: tasks,
    earlier: (total ?? items.length) - items.length,
    work: await readWorkRecords(upstream, projectId, tasks),
    channels: before?.channels ?? [],
    questions: before?.questions ?? {},
    tasks: before?.tasks ?? new Map(),
  };
  await Promise.all([readSaid(upstream, projectId, part), nameTasks(upstream, part, runsOf(projectId))]);
  kept.set(projectId, part);
  return { ok: true, status: 200, data: join(projectId, part) };
}

/** The snapshot from what the cloud said last; nothing before the first read. */
export function consoleNow(projectId: string): ConsolePayload | undefined {
  const part = kept.get(projectId);
  return part && join(projectId, part);
}

/** The task that a run's card opens: the plan or the thread, never the step of it that holds the agent. */
export const consoleRunTaskId = (
  run: Pick<ActiveRunSummary, 'parentTaskId' | 'projectTaskId' | 'threadTaskId' | 'taskId'>,
): string | undefined => run.parentTaskId || run.projectTaskId || run.threadTaskId || run.taskId || undefined;

/** A run that never said where it belongs is shown everywhere, so that it can be seen and stopped. */
const runsOf = (projectId: string) =>
  listActiveRuns().filter((run) => !run.projectId || run.projectId === projectId);

/** What is said in the project. It is never worth a failure of the whole: what was known before stays. */
async function readSaid(upstream: UpstreamLike, projectId: string, part: CloudPart): Promise<void> {
  const answer = await upstream.call({
    path: '/project-channels',
    query: { project: projectId },
    reads: listOf(Channel),
  });
  if (answer.ok) part.channels = answer.data;
  part.questions = await readWrittenQuestions(upstream, projectId, part, part.questions);
}

async function nameTasks(
  upstream: UpstreamLike,
  { board, tasks }: CloudPart,
  runs: readonly ActiveRunSummary[],
): Promise<void> {
  const listed = new Set(board.map(({ id }) => id));
  const ids = new Set(runs.filter((run) => !isOwnWork(run)).flatMap((run) => consoleRunTaskId(run) ?? []));
  const unknown = [...ids].filter((id) => !listed.has(id) && !tasks.has(id));
  await Promise.all(
    unknown.map(async (id) => {
      const path = upstreamPath('project-tasks', id);
      const { ok, status, data } = await upstream.call({ path, reads: ProjectTask });
      if (ok || status === 404) tasks.set(id, data);
    }),
  );
}

const serverCard = ({ adopted = false, ...server }: DevServer): ServerOfApp => ({
  ...server,
  adopted,
  output: devServerOutput(server.webAppId),
});

/** Everything this process knows is read here, in one go. */
function join(projectId: string, part: CloudPart): ConsolePayload {
  const runs = runsOf(projectId);
  const atWork = listActiveRuns();
  const board = part.board.map((task) => ({ ...task, work: workOf(task, part.work, atWork) }));
  const servers = new Map(listDevServers().map((server) => [server.webAppId, serverCard(server)]));
  const cards = runs.map((run) => ({ run, card: agentCard(run, part) }));
  const onApp = new Map(cards.flatMap((entry) => (entry.run.webAppId ? [[entry.run.webAppId, entry]] : [])));
  const apps = part.apps.map((app) =>
    appCard(app, servers.get(app.id) ?? null, onApp.get(app.id)?.card ?? null),
  );
  const shown = new Set(apps.map(({ agent }) => agent).filter((agent) => agent !== null));
  const names = new Map(apps.map(({ appId, name }) => [appId, name]));
  const asks = asksOf(projectId, runs);
  const activeTasks = consoleActiveTasks(board);
  const counts = consoleWorkCounts(board);
  const waiting = new Set(
    runs.filter(({ key }) => asks.some(({ runKey }) => runKey === key)).map(consoleRunTaskId),
  );
  return {
    projectId,
    apps,
    asks: [
      ...asks.map(askCard),
      ...activeTasks.filter(({ taskId }) => !waiting.has(taskId)).flatMap((task) => askedIn(projectId, task)),
      ...unansweredNow(part.questions),
    ],
    attention: consoleTaskAttention(board),
    activeTasks,
    handedOver: consoleHandovers(board).map((item) => withApp(item, apps)),
    work: { ...counts, handedOver: counts.handedOver + part.earlier },
    activities: listCommandActivities(projectId, [...names.keys()])
      // What is over goes with its app. What goes on may be for one that was made a moment ago.
      .filter(({ appId, finishedAt }) => !appId || !finishedAt || names.has(appId))
      .map((activity) => {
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
  const task = board.find(({ id }) => id === taskId) ?? tasks.get(taskId ?? '');
  const channelId = run.projectChannelId ?? task?.channelId ?? undefined;
  const { agent, model, effort, role, startedAt, subtaskId, traceRunId, conversationId, headline } = run;
  return {
    runKey: run.key,
    agent,
    model,
    effort,
    role,
    startedAt,
    taskId,
    isOwnWork: isOwnWork(run),
    // It is no task of the board, and is called by what was asked.
    taskTitle: run.stepTitle || task?.title || (isOwnWork(run) ? headline : undefined),
    subtaskId,
    traceRunId,
    conversationId,
    headline,
    channelId,
    channelName: channels.find(({ id }) => id === channelId)?.name,
    messageId: run.projectChannelMessageId,
  };
}

function appCard(app: AppRecord, server: ServerOfApp | null, agent: ConsoleAgent | null): ConsoleApp {
  const previewUrl = app.previewUrl || null;
  const liveUrl = app.productionUrl || null;
  const idle = server
    ? 'Running, with nobody on it. Nothing in this task touches it.'
    : 'Nothing in this task touches it, so nobody was spun up for it.';
  return {
    appId: app.id,
    name: app.name,
    type: resolveAppTypeKey(app.type, app.framework),
    previewUrl,
    previewEmbedUrl: app.previewDeploymentUrl || previewUrl,
    liveUrl,
    liveEmbedUrl: app.productionDeploymentUrl || liveUrl,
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
