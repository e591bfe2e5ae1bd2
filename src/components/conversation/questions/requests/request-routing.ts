import { isLocalAskId } from '@/common/cards/ai-request';
import type { QuarnError } from '@/common/daemon/envelope';
import { isSameJson } from '@/common/daemon/json-changes.pure';
import { to } from '@/common/daemon/routes';
import type { AiRequest } from '@/common/records/ai-request';
import type { MessageMention } from '@/common/records/mention';
import { messageOf } from '@/common/text/error-message.pure';
import {
  cancelAiRequest,
  getAiRequestById,
  getAiRequestsByTaskId,
  respondToAiRequest,
} from '@/src/actions/ai-requests';
import { isUnanswered } from '@/src/actions/cloud-error';
import { askDaemon, dataOf } from '@/src/quarn-client/ask-daemon';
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

async function settleInCloud(
  id: string,
  settling: Promise<AiRequest>,
  isThisWord: (request: AiRequest) => boolean,
): Promise<RequestOutcome> {
  try {
    await settling;
    return { ok: true };
  } catch (error) {
    const request = await getAiRequestById(id).catch(() => null);
    // The owner's own word has arrived, and only the cloud's answer to it got lost.
    if (request && isUnanswered(error) && isThisWord(request)) return { ok: true };
    if (request && isSettled(request)) return SETTLED[request.status] ?? GONE;
    return { ok: false, message: `The answer couldn’t be sent. ${messageOf(error)}` };
  }
}

/** `waited`: its agent was still there. */
const settledHere = (error: QuarnError | undefined, waited = false): RequestOutcome => {
  if (error) return { ok: false, message: error.message };
  return waited ? { ok: true } : GONE;
};

/** What is attached reaches an agent on this computer, which can open it. */
export async function respondToRequest(
  id: string,
  response: unknown,
  mentions?: readonly MessageMention[],
): Promise<RequestOutcome> {
  if (!isLocalAskId(id))
    return settleInCloud(
      id,
      respondToAiRequest(id, { response }),
      (now) => isSettled(now) && isSameJson(now.response, response),
    );
  const path = to('/asks/:askId/respond', { askId: id });
  const { data, error } = await askDaemon({ path, method: 'POST', body: { response, mentions } });
  return settledHere(error, data?.answered);
}

export async function cancelRequest(id: string): Promise<RequestOutcome> {
  if (isLocalAskId(id)) return withdrawRequest(id);
  return settleInCloud(id, cancelAiRequest(id), ({ status }) => status === 'cancelled');
}

/** Also one of the owner's own that didn't get its answer: it no longer waits for them. */
export async function withdrawRequest(id: string): Promise<RequestOutcome> {
  const { data, error } = await askDaemon({ path: to('/asks/:askId/cancel', { askId: id }), method: 'POST' });
  return settledHere(error, data?.cancelled);
}

/** What is and was asked for an AI task, by the cloud's agents and by those on this computer. */
export async function readTaskRequests(taskId: string): Promise<AiRequest[]> {
  // A plain browser has no agents of its own.
  const here = quarnApi() && dataOf(askDaemon({ path: '/asks', query: { taskId } }));
  const [inCloud, local] = await Promise.all([getAiRequestsByTaskId(taskId), here]);
  return [...inCloud, ...(local?.asks ?? [])];
}
