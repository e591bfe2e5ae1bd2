/*
 * Runs Expo's command-line steps as background jobs, to set up mobile updates or to publish one.
 * An entry function picks the commands and answers while the job still runs; the chain then works
 * through them, gathers output on the same job object and finally writes the outcome onto it. Jobs
 * live in one in-memory map and reach callers as redacted copies. Start and end are each reported
 * as command activity, and for a publish also to the caller's listener.
 */
import { randomUUID } from 'node:crypto';
import { BUILD_PROFILE, type EasJob } from '@/common/apps/builds';
import type { BuildEvent } from '@/common/records/build-event';
import { messageOf } from '@/common/text/error-message.pure';
import { stopDevServer } from '@/quarn/daemon/apps/dev-servers';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { runNpx } from '@/system/npx';
import {
  configureCommands,
  expoEnv,
  extractAccountChoices,
  extractUpdateGroupId,
  isPackageInstall,
  lastMeaningfulLine,
  missingPackages,
  NO_ACCOUNT,
  NO_NODE,
  noteEasCliReady,
  publishCommand,
} from './eas-cli';
import { MAX_OUTPUT, shownJob, shownJobsOf } from './shown-job';

/** The test app: installed once, it then shows every update within seconds. Each job is a chain of commands. */

const INSTALL_MINUTES = 15;
const COMMAND_MINUTES = 5;

/**
 * Insertion order is starting order, which the listing relies on when it reverses. Nothing here
 * writes the jobs to disk, so a restart forgets them.
 */
const jobs = new Map<string, EasJob>();

export type EasStart = { ok: true; job: EasJob } | { ok: false; error: string };

interface Chain {
  appId: string;
  cwd: string;
  expoToken?: string;
  kind: EasJob['kind'];
  commands: readonly string[][];
  onEvent?: (event: BuildEvent) => void;
}

/** Fetches the tool, so that a first set-up doesn't seem to hang. */
export const prepareEasCli = (appId: string, cwd: string): EasStart =>
  startChain({ appId, cwd, kind: 'configure', commands: [['eas-cli', '--version']] });

export function configureUpdates(options: {
  appId: string;
  cwd: string;
  expoToken?: string;
  /** It has its project at Expo. */
  linked: boolean;
  account?: string;
}): EasStart {
  const { appId, cwd, expoToken, linked, account } = options;
  if (!expoToken) return { ok: false, error: NO_ACCOUNT };
  const commands = configureCommands({ missing: missingPackages(cwd), linked, account });
  return startChain({ appId, cwd, expoToken, kind: 'configure', commands });
}

export function publishUpdate(options: {
  appId: string;
  cwd: string;
  message: string;
  expoToken?: string;
  onEvent: (event: BuildEvent) => void;
}): EasStart {
  const { message, ...rest } = options;
  if (!rest.expoToken) return { ok: false, error: NO_ACCOUNT };
  const commands = [publishCommand(BUILD_PROFILE.testApp, message)];
  return startChain({ ...rest, kind: 'publish', commands });
}

/**
 * An unknown id and a job of another app look the same to the caller: both give undefined.
 */
export const getEasJob = (appId: string, id: string): EasJob | undefined =>
  shownJobsOf(appId, [jobs.get(id)])[0];

/** The newest first. */
export const listEasJobsForApp = (appId: string): EasJob[] =>
  shownJobsOf(appId, [...jobs.values()]).reverse();

function startChain(chain: Chain): EasStart {
  const { appId, kind } = chain;
  const startedAt = new Date().toISOString();
  const job: EasJob = { id: randomUUID(), appId, kind, status: 'running', startedAt, output: '' };
  jobs.set(job.id, job);
  report(job, chain);
  // Not awaited, so the caller gets its answer at once. The catch stands before the then, so that
  // a chain that throws still ends as a failed job with a finish time and a second report.
  void runChain(job, chain)
    .catch((error): Partial<EasJob> => ({ status: 'failed', error: messageOf(error) }))
    .then((end) => {
      Object.assign(job, end, { finishedAt: new Date().toISOString() });
      report(job, chain);
    });
  return { ok: true, job: shownJob(job) };
}

