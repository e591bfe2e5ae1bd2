/*
 * Installs a client on a device as a background job that callers poll by id. The start call
 * returns at once; behind it the published versions are fetched, the project's SDK is read from
 * its files, a release is picked, and the client is taken from the cache folder or downloaded into
 * it, before the caller's install and open callbacks run in that order. The steps write into one
 * shared job object, which is both what a poll returns and what the activity records are made
 * from. A failure in these steps ends as a failed status on that object, not as a rejection to the
 * caller.
 */
import { randomUUID } from 'node:crypto';
import { createWriteStream, existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import type { ExpoGoInstall, Platform } from '@/common/apps/builds';
import { isRecord, parseRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { recordCommandActivity } from '@/quarn/daemon/server/command-center-activity';
import { runProcess } from '@/system/run-process';
import { safeLeafName } from '@/system/safe-path';
import { serialQueue } from '@/system/serial-queue';
import { putInPlace } from '@/system/whole-file';
import type { WithDataFolder } from './app-data-file';
import type { SimulatorOutcome } from './simulator-actions';

/**
 * Expo Go shows a project on a phone, but only a project of its own version. So the client that fits is looked up, loaded
 * down once, and put on the phone; nothing of it happens before the owner asks.
 */

const VERSIONS_URL = 'https://api.expo.dev/v2/versions/latest';
/** How long one can still ask how it ended. */
const JOB_TTL_MS = 10 * 60_000;

/**
 * Held in memory only. A poll gets the live object, so it sees progress without anything being
 * stored again.
 */
const jobs = new Map<string, ExpoGoInstall>();

export const getExpoGoJob = (id: string) => jobs.get(id);

export interface InstallOptions {
  appId?: string;
  platform: Platform;
  deviceId: string;
  /** The project, which says the version it needs. */
  cwd?: string;
  install(artifact: string): Promise<SimulatorOutcome>;
  /** What the owner wanted in the first place. */
  open(): Promise<{ ok: boolean; error?: string }>;
}

export function startExpoGoInstall(
  { dataFolder }: WithDataFolder,
  options: InstallOptions,
): { jobId: string } {
  const { platform, deviceId, appId } = options;
  const job: ExpoGoInstall = {
    id: randomUUID(),
    platform,
    deviceId,
    status: 'downloading',
    sdkVersion: '',
    clientVersion: '',
    matchedProjectSdk: true,
  };
  jobs.set(job.id, job);
  const startedAt = new Date().toISOString();
  const report = () => appId && recordProgress(job, appId, startedAt);
  report();
  // Nobody awaits this, so the catch has to come first: it turns a rejection into a failed status,
  // and the step after it then reports the end and sets the expiry for both outcomes.
  void run(job, options, join(dataFolder, 'expo-go'), report)
    .catch((error) => {
      const { message, detail } = error instanceof Stopped ? error : new Stopped(messageOf(error));
      Object.assign(job, { status: 'failed', error: message, detail });
    })
    .then(() => {
      report();
      // unref keeps this timer from holding the process open for ten minutes.
      setTimeout(() => jobs.delete(job.id), JOB_TTL_MS).unref();
    });
  return { jobId: job.id };
}

/**
 * Carries a sentence to show as the job's error, with the technical cause beside it in `detail`.
 * Other errors are wrapped in one at the end and have no detail.
 */
class Stopped extends Error {
  constructor(
    message: string,
    readonly detail?: string,
  ) {
    super(message);
  }
}

async function run(
  job: ExpoGoInstall,
  options: InstallOptions,
  cache: string,
  report: () => void,
): Promise<void> {
  const { platform, cwd, install, open } = options;
  const release = pickRelease(await readVersions(), platform, await sdkOf(cwd));
  if (!release) throw new Stopped("Expo doesn't publish an Expo Go build for this project's SDK.");
  // The address stays off the job, which callers can read. The rest must be on it before the
  // download, because fetchClient takes clientVersion from the job.
  const { url, ...chosen } = release;
  Object.assign(job, chosen);
  const artifact = await fetchClient(job, url, cache, report).catch((error) => {
    throw new Stopped("The Expo Go download didn't finish.", messageOf(error));
  });

  job.status = 'installing';
  report();
  const installed = await install(artifact.path);
  if (!installed.ok) {
    // Half of a client installs as well, and then crashes: the next attempt loads it down again.
    await rm(artifact.home, { recursive: true, force: true });
    throw new Stopped(installed.error || "Couldn't install Expo Go in the simulator.");
  }
  job.status = 'opening';
  report();
  const opened = await open();
  if (!opened.ok) throw new Stopped(opened.error || "Couldn't open your app.");
  // Not reported here: the last step in startExpoGoInstall does that for success and failure
  // alike.
  Object.assign(job, { status: 'succeeded', progress: 1 });
}

async function readVersions(): Promise<unknown> {
  try {
    const answer = await fetch(VERSIONS_URL, { signal: AbortSignal.timeout(30_000) });
    if (!answer.ok) throw new Error(`HTTP ${answer.status}`);
    return await answer.json();
  } catch (error) {
    // A timeout, an HTTP error and a body that isn't JSON all end here, told apart only by the
    // detail.
    throw new Stopped("Couldn't reach Expo to find the right version of Expo Go.", messageOf(error));
  }
}

async function sdkOf(cwd: string | undefined): Promise<string | undefined> {
  // A file that can't be read counts as empty text, so a project without app.json doesn't stop the
  // job.
  const read = async (name: string) =>
    cwd && parseRecord(await readFile(join(cwd, name), 'utf8').catch(() => ''));
  return projectSdkVersion(await read('package.json'), await read('app.json'));
}

/** As "54.0.0". A project that takes whatever is newest pins none. */
export function projectSdkVersion(manifest: unknown, appJson: unknown): string | undefined {
  const range =
    textOf(recordOf(recordOf(manifest).dependencies).expo) ??
    textOf(recordOf(recordOf(appJson).expo).sdkVersion);
  // The first number before a dot wins: "~54.0.10" gives 54, and ">=53.0.0 <55" gives 53. Without
  // a dot, the number must end the text, as in "^54". "latest" matches neither and gives
  // undefined.
  const [, major] = /(\d+)\s*\./.exec(range ?? '') ?? /^\D*(\d+)$/.exec(range ?? '') ?? [];
  return major && `${major}.0.0`;
}

export function pickRelease(answer: unknown, platform: Platform, projectSdk: string | undefined) {
  const manifest = recordOf(recordOf(answer).data ?? answer);
  const versions = recordOf(manifest.sdkVersions);
  const clientOf = (sdkVersion: string | undefined) => {
    // hasOwn keeps a version text that happens to name an inherited property from finding
    // something on the prototype.
    const entry = sdkVersion && Object.hasOwn(versions, sdkVersion) ? versions[sdkVersion] : undefined;
    const url = isRecord(entry) && textOf(entry[`${platform}ClientUrl`]);
    if (!url || !sdkVersion) return undefined;
    const clientVersion = textOf(recordOf(entry)[`${platform}ClientVersion`]) ?? sdkVersion;
    return { url, clientVersion, sdkVersion, matchedProjectSdk: sdkVersion === projectSdk };
  };
  // Without a pinned SDK, or without a client for it, the version that Expo names is tried. It is
  // then marked as not matching the project, unless it is the same one.
  return clientOf(projectSdk) ?? clientOf(textOf(manifest.expoGoSdkVersion));
}

/** Two phones that need the same client wait for one download. */
const queue = serialQueue();

/** The client as it is installed, and what has to go when it is no good. */
interface Artifact {
  path: string;
  home: string;
}

async function fetchClient(
  job: ExpoGoInstall,
  url: string,
  cache: string,
  report: () => void,
): Promise<Artifact> {
  const { platform, clientVersion } = job;
  const name = safeLeafName(`${platform}-${clientVersion}`);
  // The version comes out of a network answer and becomes part of a path, so a name that can't be
  // a single file name stops here. An address that doesn't parse makes `new URL` throw, with the
  // same end for the job.
  if (!name || new URL(url).protocol !== 'https:') throw new Error("Expo's answer can't be trusted.");
  // For iOS this is a folder around the bundle; for Android it is the APK itself, so path and home
  // are the same.
  const home = join(cache, platform === 'ios' ? name : `${name}.apk`);
  const path = platform === 'ios' ? join(home, 'Expo Go.app') : home;
  return queue(home, async () => {
    // Checked inside the queue, so that whoever waited for the same client finds it here instead
    // of downloading again.
    if (existsSync(platform === 'ios' ? join(path, 'Info.plist') : path)) return { path, home };
    await mkdir(cache, { recursive: true });
    const part = join(cache, `${name}.part`);
    try {
      await download(job, url, part, report);
      // What is left of an earlier attempt has to go, since a rename onto a folder with content
      // fails.
      await rm(home, { recursive: true, force: true });
      if (platform === 'ios') await unpack(part, path);
      else await putInPlace(part, path);
    } finally {
      await rm(part, { force: true });
    }
    return { path, home };
  });
}

async function download(job: ExpoGoInstall, url: string, part: string, report: () => void): Promise<void> {
  const answer = await fetch(url);
  if (!answer.ok || !answer.body) throw new Error(`HTTP ${answer.status}`);
  // A missing header gives Number(null), which is 0 and so undefined: the download then runs
  // without progress.
  const total = Number(answer.headers.get('content-length')) || undefined;
  job.totalBytes = total;
  let received = 0;
  const count = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      received += chunk.length;
      if (total) {
        // Progress is set with each chunk but reported only when it enters another tenth. Of 1000
        // bytes, going from 90 to 130 is reported; going on to 180 is not.
        const before = Math.floor((job.progress ?? 0) * 10);
        job.progress = Math.min(received / total, 1);
        if (Math.floor(job.progress * 10) !== before) report();
      }
      done(null, chunk);
    },
  });
  // Resolves once the file is fully written, and rejects when the network, the counter or the disk
  // fails.
  await pipeline(Readable.fromWeb(answer.body as ReadableStream), count, createWriteStream(part));
  if ((await stat(part)).size === 0) throw new Error('empty download');
}

