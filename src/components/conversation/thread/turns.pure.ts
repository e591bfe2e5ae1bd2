import {
  type AgentAsk,
  type AgentCard,
  parseAgentAsks,
  parseAgentCards,
  stripAgentAsks,
  stripAgentCards,
} from '@/common/cards/agent-blocks.pure';
import { parseNextSteps } from '@/common/cards/next-steps.pure';
import type { ConversationArtifact, ConversationMessage } from '@/common/steps/conversation-records';
import { ROLES } from '@/common/tasks/roles.pure';
import { readTime } from '@/common/text/relative-time.pure';
import type { Runner } from '@/src/components/composer/task-send';
import { answersInMessage } from '@/src/components/conversation/questions/ask-questions.pure';
import type { AskHistoryEntry, AskInMessage } from '@/src/components/conversation/steps/ask-history.pure';
import { timeOf } from '@/src/components/conversation/steps/work-log.pure';
import type { ThreadSubtask } from './types';

/** Messages as people read them: somebody asks, the team works and talks, one answer stands at the end. */
export interface Turn {
  id: string;
  /** What a person wrote; agents also speak up by themselves. */
  prompt: ConversationMessage | null;
  /** What the agent said on the way. */
  narration: ConversationMessage[];
  outcome: ConversationMessage | null;
  /** Brimlet tells of the plan, such as that all of it is done. Nobody asked, and nobody goes on from here. */
  isNews?: true;
}

export const isFromUser = (message: Pick<ConversationMessage, 'role'>) => message.role === 'user';

/** Parts what was said to everybody from what agents wrote for their step of the plan. */
export function splitBySubtask(messages: readonly ConversationMessage[]): {
  conversation: ConversationMessage[];
  bySubtask: Map<string, ConversationMessage[]>;
} {
  const conversation: ConversationMessage[] = [];
  const bySubtask = new Map<string, ConversationMessage[]>();
  for (const message of messages) {
    const subtask = isFromUser(message) ? null : message.subtask_id;
    if (!subtask) conversation.push(message);
    else if (bySubtask.has(subtask)) bySubtask.get(subtask)!.push(message);
    else bySubtask.set(subtask, [message]);
  }
  return { conversation, bySubtask };
}

const speaks = (message: ConversationMessage) => message.role !== 'system';

export const isNews = (message: ConversationMessage) => message.message_type === 'status';

export function groupIntoTurns(
  messages: readonly ConversationMessage[],
  isOutcome: (message: ConversationMessage) => boolean = speaks,
): Turn[] {
  const turns: Turn[] = [];
  let turn: Turn | undefined;
  for (const message of messages) {
    if (isNews(message)) {
      turns.push({ id: message.id, prompt: null, narration: [], outcome: message, isNews: true });
      continue;
    }
    if (!turn || isFromUser(message)) {
      turn = { id: message.id, prompt: isFromUser(message) ? message : null, narration: [], outcome: null };
      turns.push(turn);
      if (turn.prompt) continue;
    }
    if (!isOutcome(message)) {
      turn.narration.push(message);
      continue;
    }
    if (turn.outcome) turn.narration.push(turn.outcome);
    turn.outcome = message;
    turn.id = message.id;
  }
  return turns;
}

/** The turn that goes on now, or was the last to do so. */
export const latestTurn = (turns: readonly Turn[]): Turn | undefined =>
  turns.findLast((turn) => !turn.isNews) ?? turns.at(-1);

export const messagesOf = ({ prompt, narration, outcome }: Turn): ConversationMessage[] =>
  [prompt, ...narration, outcome].filter((message) => message !== null);

/** Each artifact with the turn during which it was made. */
export function artifactsByTurn<A extends Pick<ConversationArtifact, 'created_at'>>(
  turns: readonly Turn[],
  artifacts: readonly A[],
): Map<string, A[]> {
  if (artifacts.length === 0) return new Map();
  const starts = turns.map((turn) =>
    Math.min(
      ...messagesOf(turn)
        .map(timeOf)
        .filter((time) => !Number.isNaN(time)),
    ),
  );
  const found = new Map<string, A[]>();
  for (const artifact of artifacts) {
    const at = timeOf(artifact);
    const index = Number.isNaN(at) ? -1 : starts.findLastIndex((start) => start <= at);
    const turn = turns[Math.max(0, index)];
    if (!turn) continue;
    const list = found.get(turn.id);
    if (list) list.push(artifact);
    else found.set(turn.id, [artifact]);
  }
  return found;
}

const PLAN = /```[ \t]*subtasks\b[^\n]*\n[\s\S]*?```/gi;

export const carriesPlan = (text: string | null | undefined) => (text ?? '').search(PLAN) >= 0;

/** The manager's instructions, which go into the conversation as if a person had written them. */
export const isBriefing = (text: string | null | undefined) =>
  (text ?? '').trimStart().startsWith('You are the Project Manager for this project.');

/** A text without the blocks that are shown as cards, questions and plan. */
export const visibleContent = (text: string | null | undefined) =>
  stripAgentAsks(stripAgentCards((text ?? '').replace(PLAN, '')))
    .replace(/\n{3,}/g, '\n\n')
    .trim();

/** What was said on the way. What could come next is worth a word only at the end. */
export const noteText = (text: string | null | undefined) => parseNextSteps(visibleContent(text)).body;

