import type { ServerResponse } from 'node:http';
import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import { textOf } from '@/common/daemon/json.pure';
import { supportsStructuredRun } from '@/quarn/daemon/agents/agent-adapters';
import { fetchBusinessContext, fetchConnectedApps } from '@/quarn/daemon/context/business-context';
import { fetchResumableSession, fetchTaskHistory } from '@/quarn/daemon/context/task-history';
import type { Runner } from '@/quarn/daemon/context/who-runs.pure';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { makeAiAgentTaskSink } from '@/quarn/daemon/runs/ai-task-sink';
import { createJobRun, markJobStatus } from '@/quarn/daemon/runs/job-runs';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { passFolder, passScope, refuseAgent } from './record-scope';
import {
  existingFolder,
  folderForTurn,
  refuseTurn,
  startTurnUnder,
  stopTurnUnder,
  type ThreadTurn,
} from './turn-start';
import { teamOf, whoTakes } from './turn-team';

/**
 * An AI task of the account that an agent on this computer works on. The page makes the task, this route does it; what
 * follows in the same thread is a task of its own and goes on where the agent stopped.
 */
export const handleTasks: RouteHandler = async (request, response, context) => {
  const { method, segments, query } = context;
  const [family, taskId, area, action, more] = segments;
  if (family !== 'tasks' || !taskId || area !== 'run' || more) return false;
  const verb = `${method} ${action ?? ''}`.trim();
  if (verb !== 'GET' && verb !== 'POST' && verb !== 'POST stop') return false;
  if (!(await passScope(response, context, taskIn(context, taskId)))) return true;

  if (verb === 'POST') {
    if (!context.internal) return refuseAgent(response, 'start this work');
    return startTurnUnder(taskId, request, response, (body) => prepare(response, context, taskId, body));
  }
  if (verb === 'GET') {
    const supported = supportsStructuredRun(query.get('agent') || undefined);
    sendData(response, { active: isRunActive(taskId), supported });
  } else {
    sendData(response, { stopped: stopTurnUnder(taskId) });
  }
  return true;
};

const taskIn =
  ({ upstream }: RouteContext, taskId: string) =>
  () =>
    upstream.callAbsolute(`/v1${upstreamPath('ai-agent-tasks', taskId)}`);

async function prepare(
  response: ServerResponse,
  context: RouteContext,
  taskId: string,
  body: Record<string, unknown>,
): Promise<ThreadTurn | undefined> {
  const { upstream } = context;
  const prompt = textOf(body.prompt)?.trim();
  if (!prompt) return refuseTurn(response, 'empty_prompt');
  const asked = textOf(body.agentType);
  if (!supportsStructuredRun(asked)) return refuseTurn(response, 'unsupported');
  const thread = textOf(body.sessionTaskId) ?? taskId;
  // The thread's first task decides what the agent gets to know.
  if (thread !== taskId && !(await passScope(response, context, taskIn(context, thread)))) return undefined;

  const projectId = textOf(body.projectId);
  const named = textOf(body.cwd);
  if (!(await passFolder(response, context, named))) return undefined;
  const cwd = existingFolder(response, await folderForTurn(context, { cwd: named, projectId }));
  if (!cwd) return undefined;
  const turn = {
    taskId,
    agentType: toRoleAgent(asked),
    prompt,
    projectId,
    cwd,
    autonomy: textOf(body.autonomy),
    origin: textOf(body.origin),
  };
  return turnInThread(thread, turn, async () => {
    const choosing = chooseRunner(context, asked, body);
    const session = async () =>
      textOf(body.resumeSessionId) ??
      fetchResumableSession(upstream, thread, toRoleAgent(asked ?? (await choosing).agentType));
    const [runner, resumeSessionId, taskHistory, businessContext, connectedApps] = await Promise.all([
      choosing,
      session(),
      fetchTaskHistory(upstream, thread, taskId),
      fetchBusinessContext(upstream, projectId),
      fetchConnectedApps(upstream, projectId),
    ]);
    return { ...runner, resumeSessionId, businessContext, connectedApps, taskHistory };
  });
}

/** `gather` finds what the turn needs besides, once those before it are over. */
export function turnInThread(
  thread: string,
  turn: RunTurnOpts & { taskId: string },
  gather: () => Promise<Partial<RunTurnOpts>>,
): ThreadTurn {
  const { taskId, projectId, cwd } = turn;
  const sink = makeAiAgentTaskSink({ taskId, sessionTaskId: thread });
  return {
    thread,
    gather: async () => ({ ...turn, ...(await gather()), sink }),
    wait() {
      // If the app ends before it begins, the next start tells that in the task.
      const job = createJobRun({ runKey: taskId, taskId, projectId, cwd, optsSnapshot: turn });
      return () => {
        void markJobStatus(job, taskId, 'interrupted', 'Stopped by the owner.');
        void sink.onRunEnd?.('cancelled');
      };
    },
  };
}

/** A task names its agent. Where that isn't here the turn says so, in the task. */
async function chooseRunner(
  { upstream }: RouteContext,
  agentType: string | undefined,
  { model, effort }: Record<string, unknown>,
): Promise<Runner> {
  const wanted = { agentType, model: textOf(model), effort: textOf(effort) };
  const who = await whoTakes(await teamOf(upstream), wanted);
  return who.ok ? who.runner : { agentType: toRoleAgent(agentType) };
}
