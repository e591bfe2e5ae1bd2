import { agentTool } from '@/common/agents/tools';
import type { AgentCard } from '@/common/cards/agent-blocks.pure';
import { agentTextInBrief, withoutBlocks } from '@/common/cards/agent-text.pure';
import { type RequestNotice, requestNoticeFor } from '@/common/cards/message-type.pure';
import type {
  ConversationArtifact,
  ConversationMessage,
  ConversationStep,
} from '@/common/records/conversation';
import type { TaskRunner } from '@/common/records/project-task';
import {
  type AskInMessage,
  asksIn,
  isFromUser,
  isSameAsk,
  isStatusMessage,
  messageParts,
  namedAsks,
  questionsIn,
  type TalkQuestion,
} from '@/common/steps/talk.pure';
import { PLANNER_ROLE } from '@/common/tasks/planning-request.pure';
import { answersInMessage } from '@/src/components/conversation/questions/ask-questions.pure';
import type { AskHistoryEntry } from '@/src/components/conversation/steps/ask-history.pure';
import { isCheck } from '@/src/components/conversation/steps/step-outcome.pure';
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
  /** What is tried again here: it stands further up. */
  again?: ConversationMessage;
  /** Brimlet tells of the plan, such as that all of it is done. Nobody asked, and nobody goes on from here. */
  isNews?: true;
}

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

/** When a check of what was done in the talk itself failed, which sends its agent back to put that right. */
export const failedChecks = (steps: readonly ConversationStep[]): number[] =>
  steps.flatMap((step) =>
    step.status === 'failed' && !step.subtask_id && isCheck(step) ? [timeOf(step)] : [],
  );

const runOf = (message: ConversationMessage) => (isFromUser(message) ? undefined : message.context?.run);

/** Where several asked before anybody answered, each on their computer: which run answers whom, by the order in which they began. */
function answeredBy(messages: readonly ConversationMessage[]): Map<string, string> {
  const asked = new Map<string, string>();
  let prompts: string[] = [];
  let runs: string[] = [];
  const match = () => {
    const began = [...new Set(runs)].sort();
    for (const prompt of began.length > 1 ? prompts.toReversed() : []) {
      const run = began.pop();
      if (run) asked.set(run, prompt);
    }
  };
  const lastOf = new Map(messages.map((message) => [runOf(message), message]));
  for (const message of messages) {
    const run = runOf(message);
    if (run) runs.push(run);
    const byUser = isFromUser(message);
    // Another try begins after the news of how a run ended; some news come at its beginning.
    const isEnd = message.role === 'system' && (!run || lastOf.get(run) === message);
    if ((byUser && runs.length > 0) || isEnd) {
      match();
      prompts = [];
      runs = [];
    }
    if (byUser) prompts.push(message.id);
  }
  match();
  return asked;
}

export function groupIntoTurns(
  messages: readonly ConversationMessage[],
  isOutcome: (message: ConversationMessage) => boolean = speaks,
  checksFailedAt: readonly number[] = [],
): Turn[] {
  /** What is said while the checks are put right replaces no answer, unless it asks the owner something. */
  const isAside = (message: ConversationMessage, answer: ConversationMessage | null) =>
    answer !== null &&
    checksFailedAt.some((at) => timeOf(answer) <= at && at <= timeOf(message)) &&
    !requestNoticeFor(message);
  const turns: Turn[] = [];
  const asked = answeredBy(messages);
  const byRun = new Map<string, Turn>();
  let latest: Turn | undefined;
  for (const message of messages) {
    if (isStatusMessage(message)) {
      // Another try that ended the same way needs no second explanation.
      const before = turns.at(-1);
      if (before?.isNews && before.outcome?.content === message.content) turns.pop();
      turns.push({ id: message.id, prompt: null, narration: [], outcome: message, isNews: true });
      // How a run ended: whatever is said next belongs to another try.
      if (message.role === 'system') latest = undefined;
      continue;
    }
    const run = runOf(message);
    const prompt = run && asked.get(run);
    let turn = run ? byRun.get(run) : undefined;
    turn ??= prompt ? turns.find((one) => one.prompt?.id === prompt) : latest;
    if (!turn || isFromUser(message)) {
      turn = { id: message.id, prompt: isFromUser(message) ? message : null, narration: [], outcome: null };
      turns.push(turn);
      latest = turn;
      if (turn.prompt) continue;
    }
    if (run) byRun.set(run, turn);
    if (!isOutcome(message) || isAside(message, turn.outcome)) {
      turn.narration.push(message);
      continue;
    }
    if (turn.outcome) turn.narration.push(turn.outcome);
    turn.outcome = message;
    turn.id = message.id;
  }
  return turns;
}

/** What the team last told or asked the owner, for places that show no more of a talk. */
export const lastAnswer = (
  messages: readonly ConversationMessage[],
  steps: readonly ConversationStep[],
): ConversationMessage | undefined =>
  groupIntoTurns(
    messages.filter((message) => !isStatusMessage(message)),
    (message) => speaks(message) && agentTextInBrief(message.content) !== '',
    failedChecks(steps),
  ).findLast(({ outcome }) => outcome)?.outcome ?? undefined;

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

/** The manager's instructions, which go into the conversation as if a person had written them. */
export const isBriefing = (text: string | null | undefined) =>
  (text ?? '').trimStart().startsWith(PLANNER_ROLE);

