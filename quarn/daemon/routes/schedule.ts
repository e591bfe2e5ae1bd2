import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LastRun, ScheduleAnswer } from '@/common/apps/schedule';
import { firstText, isRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { AppRecord } from '@/common/records/app';
import { readAs } from '@/common/records/schema';
import { readAppSoon, resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { soon } from '@/quarn/daemon/server/known-apps';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData } from '@/quarn/daemon/server/respond';
import { guarded } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { buildSchedulePlan } from '@/quarn/daemon/workbench/schedule-plan';
import { passAppHere } from './apps';

/** When an app's job runs next, from the code on this computer: also before it was ever published. */
export const scheduleRoutes = guarded(passAppHere, {
  'GET /apps/:appId/schedule': answerPlan,
});

async function answerPlan(call: Call<'appId'>): Promise<void> {
  const { response, appId } = call;
  const [folder, { configured, lastRun, isWhole }] = await Promise.all([
    resolveAppFolder(call, appId),
    readCloudSide(call),
  ]);
  const vercelJson = folder ? await readFile(join(folder, 'vercel.json'), 'utf8').catch(() => null) : null;
  const plan = buildSchedulePlan({ vercelJson, configured, now: new Date(), hasFolder: Boolean(folder) });
  const notes = isWhole ? plan.notes : [...plan.notes, PARTIAL];
  const answer: ScheduleAnswer = { appId, folder: folder ?? null, lastRun, ...plan, notes };
  sendData(response, answer);
}

const PARTIAL =
  'The cloud can’t be asked right now, so a schedule or a run that only it knows of may be missing here.';

/** All of it is secondary: what can't be read soon is left out, and the real schedule still shows. */
async function readCloudSide({ upstream, host, appId }: Call<'appId'>) {
  const app = await readAppSoon(upstream, appId);
  const projectId = readAs(AppRecord, app.data)?.projectId ?? host.getDefaultProjectId();
  const path = projectId && upstreamPath('projects', projectId, 'env', 'CRON_SCHEDULE');
  const setting = path ? await soon(upstream.call({ path, query: { webAppId: appId } })) : undefined;
  const configured = setting?.ok ? (firstText(recordOf(setting.data).value) ?? null) : null;
  // A setting that isn't there is refused, too.
  const isWhole = [app, setting].every((answer) => !answer || answer.ok || answer.status === 404);
  return { configured, lastRun: app.ok ? lastRunOf(app.data) : null, isWhole };
}

/** The cloud notes it when it starts the job on somebody's demand. */
function lastRunOf(app: unknown): LastRun | null {
  const run = recordOf(recordOf(app).config).lastTriggeredByBrimlet;
  if (!isRecord(run)) return null;
  return {
    at: textOf(run.at) ?? null,
    ok: run.ok === true,
    status: typeof run.status === 'number' ? run.status : null,
    error: textOf(run.error) ?? null,
  };
}
