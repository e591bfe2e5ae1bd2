/*
 * Starts and follows builds of phone apps, sets up and publishes updates of their test app, and
 * tells pages how ready an app is for them. The handlers gather the folder, project, Expo token
 * and store key, then hand the work to the build and update modules, which give back a job that
 * pages ask about by its id. Events of builds and updates are mirrored to the cloud through the
 * outbox, and the history is read back from there. Reading it also asks Expo about builds that
 * were left to it.
 */
import { BUILD_PROFILE, type StartedJob, type UpdateReadiness } from '@/common/apps/builds';
import { firstText, recordOf, textOf } from '@/common/daemon/json.pure';
import type { Change } from '@/common/daemon/kinds';
import { AppVariableValue } from '@/common/records/app-variable';
import { type BuildEvent, BuildEvents } from '@/common/records/build-event';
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
  endAtExpo,
  getBuild,
  isLeftToExpo,
  listBuildsForApp,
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
import { writeToCloud } from '@/quarn/daemon/cloud/lasting';
import { whyRefused } from '@/quarn/daemon/cloud/upstream';
import { sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { TypedResponse } from '@/quarn/daemon/server/terms';
import type { Call } from '@/quarn/daemon/server/types';

export const NO_FOLDER = 'This app has no folder on this computer.';

/** Builds of a phone app and updates of its test app, from the owner's own Expo account. */
export const mobileBuildRoutes = routes({
  'POST /apps/:appId/mobile/build': build,
  'GET /apps/:appId/mobile/builds': ({ response, appId }) =>
    sendData(response, { builds: listBuildsForApp(appId) }),
  'GET /apps/:appId/mobile/build/:jobId'({ response, appId, jobId }) {
    const job = getBuild(appId, jobId);
    if (!job) throw new Refusal('No such build.', 404);
    sendData(response, job);
  },
  'POST /apps/:appId/mobile/build/:jobId/cancel': ({ response, appId, jobId }) =>
    sendData(response, { cancelled: cancelBuild(appId, jobId) }),

  'POST /apps/:appId/mobile/waitlist': joinWaitlist,
  'GET /apps/:appId/mobile/deploy-history': listEvents,

  'GET /apps/:appId/mobile/updates/status': answerStatus,
  'GET /apps/:appId/mobile/updates/readiness': async (call) => sendData(call.response, await readiness(call)),
  async 'POST /apps/:appId/mobile/updates/prepare-cli'(call) {
    answerStart(call.response, prepareEasCli(call.appId, await folderOf(call)));
  },
  'POST /apps/:appId/mobile/updates/setup': setUpUpdates,
  'POST /apps/:appId/mobile/updates/publish': publish,
  'GET /apps/:appId/mobile/updates/jobs': ({ response, appId }) =>
    sendData(response, { jobs: listEasJobsForApp(appId) }),
  'GET /apps/:appId/mobile/updates/job/:jobId': answerJob,
});

/**
 * For steps that can't go on without a folder: it ends the call with a 404 instead of giving
 * undefined. Callers that deal with a missing folder themselves use `resolveAppFolder` directly.
 */
async function folderOf(call: Call<'appId'>): Promise<string> {
  const cwd = await resolveAppFolder(call, call.appId);
  if (cwd) return cwd;
  throw new Refusal(NO_FOLDER, 404);
}

/**
 * Settles what can be refused from the request and the app's setup before `startBuild`, so such a
 * refusal leaves no job behind.
 */
async function build(call: Call<'POST /apps/:appId/mobile/build'>): Promise<void> {
  const { response, daemon, appId } = call;
  const body = await sentFields(call);
  const platform = textOf(body.platform) ?? 'android';
  const profile = textOf(body.profile) ?? BUILD_PROFILE.direct;
  if (platform !== 'android' && platform !== 'ios') throw new Refusal('platform must be android or ios');
  // What begins with a dash would be an order to the build tool.
  if (!/^\w[\w.-]*$/.test(profile)) throw new Refusal('profile must be the name of a profile in eas.json');
  const cwd = await resolveAppFolder(call, appId);
  const projectId = await projectOfApp(call, appId);
  // A token sent along wins, and the cloud is then not asked for the kept one.
  const expoToken = textOf(body.expoToken) ?? (await readExpoToken(call, projectId));
  // Without a folder there is nothing to prepare, so `problem` is falsy and the missing folder is
  // passed on to `startBuild`.
  const problem = cwd && (await prepareBuild({ daemon, appId, cwd }, { profile, expoToken }));
  if (problem) throw new Refusal(problem);

  const key = await getStoreKey(daemon, appId, platform);
  const { ascKeyId, ascIssuerId, appleTeamId, appleTeamType } = key ?? {};
  // A path that was sent replaces just the path; the key id, issuer and team still come from the
  // stored key.
  const credentialPath = textOf(body.credentialPath) ?? key?.path ?? undefined;
  // Without the whole of the key, the store would refuse it at the end of a long build.
  const canSubmit = credentialPath && (platform !== 'ios' || (ascKeyId && ascIssuerId));
  // `submit` has to be exactly `true` and is dropped without an error when the key isn't whole: an
  // iOS build with a path but no `ascIssuerId` still starts, with `submit` false. For Android the
  // path is enough.
  const started = await startBuild(daemon, {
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
    onEvent: mirrorFor(call, projectId),
  });
  answerStart(response, started);
}

async function joinWaitlist(call: Call<'POST /apps/:appId/mobile/waitlist'>): Promise<void> {
  const { response, upstream } = call;
  const fields = await sentFields(call);
  const { email, featureLabel, appName } = fields;
  const body = {
    feature: 'publish-to-store',
    email,
    appName,
    featureLabel: textOf(featureLabel) ?? 'publishing to the App Store and Play Store',
  };
  const answer = await upstream.call({ method: 'POST', path: '/feature-waitlist', body, changes: [] });
  if (!answer.ok) throw new Refusal(whyRefused(answer, "Couldn't reach Brimlet just now."));
  // Only an explicit `ok: false` counts as a no; an answer without the field is told as success.
  sendData(response, { ok: recordOf(answer.data).ok !== false });
}

async function listEvents(call: Call<'GET /apps/:appId/mobile/deploy-history'>): Promise<void> {
  const { response, upstream, query, appId } = call;
  const projectId = await projectOfApp(call, appId);
  const path = eventsPath(appId, projectId);
  const limit = query.get('limit') ?? '20';
  // Without a known project there is no path and the cloud isn't asked. That ends like a failed
  // call: with `available: false` and not with an error.
  const answer = path ? await upstream.call({ path, query: { limit }, reads: BuildEvents }) : undefined;
  // That nothing was built is not the same as that nobody can tell.
  if (!answer?.ok) return sendData(response, { events: [], available: false });
  const { events } = answer.data;
  sendData(response, { events, available: true });
  // Runs after the answer is sent and isn't awaited, so the page doesn't wait for Expo. Without
  // the catch, a failure would be an unhandled rejection.
  noteEnds(call, projectId, events.filter(isLeftToExpo)).catch((error) =>
    console.warn('[Builds] Could not ask Expo for the end of a build:', error),
  );
}

async function answerStatus(call: Call<'GET /apps/:appId/mobile/updates/status'>): Promise<void> {
  const cwd = await resolveAppFolder(call, call.appId);
  // Where there is no folder or no config to read, `readExpoConfig(null)` supplies an object of
  // the same shape, so the call still answers.
  const { updatesUrl, easProjectId } = (cwd && (await readAppConfig(cwd))) || readExpoConfig(null);
  sendData(call.response, { configured: Boolean(updatesUrl), updatesUrl, easProjectId });
}

async function setUpUpdates(call: Call<'POST /apps/:appId/mobile/updates/setup'>): Promise<void> {
  const { response, daemon, appId } = call;
  const fields = await sentFields(call);
  const account = firstText(fields.account);
  const cwd = await folderOf(call);
  // Chosen is chosen, also when what follows fails.
  if (account) await recordAccount(daemon, appId, account);
  // Gives `linked`, which `configureUpdates` needs. If this or the token lookup throws, no job is
  // started, but the account recorded above stays.
  const { linked } = await prepareSetup({ daemon, appId, cwd });
  const expoToken = await readExpoToken(call, await projectOfApp(call, appId));
  answerStart(response, configureUpdates({ appId, cwd, expoToken, linked, account }));
}

async function publish(call: Call<'POST /apps/:appId/mobile/updates/publish'>): Promise<void> {
  const { response, appId } = call;
  const fields = await sentFields(call);
  const message = firstText(fields.message) ?? 'Published from Brimlet';
  const cwd = await folderOf(call);
  const projectId = await projectOfApp(call, appId);
  const expoToken = await readExpoToken(call, projectId);
  const onEvent = mirrorFor(call, projectId);
  answerStart(response, publishUpdate({ appId, cwd, message, expoToken, onEvent }));
}

async function answerJob(call: Call<'GET /apps/:appId/mobile/updates/job/:jobId'>): Promise<void> {
  const { response, appId, jobId } = call;
  const job = getEasJob(appId, jobId);
  if (!job) throw new Refusal('No such job.', 404);
  // Just a job with an update group can lead to a link, so for others neither folder nor config is
  // looked up. Without a config the link is null.
  const cwd = job.updateGroupId && (await resolveAppFolder(call, appId));
  const config = (cwd && (await readAppConfig(cwd))) || undefined;
  const deepLink = config ? buildDevClientDeepLink(config.slug, config.updatesUrl, job.updateGroupId) : null;
  sendData(response, { ...job, deepLink });
}

function answerStart(
  response: TypedResponse<StartedJob>,
  started: EasStart | Awaited<ReturnType<typeof startBuild>>,
): void {
  // A failed start becomes a refusal with its own text. A successful one gives just the id and
  // status; pages fetch the rest by id.
  if (!started.ok) throw new Refusal(started.error);
  sendData(response, { jobId: started.job.id, status: started.job.status });
}

/** Kept as a secret of the app. It goes to the build tool and to no page. */
async function readExpoToken(
  { upstream, appId }: Call<'appId'>,
  projectId: string | undefined,
): Promise<string | undefined> {
  // The token is kept under the project, so without one there is nowhere to look, and the app
  // counts as having no token.
  if (!projectId) return undefined;
  const path = upstreamPath('projects', projectId, 'env', 'EXPO_TOKEN');
  const answer = await upstream.call({ path, query: { webAppId: appId }, reads: AppVariableValue });
  // Whoever has connected an account isn't asked for it again because the cloud can't be reached.
  if (!answer.ok && answer.status !== 404) {
    // A 404 means that no token is kept. Other failures are thrown with the upstream's status and
    // code, so they aren't mistaken for a missing token.
    const why = whyRefused(answer, 'Your Expo account couldn’t be looked up. Try again.');
    throw new Refusal(why, answer.status, answer.errorCode);
  }
  // `||` instead of `??` makes an empty value count as no token.
  return answer.data?.value || undefined;
}

/**
 * Undefined without a project; both callers check for that before they use the path.
 */
const eventsPath = (appId: string, projectId: string | undefined) =>
  projectId && upstreamPath('projects', projectId, 'web-apps', appId, 'mobile-deploy-events');

/** For the app's history on other devices. No build depends on it. */
function mirrorFor({ daemon, appId }: Call<'appId'>, projectId: string | undefined) {
  const path = eventsPath(appId, projectId);
  const changes: Change[] = [{ kind: 'builds', of: { appId } }];
  // The event is handed to the outbox without waiting, so the build goes on whether or not it
  // arrives. Without a path it is dropped.
  return (event: BuildEvent): void => {
    if (path)
      writeToCloud(daemon.outbox, `builds of ${appId}`, { method: 'POST', path, body: event, changes });
  };
}

/**
 * Job ids that some `noteEnds` call is asking Expo about right now, shared by all calls in this
 * process. It keeps overlapping reads of the history from asking about, and noting, the same build
 * twice.
 */
const beingAsked = new Set<string>();

/** Pages learn of these ends as of everything that is written, and read the history again. */
async function noteEnds(
  call: Call<'appId'>,
  projectId: string | undefined,
  left: BuildEvent[],
): Promise<void> {
  // If one read is busy with jobs 1 and 2 and another finds 1, 2 and 3, the second asks about 3
  // alone.
  const asked = left.filter(({ jobId }) => !beingAsked.has(jobId));
  if (asked.length === 0) return;
  // Marked before the first `await`: nothing else can run between the filter above and this, so
  // two calls can't both take a job.
  for (const { jobId } of asked) beingAsked.add(jobId);
  try {
    const cwd = await resolveAppFolder(call, call.appId);
    const expoToken = await readExpoToken(call, projectId);
    // Expo can't be asked without both. The `finally` still clears the marks, so a later read can
    // try again.
    if (!cwd || !expoToken) return;
    const note = mirrorFor(call, projectId);
    for (const event of asked) {
      // Asked one after another. A build that gives no end yet is left for a later read, and so
      // are the remaining ones if this throws.
      const ended = await endAtExpo(call.daemon, event, { cwd, expoToken });
      if (ended) note(ended);
    }
  } finally {
    // Clears just the ids that this call marked; those of other calls under way stay.
    for (const { jobId } of asked) beingAsked.delete(jobId);
  }
}

/** Everything that the test app needs, before anything is pressed. Nothing is loaded down to find out. */
async function readiness(call: Call<'appId'>): Promise<UpdateReadiness> {
  const { daemon, appId } = call;
  // None of these needs another's result, so they run side by side. If one throws, as the token
  // lookup does when the cloud fails, the whole call fails.
  const [cwd, token, state, key] = await Promise.all([
    resolveAppFolder(call, appId),
    projectOfApp(call, appId).then((projectId) => readExpoToken(call, projectId)),
    getTestAppState(daemon, appId),
    getStoreKey(daemon, appId, 'ios'),
  ]);
  // Kept apart from `config`, so that `missing` below is worked out from a config that was really
  // read and is otherwise two empty lists.
  const found = cwd ? await readAppConfig(cwd) : undefined;
  const config = found ?? readExpoConfig(null);
  const configured = Boolean(config.updatesUrl);
  // A recorded account wins. Otherwise the tool is asked, and only with a folder, an updates
  // address and a token at hand.
  const [cli, account] = await Promise.all([
    cwd ? isEasCliReady(cwd) : false,
    state.account ?? (cwd && configured && token ? whoami(cwd, token) : undefined),
  ]);
  // Without a folder, `cli` and `packagesReady` are false. `iosSigning` needs all four key fields,
  // the team's included, while submitting in `build` checks just the path, key id and issuer.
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
