import type { ServerResponse } from 'node:http';
import { isRecord } from '@/common/daemon/json.pure';
import type { JobRun } from '@/common/records/job-run';
import { getJobRun, listJobRuns } from '@/quarn/daemon/runs/job-runs';
import type { TurnSnapshot } from '@/quarn/daemon/runs/turn-options';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import { anyone, guarded } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { ownRows, passScope } from './record-scope';
import { existingFolder, startOnce } from './turn-start';
import { teamOf, whoTakes } from './turn-team';

/** What ran on the user's computers, also before a restart, and another try at it. */
export const jobRoutes = guarded(anyone, {
  'GET /jobs': async (call) =>
    sendData(call.response, { jobs: ownRows(call, await listJobRuns()).map(asShown) }),
  async 'GET /jobs/:jobId'(call) {
    const job = await findJob(call);
    if (job) sendData(call.response, asShown(job));
  },
  async 'POST /jobs/:jobId/retry'(call) {
    const job = await findJob(call);
    if (job) await retry(call, job);
  },
});

/** When it gives nothing, the request has been answered. */
async function findJob(call: Call<'jobId'>): Promise<JobRun | undefined> {
  const { response, jobId } = call;
  const job = await getJobRun(jobId);
  if (!job) sendError(response, 'bad_request', `No job run with id "${jobId}".`, 404);
  return job && (await passScope(call, job.projectId)) ? job : undefined;
}

/** Whoever asks gets the options as JSON. */
const asShown = (job: JobRun) => ({
  ...job,
  optsSnapshot: job.optsSnapshot ? JSON.stringify(job.optsSnapshot) : null,
});

async function retry({ response, upstream }: Call, job: JobRun): Promise<void> {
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
        if (who.ok) return { ...opts, ...who.runner, roles: team.roles };
        sendError(response, 'bad_request', who.message, 409);
        return undefined;
      });
  if (start === 'started') sendData(response, { retried: true, jobId: id, runKey }, 202);
  if (start === 'busy') {
    const message = `Job ${id} is already ${isOpen ? status : 'running'} — nothing to retry.`;
    sendError(response, 'bad_request', message, 409);
  }
}

/** What the turn was started with; nothing when that can't be run again, which has then been answered. */
function readOptions(
  response: ServerResponse,
  id: string,
  stored: JobRun['optsSnapshot'],
): TurnSnapshot | undefined {
  const opts = isRecord(stored) ? (stored as unknown as TurnSnapshot) : undefined;
  if (opts?.conversationId) return opts;
  if (!stored) sendError(response, 'bad_request', `Job ${id} has no stored options to retry from.`);
  else if (!opts) sendError(response, 'internal', `Job ${id}'s stored options are corrupt.`, 500);
  else if (opts.taskId) {
    const message =
      "Retry isn't wired up yet for task-backed runs (Computer-mode local-agent tasks). Conversation-backed runs can " +
      "be retried; this job's stored options have no conversationId to resume into.";
    sendError(response, 'not_implemented', message, 501);
  } else {
    const message = `Job ${id}'s stored options have neither a conversationId nor a taskId to run against.`;
    sendError(response, 'bad_request', message);
  }
  return undefined;
}
