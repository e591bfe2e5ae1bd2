import type { QuarnErrorCode } from '@/common/daemon/envelope';
import { daemonPorts } from '@/quarn/daemon/server/ports';
import { bodyProblem, readFields } from '@/quarn/daemon/server/read-body';
import { sendData, sendError, untilGone } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { callTool, listTools, type ToolAnswer } from '@/quarn/daemon/workbench/tool-calls';

type Refusal = Extract<ToolAnswer, { ok: false }>['because'];

const ANSWERS: Readonly<Record<Refusal, [code: QuarnErrorCode, status: number]>> = {
  refused: ['bad_request', 400],
  shut: ['bad_request', 404],
  not_allowed: ['awaiting_approval', 423],
  failed: ['internal', 500],
};

/** Everything agents can do on this computer beside their own tools: the screen, the browser, the clipboard and more. */
export const handleTool: RouteHandler = async (request, response, { segments, method, run }) => {
  const [family, name] = segments;
  if (family !== 'tool' || !name) return false;
  const engine = daemonPorts().toolEngine?.();
  if (method === 'GET' && name === 'list') {
    sendData(response, engine ? listTools(engine) : []);
    return true;
  }
  if (method !== 'POST') return false;
  if (!engine) {
    sendError(response, 'not_connected', "The local capability engine isn't available right now.", 503);
    return true;
  }
  const params = await readFields(request);
  if (await bodyProblem(request)) {
    sendError(response, 'bad_request', 'The parameters must be one JSON object of at most 5 MB.');
    return true;
  }
  const answer = await callTool(engine, name, params, run, untilGone(response));
  if (answer.ok) sendData(response, answer.data);
  else sendError(response, ANSWERS[answer.because][0], answer.message, ANSWERS[answer.because][1]);
  return true;
};
