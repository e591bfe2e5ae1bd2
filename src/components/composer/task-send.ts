import type { ApiFetchResult } from '@/common/daemon/envelope';
import { type TypesOf, to } from '@/common/daemon/routes';
import type { TurnStart } from '@/common/daemon/routes/conversations';
import type { ChannelMessage } from '@/common/records/channel';
import { AskReply } from '@/common/records/conversation';
import { MessageMention } from '@/common/records/mention';
import type { TaskRunner } from '@/common/records/project-task';
import {
  either,
  flag,
  id,
  listIn,
  optional,
  optionalText,
  part,
  type Read,
  record,
  textOr,
  wordOf,
} from '@/common/records/schema';
import { isKeptAs } from '@/common/text/masked.pure';
import { isUnanswered } from '@/src/actions/cloud-error';
import { loadChannelMessages, postChannelMessage } from '@/src/actions/project-channels';
import { isSentFromHere, sendOnce } from '@/src/actions/sent-once';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { planAutonomyOf } from './plan-autonomy';

/** Everything that starts an agent on a message, as data: a message that has to wait is stored as it will be sent. */

/** What the daemon takes: any other field would go out, and nobody would hear of it. */
type TurnFields = { [Name in keyof TypesOf<'POST /conversations/:conversationId/turn'>['takes']]?: unknown };

const TurnOptions = record({
  projectId: textOr(''),
  /** Where the agent works on this computer. */
  cwd: textOr(''),
  /** What the conversation is about. */
  projectTaskId: optionalText(),
  webAppId: optionalText(),
  /** Absent: the daemon chooses. */
  agentType: optionalText(),
  agentRole: optionalText(),
  model: optionalText(),
  effort: optionalText(),
  autonomy: optionalText(),
  verify: optional(flag(true)),
  mentions: optional(listIn(MessageMention)),
} satisfies TurnFields);
export type TurnOptions = Read<typeof TurnOptions>;

export type TurnRefusal =
  'empty' | 'no_workspace' | 'unsupported' | 'agent_not_available' | 'agent_busy' | 'failed';
export type TurnResult =
  | { ok: true }
  | {
      ok: false;
      reason: TurnRefusal;
      message?: string;
      /** Nobody was there to ask: a message that waits goes on waiting. */
      isUnanswered?: boolean;
      /** By what the daemon knows the message, should it go out again. */
      sentAs?: string;
    };

function readStart({ status, data, error }: ApiFetchResult<TurnStart>): TurnResult {
  if (data?.started) return { ok: true };
  if (status === 0) return { ok: false, reason: 'failed', message: error?.message, isUnanswered: true };
  const message = error?.message ?? data?.message;
  let reason: TurnRefusal = 'failed';
  if (data?.supported === false) reason = 'unsupported';
  else if (data?.reason && data.reason !== 'empty_prompt') reason = data.reason;
  return { ok: false, reason, ...(message && { message }) };
}

const ConversationMessageToSend = record({
  to: wordOf('conversation'),
  conversationId: id(),
  prompt: textOr(''),
  options: TurnOptions,
});
export type ConversationMessageToSend = Read<typeof ConversationMessageToSend>;

/** A message of a project channel, which the cloud keeps before an agent hears of it. */
const ChannelMessageToSend = record({
  to: wordOf('channel'),
  projectId: textOr(''),
  channelId: id(),
  content: textOr(''),
  mentions: optional(listIn(MessageMention)),
  askReplies: optional(listIn(AskReply)),
  /** Who answers, where the owner chose; an empty text means the tool's own default. */
  runOn: optional(part({ agentType: optionalText(), model: optionalText(), effort: optionalText() })),
  agentRole: optionalText(),
  /** Set once the message is kept, so that another try doesn't post it twice. */
  messageId: optionalText(),
});
export type ChannelMessageToSend = Read<typeof ChannelMessageToSend>;

/** A choice in a picker, as a message carries it. */
export const toRunOn = ({
  agentType,
  model,
  effort,
}: Partial<TaskRunner>): ChannelMessageToSend['runOn'] => ({
  agentType: agentType ?? undefined,
  model: model ?? '',
  effort: effort ?? '',
});

export const MessageToSend = either<MessageToSend>(ChannelMessageToSend, ConversationMessageToSend);
export type MessageToSend = ChannelMessageToSend | ConversationMessageToSend;

/** `waitingId`: by which the daemon knows a message again that waited, and is sent once more after a reload. */
export async function startConversationTurn(
  { conversationId, prompt, options }: ConversationMessageToSend,
  waitingId?: string,
): Promise<TurnResult> {
  if (!conversationId || !prompt.trim()) return { ok: false, reason: 'empty' };
  if (!options.cwd) return { ok: false, reason: 'no_workspace' };
  // An empty text is a choice too: the tool's own default.
  const body = { ...options, prompt, waitingId, planStarts: planAutonomyOf(options.projectId) };
  const path = to('/conversations/:conversationId/turn', { conversationId });
  return readStart(await askDaemon({ path, method: 'POST', body }));
}

