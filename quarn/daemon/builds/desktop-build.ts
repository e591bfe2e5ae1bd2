import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type DesktopBuildJob, type DesktopTarget, INSTALLER_CONFIG_FILE } from '@/common/apps/builds';
import { stripAnsi } from '@/common/text/terminal-text.pure';
import { agentPathEnv } from '@/quarn/cli/agent-path';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { registerSecret } from '@/quarn/daemon/server/redact.pure';
import { withGitOnPath } from '@/quarn/daemon/shipping/git-bin';
import { createJobStore } from '@/system/child-job';
import { notDownloaded, startNpx, wasOffline } from '@/system/npx';
import { MAX_OUTPUT, shownJob, shownJobsOf } from './shown-job';

/** Installers of the owner's desktop apps, made and signed on this computer with the owner's own certificate. */

const PACKAGER = 'electron-builder';
const RELEASE_FOLDER = 'release';
const LONGEST_PATH = 1_024;
/** The notary service alone can take a quarter of an hour. */
const HARD_TIMEOUT_MS = 40 * 60_000;

export const DESKTOP_TARGETS: readonly DesktopTarget[] = ['mac', 'win', 'linux'];

/** What people open to install an app, most wanted first. */
const INSTALLERS: Record<DesktopTarget, readonly string[]> = {
  mac: ['.dmg', '.zip'],
  win: ['.exe', '.msi'],
  linux: ['.AppImage', '.deb', '.rpm'],
};
const SYSTEM: Record<DesktopTarget, string> = { mac: 'macOS', win: 'Windows', linux: 'Linux' };

/** Certificates and their passwords, by the names under which the packager reads them. */
export const SIGNING_KEYS = [
  ...(['CSC_LINK', 'CSC_KEY_PASSWORD', 'WIN_CSC_LINK', 'WIN_CSC_KEY_PASSWORD'] as const),
  ...(['APPLE_ID', 'APPLE_APP_SPECIFIC_PASSWORD', 'APPLE_TEAM_ID'] as const),
];
export type Signing = Partial<Record<(typeof SIGNING_KEYS)[number], string>>;

/** What the cloud keeps of a build. */
export type DesktopDeployEvent = { kind: 'build'; jobId: string } & Pick<
  DesktopBuildJob,
  'appId' | 'target' | 'status' | 'startedAt' | 'finishedAt' | 'artifactBytes' | 'signed' | 'error'
>;

type Details = Pick<DesktopBuildJob, 'appId' | 'target' | 'signed' | 'artifactPath' | 'artifactBytes'>;
const jobs = createJobStore<Details>();

export const currentTarget = (platform = process.platform): DesktopTarget =>
  platform === 'darwin' ? 'mac' : platform === 'win32' ? 'win' : 'linux';

export const targetUnavailableReason = (target: DesktopTarget, platform = process.platform) =>
  target === 'mac' && platform !== 'darwin'
    ? "A Mac app can only be built on a Mac — signing and disk-image tools are Apple's and have no substitute elsewhere. Build the Windows or Linux version here instead."
    : null;

export async function startDesktopBuild(options: {
  appId: string;
  cwd: string;
  target?: DesktopTarget;
  signing?: Signing;
  onEvent?: (event: DesktopDeployEvent) => void;
}): Promise<{ ok: true; job: DesktopBuildJob } | { ok: false; error: string }> {
  const { appId, cwd, target = currentTarget(), signing = {}, onEvent } = options;
  const refuse = (error: string) => ({ ok: false as const, error });
  if (!existsSync(cwd))
    return refuse('This app has no folder on this computer yet — link one so the build has code to package.');
  if (!existsSync(join(cwd, INSTALLER_CONFIG_FILE)))
    return refuse(
      `No ${INSTALLER_CONFIG_FILE} in this app — that file is what says how the installer is made.`,
    );
  const unavailable = targetUnavailableReason(target);
  if (unavailable) return refuse(unavailable);

  const env = signingEnv(withGitOnPath(await agentPathEnv()), target, signing);
  // Whatever the app's own settings say, nothing is sent anywhere and the installer lies where it is looked for.
  const args = [
    PACKAGER,
    `--${target}`,
    '--publish',
    'never',
    `--config.directories.output=${RELEASE_FOLDER}`,
  ];
  const signed = Boolean(target === 'mac' ? signing.CSC_LINK : target === 'win' && signing.WIN_CSC_LINK);
  const job = jobs.startJob(
    { appId, target, signed },
    {
      start: () => startNpx(args, { cwd, env, fetch: true }),
      maxChars: MAX_OUTPUT,
      limit: { ms: HARD_TIMEOUT_MS, error: 'The build ran for 40 minutes without finishing.' },
      onOutput: (text, running) => noteWritten(text, running, cwd),
      judge: (ended) => judge(ended, cwd),
      onChange: (changed) => report(changed, onEvent),
    },
  );
  return job.status === 'failed'
    ? refuse(job.error || `could not start ${PACKAGER}`)
    : { ok: true, job: shownJob(job) };
}

