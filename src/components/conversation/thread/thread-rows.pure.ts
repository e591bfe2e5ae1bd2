import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import { withoutBlocks } from '@/common/cards/agent-text.pure';
import type {
  AskReply,
  ConversationArtifact,
  ConversationMessage,
  ConversationStep,
} from '@/common/records/conversation';
import { isStatusMessage, namedAsks, questionsIn, type TalkQuestion } from '@/common/steps/talk.pure';
import type { TimeValue } from '@/common/text/relative-time.pure';
import { answersInMessage } from '@/src/components/conversation/questions/ask-questions.pure';
import { type AskHistoryEntry, askHistory } from '@/src/components/conversation/steps/ask-history.pure';
import { groupBy, LIVE, replyFinder, timeOf } from '@/src/components/conversation/steps/work-log.pure';
import { managerActivityEarnsItsPlace, managerLineEarnsItsPlace } from './manager-rules.pure';
import { buildTimeline, stepsBySubtask } from './timeline.pure';
import {
  artifactsByTurn,
  asksOf,
  decisionAnchor,
  failedChecks,
  groupIntoTurns,
  isOnlyOne,
  latestTurn,
  messagesOf,
  splitBySubtask,
  stepAsks,
  type Turn,
} from './turns.pure';
import type { ThreadSubtask } from './types';

/** The rows that a thread draws: what somebody wrote, what the team answered, and the steps of a plan. */
interface PromptRow {
  kind: 'prompt';
  key: string;
  message: ConversationMessage;
}

export interface AnswerRow {
  kind: 'answer';
  key: string;
  turn: Turn;
  steps: readonly ConversationStep[];
  artifacts: readonly ConversationArtifact[];
  asks: readonly AskHistoryEntry[];
  /** Questions put outside the text. */
  pendingAsks: readonly AgentAsk[];
  /** Its agent is at work. */
  live: boolean;
  /** That is worth a line here, and not only told by the teammates who do the work. */
  tells: boolean;
  /** The plan's decision card stands here. */
  decides: boolean;
}

export interface SubtaskRowData {
  kind: 'subtask';
  key: string;
  subtask: ThreadSubtask;
  index: number;
  steps: readonly ConversationStep[];
  messages: readonly ConversationMessage[];
  artifacts: readonly ConversationArtifact[];
  asks: readonly AskHistoryEntry[];
}

/** Questions put outside the text by whoever works on the plan, below its steps. */
interface AsksRow {
  kind: 'asks';
  key: string;
  pendingAsks: readonly AgentAsk[];
}

export type ThreadRow = PromptRow | AnswerRow | SubtaskRowData | AsksRow;

export interface ThreadRecords {
  messages: readonly ConversationMessage[];
  steps: readonly ConversationStep[];
  artifacts: readonly ConversationArtifact[];
  subtasks: readonly ThreadSubtask[];
  pendingAsks: readonly AgentAsk[];
  running: boolean;
  deciding: boolean;
  activeSubtaskIds?: ReadonlySet<string>;
}

const NONE: readonly never[] = [];

/** What follows from the messages alone. It is kept while only steps arrive, as they do most of the time. */
interface Talk {
  messages: readonly ConversationMessage[];
  /** How many checks of the work had failed by then. */
  failed: number;
  bySubtask: Map<string, ConversationMessage[]>;
  turns: readonly Turn[];
  replyOf: ReturnType<typeof replyFinder>;
  asks: Map<string, AskHistoryEntry[]>;
}

interface StepAsks extends Pick<ThreadRecords, 'messages' | 'subtasks'> {
  byStep: Map<string, AskHistoryEntry[]>;
}

function readTalk(messages: readonly ConversationMessage[], checksFailedAt: readonly number[]): Talk {
  const { conversation, bySubtask } = splitBySubtask(messages);
  const turns = groupIntoTurns(conversation, undefined, checksFailedAt);
  return {
    messages,
    failed: checksFailedAt.length,
    bySubtask,
    turns,
    // How a run ended is told by the system; other news come while one goes on.
    replyOf: replyFinder(conversation.filter((said) => !isStatusMessage(said) || said.role === 'system')),
    asks: asksByTurn(turns, questionsIn(conversation)),
  };
}

/**
 * Lays a thread out, again for every new step. Rows that stay as they were are the same objects as before, so
 * that nothing draws them again.
 */
