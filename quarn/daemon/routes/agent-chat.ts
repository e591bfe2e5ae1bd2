import { firstText } from '@/common/daemon/json.pure';
import { readFields } from '@/quarn/daemon/server/read-body';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { lookAtAgentApp, resolveAgentTarget, sendAgentMessage } from '@/quarn/daemon/workbench/agent-chat';
import { publishedAddress } from '@/quarn/daemon/workbench/eve-contract';

const NOWHERE = "This agent isn't running here and hasn't been published";

/** An owner tries out their own agent. What goes wrong with the agent is an answer, and never a broken page. */
export const agentChatRoutes = routes({
  'GET /agent-chat/health': answerHealth,
  'POST /agent-chat': answerMessage,
});

async function answerHealth(call: Call<'GET /agent-chat/health'>): Promise<void> {
  const { response, query } = call;
  const appId = firstText(query.get('webAppId'));
  if (!appId) throw new Refusal('webAppId is required.');
  const target = await findAgent(call, appId);
  const health = target ? await lookAtAgentApp(target) : { ok: false, message: `${NOWHERE}.` };
  sendData(response, { target, health });
}

async function answerMessage(call: Call<'POST /agent-chat'>): Promise<void> {
  const { request, response } = call;
  const fields = await readFields(request);
  const [appId, message] = [firstText(fields.webAppId), firstText(fields.message)];
  if (!appId || !message) throw new Refusal('webAppId and message are required.');
  const target = await findAgent(call, appId);
  if (!target) throw new Refusal(`${NOWHERE} — run it first.`, 409);
  sendData(response, { ...(await sendAgentMessage(target, message)), where: target.where });
}

/** The test site before the live one: talking to customers' own agent by accident is worse than saying nothing. */
const findAgent = ({ upstream }: Call, appId: string) =>
  resolveAgentTarget(appId, () => publishedAddress(upstream, appId, 'preview'));
