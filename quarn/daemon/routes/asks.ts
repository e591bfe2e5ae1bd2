import { isRecord } from '@/common/daemon/json.pure';
import { MessageMention } from '@/common/records/mention';
import { listOf, readAs } from '@/common/records/schema';
import { leaveRequest } from '@/quarn/daemon/console/written-questions';
import { answerAsk, cancelAsk, listAsks, toAiRequestShape } from '@/quarn/daemon/runs/agent-asks';
import { ownRows } from '@/quarn/daemon/server/record-scope';
import { sentBody } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** The questions that agents on this computer wait with, found by where they were asked. */
export const askRoutes = routes({
  'GET /asks': listOpen,
  // Agents wait here for the owner's word. What comes through the socket can be anybody's.
  'POST /asks/:askId/respond': { ownerOnly: 'answer this question', answer: respond },
  'POST /asks/:askId/cancel': {
    ownerOnly: 'answer this question',
    answer: ({ response, askId }) =>
      sendData(response, { cancelled: cancelAsk(askId) || leaveRequest(askId) }),
  },
});

function listOpen(call: Call<'GET /asks'>) {
  const { response, query } = call;
  const taskId = query.get('taskId');
  const conversationId = query.get('conversationId');
  const projectChannelId = query.get('channelId') || query.get('projectChannelId');
  if (!taskId && !conversationId && !projectChannelId) {
    throw new Refusal('Pass taskId, conversationId or channelId.');
  }
  const asks = ownRows(call, listAsks({ taskId, conversationId, projectChannelId }));
  sendData(response, { asks: asks.map(toAiRequestShape) });
}

async function respond(call: Call<'POST /asks/:askId/respond'>): Promise<void> {
  const { response, askId } = call;
  // A broken body is no answer: the agent would go on with whatever that reads as.
  const body = await sentBody(call);
  const answer = isRecord(body) ? (body.response ?? body) : body;
  const mentions = isRecord(body) ? readAs(listOf(MessageMention), body.mentions) : undefined;
  sendData(response, { answered: answerAsk(askId, answer, mentions) });
}
