/*
 * Starts phone builds through eas-cli as child jobs, follows their output and settles how they
 * end. The output is searched for the addresses of the build's page and its artifact; the page's
 * address is what later allows cancelling the build at Expo or asking for its state. An end comes
 * by one of two routes: the exit code of the local process, or, for a build that nobody here
 * follows any more, Expo's own answer. Both routes remember a finished test app. Changes go to the
 * activity list and mostly to the caller's onEvent too; where they don't, the caller's last event
 * stays at running.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { BUILD_PROFILE, type MobileBuildJob } from '@/common/apps/builds';
import { parseJson, parseRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import type { BuildEvent } from '@/common/records/build-event';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { createJobStore } from '@/system/child-job';
import { isStoppingAll } from '@/system/child-registry';
import { runNpx, startNpx } from '@/system/npx';
import type { WithDataFolder } from './app-data-file';
import { expoEnv, lastMeaningfulLine } from './eas-cli';
import { BUILD_AUTH_ENV, readExpoConfig, runtimeVersionOf, SUBMIT_ENV } from './expo-app-config';
import { MAX_OUTPUT, shownJob, shownJobsOf } from './shown-job';
import { getTestAppState, recordDevClientBuild } from './test-app-state';

/**
 * Builds of phone apps, on the owner's own Expo account. The tool runs here, so the owner's store keys never leave this
 * computer through us.
 */

const HARD_TIMEOUT_MS = 45 * 60_000;
/**
 * Also the mark by which onChange knows a timeout from other failures, so the limit and that
 * comparison must use this same constant.
 */
const TOO_LONG = 'The build ran for 45 minutes without finishing.';
const GOES_ON =
  'Brimlet followed the build for 45 minutes. It goes on at Expo: open its page to see how it ends.';

export interface BuildOptions {
  appId: string;
  cwd: string | undefined;
  platform: string;
  profile?: string;
  expoToken?: string;
  /** Hands the finished build on to the store. */
  submit?: boolean;
  /**
   * One path for either store's key file; credentialEnv puts it under the variables of both.
   */
  credentialPath?: string;
  ascKeyId?: string;
  ascIssuerId?: string;
  appleTeamId?: string;
  appleTeamType?: string;
  onEvent?: (event: BuildEvent) => void;
}

type Details = Pick<
  MobileBuildJob,
  'appId' | 'platform' | 'profile' | 'submitted' | 'artifactUrl' | 'buildUrl'
>;
/**
 * Held in memory, so after a restart an earlier build's id is unknown here. isLeftToExpo counts on
 * that.
 */
const jobs = createJobStore<Details>();

