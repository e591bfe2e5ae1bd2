import type { AskReply } from '@/common/records/conversation';
import type { AskInMessage } from '@/common/steps/talk.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';

/** A turn as far as its questions go. */
export interface AskTurn {
  id: string;
  /** What the person wrote; it may answer the questions of the turn before. */
  prompt?: string | null;
  asks: readonly AskInMessage[];
  replies?: readonly AskReply[] | null;
}

export interface AskHistoryEntry extends AskInMessage {
  turnId: string;
  /** Nobody has answered it and it still can be. */
  live: boolean;
  answer: string | null;
  /** Where the answer comes from: recorded with the question, or only the message that followed it. */
  answerSource: 'recorded' | 'context' | 'unknown';
}

export function askHistory(
  turns: readonly AskTurn[],
  isOpen: (asked: AskInMessage) => boolean,
): AskHistoryEntry[] {
  const recorded = new Map<string, string>();
  for (const { replies } of turns) {
    for (const { sourceMessageId, askId, text } of replies ?? []) {
      const key = `${sourceMessageId}:${askId}`;
      if (!recorded.has(key)) recorded.set(key, text);
    }
  }
  return turns.flatMap((turn, index) =>
    turn.asks.map((asked): AskHistoryEntry => {
      const { messageId, ask } = asked;
      const entry = { turnId: turn.id, messageId, ask, live: false };
      const answer = recorded.get(`${messageId}:${ask.id}`);
      if (answer !== undefined) return { ...entry, answer, answerSource: 'recorded' };
      if (isOpen(asked)) return { ...entry, live: true, answer: null, answerSource: 'unknown' };
      const following = turn.asks.length === 1 ? promptAfter(turns, index) : null;
      return { ...entry, answer: following, answerSource: following ? 'context' : 'unknown' };
    }),
  );
}

/** The next thing the person wrote, unless other questions came first: then it answers those. */
function promptAfter(turns: readonly AskTurn[], index: number): string | null {
  for (let next = index + 1; next < turns.length; next++) {
    const { prompt, asks } = turns[next]!;
    if (prompt?.trim()) return prompt;
    if (asks.length > 0) return null;
  }
  return null;
}

/** An answer on one line, cut between words where that doesn't cost too much. */
export function answerSummary(text: string, max = 160): string {
  const line = text.replace(/\s+/g, ' ').trim();
  if (line.length <= max) return line;
  const piece = beginningOf(line, max);
  const space = piece.lastIndexOf(' ');
  return `${(space > max * 0.6 ? piece.slice(0, space) : piece).trim()}…`;
}
