/*
 * Passes requests about runs, artifacts and activity on to the cloud through `relay`, and work
 * that is sent back through `forwardChange`. Where a route's path differs from the cloud's, it is
 * rebuilt under `/project-subtasks`. Query parameters are picked by name, so one that isn't listed
 * doesn't travel on. Reads of artifacts also hand `artifactsNow` to the relay.
 */
import { artifactsNow } from '@/quarn/daemon/runs/artifacts-now';
import { pickQuery, relay, relayed, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { forwardChange, meantProject } from './task-changes';

/**
 * What agents did on the steps of a plan and what they made there, in each of their attempts, and the owner's way to send
 * work back. The cloud keeps all of it; a parameter that the caller left out is never filled in.
 */
export const subtaskTraceRoutes = routes({
  'GET /project-subtasks/:taskId/runs': relayed('runId'),
  'GET /project-subtasks/:taskId/artifacts': (call) =>
    relay(call, { query: pickQuery(call.query, 'runId'), told: artifactsNow }),
  'POST /project-subtasks/:taskId/reopen': (call) => forwardChange(call),

  'GET /project-tasks/:taskId/runs': (call) => relay(call, { path: pathOfTask(call, 'runs') }),
  'GET /project-tasks/:taskId/artifacts': (call) =>
    relay(call, {
      path: pathOfTask(call, 'artifacts'),
      query: pickQuery(call.query, 'scope'),
      told: artifactsNow,
    }),
  'GET /project-tasks/:taskId/activity': (call) =>
    relay(call, {
      path: pathOfTask(call, 'activity'),
      query: pickQuery(call.query, 'limit', 'afterSeq'),
    }),
  'POST /project-tasks/:taskId/send-back': (call) => forwardChange(call, pathOfTask(call, 'send-back')),
  'GET /project-artifacts': (call) =>
    relay(call, {
      path: '/project-subtasks/project/artifacts',
      query: { project: meantProject(call), ...pickQuery(call.query, 'project', 'limit') },
      told: artifactsNow,
    }),
  'GET /project-subtask-runs/:runId/steps': (call) => relay(call, { path: pathOfAttempt(call, 'steps') }),
  'GET /project-subtask-runs/:runId/artifacts': (call) =>
    relay(call, { path: pathOfAttempt(call, 'artifacts'), told: artifactsNow }),
  'PATCH /project-subtask-artifacts/:artifactId/promotion': promote,
});

/**
 * For `t1` and `runs` this gives `/project-subtasks/tasks/t1/runs`; the `tasks` segment keeps a
 * plan's id apart from that of a step. The table above may use it only inside its handlers, since
 * this constant isn't set yet while the table is built.
 */
const pathOfTask = ({ taskId }: Call<'taskId'>, part: string) =>
  `/project-subtasks${upstreamPath('tasks', taskId, part)}`;

/**
 * The same for one attempt, addressed by its run's id and not by its step's.
 */
const pathOfAttempt = ({ runId }: Call<'runId'>, part: string) =>
  `/project-subtasks${upstreamPath('runs', runId, part)}`;

async function promote(call: Call<'artifactId'>): Promise<void> {
  // Checked before anything is relayed, so the cloud never hears of a promotion that didn't come
  // from the app itself.
  if (!call.internal) {
    const message = 'What a task hands over is chosen in Brimlet. Add `--promote` when you record a result.';
    return sendError(call.response, 'out_of_scope', message, 403);
  }
  await relay(call, { path: `/project-subtasks${upstreamPath('artifacts', call.artifactId, 'promotion')}` });
}