export async function startBuild(
  daemon: WithDataFolder,
  options: BuildOptions,
): Promise<{ ok: true; job: MobileBuildJob } | { ok: false; error: string }> {
  const { appId, cwd, platform, profile = BUILD_PROFILE.direct, expoToken, submit = false } = options;
  if (!cwd || !existsSync(cwd)) {
    const error = 'This app has no folder on this computer yet — link one so the build has code to package.';
    return { ok: false, error };
  }
  if (!expoToken) {
    const error = "Connect your Expo account first. Builds run on your account, not Brimlet's.";
    return { ok: false, error };
  }
  const args = ['eas-cli', 'build', '--platform', platform, '--profile', profile, '--non-interactive'];
  // The credentials come last and win over a variable of the same name. Cancelling at Expo later
  // uses this same environment.
  const env = { ...(await expoEnv(expoToken)), ...credentialEnv(options) };
  const job = jobs.startJob(
    { appId, platform, profile, submitted: submit },
    {
      start: () => startNpx(submit ? [...args, '--auto-submit'] : args, { cwd, env, fetch: true }),
      maxChars: MAX_OUTPUT,
      limit: { ms: HARD_TIMEOUT_MS, error: TOO_LONG },
      // Searches the output collected so far, not the piece that just came, because an address can
      // be split between two pieces. Only the moment when the page's address first becomes known
      // is reported.
      onOutput(_, running) {
        const known = running.buildUrl;
        noteAddresses(running, running.output);
        // From here on it is found at Expo, whatever becomes of this computer.
        if (!known && running.buildUrl && running.status === 'running') report(running, options.onEvent);
      },
      // Gives back the error text of a failed build, or undefined for one that succeeded.
      judge: (ended) => judge(daemon, ended, cwd),
      onChange(changed) {
        // Expo builds on when Brimlet is quit: that is no failure.
        if (changed.status === 'failed' && changed.buildUrl && isStoppingAll()) return;
        // The build outlives the local limit. Reporting without onEvent leaves the caller's last
        // event at running, which is what later lets isLeftToExpo pick the build up and endAtExpo
        // find its real end.
        if (changed.error === TOO_LONG && changed.buildUrl) {
          changed.error = GOES_ON;
          return report(changed);
        }
        // Not awaited: the cancellation is reported below right away. If Expo then refuses, a
        // second event puts the build back to running without an end time.
        if (changed.status === 'cancelled')
          void cancelAtExpo(changed, { cwd, env }).then((isRefused) => {
            // Its end is asked for there, as that of every build that is left to Expo.
            if (isRefused)
              options.onEvent?.({ ...eventOf(changed), status: 'running', finishedAt: undefined });
          });
        // A build that misses a file of the app says ENOENT too.
        if (/^spawn .* ENOENT$/.test(changed.error ?? ''))
          changed.error = "Couldn't run eas — is Node installed and on the PATH?";
        report(changed, options.onEvent);
      },
    },
  );
  return { ok: true, job: shownJob(job) };
}

export const getBuild = (appId: string, id: string): MobileBuildJob | undefined =>
  shownJobsOf(appId, [jobs.getJob(id)])[0];

export const listBuildsForApp = (appId: string): MobileBuildJob[] => shownJobsOf(appId, jobs.listJobs());

/**
 * Gives false, and cancels nothing, when the id is unknown or belongs to another app.
 */
export const cancelBuild = (appId: string, id: string) =>
  jobs.getJob(id)?.appId === appId && jobs.cancelJob(id);

/** Ending the tool here leaves the build running there, at the cost of its owner. True when it goes on nonetheless. */
async function cancelAtExpo(job: MobileBuildJob, options: { cwd: string; env: NodeJS.Dict<string> }) {
  const id = idAtExpo(job.buildUrl);
  // Without a known page there is no id to cancel by, and false lets the cancellation stand.
  if (!id) return false;
  const command = ['eas-cli', 'build:cancel', id, '--non-interactive'];
  const { ok } = await runNpx(command, { ...options, fetch: true, timeoutMs: 60_000 });
  // Written before this function returns, so the running event that the caller then makes from the
  // same job can carry it.
  if (!ok) job.error = `Expo still builds it. Cancel it on its page: ${job.buildUrl}`;
  return !ok;
}

/**
 * From ".../builds/1a2b-3c?tab=logs" it takes 1a2b-3c. The first character can't be a dash, so the
 * id is not read as an option when it is passed to the tool.
 */
const idAtExpo = (buildUrl = '') => /\/builds\/(\w[\w-]*)/.exec(buildUrl)?.[1];

/** Nobody here follows it any more: Brimlet was quit meanwhile, or has given up waiting. */
export const isLeftToExpo = (event: BuildEvent): boolean =>
  event.kind === 'build' &&
  event.status === 'running' &&
  idAtExpo(event.buildUrl) !== undefined &&
  jobs.getJob(event.jobId)?.status !== 'running';

/**
 * A state that isn't listed here counts as still going on.
 */
const ENDS: Readonly<Record<string, BuildEvent['status']>> = {
  FINISHED: 'succeeded',
  ERRORED: 'failed',
  CANCELED: 'cancelled',
};

