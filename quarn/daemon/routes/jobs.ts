import { anyText, isRecord, textOf } from '@/common/daemon/json.pure';
import { AiAgentTask } from '@/common/records/ai-agent-task';
import type { JobRun } from '@/common/records/job-run';
import type { Runner } from '@/quarn/daemon/context/who-runs.pure';
import { getJobRun, listJobRuns } from '@/quarn/daemon/runs/job-runs';
import type { RunTurnOpts, TurnSnapshot } from '@/quarn/daemon/runs/turn-options';
import { ownRows } from '@/quarn/daemon/server/record-scope';
import { sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { goesOnFrom, readTalk } from './conversation-turn';
import { turnInThread } from './tasks';
import { existingFolder, startOnce, type ThreadTurn } from './turn-start';
import { teamOf, whoTakes } from './turn-team';

/** What ran on the user's computers, also before a restart, and another try at it. */
export const jobRoutes = routes({
  'GET /jobs': async (call) =>
    sendData(call.response, { jobs: ownRows(call, await listJobRuns(call.upstream)).map(asShown) }),
  async 'GET /jobs/:jobId'(call) {
    sendData(call.response, asShown(await findJob(call)));
  },
  async 'POST /jobs/:jobId/retry'(call) {
    await retry(call, await findJob(call));
  },
});

async function findJob({ upstream, jobId }: Call<'jobId'>): Promise<JobRun> {
  const job = await getJobRun(upstream, jobId);
  if (job) return job;
  throw new Refusal(`No job run with id "${jobId}".`, 404);
}

/** Whoever asks gets the options as JSON. */
const asShown = (job: JobRun) => ({
  ...job,
  optsSnapshot: job.optsSnapshot ? JSON.stringify(job.optsSnapshot) : null,
});

async function retry(call: Call<'POST /jobs/:jobId/retry'>, job: JobRun): Promise<void> {
  const { response, upstream } = call;
  const { id, runKey, status } = job;
  const isOpen = status === 'running' || status === 'queued';
  const body = await sentFields(call);
  const agentType = textOf(body.agentType);
  const chosen = agentType && { agentType, model: anyText(body.model), effort: anyText(body.effort) };
  const start = isOpen
    ? 'busy'
    : await startOnce(call.daemon, runKey, async () => {
        const opts = optionsOf(job);
        // The folder of a job from another computer isn't here.
        if (opts.cwd) existingFolder(opts.cwd);
        // The team holds keys of the owner's, so it was never stored; and it may have changed.
        const team = await teamOf(upstream, opts.projectId);
        const who = await whoTakes(team, opts.role || !chosen ? opts : { ...opts, ...chosen });
        if (!who.ok) throw new Refusal(who.message, 409);
        const turn = { ...opts, isAgain: true };
        const runner = { ...who.runner, roles: team.roles };
        return opts.conversationId ? inConversation(call, turn, runner) : forTask(call, turn, runner);
      });
  if (start === 'busy') {
    throw new Refusal(`Job ${id} is already ${isOpen ? status : 'running'} — nothing to retry.`, 409);
  }
  if (start === 'started') sendData(response, { retried: true, jobId: id, runKey }, 202);
}

type TeamRunner = Runner & Pick<RunTurnOpts, 'roles'>;

/** Another try in a conversation, from where that is now: the stored options are older than what was done since. */
async function inConversation(
  { upstream }: Call,
  turn: TurnSnapshot,
  runner: TeamRunner,
): Promise<RunTurnOpts> {
  const said = await readTalk(upstream, turn.conversationId ?? '');
  const again = { ...turn, ...runner };
  return { ...again, ...goesOnFrom(said, again) };
}

/** Another try at an AI task, in its thread: the task's own record says which that is. */
async function forTask(call: Call, turn: TurnSnapshot, runner: TeamRunner): Promise<ThreadTurn | undefined> {
  const taskId = turn.taskId!;
  const task = await call.upstream.callAbsolute(`/v1${upstreamPath('ai-agent-tasks', taskId)}`, {
    reads: AiAgentTask,
  });
  if (task.ok) {
    const thread = task.data.primary_task_id ?? taskId;
    return turnInThread(call, thread, { ...turn, taskId }, { choose: async () => runner });
  }
  relayUpstream(call.response, task);
  return undefined;
}

/** What the turn was started with. */
function optionsOf({ id, optsSnapshot: stored }: JobRun): TurnSnapshot {
  if (!stored) throw new Refusal(`Job ${id} has no stored options to retry from.`);
  if (!isRecord(stored)) throw new Refusal(`Job ${id}'s stored options are corrupt.`, 500, 'internal');
  const opts = stored as unknown as TurnSnapshot;
  if (opts.conversationId || opts.taskId) return opts;
  throw new Refusal(`Job ${id}'s stored options have neither a conversationId nor a taskId to run against.`);
}
