/*
 * Starts, reports on and stops the eval run of an app. No state is kept here: `eval-runs` is asked
 * by app id each time, and only starting needs the app's folder on this computer.
 */
import type { EvalRun } from '@/common/apps/agent-shape';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import { evalRunStatus, startEvalRun, stopEvalRun } from '@/quarn/daemon/workbench/eval-runs';

const NO_FOLDER = 'This app has no folder on this computer yet — link one before running its evals.';

/** The evals of an agent app: started, asked about while they run, and stopped. */
export const evalRunRoutes = routes({
  'GET /apps/:appId/evals/run'({ response, appId }) {
    // With no run to report, the caller gets this one instead of an error, so whoever polls reads
    // a single shape.
    const idle: EvalRun = { appId, running: false, output: '', exitCode: null, startedAt: 0 };
    sendData(response, evalRunStatus(appId) ?? idle);
  },
  async 'POST /apps/:appId/evals/run'(call) {
    const folder = await resolveAppFolder(call, call.appId);
    if (!folder) throw new Refusal(NO_FOLDER);
    const started = await startEvalRun(call.appId, folder);
    // A start that is turned down comes back as a value, not as an exception.
    if (!started.ok) throw new Refusal(started.error, 409);
    sendData(call.response, started.run);
  },
  'DELETE /apps/:appId/evals/run': ({ response, appId }) =>
    sendData(response, { stopped: stopEvalRun(appId) }),
});
