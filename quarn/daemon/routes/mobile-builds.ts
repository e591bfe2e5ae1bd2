import type { IncomingMessage, ServerResponse } from 'node:http';
import { BUILD_PROFILE, type UpdateReadiness } from '@/common/apps/builds';
import { firstText, recordOf, textOf } from '@/common/daemon/json.pure';
import { projectOfApp, resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { isEasCliReady, missingPackages, whoami } from '@/quarn/daemon/builds/eas-cli';
import {
  buildDevClientDeepLink,
  missingForBoth,
  readExpoConfig,
  runtimeVersionOf,
} from '@/quarn/daemon/builds/expo-app-config';
import {
  cancelBuild,
  getBuild,
  listBuildsForApp,
  type MobileDeployEvent,
  startBuild,
} from '@/quarn/daemon/builds/mobile-build';
import { prepareBuild, prepareSetup, readAppConfig } from '@/quarn/daemon/builds/mobile-preconditions';
import {
  configureUpdates,
  type EasStart,
  getEasJob,
  listEasJobsForApp,
  prepareEasCli,
  publishUpdate,
} from '@/quarn/daemon/builds/mobile-updates';
import { getStoreKey } from '@/quarn/daemon/builds/store-credentials';
import { getTestAppState, recordAccount } from '@/quarn/daemon/builds/test-app-state';
import { write } from '@/quarn/daemon/outbox/lasting';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext } from '@/quarn/daemon/server/types';

/** One route below `apps/:appId/mobile`. `id` is that of the job it is about. */
export type MobileRoute = (call: {
  request: IncomingMessage;
  response: ServerResponse;
  context: RouteContext;
  appId: string;
  id: string;
}) => Promise<void>;

export const NO_FOLDER = 'This app has no folder on this computer.';

/** Builds of a phone app and updates of its test app, from the owner's own Expo account. */
export const MOBILE_BUILD_ROUTES: Record<string, MobileRoute> = {
  async 'POST build'({ request, response, context, appId }) {
    if (await refuseUnreadableBody(context)) return;
    const body = await readFields(request);
    const platform = textOf(body.platform) ?? 'android';
    const profile = textOf(body.profile) ?? BUILD_PROFILE.direct;
    const cwd = await resolveAppFolder(context, appId);
    const projectId = await projectOfApp(context, appId);
    const expoToken = textOf(body.expoToken) ?? (await readExpoToken(context, appId, projectId));
    const problem =
      cwd && (await prepareBuild({ appId, cwd, upstream: context.upstream }, { profile, expoToken }));
    if (problem) return sendError(response, 'bad_request', problem);

    const key = await getStoreKey(appId, platform);
    const { ascKeyId, ascIssuerId, appleTeamId, appleTeamType } = key ?? {};
    const credentialPath = textOf(body.credentialPath) ?? key?.path ?? undefined;
    // Without the whole of the key, the store would refuse it at the end of a long build.
    const canSubmit = credentialPath && (platform !== 'ios' || (ascKeyId && ascIssuerId));
    const started = await startBuild({
      appId,
      cwd,
      platform,
      profile,
      expoToken,
      credentialPath,
      ascKeyId,
      ascIssuerId,
      appleTeamId,
      appleTeamType,
      submit: body.submit === true && Boolean(canSubmit),
      onEvent: mirrorFor(appId, projectId),
    });
    answerStart(response, started);
  },
  'GET builds': async ({ response, appId }) => sendData(response, { builds: listBuildsForApp(appId) }),
  async 'GET build :id'({ response, appId, id }) {
    const job = getBuild(appId, id);
    if (job) sendData(response, job);
    else sendError(response, 'bad_request', 'No such build.', 404);
  },
  'POST build :id cancel': async ({ response, appId, id }) =>
    sendData(response, { cancelled: cancelBuild(appId, id) }),

  async 'POST waitlist'({ request, response, context }) {
    if (await refuseUnreadableBody(context)) return;
    const { email, featureLabel, appName } = await readFields(request);
    const body = {
      feature: 'publish-to-store',
      email,
      appName,
      featureLabel: textOf(featureLabel) ?? 'publishing to the App Store and Play Store',
    };
    const answer = await context.upstream.call({ method: 'POST', path: '/feature-waitlist', body });
    if (answer.ok) sendData(response, { ok: recordOf(answer.data).ok !== false });
    else sendError(response, 'bad_request', answer.errorMessage || "Couldn't reach Brimlet just now.");
  },

  async 'GET deploy-history'({ response, context, appId }) {
    const path = eventsPath(appId, await projectOfApp(context, appId));
    const query = { limit: context.query.get('limit') ?? '20' };
    const answer = path ? await context.upstream.call({ path, query }) : undefined;
    // That nothing was built is not the same as that nobody can tell.
    if (!answer?.ok) return sendData(response, { events: [], available: false });
    const { events } = recordOf(answer.data);
    sendData(response, { events: Array.isArray(events) ? events : [], available: true });
  },

  async 'GET updates status'({ response, context, appId }) {
    const cwd = await resolveAppFolder(context, appId);
    const { updatesUrl, easProjectId } = (cwd && (await readAppConfig(cwd))) || readExpoConfig(null);
    sendData(response, { configured: Boolean(updatesUrl), updatesUrl, easProjectId });
  },
  'GET updates readiness': async ({ response, context, appId }) =>
    sendData(response, await readiness(context, appId)),

  async 'POST updates prepare-cli'({ response, context, appId }) {
    const cwd = await resolveAppFolder(context, appId);
    if (!cwd) return sendError(response, 'bad_request', NO_FOLDER, 404);
    answerStart(response, prepareEasCli(appId, cwd));
  },
  async 'POST updates setup'({ request, response, context, appId }) {
    if (await refuseUnreadableBody(context)) return;
    const account = firstText((await readFields(request)).account);
    const cwd = await resolveAppFolder(context, appId);
    if (!cwd) return sendError(response, 'bad_request', NO_FOLDER, 404);
    // Chosen is chosen, also when what follows fails.
    if (account) await recordAccount(appId, account);
    const { linked } = await prepareSetup({ appId, cwd, upstream: context.upstream });
    const expoToken = await readExpoToken(context, appId, await projectOfApp(context, appId));
    answerStart(response, configureUpdates({ appId, cwd, expoToken, linked, account }));
  },
  async 'POST updates publish'({ request, response, context, appId }) {
    if (await refuseUnreadableBody(context)) return;
    const message = firstText((await readFields(request)).message) ?? 'Published from Brimlet';
    const cwd = await resolveAppFolder(context, appId);
    if (!cwd) return sendError(response, 'bad_request', NO_FOLDER, 404);
    const projectId = await projectOfApp(context, appId);
    const expoToken = await readExpoToken(context, appId, projectId);
    const onEvent = mirrorFor(appId, projectId);
    answerStart(response, publishUpdate({ appId, cwd, message, expoToken, onEvent }));
  },

  'GET updates jobs': async ({ response, appId }) => sendData(response, { jobs: listEasJobsForApp(appId) }),
  async 'GET updates job :id'({ response, context, appId, id }) {
    const job = getEasJob(appId, id);
    if (!job) return sendError(response, 'bad_request', 'No such job.', 404);
    const cwd = job.updateGroupId && (await resolveAppFolder(context, appId));
    const config = (cwd && (await readAppConfig(cwd))) || undefined;
    const deepLink = config
      ? buildDevClientDeepLink(config.slug, config.updatesUrl, job.updateGroupId)
      : null;
    sendData(response, { ...job, deepLink });
  },
};

