/*
 * Turns a request's raw fields into what a person reads: a countdown while it is pending, and one
 * line once it has an answer. The caller passes in the clock, and no state is kept between calls.
 * The settled check is shared with the routing of answers, which uses it to tell whether a failed
 * send met a request that was already closed.
 */
import { anyText, isRecord } from '@/common/daemon/json.pure';
import { type AiRequest, SETTLED_STATUSES } from '@/common/records/ai-request';
import { readTime } from '@/common/text/relative-time.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { RICH_TYPES } from './request-options.pure';

export const ACKNOWLEDGE_MS = 2_000;

/** How long a request still waits: "1:05", "59s"; nothing once its time is up, or without a limit. */
export function timeLeft(
  {
    status,
    timeout_seconds: limit,
    created_at,
  }: Pick<AiRequest, 'status' | 'timeout_seconds' | 'created_at'>,
  now: number,
): string | null {
  // A limit of zero counts as no limit, just like null.
  if (status !== 'pending' || !limit || !created_at) return null;
  const seconds = Math.floor((readTime(created_at) + limit * 1000 - now) / 1000);
  // Written as a negation so that NaN ends here too; `seconds <= 0` would let it through.
  if (!(seconds > 0)) return null;
  const minutes = Math.floor(seconds / 60);
  return minutes > 0 ? `${minutes}:${String(seconds % 60).padStart(2, '0')}` : `${seconds}s`;
}

export const isSettled = ({ status }: Pick<AiRequest, 'status'>) =>
  SETTLED_STATUSES.some((settled) => settled === status);

const LONGEST = 80;

/** An answered request in one line. */
export function requestAnswerSummary({ type, response }: Pick<AiRequest, 'type' | 'response'>): string {
  // Anything but a record reads as an empty answer, so the lookups below can't fail on null.
  const answer = isRecord(response) ? response : {};
  const text = (key: string) => anyText(answer[key]) ?? '';
  const selected = Array.isArray(answer.selected) ? answer.selected.join(', ') : '';
  switch (type) {
    case 'approval':
      return [answer.approved ? 'Approved' : 'Rejected', text('message')].filter(Boolean).join(': ');
    case 'input': {
      const value = text('value');
      return value.length > LONGEST ? `${beginningOf(value, LONGEST)}...` : value || 'Responded';
    }
    case 'choice':
      return selected || 'Selected';
    case 'file_upload':
      return `Uploaded: ${text('file_name')}`;
    case 'confirmation':
      return answer.confirmed ? 'Confirmed' : 'Cancelled';
    case 'information':
      return 'Acknowledged';
  }
  const value = text('value').replaceAll('_', ' ');
  // Types without a case of their own need both an action and a value to be put into words:
  // "use_both" becomes "Use both", and with "a" selected "Use both (a)".
  if (!RICH_TYPES.includes(type) || !value || !text('action')) return 'Responded';
  const words = value.charAt(0).toUpperCase() + value.slice(1);
  return selected ? `${words} (${selected})` : words;
}