/** The archive holds what belongs into the bundle, without the bundle around it. */
async function unpack(archive: string, bundle: string): Promise<void> {
  // Half of a bundle would pass for it at the next start.
  const half = `${archive}.d`;
  await rm(half, { recursive: true, force: true });
  await mkdir(half);
  const result = await runProcess('tar', ['-xzf', archive, '-C', half], { timeoutMs: 5 * 60_000 });
  if (result.ok && existsSync(join(half, 'Info.plist'))) {
    await mkdir(dirname(bundle), { recursive: true });
    // Both paths lie in the cache folder, so the finished bundle appears in one move, and its
    // Info.plist is never there before the rest.
    return rename(half, bundle);
  }
  await rm(half, { recursive: true, force: true });
  const reason = result.error?.message ?? result.stderr.trim();
  // When tar succeeds but no Info.plist came out, the fixed sentence is used, even if tar wrote
  // something to stderr.
  throw new Error((!result.ok && reason) || "the downloaded Expo Go didn't look like an app bundle");
}

const DETAIL: Record<ExpoGoInstall['status'], string> = {
  downloading: 'Downloading the matching Expo Go app. You can wait.',
  installing: 'Installing Expo Go in the simulator.',
  opening: 'Opening your app in the simulator.',
  succeeded: 'Your app is open in the simulator.',
  failed: 'Simulator setup stopped and needs review.',
};

/**
 * The id stays the same for all reports of one job. Downloading, installing and opening are all
 * recorded as running, and differ only in their detail text.
 */
const recordProgress = ({ id, status, progress, error }: ExpoGoInstall, appId: string, startedAt: string) =>
  recordCommandActivity({
    id: `expo-go:${id}`,
    kind: 'setup',
    title: 'Set up the simulator',
    detail: DETAIL[status],
    status: status === 'failed' || status === 'succeeded' ? status : 'running',
    appId,
    progress,
    error,
    startedAt,
  });