export function createThreadLayout(): (records: ThreadRecords) => ThreadRow[] {
  let talk: Talk | null = null;
  let asked: StepAsks | null = null;
  let known = new Map<string, ThreadRow>();
  /** The last turn before somebody began to work. */
  let before: Turn | undefined;

  return (records) => {
    const { messages, subtasks } = records;
    const failed = failedChecks(records.steps);
    if (talk?.messages !== messages || talk.failed !== failed.length) talk = readTalk(messages, failed);
    if (asked?.messages !== messages || asked.subtasks !== subtasks) {
      const byStep = groupBy(stepAsks(messages, subtasks), ({ turnId }) => turnId);
      asked = { messages, subtasks, byStep };
    }
    if (!records.running || !before) before = talk.turns.at(-1);
    const turns = records.running ? withNextTry(talk.turns, before) : talk.turns;
    const next = new Map<string, ThreadRow>();
    for (const row of rowsOf({ ...talk, turns }, asked.byStep, records)) {
      const same = known.get(row.key);
      next.set(row.key, same && isSameRow(same, row) ? same : row);
    }
    known = next;
    return [...next.values()];
  };
}

/** Whoever begins after the news of how a run ended goes on below it, also before their first word. */
function withNextTry(turns: readonly Turn[], before: Turn | undefined): readonly Turn[] {
  const last = turns.at(-1);
  if (!last?.isNews || last.outcome?.role !== 'system' || last.id !== before?.id) return turns;
  const again = turns.findLast(({ prompt }) => prompt)?.prompt ?? undefined;
  return [...turns, { id: LIVE, prompt: null, narration: [], outcome: null, again }];
}

function asksByTurn(
  turns: readonly Turn[],
  questions: readonly TalkQuestion[],
): Map<string, AskHistoryEntry[]> {
  const asking = turns.map((turn) => {
    const recorded = messagesOf(turn).flatMap((message) => message.ask_replies ?? []);
    return {
      id: turn.id,
      prompt: turn.prompt && withoutBlocks(turn.prompt.content),
      asks: asksOf(turn),
      replies: recorded.length > 0 ? recorded : repliesIn(turn.prompt, questions),
    };
  });
  const open = new Set(questions.filter(({ isOpen }) => isOpen).map(({ ask }) => ask));
  return groupBy(
    askHistory(asking, ({ ask }) => open.has(ask)),
    (entry) => entry.turnId,
  );
}

/** Conversations keep only the words of a message, and with them the answers that it was made of. */
function repliesIn(prompt: ConversationMessage | null, questions: readonly TalkQuestion[]): AskReply[] {
  const answered = questions.filter(({ reply }) => prompt && reply === prompt);
  if (!prompt || answered.length === 0) return [];
  const text = withoutBlocks(prompt.content);
  const form = answered.filter(({ ask }) => ask.kind !== 'create_app');
  const answers = answersInMessage(
    text,
    form.map(({ ask }) => ask),
  );
  const reply = ({ messageId, ask }: TalkQuestion, own: string) => ({
    sourceMessageId: messageId,
    askId: ask.id,
    text: own,
  });
  if (answers) return form.map((question, index) => reply(question, answers[index]!));
  const [only] = answered;
  if (only && isOnlyOne(only, questions)) return [reply(only, text)];
  const named = namedAsks(prompt);
  return answered.filter(({ ask }) => named.includes(ask.id)).map((question) => reply(question, text));
}

