/*
 * Serves the building and release of desktop installers. A build starts from the app's folder on
 * this computer, with signing values out of its environment files, and is answered with a job id
 * at once; looking at it, cancelling and publishing find the job again by that id. Build events
 * also go to the cloud through the daemon's outbox, while publishing records its own progress as
 * an activity.
 */
import type { DesktopBuildJob } from '@/common/apps/builds';
import { messageOf } from '@/common/text/error-message.pure';
import { readAppEnv } from '@/quarn/daemon/apps/env-file';
import { projectOfApp, resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import {
  cancelDesktopBuild,
  currentTarget,
  DESKTOP_TARGETS,
  type DesktopDeployEvent,
  getDesktopBuild,
  listDesktopBuildsForApp,
  SIGNING_KEYS,
  type Signing,
  startDesktopBuild,
  targetUnavailableReason,
} from '@/quarn/daemon/builds/desktop-build';
import { publishDesktopBuild, releaseState } from '@/quarn/daemon/builds/desktop-release';
import { writeToCloud } from '@/quarn/daemon/cloud/lasting';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** Installers of a desktop app: what can be built here, the builds, and their release. */
export const desktopRoutes = routes({
  'GET /apps/:appId/desktop/targets': answerTargets,
  'GET /apps/:appId/desktop/builds': ({ response, appId }) =>
    sendData(response, { builds: listDesktopBuildsForApp(appId) }),
  'POST /apps/:appId/desktop/build': build,
  'GET /apps/:appId/desktop/build/:jobId': (call) => sendData(call.response, jobIn(call)),
  'POST /apps/:appId/desktop/build/:jobId/cancel': (call) =>
    sendData(call.response, { cancelled: cancelDesktopBuild(jobIn(call).id) }),
  'POST /apps/:appId/desktop/build/:jobId/publish': publish,
});

/**
 * Hands back a job or ends the request with a 404, so the routes that use it need no check of
 * their own.
 */
function jobIn({ appId, jobId }: Call<'appId' | 'jobId'>): DesktopBuildJob {
  const job = getDesktopBuild(appId, jobId);
  if (job) return job;
  throw new Refusal('No such build.', 404);
}

async function answerTargets(call: Call<'GET /apps/:appId/desktop/targets'>): Promise<void> {
  const { response, daemon, appId } = call;
  const cwd = await resolveAppFolder(call, appId);
  // Without a folder the question is still answered: the targets are listed, no signing is
  // reported and linked is false.
  const signing = cwd ? readSigning(cwd) : {};
  sendData(response, {
    current: currentTarget(),
    targets: await Promise.all(
      DESKTOP_TARGETS.map(async (target) => {
        // The reason decides: null means that the target can be built here, and any text says why
        // it can't.
        const reason = targetUnavailableReason(target);
        return { target, available: reason === null, reason, ...(await releaseState(daemon, appId, target)) };
      }),
    ),
    signing: {
      mac: Boolean(signing.CSC_LINK && signing.CSC_KEY_PASSWORD),
      macNotarize: Boolean(signing.APPLE_ID && signing.APPLE_APP_SPECIFIC_PASSWORD && signing.APPLE_TEAM_ID),
      win: Boolean(signing.WIN_CSC_LINK && signing.WIN_CSC_KEY_PASSWORD),
    },
    linked: Boolean(cwd),
  });
}

/** The owner's certificates stand in the app's own environment files, and go from there to the packager alone. */
function readSigning(cwd: string): Signing {
  // If a key occurs more than once, its last value counts, as a later entry replaces an earlier
  // one in the map.
  const values = new Map(readAppEnv(cwd).map(({ key, value }) => [key, value.trim()]));
  // Keys that are missing or blank are left out entirely, so a value of spaces alone counts as not
  // set.
  return Object.fromEntries(SIGNING_KEYS.flatMap((key) => (values.get(key) ? [[key, values.get(key)]] : [])));
}

async function build(call: Call<'POST /apps/:appId/desktop/build'>): Promise<void> {
  const { response, appId } = call;
  const { target: named } = await sentFields(call);
  const target = DESKTOP_TARGETS.find((one) => one === named);
  // Leaving the target out is allowed and passes undefined on to the start of the build. Only a
  // name that matches no target is refused.
  if (named && !target) throw new Refusal('target must be mac, win or linux');
  const cwd = await resolveAppFolder(call, appId);
  if (!cwd) {
    const why = 'This app has no folder on this computer yet — link one so the build has code to package.';
    throw new Refusal(why, 404);
  }
  // The project is looked up before the build starts, so the listener is complete when the first
  // event arrives.
  const onEvent = mirrorFor(call, await projectOfApp(call, appId));
  const started = await startDesktopBuild({ appId, cwd, target, signing: readSigning(cwd), onEvent });
  if (!started.ok) throw new Refusal(started.error);
  sendData(response, { jobId: started.job.id, status: started.job.status });
}

async function publish(call: Call<'POST /apps/:appId/desktop/build/:jobId/publish'>): Promise<void> {
  const { response, daemon, appId } = call;
  const job = jobIn(call);
  const projectId = await projectOfApp(call, appId);
  const startedAt = new Date().toISOString();
  // The id and the start time are the same for each call, so running, succeeded and failed all
  // describe one publishing. Extra fields come last.
  const record = (status: 'running' | 'succeeded' | 'failed', detail: string, more = {}) =>
    recordCommandActivity({
      id: `desktop-publish:${job.id}`,
      kind: 'publish',
      status,
      title: 'Publish desktop installer',
      detail,
      projectId,
      appId,
      startedAt,
      ...more,
    });
  const failed = (error: string) => record('failed', 'Publishing stopped and needs review.', { error });
  record('running', 'Uploading the installer and update metadata. You can wait.');
  // Publishing can fail in two ways, by throwing or by a result that isn't ok. Both are recorded
  // as failed before the request ends, or the activity would go on showing as running.
  const result = await publishDesktopBuild(daemon, projectId, job).catch((error) => {
    failed(messageOf(error));
    throw error;
  });
  if (!result.ok) {
    failed(result.error);
    throw new Refusal(result.error);
  }
  const { downloadUrl, updateUrl, updateBaseUrl, bytes } = result;
  record('succeeded', 'The installer is ready to download.', { externalUrl: downloadUrl });
  sendData(response, { downloadUrl, updateUrl, updateBaseUrl, bytes });
}

/** For the app's history on other devices. No build depends on it. */
function mirrorFor({ daemon, appId }: Call<'appId'>, projectId: string | undefined) {
  return (event: DesktopDeployEvent): void => {
    // The address needs a project. Without one the event is dropped and the build goes on as
    // usual.
    if (!projectId) return;
    const path = upstreamPath('projects', projectId, 'web-apps', appId, 'desktop-deploy-events');
    writeToCloud(daemon.outbox, `builds of ${appId}`, {
      method: 'POST',
      path,
      body: event,
      changes: [{ kind: 'builds', of: { appId } }],
    });
  };
}
