import type { ServerResponse } from 'node:http';
import type { DesktopBuildJob, DesktopTargets } from '@/common/apps/builds';
import { textOf } from '@/common/daemon/json.pure';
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
import { write } from '@/quarn/daemon/outbox/lasting';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { passAppHere } from './apps';

/** Installers of a desktop app: what can be built here, the builds, and their release. */
export const handleDesktop: RouteHandler = async (request, response, context) => {
  const [family, appId, area, what, jobId, action, more] = context.segments;
  if (family !== 'apps' || !appId || area !== 'desktop' || more) return false;
  const verb = [context.method, what, jobId && ':id', action].filter(Boolean).join(' ');
  if (!VERBS.has(verb)) return false;
  if (!(await passAppHere({ ...context, appId }))) return true;

  if (verb === 'GET targets') {
    sendData(response, await targets(appId, await resolveAppFolder(context, appId)));
  } else if (verb === 'GET builds') {
    sendData(response, { builds: listDesktopBuildsForApp(appId) });
  } else if (verb === 'POST build') {
    if (!(await refuseUnreadableBody(context)))
      await build(response, context, appId, textOf((await readFields(request)).target));
  } else {
    const job = getDesktopBuild(appId, jobId ?? '');
    if (!job) sendError(response, 'bad_request', 'No such build.', 404);
    else if (action === 'cancel') sendData(response, { cancelled: cancelDesktopBuild(job.id) });
    else if (action === 'publish') await publish(response, context, job);
    else sendData(response, job);
  }
  return true;
};

const VERBS = new Set([
  'GET targets',
  'GET builds',
  'POST build',
  'GET build :id',
  'POST build :id cancel',
  'POST build :id publish',
]);

async function targets(appId: string, cwd: string | undefined): Promise<DesktopTargets> {
  const signing = cwd ? readSigning(cwd) : {};
  return {
    current: currentTarget(),
    targets: await Promise.all(
      DESKTOP_TARGETS.map(async (target) => {
        const reason = targetUnavailableReason(target);
        return { target, available: reason === null, reason, ...(await releaseState(appId, target)) };
      }),
    ),
    signing: {
      mac: Boolean(signing.CSC_LINK && signing.CSC_KEY_PASSWORD),
      macNotarize: Boolean(signing.APPLE_ID && signing.APPLE_APP_SPECIFIC_PASSWORD && signing.APPLE_TEAM_ID),
      win: Boolean(signing.WIN_CSC_LINK && signing.WIN_CSC_KEY_PASSWORD),
    },
    linked: Boolean(cwd),
  };
}

/** The owner's certificates stand in the app's own environment files, and go from there to the packager alone. */
function readSigning(cwd: string): Signing {
  const values = new Map(readAppEnv(cwd).map(({ key, value }) => [key, value.trim()]));
  return Object.fromEntries(SIGNING_KEYS.flatMap((key) => (values.get(key) ? [[key, values.get(key)]] : [])));
}

async function build(response: ServerResponse, context: RouteContext, appId: string, named?: string) {
  const target = DESKTOP_TARGETS.find((one) => one === named);
  if (named && !target) return sendError(response, 'bad_request', 'target must be mac, win or linux');
  const cwd = await resolveAppFolder(context, appId);
  if (!cwd) {
    const message =
      'This app has no folder on this computer yet — link one so the build has code to package.';
    return sendError(response, 'bad_request', message, 404);
  }
  const onEvent = mirrorFor(appId, await projectOfApp(context, appId));
  const started = await startDesktopBuild({ appId, cwd, target, signing: readSigning(cwd), onEvent });
  if (started.ok) sendData(response, { jobId: started.job.id, status: started.job.status });
  else sendError(response, 'bad_request', started.error);
}

async function publish(response: ServerResponse, context: RouteContext, job: DesktopBuildJob): Promise<void> {
  const { appId } = job;
  const projectId = await projectOfApp(context, appId);
  const startedAt = new Date().toISOString();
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
  const result = await publishDesktopBuild(context.upstream, projectId, job).catch((error) => {
    failed(messageOf(error));
    throw error;
  });
  if (!result.ok) {
    failed(result.error);
    return sendError(response, 'bad_request', result.error);
  }
  const { downloadUrl, updateUrl, updateBaseUrl, bytes } = result;
  record('succeeded', 'The installer is ready to download.', { externalUrl: downloadUrl });
  sendData(response, { downloadUrl, updateUrl, updateBaseUrl, bytes });
}

/** For the app's history on other devices. No build depends on it. */
function mirrorFor(appId: string, projectId: string | undefined) {
  return (event: DesktopDeployEvent): void => {
    if (!projectId) return;
    const path = upstreamPath('projects', projectId, 'web-apps', appId, 'desktop-deploy-events');
    write(`builds of ${appId}`, { method: 'POST', path, body: event });
  };
}
