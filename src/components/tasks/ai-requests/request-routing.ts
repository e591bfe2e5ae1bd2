import { type AiRequest, isLocalAskId } from '@/common/cards/ai-request';
import { cancelAiRequest, respondToAiRequest } from '@/src/actions/ai-requests';
import type { SendCall } from '@/src/components/tasks/task-send';

/**
 * A question to the owner has one of two owners itself: an agent on this computer, which waits for the answer, or
 * the account's cloud. Its id tells which.
 */
export type RequestOutcome = { ok: true } | { ok: false; message: string; gone?: boolean };

const GONE: RequestOutcome = { ok: false, gone: true, message: 'That request is no longer waiting.' };

async function settle(
  call: SendCall,
  id: string,
  action: 'respond' | 'cancel',
  body: object,
  inCloud: () => Promise<AiRequest | null>,
): Promise<RequestOutcome> {
  if (!isLocalAskId(id)) {
    const answered = await inCloud().catch(() => null);
    return answered ? { ok: true } : { ok: false, message: 'The answer couldn’t be sent. Try again.' };
  }
  const path = `/asks/${encodeURIComponent(id)}/${action}`;
  const reply = await call<{ answered?: boolean; cancelled?: boolean }>({ path, method: 'POST', body });
  if (!reply.ok) return { ok: false, message: reply.error.message };
  return reply.data?.answered === false || reply.data?.cancelled === false ? GONE : { ok: true };
}

export const respondToRequest = (call: SendCall, id: string, response: unknown) =>
  settle(call, id, 'respond', { response }, () => respondToAiRequest(id, { response }));

export const cancelRequest = (call: SendCall, id: string) =>
  settle(call, id, 'cancel', {}, () => cancelAiRequest(id));