function* rowsOf(talk: Talk, askedInSteps: StepAsks['byStep'], records: ThreadRecords): Generator<ThreadRow> {
  const { turns, bySubtask, replyOf, asks } = talk;
  const { steps: all, artifacts, subtasks, pendingAsks, activeSubtaskIds: active } = records;
  const subtaskSteps = stepsBySubtask(all);
  const own = subtaskSteps.size > 0 ? all.filter((step) => !step.subtask_id) : all;
  const replySteps = groupBy(own, replyOf);
  const last = latestTurn(turns);
  const made = artifactsByTurn(
    turns.filter((turn) => !turn.isNews || turn === last),
    artifacts.filter((artifact) => !artifact.subtask_id),
  );
  const anchor = decisionAnchor(turns, records.deciding);
  const timeline = buildTimeline(turns, subtasks, records);
  const asking = timeline.findLast((entry) => entry.kind === 'subtask' || entry.turn === last);

  for (const entry of timeline) {
    if (entry.kind === 'subtask') {
      const { id } = entry.subtask;
      yield {
        kind: 'subtask',
        key: entry.key,
        subtask: entry.subtask,
        index: entry.index,
        steps: subtaskSteps.get(id) ?? NONE,
        messages: bySubtask.get(id) ?? NONE,
        artifacts: artifacts.filter((artifact) => artifact.subtask_id === id),
        asks: askedInSteps.get(id) ?? NONE,
      };
      continue;
    }
    const { turn } = entry;
    const newest = turn === last;
    const key = turn.prompt?.id ?? turn.narration[0]?.id ?? turn.id;
    if (turn.prompt) yield { kind: 'prompt', key: `prompt:${key}`, message: turn.prompt };
    const steps = stepsOf(turn, newest, replySteps);
    const state = { running: newest && records.running, subtasks, steps: own, active };
    const tells = managerActivityEarnsItsPlace(state);
    const answer: AnswerRow = {
      kind: 'answer',
      key: `answer:${key}`,
      turn,
      steps,
      artifacts: made.get(turn.id) ?? NONE,
      asks: asks.get(turn.id) ?? NONE,
      pendingAsks: entry === asking ? pendingAsks : NONE,
      // Who has answered is done, also while the plan's steps are worked on.
      live: tells || (state.running && !turn.outcome),
      tells,
      decides: turn.id === anchor,
    };
    if (hasAnswer(answer) || managerLineEarnsItsPlace({ ...state, hasOutcome: turn.outcome !== null }))
      yield answer;
  }
  if (asking?.kind === 'subtask' && pendingAsks.length > 0) yield { kind: 'asks', key: 'asks', pendingAsks };
}

const hasAnswer = ({ turn, steps, artifacts, pendingAsks, decides }: AnswerRow) =>
  Boolean(turn.outcome) ||
  decides ||
  turn.narration.length + steps.length + artifacts.length + pendingAsks.length > 0;

/** In the order in which they were done, so that a log stays as it was read when more is said. */
function stepsOf(
  { prompt, narration, outcome }: Turn,
  newest: boolean,
  byReply: ReadonlyMap<string, ConversationStep[]>,
): readonly ConversationStep[] {
  const ids = [prompt, ...narration, outcome].flatMap((message) => message?.id ?? []);
  const lists = [...ids, ...(newest ? [LIVE] : [])].flatMap((id) => {
    const list = byReply.get(id);
    return list ? [list] : [];
  });
  if (lists.length < 2) return lists[0] ?? NONE;
  // What carries no time is still on its way.
  const at = (step: ConversationStep) => timeOf(step) || Number.POSITIVE_INFINITY;
  return lists.flat().sort((a, b) => (at(a) === at(b) ? 0 : at(a) - at(b)));
}

const PARTS: { [K in ThreadRow['kind']]: readonly (keyof Extract<ThreadRow, { kind: K }>)[] } = {
  prompt: ['message'],
  answer: ['turn', 'steps', 'live', 'tells', 'decides', 'artifacts', 'asks', 'pendingAsks'],
  subtask: ['subtask', 'index', 'steps', 'messages', 'artifacts', 'asks'],
  asks: ['pendingAsks'],
};

function isSameRow(a: ThreadRow, b: ThreadRow): boolean {
  if (a.kind !== b.kind) return false;
  const [before, now] = [a, b] as unknown as Record<string, unknown>[];
  for (const part of PARTS[a.kind]) if (!isSame(before![part], now![part])) return false;
  return true;
}

function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
  for (let index = a.length - 1; index >= 0; index--) if (a[index] !== b[index]) return false;
  return true;
}

/** The time that an answer bears. */
export const answeredAt = ({ turn, steps, live }: Pick<AnswerRow, 'turn' | 'steps' | 'live'>) =>
  (turn.outcome ?? (live ? turn.prompt : null) ?? steps[0] ?? turn.narration.at(-1) ?? turn.prompt)
    ?.created_at;

/** When something was said or answered, or a step of the plan begun. */
export function saidAt(row: ThreadRow): TimeValue {
  if (row.kind === 'prompt') return row.message.created_at;
  if (row.kind === 'subtask') return row.subtask.resumedAt || row.subtask.startedAt;
  return row.kind === 'answer' ? answeredAt(row) : undefined;
}

/** The row in which a message stands, for those who look for it; -1 when it isn't there. */
export function rowIndexOf(rows: readonly ThreadRow[], messageId: string): number {
  return rows.findIndex((row) => {
    if (row.kind === 'prompt') return row.message.id === messageId;
    if (row.kind === 'asks') return false;
    const messages = row.kind === 'subtask' ? row.messages : [...row.turn.narration, row.turn.outcome];
    return messages.some((message) => message?.id === messageId);
  });
}
