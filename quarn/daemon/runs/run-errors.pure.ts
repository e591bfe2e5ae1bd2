import { toDetectorId } from '@/common/agents/agent-ids.pure';
import { cutText } from '@/common/text/text-clamp.pure';
import { addressIn } from '@/common/text/web-address.pure';
import type { RunError, RunErrorCode } from '@/quarn/daemon/agents/adapter-types';
import { classify } from '@/quarn/daemon/agents/agent-health.pure';

/** Some tools hand on whole pages and requests; what is wrong stands at their beginning. */
const MAX_DETAIL = 600;

/** What an agent's own words mean for the owner, who also gets to read them. */
export const diagnose = (agentId: string, words: string): RunError => ({
  ...classify(toDetectorId(agentId), words),
  detail: cutText(words, MAX_DETAIL),
});

/** A failure in the owner's words. Pages find the command by "Run:" and offer to copy it. */
export function formatRunErrorMessage({ summary, fix, detail }: RunError): string {
  const next = fix ? ` ${fix.label}${fix.command ? ` Run: \`${fix.command}\`` : ''}` : '';
  return `${summary}${next}${detail ? `\nDetails: ${detail}` : ''}`;
}

const STATUS_PAGES: Readonly<Record<string, string>> = {
  'status.anthropic.com': 'Open Claude status',
  'status.claude.com': 'Open Claude status',
  'status.openai.com': 'Open OpenAI status',
};

/**
 * The card under a message about a failure, so that it looks the same whether an agent or the daemon reports it. An
 * address in the message becomes its button.
 */
export const errorCardBlock = (title: string, message: string): string => cardBlock('error', title, message);

/** A card of the same look that stays below the answer, whatever the agent says after it. */
export const warningCardBlock = (title: string, message: string): string =>
  cardBlock('warning', title, message);

function cardBlock(kind: 'error' | 'warning', title: string, message: string): string {
  const url = addressIn(message);
  const card = { kind, title, message, ...(url && { action: { label: linkLabel(url), url } }) };
  return `\n\n\`\`\`brimlet-card\n${JSON.stringify(card)}\n\`\`\``;
}

function linkLabel(url: string): string {
  const host = URL.canParse(url) ? new URL(url).hostname : '';
  return (Object.hasOwn(STATUS_PAGES, host) && STATUS_PAGES[host]) || 'Open link';
}

export type FinishReason = 'stop' | 'length' | 'content_filter' | 'error' | 'cancelled';

const REASON_OF_CODE: Partial<Record<RunErrorCode, FinishReason>> = {
  timed_out: 'cancelled',
  too_long: 'length',
  no_answer: 'error',
  not_signed_in: 'error',
  not_entitled: 'error',
  not_installed: 'error',
  broken_install: 'error',
  needs_permission: 'error',
};
const TOO_LONG =
  /max_tokens|max tokens|maximum context|context length|output limit|length limit|token limit|truncated/;
const FILTERED = /content_filter|content filter|content policy|refusal|safety/;

/** How a managed model's turn ended, for the usage record. The first that applies. */
export function settleFinishReason(end: {
  stopped?: boolean;
  errorText?: string | RunError;
  /** Nothing when a signal ended it. */
  code?: number | null;
}): FinishReason {
  const { stopped, errorText: error, code } = end;
  if (stopped) return 'cancelled';
  const known = typeof error === 'object' ? REASON_OF_CODE[error.code] : undefined;
  if (known) return known;
  const words = typeof error === 'object' ? [error.summary, error.detail].filter(Boolean).join(' ') : error;
  const text = words?.trim().toLowerCase();
  if (text) return TOO_LONG.test(text) ? 'length' : FILTERED.test(text) ? 'content_filter' : 'error';
  if (code === undefined || code === null) return 'cancelled';
  return code === 0 ? 'stop' : 'error';
}

const MAX_TAIL = 8_192;

/** The end of what a tool complained about, from the beginning of a line where there is one. */
export function keepTail(tail: string, more: string): string {
  const all = tail + more;
  if (all.length <= MAX_TAIL) return all;
  const end = all.slice(-MAX_TAIL);
  const start = end.indexOf('\n') + 1;
  // A single line can be longer than all that is kept.
  return start === end.length ? end : end.slice(start);
}
