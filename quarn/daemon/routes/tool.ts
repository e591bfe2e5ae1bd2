/*
 * Lists the tools of the desktop's engine and runs one by name for an agent. The engine is looked
 * up anew at each request, so it may come and go: without one the list is empty and a call gets
 * 503. Otherwise `callTool` decides, and the reason it gives for a failure is turned into a code
 * and a status.
 */
import type { QuarnErrorCode } from '@/common/daemon/envelope';
import { bodyProblem, readFields } from '@/quarn/daemon/server/read-body';
import { Refusal, sendData, sendError, untilGone } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { callTool, listTools, type ToolAnswer } from '@/quarn/daemon/workbench/tool-calls';

type Reason = Extract<ToolAnswer, { ok: false }>['because'];

/**
 * Keyed by each reason a failed `ToolAnswer` can have, so a new reason doesn't compile until it
 * has an entry here.
 */
const ANSWERS: Readonly<Record<Reason, [code: QuarnErrorCode, status: number]>> = {
  refused: ['bad_request', 400],
  shut: ['bad_request', 404],
  not_allowed: ['awaiting_approval', 423],
  failed: ['internal', 500],
};

/** Everything agents can do on this computer beside their own tools: the screen, the browser, the clipboard and more. */
export const toolRoutes = routes({
  'GET /tool/list'({ response, daemon }) {
    const engine = daemon.desktop.toolEngine?.();
    sendData(response, engine ? listTools(engine) : []);
  },
  'POST /tool/:name': { answer: (call) => useTool(call, call.name) },
  // Refused in the words for any other name that no tool has.
  'POST /tool/list': (call) => useTool(call, 'list'),
});

async function useTool({ request, response, daemon, run }: Call, name: string): Promise<void> {
  const engine = daemon.desktop.toolEngine?.();
  if (!engine) {
    const message = "The local capability engine isn't available right now.";
    return sendError(response, 'not_connected', message, 503);
  }
  const params = await readFields(request);
  // A broken body such as `{"a":` has to end here, before its fields reach a tool.
  if (await bodyProblem(request)) {
    const message = 'The parameters must be one JSON object of at most 5 MB.';
    throw new Refusal(message);
  }
  // `gone` ties the call to its connection: when the agent hangs up, its pending question is
  // withdrawn and nothing runs.
  const caller = { engine, approvals: daemon.approvals, run, gone: untilGone(response) };
  const answer = await callTool(caller, name, params);
  if (answer.ok) return sendData(response, answer.data);
  const [code, status] = ANSWERS[answer.because];
  sendError(response, code, answer.message, status);
}