function answerStart(
  response: ServerResponse,
  started: EasStart | Awaited<ReturnType<typeof startBuild>>,
): void {
  if (started.ok) sendData(response, { jobId: started.job.id, status: started.job.status });
  else sendError(response, 'bad_request', started.error);
}

/** Kept as a secret of the app. It goes to the build tool and to no page. */
async function readExpoToken(
  { upstream }: RouteContext,
  appId: string,
  projectId: string | undefined,
): Promise<string | undefined> {
  if (!projectId) return undefined;
  const path = upstreamPath('projects', projectId, 'env', 'EXPO_TOKEN');
  const answer = await upstream.call({ path, query: { webAppId: appId } });
  return answer.ok ? textOf(recordOf(answer.data).value) : undefined;
}

const eventsPath = (appId: string, projectId: string | undefined) =>
  projectId && upstreamPath('projects', projectId, 'web-apps', appId, 'mobile-deploy-events');

/** For the app's history on other devices. No build depends on it. */
function mirrorFor(appId: string, projectId: string | undefined) {
  const path = eventsPath(appId, projectId);
  return (event: MobileDeployEvent): void => {
    if (path) write(`builds of ${appId}`, { method: 'POST', path, body: event });
  };
}

/** Everything that the test app needs, before anything is pressed. Nothing is loaded down to find out. */
async function readiness(context: RouteContext, appId: string): Promise<UpdateReadiness> {
  const [cwd, token, state, key] = await Promise.all([
    resolveAppFolder(context, appId),
    projectOfApp(context, appId).then((projectId) => readExpoToken(context, appId, projectId)),
    getTestAppState(appId),
    getStoreKey(appId, 'ios'),
  ]);
  const found = cwd ? await readAppConfig(cwd) : undefined;
  const config = found ?? readExpoConfig(null);
  const configured = Boolean(config.updatesUrl);
  const [cli, account] = await Promise.all([
    cwd ? isEasCliReady(cwd) : false,
    state.account ?? (cwd && configured && token ? whoami(cwd, token) : undefined),
  ]);
  return {
    token: Boolean(token),
    cli,
    configured,
    packagesReady: cwd ? missingPackages(cwd).length === 0 : false,
    easProjectId: config.easProjectId,
    slug: config.slug,
    account: account ?? null,
    missing: found ? missingForBoth(found) : { android: [], ios: [] },
    iosSigning: Boolean(key?.ascKeyId && key.ascIssuerId && key.appleTeamId && key.appleTeamType),
    folder: cwd ?? null,
    installUrl: state.installUrl ?? null,
    installPlatform: state.platform ?? null,
    builtAt: state.builtAt ?? null,
    builtRuntime: state.builtRuntime ?? null,
    runtime: runtimeVersionOf(config),
  };
}
