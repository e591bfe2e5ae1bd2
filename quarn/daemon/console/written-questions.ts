import { askTitle } from '@/common/cards/agent-blocks.pure';
import type { ConsoleAsk } from '@/common/daemon/console';
import { AiAgentTask, TaskStep } from '@/common/records/ai-agent-task';
import { ChannelPage } from '@/common/records/channel';
import { Conversation, ConversationMessage } from '@/common/records/conversation';
import { listOf, readAs } from '@/common/records/schema';
import { openAsks } from '@/common/steps/talk.pure';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { messagesOfThread } from '@/common/tasks/ai-task-talk.pure';
import { CloudRefusal, type UpstreamLike, type UpstreamRequest } from '@/quarn/daemon/cloud/upstream';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { projectChannelRunKey } from '@/quarn/daemon/runs/project-channel-turn';
import { agentRequestHref, type RunPlace } from '@/quarn/daemon/runs/run-notices.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';

/**
 * Questions that stand in what agents wrote, and that nobody has answered. No process waits with them, so they are found
 * in the talks themselves: in channels, on the pages of apps and in AI tasks. Those of project tasks come with the tasks.
 */
export interface WrittenQuestion {
  /** The run that would answer there. While it works, nobody is asked. */
  runKey: string;
  ask: ConsoleAsk;
}

export const unansweredNow = (questions: readonly WrittenQuestion[]): ConsoleAsk[] =>
  questions.flatMap(({ runKey, ask }) => (isRunActive(runKey) ? [] : ask));

/** Rejects when one of the talks can't be read: its questions are then not gone. */
export async function readWrittenQuestions(
  upstream: UpstreamLike,
  projectId: string,
  channelIds: Iterable<string>,
): Promise<WrittenQuestion[]> {
  const found = await Promise.all([
    ...Array.from(channelIds, (id) => inChannel(upstream, projectId, id)),
    inApps(upstream, projectId),
    inAiTasks(upstream, projectId),
  ]);
  return found.flat();
}

async function inChannel(upstream: UpstreamLike, projectId: string, id: string): Promise<WrittenQuestion[]> {
  const path = upstreamPath('project-channels', id, 'messages');
  const { data } = await read(upstream, { path, reads: ChannelPage });
  const messages = data.flatMap(
    (row) =>
      readAs(ConversationMessage, { ...row, role: row.authorKind === 'user' ? 'user' : 'assistant' }) ?? [],
  );
  return questionsIn(messages, projectChannelRunKey(id), { projectId, projectChannelId: id });
}

async function inApps(upstream: UpstreamLike, projectId: string): Promise<WrittenQuestion[]> {
  const query = { project: projectId, scope: 'app' };
  const talks = await read(upstream, { path: '/conversations', query, reads: listOf(Conversation) });
  // An app's page shows the latest of its talks.
  const shown = new Map(talks.toReversed().map((talk) => [talk.web_app_id, talk]));
  const found = [...shown].map(async ([webAppId, { id, last_message_at: at }]) => {
    if (!webAppId || !at) return [];
    return unlessKnown(id, at, async () => {
      const path = upstreamPath('conversations', id, 'messages');
      const messages = await read(upstream, { path, reads: listOf(ConversationMessage) });
      return questionsIn(messages, id, { projectId, webAppId });
    });
  });
  return (await Promise.all(found)).flat();
}

const LATEST = 20;

async function inAiTasks(upstream: UpstreamLike, projectId: string): Promise<WrittenQuestion[]> {
  const tasks = await read(upstream, {
    path: `/v1/ai-agent-tasks${upstreamPath('project', projectId)}`,
    absolute: true,
    query: { limit: LATEST, sort: 'desc' },
    reads: listOf(AiAgentTask),
  });
  const threadOf = (task: (typeof tasks)[number]) => task.primary_task_id ?? task.id;
  const found = [...new Set(tasks.map(threadOf))].map(async (taskId) => {
    const thread = tasks.filter((task) => threadOf(task) === taskId).reverse();
    const latest = thread.at(-1)!;
    const place = { projectId, taskId };
    if (latest.status === 'waiting_human') {
      const ask = { id: latest.id, type: 'input', title: taskTitle(latest), createdAt: latest.updated_at };
      return [questionOf(latest.id, place, ask)];
    }
    if (latest.status === 'pending' || latest.status === 'in_progress') return [];
    return unlessKnown(taskId, `${latest.id} ${latest.updated_at}`, async () => {
      const entries = thread.map(async (task) => {
        const path = `/v1/ai-agent-tasks${upstreamPath(task.id, 'steps')}`;
        return { task, steps: await read(upstream, { path, absolute: true, reads: listOf(TaskStep) }) };
      });
      return questionsIn(messagesOfThread(await Promise.all(entries)), latest.id, place);
    });
  });
  return (await Promise.all(found)).flat();
}

/** They are answered together, so that they are one thing to do. */
function questionsIn(
  messages: readonly ConversationMessage[],
  runKey: string,
  place: RunPlace,
): WrittenQuestion[] {
  const open = openAsks(messages);
  const [first] = open;
  if (!first) return [];
  const { ask, messageId } = first;
  const createdAt = messages.find(({ id }) => id === messageId)?.created_at ?? '';
  const message = open.length > 1 ? `${open.length} questions need your answer` : ask.why;
  return [
    questionOf(runKey, place, { id: messageId, type: ask.kind, title: askTitle(ask), message, createdAt }),
  ];
}

const questionOf = (runKey: string, place: RunPlace, ask: ConsoleAsk): WrittenQuestion => ({
  runKey,
  ask: { ...ask, href: agentRequestHref(place) },
});

async function read<T>(upstream: UpstreamLike, request: UpstreamRequest<T>): Promise<T> {
  const answer = await upstream.call(request);
  if (!answer.ok) throw new CloudRefusal(answer, 'A talk can’t be read.');
  return answer.data;
}

/** What was found in a talk, until somebody says more there. */
const known = new Map<string, { at: string; questions: WrittenQuestion[] }>();

async function unlessKnown(
  talk: string,
  at: string,
  find: () => Promise<WrittenQuestion[]>,
): Promise<WrittenQuestion[]> {
  const before = known.get(talk);
  if (before?.at === at) return before.questions;
  const questions = await find();
  known.set(talk, { at, questions });
  return questions;
}