export const getDesktopBuild = (appId: string, id: string): DesktopBuildJob | undefined =>
  shownJobsOf(appId, [jobs.getJob(id)])[0];

export const listDesktopBuildsForApp = (appId: string): DesktopBuildJob[] =>
  shownJobsOf(appId, jobs.listJobs());

export const cancelDesktopBuild = (id: string) => jobs.cancelJob(id);

function signingEnv(env: NodeJS.Dict<string>, target: DesktopTarget, signing: Signing): NodeJS.Dict<string> {
  for (const [key, value] of Object.entries(signing)) {
    // A link can be the certificate itself. One that is a path may stand in any text.
    if (key.includes('PASSWORD') || value.length > LONGEST_PATH) registerSecret(value);
  }
  return {
    ...env,
    // Otherwise the packager takes whatever certificate it finds on this computer, and signs a customer's app with it.
    ...Object.fromEntries(SIGNING_KEYS.map((key) => [key, signing[key]])),
    ...(target === 'mac' && !signing.CSC_LINK && { CSC_IDENTITY_AUTO_DISCOVERY: 'false' }),
  };
}

/** The packager tells of each file as it begins it. What was really made is looked up in the end. */
function noteWritten(text: string, job: Details, cwd: string): void {
  const [, file] = /\bfile=(.+?)(?=\s+\w+=|$)/m.exec(text) ?? [];
  const path = file && resolve(cwd, file.trim());
  if (path && existsSync(path)) job.artifactPath = path;
}

async function judge(job: DesktopBuildJob & { exitCode: number | null }, cwd: string) {
  if (job.exitCode !== 0) {
    return wasOffline(stripAnsi(job.output))
      ? notDownloaded('The tool that makes installers')
      : `${PACKAGER} exited with code ${job.exitCode ?? 'unknown'}`;
  }
  const installer = await findInstaller(cwd, job.target, Date.parse(job.startedAt));
  job.artifactPath = installer?.path;
  job.artifactBytes = installer?.bytes;
  return installer
    ? undefined
    : `The build finished but produced no installer. Check the targets in ${INSTALLER_CONFIG_FILE}.`;
}

/** The installer that was made since then: an older one would look like a success and be the wrong file. */
async function findInstaller(
  cwd: string,
  target: DesktopTarget,
  since: number,
): Promise<{ path: string; bytes: number } | undefined> {
  const folder = join(cwd, RELEASE_FOLDER);
  const names = await readdir(folder).catch(() => []);
  const found = await Promise.all(
    names.map(async (name) => {
      const rank = INSTALLERS[target].findIndex((ending) => name.endsWith(ending));
      const path = join(folder, name);
      const file = rank < 0 ? undefined : await stat(path).catch(() => undefined);
      return file?.isFile() && file.mtimeMs >= since
        ? [{ rank, path, bytes: file.size, at: file.mtimeMs }]
        : [];
    }),
  );
  const [best] = found.flat().sort((a, b) => a.rank - b.rank || b.at - a.at);
  return best && { path: best.path, bytes: best.bytes };
}

const DETAIL = {
  running: 'Packaging the desktop app. You can wait.',
  succeeded: 'The installer is ready.',
  cancelled: 'The build was cancelled.',
  failed: 'The build stopped and needs review.',
};

function report(job: DesktopBuildJob, onEvent?: (event: DesktopDeployEvent) => void): void {
  const { id, appId, target, status, startedAt, finishedAt, artifactBytes, signed } = job;
  const { error } = shownJob(job);
  recordCommandActivity({
    id: `desktop-build:${id}`,
    kind: 'build',
    status,
    appId,
    error,
    startedAt,
    finishedAt,
    title: `Build ${SYSTEM[target]} installer`,
    detail: DETAIL[status],
    updatedAt: finishedAt ?? startedAt,
  });
  onEvent?.({
    kind: 'build',
    jobId: id,
    appId,
    target,
    status,
    startedAt,
    finishedAt,
    artifactBytes,
    signed,
    error,
  });
}
