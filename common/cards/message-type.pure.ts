import { firstText, parseRecord } from '@/common/daemon/json.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import { askBodies, cardBodies } from './agent-blocks.pure';

/** What the owner is told when an agent needs them. */
export interface RequestNotice {
  title: string;
  body: string | null;
}

const MAX_NOTICE = 180;

const NOTICE_TITLES: Record<string, string> = {
  confirm: 'The team needs your approval',
  confirmation: 'The team needs your approval',
  approval: 'The team needs your approval',
  choice: 'The team needs your choice',
  question: 'The team asked you a question',
  input: 'The team asked you a question',
  information: 'The team asked you a question',
  secret: 'The team needs secure information',
};

export const containsAsk = (content: string | null | undefined) => askBodies(content ?? '').length > 0;

/**
 * The notice for a message that asks the owner something, or nothing. Only explicit evidence counts
 * (an ask block, an options card): prose is never read, and only the assistant asks.
 */
export function requestNoticeFor(message: { role: string; content?: string | null }): RequestNotice | null {
  if (message.role !== 'assistant' || !message.content) return null;
  const [ask] = askBodies(message.content);
  if (ask !== undefined) return noticeOfAsk(ask);
  for (const body of cardBodies(message.content)) {
    const notice = noticeOfOptions(body);
    if (notice) return notice;
  }
  return null;
}

/** A block that asks is a request whatever stands in it. */
export function noticeOfAsk(body: string): RequestNotice {
  const request = parseRecord(body) ?? {};
  const kind = firstText(request.kind, request.type)?.toLowerCase() ?? '';
  return {
    title: (Object.hasOwn(NOTICE_TITLES, kind) && NOTICE_TITLES[kind]) || 'The team has a request',
    body: compact(firstText(request.title, request.question, request.message, request.why)),
  };
}

/** A card asks only when it offers something to choose from. */
export function noticeOfOptions(body: string): RequestNotice | null {
  const card = parseRecord(body);
  if (!card || firstText(card.kind)?.toLowerCase() !== 'options') return null;
  const choices = Array.isArray(card.choices) ? card.choices : card.options;
  if (!Array.isArray(choices) || choices.length === 0) return null;
  return {
    title: 'The team needs your choice',
    body: compact(firstText(card.title, card.name, card.summary)),
  };
}

/** How the message is stored, so that a board knows of the question without reading every message. */
export const messageTypeFor = (message: { role: string; content?: string | null }) =>
  requestNoticeFor(message) ? ('request' as const) : ('text' as const);

function compact(text: string | undefined): string | null {
  const line = text && wordsOnly(text);
  if (!line) return null;
  return line.length > MAX_NOTICE ? `${beginningOf(line, MAX_NOTICE - 1).trimEnd()}…` : line;
}
