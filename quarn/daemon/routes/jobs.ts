import type { ServerResponse } from 'node:http';
import { isRecord } from '@/common/daemon/json.pure';
import type { JobRun } from '@/common/records/job-run';
import type { AiAgentTask } from '@/common/tasks/ai-agent-task';
import { getJobRun, listJobRuns } from '@/quarn/daemon/runs/job-runs';
import type { RunTurnOpts, TurnSnapshot } from '@/quarn/daemon/runs/turn-options';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import type { Upstream } from '@/quarn/daemon/server/upstream';
import { ownRows, passScope } from './record-scope';
import { turnInThread } from './tasks';
import { existingFolder, startOnce, type ThreadTurn } from './turn-start';
import { teamOf, whoTakes } from './turn-team';

/** What ran on the user's computers, also before a restart, and another try at it. */
export const handleJobs: RouteHandler = async (_, response, context) => {
  const { method, segments } = context;
  const [family, id, action, ...rest] = segments;
  if (family !== 'jobs' || rest.length > 0) return false;
  const isRead = method === 'GET' && !action;
  if (!isRead && !(method === 'POST' && id && action === 'retry')) return false;
  if (!id) {
    sendData(response, { jobs: ownRows(context, await listJobRuns()).map(asShown) });
    return true;
  }

  const job = await getJobRun(id);
  if (!job) {
    sendError(response, 'bad_request', `No job run with id "${id}".`, 404);
    return true;
  }
  if (!(await passScope(response, context, job.projectId))) return true;
  if (isRead) sendData(response, asShown(job));
  else await retry(response, context, job);
  return true;
};

/** Whoever asks gets the options as JSON. */
const asShown = (job: JobRun) => ({
  ...job,
  optsSnapshot: job.optsSnapshot ? JSON.stringify(job.optsSnapshot) : null,
});

async function retry(response: ServerResponse, { upstream }: RouteContext, job: JobRun): Promise<void> {
  const { id, runKey, status, optsSnapshot } = job;
  const isOpen = status === 'running' || status === 'queued';
  const start = isOpen
    ? 'busy'
    : await startOnce(runKey, async () => {
        const opts = readOptions(response, id, optsSnapshot);
        // The folder of a job from another computer isn't here.
        if (!opts || (opts.cwd && !existingFolder(response, opts.cwd))) return undefined;
        // The team holds keys of the owner's, so it was never stored; and it may have changed.
        const team = await teamOf(upstream, opts.projectId);
        const who = await whoTakes(team, opts);
        if (!who.ok) {
          sendError(response, 'bad_request', who.message, 409);
          return undefined;
        }
        const turn = { ...opts, ...who.runner, roles: team.roles };
        return opts.conversationId ? turn : forTask(response, upstream, turn);
      });
  if (start === 'started') sendData(response, { retried: true, jobId: id, runKey }, 202);
  if (start === 'busy') {
    const message = `Job ${id} is already ${isOpen ? status : 'running'} — nothing to retry.`;
    sendError(response, 'bad_request', message, 409);
  }
}

/** Another try at an AI task, in its thread: the task's own record says which that is. */
async function forTask(
  response: ServerResponse,
  upstream: Upstream,
  turn: RunTurnOpts,
): Promise<ThreadTurn | undefined> {
  const taskId = turn.taskId!;
  const task = await upstream.callAbsolute<AiAgentTask>(`/v1${upstreamPath('ai-agent-tasks', taskId)}`);
  if (task.ok && task.data) {
    return turnInThread(task.data.primary_task_id ?? taskId, { ...turn, taskId }, async () => ({}));
  }
  relayUpstream(response, task);
  return undefined;
}

/** What the turn was started with; nothing when that can't be run again, which has then been answered. */
function readOptions(
  response: ServerResponse,
  id: string,
  stored: JobRun['optsSnapshot'],
): TurnSnapshot | undefined {
  const opts = isRecord(stored) ? (stored as unknown as TurnSnapshot) : undefined;
  if (opts?.conversationId || opts?.taskId) return opts;
  if (!stored) sendError(response, 'bad_request', `Job ${id} has no stored options to retry from.`);
  else if (!opts) sendError(response, 'internal', `Job ${id}'s stored options are corrupt.`, 500);
  else {
    const message = `Job ${id}'s stored options have neither a conversationId nor a taskId to run against.`;
    sendError(response, 'bad_request', message);
  }
  return undefined;
}
