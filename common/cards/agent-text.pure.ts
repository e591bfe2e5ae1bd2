import { type AgentAsk, type AgentCard, askTitle, readBlocks } from './agent-blocks.pure';
import { noticeOfAsk, noticeOfOptions, type RequestNotice } from './message-type.pure';
import { parseNextSteps } from './next-steps.pure';

/** What an agent wrote, taken apart: no page looks for the blocks in its text itself. */
export interface AgentText {
  /** What people read. */
  words: string;
  cards: AgentCard[];
  asks: AgentAsk[];
  /** Questions whose block has a slip in it, as their owner was told of them. */
  unclear: RequestNotice[];
  /** What the agent would do next. */
  nextSteps: string[];
  /** It proposes the steps of a plan, which have a place of their own. */
  hasPlan: boolean;
}

const PLAN = /```[ \t]*subtasks\b[^\n]*\n[\s\S]*?```/gi;

export function readAgentText(text: string | null | undefined): AgentText {
  const written = text ?? '';
  const withoutPlan = written.replace(PLAN, '');
  const { rest, cards, asks } = readBlocks(withoutPlan);
  const { body, steps } = parseNextSteps(tidy(rest));
  return {
    words: body,
    cards: cards.flatMap(({ read }) => read ?? []),
    asks: asks.flatMap(({ read }) => read ?? []),
    unclear: [
      ...asks.flatMap(({ read, body }) => (read ? [] : noticeOfAsk(body))),
      ...cards.flatMap(({ read, body }) => (read ? [] : (noticeOfOptions(body) ?? []))),
    ],
    nextSteps: steps,
    hasPlan: withoutPlan !== written,
  };
}

/** What a person wrote, who may have quoted an agent. */
export const withoutBlocks = (text: string | null | undefined) =>
  tidy(readBlocks((text ?? '').replace(PLAN, '')).rest);

const tidy = (text: string) => text.replace(/\n{3,}/g, '\n\n').trim();

/**
 * A text of an agent for places that are too small for its cards: its words, or what its first card or question is called.
 */
export function agentTextInBrief(text: string | null | undefined): string {
  const { words, cards, asks, unclear } = readAgentText(text);
  if (words) return words;
  const [notice] = unclear;
  return cards[0]?.title ?? (asks[0] && askTitle(asks[0])) ?? notice?.body ?? notice?.title ?? '';
}
