import { firstText } from '@/common/daemon/json.pure';
import { readFields } from '@/quarn/daemon/server/read-body';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import {
  type AgentHealth,
  checkAgentHealth,
  resolveAgentTarget,
  sendAgentMessage,
} from '@/quarn/daemon/workbench/agent-chat';
import { publishedAddress } from '@/quarn/daemon/workbench/eve-contract';
import { passAppHere } from './apps';

const NOWHERE = "This agent isn't running here and hasn't been published";

/** An owner tries out their own agent. What goes wrong with the agent is an answer, and never a broken page. */
export const handleAgentChat: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  if (segments[0] !== 'agent-chat') return false;
  const call = [method, ...segments.slice(1)].join(' ');
  if (call !== 'GET health' && call !== 'POST') return false;

  const fields = method === 'GET' ? { webAppId: query.get('webAppId') } : await readFields(request);
  const [webAppId, message] = [firstText(fields.webAppId), firstText(fields.message)];
  if (!webAppId || (method === 'POST' && !message)) {
    const missing = method === 'GET' ? 'webAppId is required.' : 'webAppId and message are required.';
    sendError(response, 'bad_request', missing);
    return true;
  }
  if (!(await passAppHere(response, context, webAppId))) return true;

  const target = await findAgent(context, webAppId);
  if (!message) {
    const health: AgentHealth = target
      ? await checkAgentHealth(target)
      : { ok: false, message: `${NOWHERE}.` };
    sendData(response, { target, health });
  } else if (!target) {
    sendError(response, 'bad_request', `${NOWHERE} — run it first.`, 409);
  } else {
    sendData(response, { ...(await sendAgentMessage(target, message)), where: target.where });
  }
  return true;
};

/** The test site before the live one: talking to customers' own agent by accident is worse than saying nothing. */
const findAgent = ({ upstream }: RouteContext, webAppId: string) =>
  resolveAgentTarget(webAppId, () => publishedAddress(upstream, webAppId, 'preview'));