/** The turn under which the plan waits for its approval. */
export function decisionAnchor(turns: readonly Turn[], active: boolean): string | null {
  if (!active) return null;
  const proposed = turns.findLast(({ narration, outcome }) =>
    [...narration, outcome].some((message) => message && messageParts(message).hasPlan),
  );
  return (proposed ?? turns.findLast(({ outcome }) => outcome))?.id ?? null;
}

const NOT_AGENTS = new Set(['user', 'brimlet', 'system', '']);

/** What a message was written with; messages that don't say were written by whoever works for the task. */
export function ranBy(message: ConversationMessage, runsOn: Partial<TaskRunner> = {}): Partial<TaskRunner> {
  const { sender } = message;
  const agentType = message.agent_type || (NOT_AGENTS.has(sender) ? null : sender);
  const model = message.agent_model || message.context?.model || null;
  return {
    agentType: agentType ?? runsOn.agentType,
    model: model ?? (agentType ? null : runsOn.model),
    effort: message.context?.effort ?? null,
  };
}

/** Whose work it is that nobody has said a word about yet. Since its last step another agent may have been chosen. */
export function workedBy(
  steps: readonly Pick<ConversationStep, 'agent' | 'ref_type'>[],
  runsOn: Partial<TaskRunner> = {},
): Partial<TaskRunner> {
  // What was handed to somebody else names them, and not who speaks here.
  const own = steps.filter(({ ref_type }) => ref_type !== 'agent_delegation');
  const agentType = own.findLast(({ agent }) => agentTool(agent))?.agent;
  return agentType && agentTool(agentType) !== agentTool(runsOn.agentType) ? { agentType } : runsOn;
}

/** The cards of a whole turn, each once. That it broke off no longer counts once another try has come to its answer. */
export function cardsOf({ narration, outcome }: Pick<Turn, 'narration' | 'outcome'>): AgentCard[] {
  const cards = [...narration, ...(outcome ? [outcome] : [])].flatMap((message) => {
    const { cards } = messageParts(message);
    const isOver = outcome !== null && timeOf(message) < timeOf(outcome);
    return isOver ? cards.filter(({ kind }) => kind !== 'error') : cards;
  });
  return [...new Map(cards.map((card) => [card.id, card])).values()];
}

export const brokeOff = (message: ConversationMessage) =>
  messageParts(message).cards.some(({ kind }) => kind === 'error');

/** A turn while somebody is at work on it: that a try before broke off would read as if this one had. */
export const turnUnderWay = (turn: Turn): Turn => ({
  ...turn,
  narration: turn.narration.filter((message) => !brokeOff(message)),
  outcome: turn.outcome && brokeOff(turn.outcome) ? null : turn.outcome,
});

/** What a turn asked in a way that can't be read. */
export const unclearIn = ({ narration, outcome }: Pick<Turn, 'narration' | 'outcome'>): RequestNotice[] =>
  [...narration, ...(outcome ? [outcome] : [])].flatMap((message) => messageParts(message).unclear);

/** What Brimlet says of a run that ended before its time, unless it has put that on a card. */
export function brokenOff(narration: readonly ConversationMessage[]): ConversationMessage[] {
  const news = narration.filter(isStatusMessage);
  return news.some((message) => messageParts(message).cards.length > 0) ? [] : news;
}

/** The questions of a whole turn. Who is sent back to mend something asks again: only the last time counts. */
export function asksOf({ narration, outcome }: Turn): AskInMessage[] {
  const asks = [...narration, ...(outcome ? [outcome] : [])].flatMap(asksIn);
  return asks.filter(({ ask }, index) => asks.findLastIndex((other) => isSameAsk(other.ask, ask)) === index);
}

/** What agents ask at their steps of the plan, each with its step in the turn's place. */
export function stepAsks(
  messages: readonly ConversationMessage[],
  steps: readonly Pick<ThreadSubtask, 'id' | 'resumedAt'>[] = [],
): AskHistoryEntry[] {
  const asked = questionsIn(messages, new Map(steps.map(({ id, resumedAt }) => [id, resumedAt])));
  return withAnswers(asked, ({ stepId }) => stepId);
}

/** Where one question waited, what was written next is its answer, also when it was typed below the form. */
export const isOnlyOne = ({ reply }: TalkQuestion, asked: readonly TalkQuestion[]) =>
  asked.filter((other) => other.reply === reply).length === 1;

/** What agents ask in a talk without a plan, each with its message in the turn's place. */
export const asksByMessage = (messages: readonly ConversationMessage[]): AskHistoryEntry[] =>
  withAnswers(questionsIn(messages), ({ messageId }) => messageId);

function withAnswers(
  asked: readonly TalkQuestion[],
  turnOf: (question: TalkQuestion) => string | null,
): AskHistoryEntry[] {
  return asked.flatMap((question): AskHistoryEntry[] => {
    const { messageId, ask, reply, isOpen } = question;
    const turnId = turnOf(question);
    if (!turnId) return [];
    const entry = { messageId, ask, turnId, live: isOpen };
    if (!reply) return [{ ...entry, answer: null, answerSource: 'unknown' }];
    const text = withoutBlocks(reply.content);
    const form = asked.flatMap((one) =>
      one.messageId === messageId && one.ask.kind !== 'create_app' ? one.ask : [],
    );
    const own = answersInMessage(text, form)?.[form.indexOf(ask)];
    const isRecorded = own !== undefined || namedAsks(reply).length > 0 || isOnlyOne(question, asked);
    return [{ ...entry, answer: own ?? text, answerSource: isRecorded ? 'recorded' : 'context' }];
  });
}
