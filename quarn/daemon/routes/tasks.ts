import type { ServerResponse } from 'node:http';
import { textOf } from '@/common/daemon/json.pure';
import { supportsStructuredRun } from '@/quarn/daemon/agents/agent-adapters';
import { fetchBusinessContext, fetchConnectedApps } from '@/quarn/daemon/context/business-context';
import { fetchResumableSession, fetchTaskHistory } from '@/quarn/daemon/context/task-history';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { makeAiAgentTaskSink } from '@/quarn/daemon/runs/ai-task-sink';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { passScope } from './record-scope';
import { existingFolder, folderForTurn, refuseTurn, startTurnUnder, stopTurnUnder } from './turn-start';
import { teamOf } from './turn-team';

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
): Promise<RunTurnOpts | undefined> {
  const { upstream } = context;
  const prompt = textOf(body.prompt)?.trim();
  if (!prompt) return refuseTurn(response, 'empty_prompt');
  const agentType = textOf(body.agentType) ?? 'claude_code';
  if (!supportsStructuredRun(agentType)) return refuseTurn(response, 'unsupported');
  const thread = textOf(body.sessionTaskId) ?? taskId;
  // The thread's first task decides what the agent gets to know.
  if (thread !== taskId && !(await passScope(response, context, taskIn(context, thread)))) return undefined;

  const projectId = textOf(body.projectId);
  const session = textOf(body.resumeSessionId) ?? fetchResumableSession(upstream, thread, agentType);
  const [team, resumeSessionId, taskHistory, businessContext, connectedApps, folder] = await Promise.all([
    teamOf(upstream),
    session,
    fetchTaskHistory(upstream, thread, taskId),
    fetchBusinessContext(upstream, projectId),
    fetchConnectedApps(upstream, projectId),
    folderForTurn(context, { cwd: textOf(body.cwd), projectId }),
  ]);
  const cwd = existingFolder(response, folder);
  if (!cwd) return undefined;

  const backup = team?.backupAgent;
  return {
    taskId,
    sink: makeAiAgentTaskSink({ taskId, sessionTaskId: thread }),
    prompt,
    projectId,
    cwd,
    autonomy: textOf(body.autonomy),
    origin: textOf(body.origin),
    agentType,
    backupAgentType: backup && backup !== agentType ? backup : undefined,
    model: textOf(body.model),
    effort: textOf(body.effort),
    resumeSessionId,
    mainAgentConfig: team?.mainAgentConfig,
    backupAgentConfig: team?.backupAgentConfig,
    businessContext,
    connectedApps,
    taskHistory,
  };
}
