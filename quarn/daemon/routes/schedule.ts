import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ScheduleAnswer } from '@/common/apps/schedule';
import { AppVariableValue } from '@/common/records/app-variable';
import { flag, maybe, number, record, text } from '@/common/records/schema';
import { readAppSoon, resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { soon } from '@/quarn/daemon/server/known-apps';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { buildSchedulePlan } from '@/quarn/daemon/workbench/schedule-plan';

/** When an app's job runs next, from the code on this computer: also before it was ever published. */
export const scheduleRoutes = routes({
  'GET /apps/:appId/schedule': answerPlan,
});

async function answerPlan(call: Call<'GET /apps/:appId/schedule'>): Promise<void> {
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

/** The cloud notes in the app's settings when it started the job on somebody's demand. */
const PublishedJob = record({
  projectId: text(),
  config: maybe(
    record({
      lastTriggeredByBrimlet: maybe(record({ at: text(), ok: flag(), status: number(), error: text() })),
    }),
  ),
});

/** All of it is secondary: what can't be read soon is left out, and the real schedule still shows. */
async function readCloudSide({ upstream, host, appId }: Call<'appId'>) {
  const app = await soon(upstream.call({ path: upstreamPath('apps', appId), reads: PublishedJob }));
  const owner = app?.data?.projectId ?? (await readAppSoon(upstream, appId)).data?.projectId;
  const projectId = owner ?? host.getDefaultProjectId();
  const path = projectId && upstreamPath('projects', projectId, 'env', 'CRON_SCHEDULE');
  const setting = path
    ? await soon(upstream.call({ path, query: { webAppId: appId }, reads: AppVariableValue }))
    : undefined;
  // A setting that isn't there is refused, too.
  const isWhole = (path ? [app, setting] : [app]).every((answer) => answer?.ok || answer?.status === 404);
  const lastRun = app?.data?.config?.lastTriggeredByBrimlet ?? null;
  return { configured: setting?.data?.value || null, lastRun, isWhole };
}