/** The turn under which the plan waits for its approval. */
export function decisionAnchor(turns: readonly Turn[], active: boolean): string | null {
  if (!active) return null;
  const proposed = turns.findLast(({ narration, outcome }) =>
    [...narration, outcome].some((message) => carriesPlan(message?.content)),
  );
  return (proposed ?? turns.findLast(({ outcome }) => outcome))?.id ?? null;
}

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
  return { role: ROLES.find(({ id, label: name }) => id === value || name === label)?.id };
}

const NOT_AGENTS = new Set(['user', 'brimlet', 'system', '']);

/** What a message was written with; messages that don't say were written by whoever works for the task. */
export function ranBy(message: ConversationMessage, runsOn: Runner = {}): Runner {
  const sender = message.sender ?? '';
  const agentType = message.agent_type || (NOT_AGENTS.has(sender) ? null : sender);
  const model = message.agent_model || message.context?.model || null;
  return {
    agentType: agentType ?? runsOn.agentType,
    model: model ?? (agentType ? null : runsOn.model),
    effort: message.context?.effort ?? null,
  };
}

interface Blocks {
  cards: AgentCard[];
  asks: AskInMessage[];
}

const read = new WeakMap<ConversationMessage, Blocks>();
/** The cards and questions in a message. Read once: long conversations are laid out anew with every step. */
export function blocksOf(message: ConversationMessage): Blocks {
  let blocks = read.get(message);
  if (!blocks) {
    const asks = parseAgentAsks(stripAgentCards(message.content));
    blocks = {
      cards: parseAgentCards(message.content),
      asks: asks.map((ask) => ({ messageId: message.id, ask })),
    };
    read.set(message, blocks);
  }
  return blocks;
}

/** The cards of a whole turn, each once. */
export function cardsOf({ narration, outcome }: Pick<Turn, 'narration' | 'outcome'>): AgentCard[] {
  const cards = [...narration, ...(outcome ? [outcome] : [])].flatMap((message) => blocksOf(message).cards);
  return [...new Map(cards.map((card) => [card.id, card])).values()];
}

/** What Brimlet says of a run that ended before its time, unless it has put that on a card. */
export function brokenOff(narration: readonly ConversationMessage[]): ConversationMessage[] {
  const news = narration.filter(isNews);
  return news.some((message) => blocksOf(message).cards.length > 0) ? [] : news;
}

/** The questions of a whole turn. Who is sent back to mend something asks again: only the last time counts. */
export function asksOf({ narration, outcome }: Turn): AskInMessage[] {
  const asks = [...narration, ...(outcome ? [outcome] : [])].flatMap((message) => blocksOf(message).asks);
  return asks.filter(({ ask }, index) => asks.findLastIndex((other) => other.ask.id === ask.id) === index);
}

/**
 * What agents ask at their steps of the plan, each with its step in the turn's place. Others are talked to meanwhile, who
 * know nothing of it: a question is open until it is answered, or somebody writes to whoever asked it, or the step is
 * done again.
 */
export function stepAsks(
  messages: readonly ConversationMessage[],
  steps: readonly Pick<ThreadSubtask, 'id' | 'resumedAt'>[] = [],
): AskHistoryEntry[] {
  const begun = new Map(steps.map(({ id, resumedAt }) => [id, readTime(resumedAt)]));
  const entries = messages.flatMap((message, index): AskHistoryEntry[] => {
    const step = message.subtask_id;
    if (!step || isFromUser(message)) return [];
    const isOver = timeOf(message) < (begun.get(step) ?? 0);
    const { asks } = blocksOf(message);
    const form = asks.flatMap(({ ask }) => (ask.kind === 'create_app' ? [] : ask));
    return asks.map((asked): AskHistoryEntry => {
      const entry = { ...asked, turnId: step, live: false };
      const reply = messages.slice(index + 1).find((later) => isAnswer(later, asked.ask, message.agent_role));
      if (!reply) return { ...entry, live: !isOver, answer: null, answerSource: 'unknown' };
      const text = visibleContent(reply.content);
      const own = answersInMessage(text, form)?.[form.indexOf(asked.ask)];
      const isRecorded = own !== undefined || asksNamedIn(reply).length > 0;
      return { ...entry, answer: own ?? text, answerSource: isRecorded ? 'recorded' : 'context' };
    });
  });
  const isSame = (a: AskHistoryEntry, b: AskHistoryEntry) => a.turnId === b.turnId && a.ask.id === b.ask.id;
  return entries.filter((entry, index) => entries.findLastIndex((other) => isSame(other, entry)) === index);
}

const asksNamedIn = ({ mentions }: ConversationMessage) => mentions?.flatMap(({ asks }) => asks ?? []) ?? [];

function isAnswer(message: ConversationMessage, ask: AgentAsk, asker: string | null | undefined): boolean {
  if (!isFromUser(message)) return false;
  const named = asksNamedIn(message);
  if (named.length > 0) return named.includes(ask.id);
  const { role, identity } = addresseeOf(message);
  return !identity && (role ?? 'pm') === (asker || 'pm');
}

/** The questions of the newest answer. Whoever writes on has dealt with those before. */
export function openAsks(messages: readonly ConversationMessage[]): AgentAsk[] {
  const since = messages.slice(Math.max(0, messages.findLastIndex(isFromUser)));
  const turn = latestTurn(groupIntoTurns(splitBySubtask(since).conversation));
  return turn ? asksOf(turn).map(({ ask }) => ask) : [];
}