export type ChannelSendResult =
  | { ok: true; message: ChannelMessageToSend }
  | {
      ok: false;
      reason: TurnRefusal;
      message: ChannelMessageToSend;
      error: string;
      /** As with a turn. It may have arrived all the same. */
      isUnanswered?: boolean;
      sentAs?: string;
    };

/** A message that lies with those that wait, until somebody is at work on it. */
export interface WaitingRequest {
  id: string;
  /** It stands in its channel now. */
  onPosted: (message: ChannelMessageToSend) => void;
}

/**
 * The id of a message in its channel, where nobody has answered it yet; null when it isn't there, undefined while the channel
 * can't be read.
 */
export async function findInChannel({
  projectId,
  channelId,
  content,
}: ChannelMessageToSend): Promise<string | null | undefined> {
  const { data: page, status } = await loadChannelMessages(projectId, channelId, {}).catch(() => ({
    data: null,
    status: null,
  }));
  // A channel that was deleted holds nothing any more.
  if (!page) return status === 404 ? null : undefined;
  const unanswered = page.data.slice(page.data.findLastIndex(({ authorKind }) => authorKind === 'agent') + 1);
  const isThis = (message: ChannelMessage) => !isSentFromHere(message) && isKeptAs(message.content, content);
  return unanswered.findLast(isThis)?.id ?? null;
}

type Posted = { id: string } | { id?: undefined; error: string; isUnanswered?: boolean };

/** Puts a message into its channel. */
async function post(message: ChannelMessageToSend, waitingId?: string): Promise<Posted> {
  const { projectId, channelId, content, mentions = [], askReplies = [] } = message;
  // Everybody in the project reads it there: a key or password in it is for the agent alone.
  const {
    data: kept,
    status,
    error: failure,
  } = await askDaemon({
    path: to('/project-channels/:channelId/masked', message),
    method: 'POST',
    body: { content, mentions, askReplies },
  });
  if (!kept) return { error: failure.message, isUnanswered: status === 0 };
  const sent = await sendOnce(
    `${channelId} ${content}`,
    () =>
      postChannelMessage(projectId, channelId, kept.content, kept.mentions, kept.askReplies, waitingId).catch(
        (error: Error) => ({ data: null, error: error.message, isUnanswered: isUnanswered(error) }),
      ),
    async () => {
      const id = await findInChannel(message);
      return id ? { id } : null;
    },
  );
  if (sent.data) return { id: sent.data.id };
  const { refusal } = sent;
  const error = refusal.error || 'Couldn’t send that. Your draft is still here.';
  return { error, isUnanswered: 'isUnanswered' in refusal ? refusal.isUnanswered : refusal.status === null };
}

/** Posts the message, then asks for the answer. A message that is in the channel stays there whatever follows. */
export async function sendToChannel(
  message: ChannelMessageToSend,
  waiting?: WaitingRequest,
): Promise<ChannelSendResult> {
  let { messageId } = message;
  if (!messageId) {
    const posted = await post(message, waiting?.id);
    if (posted.id === undefined) return { ok: false, reason: 'failed', message, ...posted };
    messageId = posted.id;
    waiting?.onPosted({ ...message, messageId });
  }
  const kept = { ...message, messageId };
  const body = {
    messageId,
    content: message.content,
    ...message.runOn,
    ...(message.agentRole && { agentRole: message.agentRole }),
    ...(message.mentions?.length && { mentions: message.mentions }),
    waitingId: waiting?.id,
    planStarts: planAutonomyOf(message.projectId),
  };
  const path = to('/project-channels/:channelId/turn', message);
  const started = readStart(await askDaemon({ path, method: 'POST', body }));
  if (started.ok) return { ok: true, message: kept };
  const error = started.message ?? refusalText(started.reason);
  return { ok: false, reason: started.reason, message: kept, error, isUnanswered: started.isUnanswered };
}

const REFUSAL_TEXT: Partial<Record<TurnRefusal, string>> = {
  no_workspace: 'This project has no folder on this computer yet. Set one up, then send it again.',
  unsupported: 'This agent can’t answer here. Choose another one below, then send it again.',
  agent_not_available: 'This agent isn’t ready on this computer. Connect it or choose another one.',
  agent_busy: 'The agent is still busy with the message before. Try again in a moment.',
};

export const refusalText = (reason: TurnRefusal) =>
  REFUSAL_TEXT[reason] ?? 'The agent couldn’t start on it. Try again.';
