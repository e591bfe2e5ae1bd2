import { createReadStream } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { Readable } from 'node:stream';
import type { DesktopBuildJob, DesktopTarget } from '@/common/apps/builds';
import { type DesktopRelease, PublishedInstaller } from '@/common/records/desktop-release';
import { id, readAs, record } from '@/common/records/schema';
import { messageOf } from '@/common/text/error-message.pure';
import { whyRefused } from '@/quarn/daemon/cloud/upstream';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { appDataFile, type WithDataFolder } from './app-data-file';

/**
 * Puts an installer where others can load it down, and beside it the small file in which installed apps read that there is
 * a newer one. Installers are large, so they go straight to the store and never through the cloud's own API.
 */

const NO_STORAGE =
  "Brimlet could not get an upload URL for your project's storage. Check the project has storage provisioned.";

/** The names that the packager gives that file. */
const UPDATE_MANIFEST: Record<DesktopTarget, string> = {
  mac: 'latest-mac.yml',
  win: 'latest.yml',
  linux: 'latest-linux.yml',
};

/** With a wrong one, some browsers show an installer instead of saving it. */
const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.dmg': 'application/x-apple-diskimage',
  '.exe': 'application/vnd.microsoft.portable-executable',
  '.zip': 'application/zip',
  '.yml': 'text/yaml',
};

/** The same for every release: an installed app looks for the next one where it found the last. */
const releasePrefix = (projectId: string, appId: string) => `desktop/${projectId}/${appId}`;

export type PublishedBuild = ({ ok: true } & DesktopRelease) | { ok: false; error: string };

/** The last release of each system. Its owner wants the link again long after the build is forgotten. */
const releases = appDataFile('desktop-releases.json');

/** By the id of the build. */
const uploads = new Map<string, { appId: string; target: DesktopTarget; end: Promise<PublishedBuild> }>();

export async function releaseState(
  daemon: WithDataFolder,
  appId: string,
  target: DesktopTarget,
): Promise<{ release?: PublishedInstaller; uploading?: string }> {
  const release = readAs(PublishedInstaller, (await releases.read(daemon, appId))[target]);
  const [uploading] = [...uploads].find(([, one]) => one.appId === appId && one.target === target) ?? [];
  return {
    ...(release && { release }),
    ...(uploading && { uploading }),
  };
}

/** Whoever asks again while it is on its way waits for the same upload. */
export function publishDesktopBuild(
  daemon: Pick<DaemonParts, 'upstream' | 'dataFolder'>,
  projectId: string | undefined,
  job: DesktopBuildJob,
): Promise<PublishedBuild> {
  const { id, appId, target } = job;
  const known = uploads.get(id);
  if (known) return known.end;
  const end = publish(daemon, projectId, job).finally(() => uploads.delete(id));
  uploads.set(id, { appId, target, end });
  return end;
}

async function publish(
  daemon: Pick<DaemonParts, 'upstream' | 'dataFolder'>,
  projectId: string | undefined,
  { id, appId, status, startedAt, artifactPath, target }: DesktopBuildJob,
): Promise<PublishedBuild> {
  const refuse = (error: string) => ({ ok: false as const, error });
  if (status !== 'succeeded' || !artifactPath) return refuse('That build has no installer to publish yet.');
  const installer = await stat(artifactPath).catch(() => undefined);
  if (!installer)
    return refuse('The installer is no longer on this machine — it was moved or cleaned up. Build again.');
  if (!projectId) return refuse('No project is selected on this device.');
  const { upstream } = daemon;
  const prefix = releasePrefix(projectId, appId);

  const { data: signed, ...refused } = await signUpload(upstream, artifactPath, prefix);
  if (!signed) return refuse(whyRefused(refused, NO_STORAGE));
  try {
    if (!(await upload(signed.uploadUrl, artifactPath))) return refuse('Storage rejected the upload.');
  } catch (error) {
    return refuse(`Upload failed: ${messageOf(error) || 'unknown error'}`);
  }
  const updateUrl = await publishManifest(
    upstream,
    join(dirname(artifactPath), UPDATE_MANIFEST[target]),
    Date.parse(startedAt),
    prefix,
  );
  const release: DesktopRelease = {
    downloadUrl: signed.publicUrl,
    bytes: installer.size,
    ...(updateUrl && { updateUrl, updateBaseUrl: updateUrl.slice(0, updateUrl.lastIndexOf('/')) }),
  };
  const published: PublishedInstaller = {
    ...release,
    jobId: id,
    fileName: basename(artifactPath),
    publishedAt: new Date().toISOString(),
  };
  // It is out there all the same when this can't be written down.
  await releases
    .change(daemon, appId, (known) => ({ ...known, [target]: published }))
    .catch((error) => console.warn('[Builds] Could not remember the release:', error));
  return { ok: true, ...release };
}

/**
 * An app that can't update itself is still an app: no failure here undoes the release. A file that an earlier build left
 * would offer that one's version.
 */
async function publishManifest(
  upstream: DaemonParts['upstream'],
  path: string,
  since: number,
  prefix: string,
) {
  try {
    if ((await stat(path)).mtimeMs < since) return undefined;
    const { data: signed } = await signUpload(upstream, path, prefix);
    return signed && (await upload(signed.uploadUrl, path)) ? signed.publicUrl : undefined;
  } catch {
    return undefined;
  }
}

const contentTypeFor = (path: string) => CONTENT_TYPES[extname(path)] ?? 'application/octet-stream';

/** Where a file is sent, and where it is found afterwards. */
const UploadPlace = record({ uploadUrl: id(), publicUrl: id() });

function signUpload(upstream: DaemonParts['upstream'], path: string, prefix: string) {
  const body = { filename: basename(path), content_type: contentTypeFor(path), prefix };
  const request = { method: 'POST', body, changes: [], reads: UploadPlace };
  return upstream.callAbsolute('/storage/presigned-upload', request);
}

/** Streamed from the disk: an installer never lies in memory. */
async function upload(url: string, path: string): Promise<boolean> {
  const { size } = await stat(path);
  const answer = await fetch(url, {
    method: 'PUT',
    headers: { 'content-type': contentTypeFor(path), 'content-length': String(size) },
    body: Readable.toWeb(createReadStream(path)) as ReadableStream,
    duplex: 'half',
  } as RequestInit);
  return answer.ok;
}
