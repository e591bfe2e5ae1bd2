import { isRecord } from '@/common/daemon/json.pure';
import { answerAsk, cancelAsk, getAsk, listAsks, toAiRequestShape } from '@/quarn/daemon/runs/agent-asks';
import { readJsonBody } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { ownRows, passScope, refuseAgent } from './record-scope';

/** The questions that agents on this computer wait with, found by where they were asked. */
export const handleAsks: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  const [family, askId, action, ...rest] = segments;
  if (family !== 'asks' || rest.length > 0) return false;

  if (method === 'GET' && !askId) {
    const taskId = query.get('taskId');
    const conversationId = query.get('conversationId');
    const projectChannelId = query.get('channelId') || query.get('projectChannelId');
    if (taskId || conversationId || projectChannelId) {
      const asks = ownRows(context, listAsks({ taskId, conversationId, projectChannelId }));
      sendData(response, { asks: asks.map(toAiRequestShape) });
    } else {
      sendError(response, 'bad_request', 'Pass taskId, conversationId or channelId.');
    }
    return true;
  }
  if (method !== 'POST' || !askId || (action !== 'respond' && action !== 'cancel')) return false;
  if (!(await passScope(response, context, getAsk(askId)?.projectId))) return true;
  // Agents wait here for the owner's word. What comes through the socket can be anybody's.
  if (!context.internal) return refuseAgent(response, 'answer this question');
  if (action === 'cancel') {
    sendData(response, { cancelled: cancelAsk(askId) });
    return true;
  }
  // A broken body is no answer: the agent would go on with whatever that reads as.
  if (await refuseUnreadableBody(request, response)) return true;
  const body = await readJsonBody(request);
  const answer = isRecord(body) ? (body.response ?? body) : body;
  sendData(response, { answered: answerAsk(askId, answer) });
  return true;
};
