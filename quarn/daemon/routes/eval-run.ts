import type { EvalRun } from '@/common/apps/agent-shape';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { evalRunStatus, startEvalRun, stopEvalRun } from '@/quarn/daemon/workbench/eval-runs';
import { passAppHere } from './apps';

const NO_FOLDER = 'This app has no folder on this computer yet — link one before running its evals.';

/** The evals of an agent app: started, asked about while they run, and stopped. */
export const handleEvalRun: RouteHandler = async (_request, response, context) => {
  const { method, segments } = context;
  const [family, appId = '', ...rest] = segments;
  if (family !== 'apps' || rest.join('/') !== 'evals/run') return false;
  if (!['GET', 'POST', 'DELETE'].includes(method)) return false;
  if (!(await passAppHere({ ...context, appId }))) return true;

  if (method === 'GET') {
    const idle: EvalRun = { appId, running: false, output: '', exitCode: null, startedAt: 0 };
    sendData(response, evalRunStatus(appId) ?? idle);
  } else if (method === 'DELETE') {
    sendData(response, { stopped: stopEvalRun(appId) });
  } else {
    const folder = await resolveAppFolder(context, appId);
    const started = folder ? await startEvalRun(appId, folder) : { ok: false as const, error: NO_FOLDER };
    if (started.ok) sendData(response, started.run);
    else sendError(response, 'bad_request', started.error, folder ? 409 : 400);
  }
  return true;
};