/** How such a build ended; undefined while it goes on, and while Expo can't be asked. */
export async function endAtExpo(
  daemon: WithDataFolder,
  event: BuildEvent,
  { cwd, expoToken }: { cwd: string; expoToken: string },
): Promise<BuildEvent | undefined> {
  // The assertion relies on the caller having checked the event with isLeftToExpo, which requires
  // an id in the address.
  const command = ['eas-cli', 'build:view', idAtExpo(event.buildUrl)!, '--json'];
  const options = { cwd, env: await expoEnv(expoToken), fetch: true, timeoutMs: 60_000 };
  const { ok, stdout } = await runNpx(command, options);
  // A failed command leaves an empty record, so no state is found and the event stays as it was,
  // to be asked about again.
  const build = (ok && parseRecord(stdout)) || {};
  const status = ENDS[textOf(build.status) ?? ''];
  if (!status) return undefined;
  const artifacts = recordOf(build.artifacts);
  // Identity and start time come from the old event. The error is replaced even when there is
  // none, so an earlier message doesn't stay on a build that succeeded.
  const ended: BuildEvent = {
    ...event,
    status,
    finishedAt: textOf(build.completedAt) ?? new Date().toISOString(),
    artifactUrl: textOf(artifacts.applicationArchiveUrl) ?? textOf(artifacts.buildUrl),
    error: textOf(recordOf(build.error).message),
  };
  // A test app recorded after this build began must not be replaced by this older one. The times
  // are compared as text, and with nothing recorded the empty default sorts before any start time.
  const { builtAt = '' } = await getTestAppState(daemon, event.appId);
  if (status === 'succeeded' && builtAt < event.startedAt)
    await keepTestApp(daemon, ended, textOf(recordOf(build.runtime).version) ?? null);
  return ended;
}

function credentialEnv(options: BuildOptions): NodeJS.Dict<string> {
  const { platform, credentialPath, ascKeyId, ascIssuerId, appleTeamId, appleTeamType } = options;
  // The key id is set once, because submitting and signing read it from the same variable, while
  // their names for the issuer and the key path differ. The signing part is added only for iOS
  // with a key file.
  const env = {
    [SUBMIT_ENV.ascKeyPath]: credentialPath,
    [SUBMIT_ENV.googleServiceAccountPath]: credentialPath,
    [SUBMIT_ENV.ascKeyId]: ascKeyId,
    [SUBMIT_ENV.ascIssuerId]: ascIssuerId,
    ...(platform === 'ios' &&
      credentialPath && {
        [BUILD_AUTH_ENV.ascApiKeyPath]: credentialPath,
        [BUILD_AUTH_ENV.ascIssuerId]: ascIssuerId,
        [BUILD_AUTH_ENV.appleTeamId]: appleTeamId,
        [BUILD_AUTH_ENV.appleTeamType]: appleTeamType,
      }),
  };
  // Unset values are dropped: spread over the result of expoEnv, an undefined entry would wipe out
  // a value of the same name.
  return Object.fromEntries(Object.entries(env).filter(([, value]) => value));
}

/** An address is known once something stands behind it: output arrives in pieces. */
const ARTIFACT_URL = /https:\/\/expo\.dev\/artifacts\/[^\s"'\x1b]+(?=[\s"'\x1b])/;
/**
 * The escape character ends an address as well, so colour codes of the terminal don't become part
 * of it.
 */
const BUILD_URL = /https:\/\/expo\.dev\/accounts\/[^\s"'\x1b]+\/builds\/[^\s"'\x1b]+(?=[\s"'\x1b])/;

function noteAddresses(job: Details, output: string): void {
  // The first address found stays, whatever the output shows later.
  job.artifactUrl ??= ARTIFACT_URL.exec(output)?.[0];
  job.buildUrl ??= BUILD_URL.exec(output)?.[0];
}

