import { recordOf } from '@/common/daemon/json.pure';
import { idOf, write } from '@/quarn/daemon/outbox/lasting';
import { sentBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/**
 * Writes down what is spoken with the voice agent: the talk, its words, the tasks that come of it and its end. Nobody
 * repeats a word because the cloud was busy when it fell.
 */
const kept = { ownerOnly: 'write down what they said', answer: keep };

export const voiceTalkRoutes = routes({
  'POST /voice-talks': kept,
  'PATCH /voice-talks/:talkId': kept,
  'POST /voice-talks/:talkId/messages': kept,
  'POST /voice-talks/:talkId/tasks': kept,
});

async function keep(call: Call): Promise<void> {
  const { response, method, segments } = call;
  const body = await sentBody(call);
  const [, talkId] = segments;
  const talks = '/v1/voice-conversations';
  const sent = write(`voice talk ${talkId ?? ''}`, {
    path: talks + upstreamPath(...segments.slice(1)),
    absolute: true,
    method: method === 'PATCH' ? 'PATCH' : 'POST',
    query: { project_id: recordOf(body).project_id },
    body,
    // The words of a talk are read with it.
    ...(talkId && { list: talks + upstreamPath(talkId) }),
  });
  const id = await idOf(sent);
  const answer = await sent.answer;
  if (answer && !answer.ok) sendError(response, answer.errorCode, answer.errorMessage, answer.status);
  else sendData(response, { id, isWaiting: !answer });
}
