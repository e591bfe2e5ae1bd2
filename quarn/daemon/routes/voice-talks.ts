import { recordOf } from '@/common/daemon/json.pure';
import { idOf, write } from '@/quarn/daemon/outbox/lasting';
import { readJsonBody } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { refuseAgent, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/**
 * Writes down what is spoken with the voice agent: the talk, its words, the tasks that come of it and its end. Nobody
 * repeats a word because the cloud was busy when it fell.
 */
export const handleVoiceTalks: RouteHandler = async (request, response, { method, segments, internal }) => {
  const [family, talk, list, ...more] = segments;
  if (family !== 'voice-talks' || more.length > 0) return false;
  const adds = method === 'POST' && (!talk || list === 'messages' || list === 'tasks');
  const changes = method === 'PATCH' && talk && !list;
  if (!adds && !changes) return false;
  if (!internal) return refuseAgent(response, 'write down what they said');
  if (await refuseUnreadableBody({ request, response })) return true;
  const body = await readJsonBody(request);
  const talks = '/v1/voice-conversations';
  const path = talks + upstreamPath(...segments.slice(1));
  const sent = write(`voice talk ${talk ?? ''}`, {
    path,
    absolute: true,
    method: adds ? 'POST' : 'PATCH',
    query: { project_id: recordOf(body).project_id },
    body,
    // The words of a talk are read with it.
    ...(talk && { list: talks + upstreamPath(talk) }),
  });
  const id = await idOf(sent);
  const answer = await sent.answer;
  if (answer && !answer.ok) sendError(response, answer.errorCode, answer.errorMessage, answer.status);
  else sendData(response, { id, isWaiting: !answer });
  return true;
};