async function judge(daemon: WithDataFolder, job: MobileBuildJob & { exitCode: number | null }, cwd: string) {
  // The added line break lets an address at the very end of the output match, since the patterns
  // want a character behind it.
  noteAddresses(job, `${job.output}\n`);
  const { platform, exitCode } = job;
  // A process that ended without an exit code has null here, and counts as failed.
  if (exitCode !== 0) {
    const reason = lastMeaningfulLine(job.output) ?? `eas exited with ${exitCode ?? 'unknown'}`;
    return withCredentialGuidance(reason, platform, cwd);
  }
  await keepTestApp(daemon, job, runtimeIn(cwd));
  return undefined;
}

type Built = Pick<BuildEvent, 'appId' | 'platform' | 'profile' | 'artifactUrl' | 'buildUrl'>;

async function keepTestApp(daemon: WithDataFolder, build: Built, builtRuntime: string | null): Promise<void> {
  const { appId, platform = '', profile, artifactUrl, buildUrl } = build;
  // An iPhone can only load the file down; the page of the build is what installs it.
  const installUrl = platform === 'ios' ? (buildUrl ?? artifactUrl) : (artifactUrl ?? buildUrl);
  // Builds of other profiles are not remembered, nor is a test app without any address to install
  // it from.
  if (profile !== BUILD_PROFILE.testApp || !installUrl) return;
  // The build is there all the same when this can't be written down.
  await recordDevClientBuild(daemon, appId, { installUrl, platform, builtRuntime }).catch((error) =>
    console.warn('[Builds] Could not remember the test app:', error),
  );
}

function runtimeIn(cwd: string): string | null {
  try {
    // A missing or broken app.json gives null, which runtimeVersionOf also uses for a runtime that
    // can't be told.
    return runtimeVersionOf(readExpoConfig(parseJson(readFileSync(join(cwd, 'app.json'), 'utf8'))));
  } catch {
    return null;
  }
}

/**
 * Depends on the tool's wording: if that changes, the failure is still shown, but without the
 * terminal command.
 */
const NEEDS_PERSON = /couldn't find any credentials suitable for internal distribution/i;

/** The one failure that only a person at a terminal can end: Apple wants the phone registered once. */
const withCredentialGuidance = (message: string, platform: string, cwd: string) =>
  platform === 'ios' && NEEDS_PERSON.test(message)
    ? `${message}\n\nIn a terminal:\n\n  cd ${JSON.stringify(cwd)} && npx eas-cli build --platform ios --profile development`
    : message;

const DETAIL = {
  succeeded: 'The build is ready.',
  cancelled: 'The build was cancelled.',
  failed: 'The build stopped and needs review.',
};

/**
 * The error is taken from shownJob, the same form that startBuild hands out; the other fields come
 * straight from the job.
 */
function eventOf(job: MobileBuildJob): BuildEvent {
  const { id: jobId, appId, status, platform, profile, startedAt, finishedAt, artifactUrl, buildUrl } = job;
  const { error } = shownJob(job);
  return {
    kind: 'build',
    jobId,
    appId,
    platform,
    profile,
    status,
    startedAt,
    finishedAt,
    artifactUrl,
    buildUrl,
    error,
  };
}

function report(job: MobileBuildJob, onEvent?: BuildOptions['onEvent']): void {
  const event = eventOf(job);
  const { appId, status, platform, profile, startedAt, finishedAt, artifactUrl, buildUrl, error } = event;
  const what = profile === BUILD_PROFILE.testApp ? 'the native test app' : 'an installable app';
  recordCommandActivity({
    id: `mobile-build:${job.id}`,
    kind: 'build',
    status,
    appId,
    error,
    startedAt,
    finishedAt,
    title: `Build ${platform === 'ios' ? 'iOS' : 'Android'} app`,
    detail: status === 'running' ? `Creating ${what} with Expo. You can wait.` : DETAIL[status],
    externalUrl: artifactUrl ?? buildUrl,
    updatedAt: finishedAt ?? startedAt,
  });
  // Comes after the activity record, and is skipped when the caller passed no handler or the
  // timeout left it out.
  onEvent?.(event);
}
