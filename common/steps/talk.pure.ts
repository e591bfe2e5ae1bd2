import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import { type AgentText, readAgentText } from '@/common/cards/agent-text.pure';
import type { ConversationMessage } from '@/common/records/conversation';
import { ROLES } from '@/common/tasks/roles.pure';
import { readTime } from '@/common/text/relative-time.pure';

/** Who speaks in a talk and to whom, and what its agents still wait to hear. */

export const isFromUser = (message: Pick<ConversationMessage, 'role'>) => message.role === 'user';

/** How the id of a message begins that is shown before the talk has it. */
export const SENDING = 'sending-';
export const isSending = ({ id }: { id: string }) => id.startsWith(SENDING);

/** Brimlet tells something itself, such as how a run ended. */
export const isStatusMessage = (message: Pick<ConversationMessage, 'message_type'>) =>
  message.message_type === 'status';

/** Whom a person wrote to, when it was not the manager. */
export interface Addressee {
  role?: string;
  /** A hosted agent, which has a name and a face of its own. */
  identity?: { name: string; role?: string; handle?: string; imageUrl?: string; model?: string };
}

export function addresseeOf(prompt: Pick<ConversationMessage, 'mentions'> | null): Addressee {
  const to = prompt?.mentions?.find(({ type }) => type === 'agent' || type === 'cloud_agent');
  if (!to) return {};
  const { label, value, role, handle, imageUrl, model } = to;
  if (to.type === 'cloud_agent') return { identity: { name: label, role, handle, imageUrl, model } };
  const found = ROLES.find(({ id, label: name }) => id === value || name === label)?.id;
  return found === 'pm' ? {} : { role: found };
}

export interface AskInMessage {
  messageId: string;
  ask: AgentAsk;
}

const read = new WeakMap<ConversationMessage, AgentText>();

/** A message taken apart. Once each: long talks are gone through again with everything that happens. */
export function messageParts(message: ConversationMessage): AgentText {
  let text = read.get(message);
  if (!text) {
    text = readAgentText(message.content);
    read.set(message, text);
  }
  return text;
}

/** The questions in a message. */
export const asksIn = (message: ConversationMessage): AskInMessage[] =>
  messageParts(message).asks.map((ask) => ({ messageId: message.id, ask }));

export interface TalkQuestion extends AskInMessage {
  /** The step of the plan that it was asked for; null in the talk itself. */
  stepId: string | null;
  /** What the owner wrote to it. */
  reply: ConversationMessage | null;
  /** It still waits for the owner. */
  isOpen: boolean;
}

/**
 * Everything that agents asked in a talk; what they ask again before it was answered counts once. A question is open until it
 * is answered itself: an answer to another one leaves it alone. Whoever writes to the one who asked without naming a question
 * has dealt with all of them but those for a key, which no message holds, and a step that is done again asks anew. `begun` says
 * when each step was last begun.
 */
export function questionsIn(
  messages: readonly ConversationMessage[],
  begun: ReadonlyMap<string, string | null | undefined> = new Map(),
): TalkQuestion[] {
  let asked: (TalkQuestion & { asker: string })[] = [];
  for (const message of messages) {
    // It may yet be refused, and the answers with it: until then their form stays.
    if (isSending(message)) continue;
    if (isFromUser(message)) {
      const waiting = asked.filter(({ reply }) => !reply);
      for (const question of answeredBy(message, waiting)) {
        question.reply = message;
        question.isOpen = false;
      }
      continue;
    }
    const stepId = message.subtask_id ?? null;
    const isOver = stepId !== null && readTime(message.created_at) < readTime(begun.get(stepId));
    for (const { messageId, ask } of asksIn(message)) {
      asked = asked.filter((other) => other.reply || other.stepId !== stepId || !isSameAsk(ask, other.ask));
      asked.push({ messageId, ask, stepId, reply: null, isOpen: !isOver, asker: askerOf(message) });
    }
  }
  return asked.map(({ asker: _, ...question }) => question);
}

/** A key is the same one in whichever words it is asked for again. */
export const isSameAsk = (ask: AgentAsk, other: AgentAsk) =>
  ask.id === other.id || (ask.kind === 'secret' && other.kind === 'secret' && ask.key === other.key);

/** What waits for an answer in the talk itself. */
export const openAsks = (messages: readonly ConversationMessage[]): AskInMessage[] =>
  questionsIn(messages).filter(({ stepId, isOpen }) => isOpen && !stepId);

/** How a turn ended that its owner wanted to end. */
export const STOPPED = 'Stopped.';

/** What was asked last, where the run ended without an answer to it: it failed, or Brimlet was closed. */
export function unansweredRequest(messages: readonly ConversationMessage[]): ConversationMessage | undefined {
  const last = messages.at(-1);
  if (!last || isFromUser(last)) return undefined;
  const isEnd = last.role === 'system' && isStatusMessage(last) && last.content !== STOPPED;
  // A channel has a card for it.
  const hasFailed = isEnd || messageParts(last).cards.some(({ kind }) => kind === 'error');
  return hasFailed ? messages.findLast(isFromUser) : undefined;
}

const HOSTED = 'hosted';

const askerOf = ({ agent_type, agent_role }: ConversationMessage) =>
  agent_type === 'agent-cloud' ? HOSTED : agent_role || 'pm';

/** Of these each is answered by itself; the other questions of a message share one form. */
const ALONE: readonly AgentAsk['kind'][] = ['create_app', 'secret'];

function answeredBy<Q extends AskInMessage & { asker: string }>(
  message: ConversationMessage,
  waiting: readonly Q[],
): Q[] {
  const named = namedAsks(message);
  if (named.length === 0) {
    const { role, identity } = addresseeOf(message);
    const asker = identity ? HOSTED : (role ?? 'pm');
    return waiting.filter((one) => one.asker === asker && one.ask.kind !== 'secret');
  }
  const isNamed = ({ ask }: Q) => named.includes(ask.id);
  const forms = waiting.flatMap((one) =>
    isNamed(one) && one.ask.kind !== 'create_app' ? one.messageId : [],
  );
  return waiting.filter(
    (one) => isNamed(one) || (!ALONE.includes(one.ask.kind) && forms.includes(one.messageId)),
  );
}

/** The questions that a message says it answers. */
export const namedAsks = ({ mentions, ask_replies }: ConversationMessage): string[] => [
  ...(mentions ?? []).flatMap(({ asks }) => asks ?? []),
  ...(ask_replies ?? []).map(({ askId }) => askId),
];
