import { askTitle } from '@/common/cards/agent-blocks.pure';
import { BROKEN_OFF, type ConsoleAsk } from '@/common/daemon/console';
import { AiAgentTask, TaskStep } from '@/common/records/ai-agent-task';
import type { AppRecord } from '@/common/records/app';
import { type Channel, ChannelPage } from '@/common/records/channel';
import { ConversationMessage } from '@/common/records/conversation';
import { listOf, readAs } from '@/common/records/schema';
import { openAsks, unansweredRequest } from '@/common/steps/talk.pure';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { messagesOfThread } from '@/common/tasks/ai-task-talk.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { readTalks, TalkFindings } from '@/quarn/daemon/cloud/talks';
import { CloudRefusal, type UpstreamLike, type UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { projectChannelRunKey } from '@/quarn/daemon/runs/project-channel-turn';
import { runHeadline } from '@/quarn/daemon/runs/run-identity.pure';
import { agentRequestHref, type RunPlace } from '@/quarn/daemon/runs/run-notices.pure';
import { refreshConsoleFeed } from '@/quarn/daemon/server/local-work';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { stateList } from '@/system/state-list';

/**
 * Questions that stand in what agents wrote, and that nobody has answered. No process waits with them, so they are found
 * in the talks themselves: in channels, on the pages of apps and in AI tasks. Those of project tasks come with the tasks.
 */
interface WrittenQuestion {
  /** The run that would answer there. While it works, nobody is asked. */
  runKey: string;
  ask: ConsoleAsk;
}

export const unansweredNow = (found: Found): ConsoleAsk[] =>
  Object.values(found)
    .flat()
    .flatMap(({ runKey, ask }) =>
      isRunActive(runKey) || isLongAgo(ask) || left.get().includes(ask.id) ? [] : ask,
    );

/** Requests that broke off, by the message in which they did, and those of them that their owner leaves at that. */
const brokenOff = new Set<string>();
const left = stateList('left-requests.json', (value): value is string => typeof value === 'string');
/** More can't still be waiting. */
const MOST_LEFT = 100;

/** Answers whether there is such a request. */
export function leaveRequest(id: string): boolean {
  if (!brokenOff.has(id)) return false;
  left.set([...left.get().filter((known) => known !== id), id].slice(-MOST_LEFT));
  refreshConsoleFeed();
  return true;
}

/** Whoever comes back later than that has gone on in another way. */
const BROKEN_OFF_MS = 3 * 24 * 60 * 60_000;
const isLongAgo = ({ type, createdAt }: ConsoleAsk) =>
  type === BROKEN_OFF && Date.now() - readTime(createdAt) > BROKEN_OFF_MS;

/** Where questions can stand. */
const PLACES = { inChannels, inApps, inAiTasks };
type Found = Partial<Record<keyof typeof PLACES, readonly WrittenQuestion[]>>;

/** What the project has now. What was said elsewhere is gone with its page. */
interface Listed {
  channels: readonly Channel[];
  apps: readonly AppRecord[];
}

/** A place that can't be read keeps the questions that were found there before. */
export async function readWrittenQuestions(
  upstream: UpstreamLike,
  projectId: string,
  listed: Listed,
  before: Found,
): Promise<Found> {
  const found: Found = { ...before };
  await Promise.all(
    Object.entries(PLACES).map(async ([place, look]) => {
      const questions = await look(upstream, projectId, listed).catch(() => undefined);
      if (questions) found[place as keyof typeof PLACES] = questions;
    }),
  );
  return found;
}

const findings = new TalkFindings<readonly WrittenQuestion[]>();

/** What is open in a talk. It is read when somebody wrote there since. */
const openIn = async (id: string, at: string, look: () => Promise<WrittenQuestion[]>) =>
  (await findings.find(id, at, async () => ({ value: await look(), at }))) ?? [];

/** How often a channel is read of which the cloud doesn't say when it was written in: the more there are, the less often. */
const CHANNEL_MS = 2_000;

async function inChannels(
  upstream: UpstreamLike,
  projectId: string,
  { channels }: Listed,
): Promise<WrittenQuestion[]> {
  const turn = `${Math.floor(Date.now() / (CHANNEL_MS * channels.length))}`;
  const found = channels.map(async ({ id, last_message_at: at = turn }) => {
    if (!at) return [];
    return openIn(id, at, async () => {
      const path = upstreamPath('project-channels', id, 'messages');
      const { data } = await read(upstream, { path, reads: ChannelPage });
      const messages = data.flatMap(
        (row) =>
          readAs(ConversationMessage, {
            ...row,
            role: row.authorKind === 'user' ? 'user' : 'assistant',
            agent_role: row.agentRole,
            agent_type: row.agentType,
            ask_replies: row.askReplies,
          }) ?? [],
      );
      return questionsIn(messages, projectChannelRunKey(id), { projectId, projectChannelId: id });
    });
  });
  return (await Promise.all(found)).flat();
}

async function inApps(
  upstream: UpstreamLike,
  projectId: string,
  { apps }: Listed,
): Promise<WrittenQuestion[]> {
  const talks = await readTalks(upstream, projectId);
  const latest = [...talks.values()].sort((a, b) => (a.updated_at ?? '').localeCompare(b.updated_at ?? ''));
  // An app's page shows the latest of its talks.
  const shown = new Map(latest.map((talk) => [talk.web_app_id, talk]));
  const found = apps.map(async ({ id: webAppId }) => {
    const { id, last_message_at: at } = shown.get(webAppId) ?? {};
    if (!id || !at) return [];
    return openIn(id, at, async () => {
      const path = upstreamPath('conversations', id, 'messages');
      const messages = await read(upstream, { path, reads: listOf(ConversationMessage) });
      return questionsIn(messages, id, { projectId, webAppId });
    });
  });
  return (await Promise.all(found)).flat();
}

const LATEST = 20;

async function inAiTasks(upstream: UpstreamLike, projectId: string): Promise<WrittenQuestion[]> {
  const list = (query: object) =>
    read(upstream, {
      path: `/v1/ai-agent-tasks${upstreamPath('project', projectId)}`,
      absolute: true,
      query: { sort: 'desc', ...query },
      reads: listOf(AiAgentTask),
    });
  // Who waits for a person waits however much was begun since.
  const [latest, waiting] = await Promise.all([
    list({ limit: LATEST }),
    list({ status: 'waiting_human', limit: MOST_WAITING }),
  ]);
  const tasks = [
    ...new Map([...latest, ...waiting.filter(isWaiting)].map((task) => [task.id, task] as const)).values(),
  ];
  const threadOf = (task: (typeof tasks)[number]) => task.primary_task_id ?? task.id;
  const found = [...new Set(tasks.map(threadOf))].map(async (taskId) => {
    const thread = tasks.filter((task) => threadOf(task) === taskId).reverse();
    const last = thread.at(-1)!;
    const place = { projectId, taskId };
    // It also waits while others of its talk are done.
    const asking = thread.findLast(isWaiting);
    if (asking) {
      const ask = { id: asking.id, type: 'input', title: taskTitle(asking), createdAt: asking.updated_at };
      return [questionOf(asking.id, place, ask)];
    }
    if (last.status === 'pending' || last.status === 'in_progress') return [];
    return openIn(taskId, `${last.id} ${last.updated_at}`, async () => {
      const entries = thread.map(async (task) => {
        const path = `/v1/ai-agent-tasks${upstreamPath(task.id, 'steps')}`;
        return { task, steps: await read(upstream, { path, absolute: true, reads: listOf(TaskStep) }) };
      });
      return questionsIn(messagesOfThread(await Promise.all(entries)), last.id, place);
    });
  });
  return (await Promise.all(found)).flat();
}

const MOST_WAITING = 100;
const isWaiting = ({ status }: AiAgentTask) => status === 'waiting_human';

/** They are answered together, so that they are one thing to do. */
function questionsIn(
  messages: readonly ConversationMessage[],
  runKey: string,
  place: RunPlace,
): WrittenQuestion[] {
  const open = openAsks(messages);
  const [first] = open;
  if (!first) return brokenOffIn(messages, runKey, place);
  const { ask, messageId } = first;
  const createdAt = messages.find(({ id }) => id === messageId)?.created_at ?? '';
  const message = open.length > 1 ? `${open.length} questions need your answer` : ask.why;
  return [
    questionOf(runKey, place, { id: messageId, type: ask.kind, title: askTitle(ask), message, createdAt }),
  ];
}

/** A request that broke off. An AI task says so itself, wherever it is listed. */
function brokenOffIn(
  messages: readonly ConversationMessage[],
  runKey: string,
  place: RunPlace,
): WrittenQuestion[] {
  const request = place.taskId ? undefined : unansweredRequest(messages);
  if (!request) return [];
  const { content, created_at: createdAt } = request;
  // Tried again, it can break off again, which is another thing to tell.
  const id = messages.at(-1)?.id ?? request.id;
  brokenOff.add(id);
  const title = runHeadline(content) ?? 'Your request';
  return [questionOf(runKey, place, { id, type: BROKEN_OFF, title, message: NO_ANSWER, createdAt })];
}

const NO_ANSWER = 'This request didn’t get its answer.';

const questionOf = (runKey: string, place: RunPlace, ask: ConsoleAsk): WrittenQuestion => ({
  runKey,
  ask: { ...ask, href: agentRequestHref(place) },
});

async function read<T>(upstream: UpstreamLike, request: UpstreamRequest<T>): Promise<T> {
  const answer = await upstream.call(request);
  if (!answer.ok) throw new CloudRefusal(answer, 'A talk can’t be read.');
  return answer.data;
}
