import { isLocalAskId } from '@/common/cards/ai-request';
import { type AiRequest, OpenAsks } from '@/common/records/ai-request';
import { messageOf } from '@/common/text/error-message.pure';
import {
  cancelAiRequest,
  getAiRequestById,
  getAiRequestsByTaskId,
  respondToAiRequest,
} from '@/src/actions/ai-requests';
import type { SendCall } from '@/src/components/composer/task-send';
import { readDaemon } from '@/src/quarn-client/ask-daemon';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { isSettled } from './request-lifecycle.pure';

/**
 * A question to the owner has one of two owners itself: an agent on this computer, which waits for the answer, or
 * the account's cloud. Its id tells which.
 */
export type RequestOutcome = { ok: true } | { ok: false; message: string; gone?: boolean };

const gone = (message: string): RequestOutcome => ({ ok: false, gone: true, message });
const GONE = gone('That request is no longer waiting.');

/** Why the cloud takes no answer any more. */
const SETTLED: Readonly<Record<string, RequestOutcome>> = {
  responded: gone('That request was already answered.'),
  acted: gone('That request was already answered.'),
  expired: gone('That request has expired. Its agent no longer waits for an answer.'),
  cancelled: gone('That request was withdrawn.'),
};

async function settle(
  call: SendCall,
  id: string,
  action: 'respond' | 'cancel',
  body: object,
  inCloud: () => Promise<AiRequest>,
): Promise<RequestOutcome> {
  if (!isLocalAskId(id)) {
    try {
      await inCloud();
      return { ok: true };
    } catch (error) {
      const request = await getAiRequestById(id).catch(() => null);
      if (request && isSettled(request)) return SETTLED[request.status] ?? GONE;
      return { ok: false, message: `The answer couldn’t be sent. ${messageOf(error)}` };
    }
  }
  const path = `/asks/${encodeURIComponent(id)}/${action}`;
  const reply = await call<{ answered?: boolean; cancelled?: boolean }>({ path, method: 'POST', body });
  if (!reply.ok) return { ok: false, message: reply.error.message };
  return reply.data.answered === false || reply.data.cancelled === false ? GONE : { ok: true };
}

export const respondToRequest = (call: SendCall, id: string, response: unknown) =>
  settle(call, id, 'respond', { response }, () => respondToAiRequest(id, { response }));

export const cancelRequest = (call: SendCall, id: string) =>
  settle(call, id, 'cancel', {}, () => cancelAiRequest(id));

/** What is and was asked for an AI task, by the cloud's agents and by those on this computer. */
export async function readTaskRequests(taskId: string): Promise<AiRequest[]> {
  // A plain browser has no agents of its own.
  const here = quarnApi() && readDaemon(OpenAsks, '/asks', { taskId });
  const [inCloud, local] = await Promise.all([getAiRequestsByTaskId(taskId), here]);
  return [...inCloud, ...(local?.asks ?? [])];
}