/** How the job ends. A command starts only after the one before it succeeded: it needs what that one wrote. */
async function runChain(
  job: EasJob,
  { appId, cwd, expoToken, kind, commands }: Chain,
): Promise<Partial<EasJob>> {
  const env = await expoEnv(expoToken);
  // Kept apart from `job.output`, which mixes all commands and may have lost its beginning: the
  // group id is looked for in what the last command printed.
  let stdout = '';
  for (const command of commands) {
    const minutes = isPackageInstall(command) ? INSTALL_MINUTES : COMMAND_MINUTES;
    const result = await runNpx(command, {
      cwd,
      env,
      fetch: true,
      timeoutMs: minutes * 60_000,
      onOutput: (text) => {
        // Only the tail stays, because the reason of a failure comes late. With 32,000 characters
        // held and 1,000 arriving, the oldest 232 go, which leaves 32,768.
        job.output = (job.output + text).slice(-MAX_OUTPUT);
      },
    });
    stdout = result.stdout;
    if (result.ok) {
      if (command[0] === 'eas-cli') noteEasCliReady(cwd);
      continue;
    }
    // Comes before the general failure because an interrupted install needs more than a message:
    // the dev server is stopped as well. Any other command simply fails.
    if (result.timedOut) {
      const ran = `ran for ${minutes} minutes without finishing`;
      if (!isPackageInstall(command)) return { status: 'failed', error: `This ${ran}.` };
      // Half of its packages would be served.
      await stopDevServer(appId).catch(() => {});
      const harm = "That can leave the app's packages half-installed";
      const next = 'the app has been stopped, and starting it again will repair them.';
      return { status: 'failed', error: `Installing packages ${ran}, so it was stopped. ${harm} — ${next}` };
    }
    const what = isPackageInstall(command) ? 'What the app needs' : undefined;
    const missing = result.error?.code === 'ENOENT' ? NO_NODE : result.error?.message;
    // From the most to the least telling: the error of the run itself, then a line of the output,
    // then the bare exit code, as in "exited with 1".
    const error =
      missing ?? lastMeaningfulLine(job.output, what) ?? `exited with ${result.code ?? 'unknown'}`;
    return { status: 'failed', error, needsAccountChoice: extractAccountChoices(job.output) };
  }
  return {
    status: 'succeeded',
    ...(kind === 'publish' && { updateGroupId: extractUpdateGroupId(stdout) }),
  };
}

const DETAIL = {
  publish: {
    running: `Sending the update to ${BUILD_PROFILE.testApp}. You can wait.`,
    succeeded: 'The mobile update is ready.',
  },
  configure: {
    running: 'Preparing Expo and this app. You can wait.',
    succeeded: 'Mobile publishing is ready.',
  },
};

/**
 * Called once when the job starts and once when it ends, under the same activity id. The error is
 * taken from the redacted copy, since it leaves this module here.
 */
function report(job: EasJob, { onEvent }: Chain): void {
  const { id, kind, appId, status, startedAt, finishedAt, updateGroupId } = job;
  const { error } = shownJob(job);
  recordCommandActivity({
    id: `eas-${kind}:${id}`,
    status,
    appId,
    error,
    startedAt,
    finishedAt,
    kind: kind === 'publish' ? 'publish' : 'setup',
    title: kind === 'publish' ? 'Publish mobile update' : 'Set up mobile publishing',
    detail:
      status === 'running' || status === 'succeeded'
        ? DETAIL[kind][status]
        : 'The operation stopped and needs review.',
    updatedAt: finishedAt ?? startedAt,
  });
  // The fixed kind holds because only `publishUpdate` hands over a listener; set-up jobs have
  // none.
  onEvent?.({
    kind: 'publish',
    jobId: id,
    appId,
    channel: BUILD_PROFILE.testApp,
    status,
    startedAt,
    finishedAt,
    updateGroupId,
    error,
  });
}
