import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { SENT_VERSION } from '@/common/apps/source-sync';
import { type UpstreamLike, whyRefused } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { devOnlyEnv } from '@/system/dev-only-env';
import { withFolderLock } from '@/system/folder-lock';
import { LAST_ARRIVED, LAST_SENT, PUBLISHED_BRANCH, SERVER_REFS, wentFromHere } from './git-adopt';
import { materializeLocalGit } from './git-source';
import { secretFiles } from './own-files';
import { commitAt, GitSourceError, git, gitDo, gitWords, headSha, isPartOf, joinCommits } from './repository';

/** Code leaves this computer as git bundles: app folders have no remote, and nobody's credentials are used. */

export interface SourceBundle {
  bundlePath: string;
  bytes: Uint8Array;
  /** The commit in it. Not the one asked for when that could only be sent without its history. */
  head: string;
  /** The commit that whoever unpacks it has to have already. */
  base?: string;
}

const MB = 1024 * 1024;

/** Below what the server takes at once, so that it is said here what makes the code so big. */
function maxBundleBytes(): number {
  const chosen = Number(devOnlyEnv('BRIMLET_MAX_BUNDLE_BYTES'));
  return Number.isFinite(chosen) && chosen > 0 ? chosen : 90 * MB;
}

/**
 * Packs the commit that the folder is on; with a base only what came after it. A history that is too big, or has secrets in it
 * that the server doesn't know yet, stays here: then the code goes on from the newest commit that the server has.
 */
export async function createBundle(
  repoPath: string,
  ref: string,
  baseSha?: string,
  served = baseSha,
): Promise<SourceBundle> {
  const limit = maxBundleBytes();
  if (!(await hasNewSecrets(repoPath, served))) {
    const bundle = await pack(repoPath, ref, baseSha);
    if (bundle.bytes.length <= limit) return bundle;
    await cleanupBundle(bundle.bundlePath);
  }
  const squashed = await createSquashedBundle(repoPath, ref, served);
  if (squashed.bytes.length <= limit) return squashed;
  await cleanupBundle(squashed.bundlePath);
  const size = (bytes: number) => `${Math.round(bytes / MB)}MB`;
  const heaviest = await heaviestTrackedDirs(repoPath);
  throw new GitSourceError(
    [
      `source is ${size(squashed.bytes.length)}, over the ${size(limit)} deploy limit — even without git history.`,
      ...(heaviest ? [`Heaviest tracked: ${heaviest}.`] : []),
      'Dependencies and build output are rebuilt on the server and should not be committed.',
    ].join(' '),
  );
}

/** The server's commit, where only work of this folder would be replaced by going on from it. */
export const ownServed = async (folder: string, commit: string): Promise<string | undefined> =>
  (await isPartOf(folder, commit)) || (await wentFromHere(folder, commit)) ? commit : undefined;

/** What was committed once stays in the history, also after it has left the code. */
async function hasNewSecrets(repoPath: string, base: string | undefined): Promise<boolean> {
  const served = ['--not', ...(base ? [base] : []), `--glob=${SERVER_REFS}`];
  const args = ['log', '-1', '--full-history', '--diff-filter=AM', '--format=%h', 'HEAD', ...served];
  return (await gitDo(repoPath, [...args, ...secretFiles()])) !== '';
}

/** Removes a bundle together with its folder. */
export const cleanupBundle = (bundlePath: string): Promise<void> =>
  rm(dirname(bundlePath), { recursive: true, force: true }).catch(() => {});

async function pack(
  repository: string,
  ref: string,
  base: string | undefined,
  env?: NodeJS.Dict<string>,
): Promise<SourceBundle> {
  const bundlePath = join(await mkdtemp(join(tmpdir(), 'quarn-bundle-')), 'source.bundle');
  const revisions = ['HEAD', ...(base ? [`^${base}`] : [])];
  const packed = await git(repository, ['bundle', 'create', '--quiet', bundlePath, ...revisions], { env });
  const bytes = packed.ok ? await readFile(bundlePath).catch(() => undefined) : undefined;
  if (bytes) return { bundlePath, bytes, head: ref, base };
  await cleanupBundle(bundlePath);
  throw new GitSourceError(`git bundle create failed for ${ref.slice(0, 7)}: ${gitWords(packed)}`);
}

/**
 * The same files right on top of the base, or on nothing. It is packed from a repository beside the user's, which shares its
 * objects: neither branch nor work tree of theirs is touched.
 */
async function createSquashedBundle(
  repoPath: string,
  ref: string,
  base: string | undefined,
): Promise<SourceBundle> {
  const beside = await mkdtemp(join(tmpdir(), 'quarn-squash-'));
  try {
    const message = `${SENT_VERSION} ${ref.slice(0, 7)} (squashed)`;
    const parent = base ? ['-p', base] : [];
    const squashed = await gitDo(repoPath, ['commit-tree', `${ref}^{tree}`, ...parent, '-m', message]);
    const objects = await gitDo(repoPath, ['rev-parse', '--path-format=absolute', '--git-path', 'objects']);
    const env = { GIT_ALTERNATE_OBJECT_DIRECTORIES: objects };
    await gitDo(beside, ['init', '--quiet', '--bare']);
    await gitDo(beside, ['update-ref', 'HEAD', squashed], { env });
    return await pack(beside, squashed, base, env);
  } finally {
    await rm(beside, { recursive: true, force: true });
  }
}

const MANY_FILES = 50;

async function heaviestTrackedDirs(repoPath: string): Promise<string> {
  const { stdout } = await git(repoPath, ['rev-list', '--objects', '--all']);
  const counts = new Map<string, number>();
  for (const line of stdout.split('\n')) {
    const [folder, ...below] = line.slice(41).trim().split('/');
    if (folder && below.length > 0) counts.set(folder, (counts.get(folder) ?? 0) + 1);
  }
  return [...counts]
    .filter(([, count]) => count > MANY_FILES)
    .sort(([, a], [, b]) => b - a)
    .slice(0, 3)
    .map(([folder, count]) => `${folder}/ (${count} files)`)
    .join(', ');
}

/**
 * Notes what the server has now. A commit that was sent in place of the folder's own becomes part of its history, or it would
 * come back as somebody else's. No file changes. The caller holds the folder's lock.
 */
export async function noteSent(repoPath: string, ref: string, sent: string, branch?: string): Promise<void> {
  if (branch) await git(repoPath, ['update-ref', `${SERVER_REFS}/${branch}`, sent]);
  const head = await headSha(repoPath);
  let last = ref;
  if (head && sent !== ref) {
    const joined = await joinCommits(repoPath, head, head, sent);
    await gitDo(repoPath, ['update-ref', 'HEAD', joined, head]);
    if (head === ref) last = joined;
  }
  await git(repoPath, ['update-ref', LAST_SENT, last]);
  await git(repoPath, ['update-ref', LAST_ARRIVED, sent]);
}

// Publishing

export type PublishPhase = 'committing' | 'packaging' | 'uploading';

export interface UploadedSource {
  /** The server's own commit of this upload: a new one each time. */
  ref: string;
  /** The commit of the app's folder behind it, which tells whether there is anything new to publish. */
  localRef: string;
  branch?: string;
  version?: { ref: string; branch: string; message: string; createdAt: string };
}

/** Sends an app's code as it lies in its folder, to be published. Each phase is reported before its work begins. */
export async function uploadLocalGitSource(
  cwd: string,
  upstream: UpstreamLike,
  projectId: string,
  webAppId: string,
  onPhase: (phase: PublishPhase, detail?: string) => void = () => {},
): Promise<UploadedSource> {
  const { ref, bundle } = await withFolderLock(cwd, async () => {
    onPhase('committing');
    const { repoPath, ref } = await materializeLocalGit(cwd);
    onPhase('packaging');
    const served = await commitAt(repoPath, `${SERVER_REFS}/${PUBLISHED_BRANCH}`);
    const known = served && (await ownServed(repoPath, served));
    return { ref, bundle: await createBundle(repoPath, ref, undefined, known) };
  });
  try {
    onPhase('uploading', sizeOf(bundle.bytes.length));
    const uploaded = await uploadBundle(upstream, projectId, webAppId, bundle);
    await withFolderLock(cwd, () => noteSent(cwd, ref, bundle.head, uploaded.branch));
    return { ...uploaded, localRef: ref };
  } finally {
    await cleanupBundle(bundle.bundlePath);
  }
}

function sizeOf(bytes: number): string {
  const [unit, size] = bytes < 1024 ? ['B', 1] : bytes < MB / 10 ? ['KB', 1024] : ['MB', MB];
  return `${Number((bytes / Number(size)).toFixed(1))} ${unit}`;
}

async function uploadBundle(
  upstream: UpstreamLike,
  projectId: string,
  webAppId: string,
  { bytes: binary, base: baseSha }: SourceBundle,
): Promise<Omit<UploadedSource, 'localRef'>> {
  if (!webAppId.trim()) {
    throw new GitSourceError(
      "Refusing to upload source without naming the app it belongs to — Brimlet would otherwise commit it into this project's primary app.",
    );
  }
  const answer = await upstream.call<Omit<UploadedSource, 'localRef'> | undefined>({
    method: 'POST',
    path: `${upstreamPath('projects', projectId)}/source`,
    query: { webAppId, baseSha },
    binary,
    contentType: 'application/x-git-bundle',
    changes: [{ kind: 'versions', of: { projectId } }],
  });
  if (!answer.ok) {
    const why = whyRefused(answer, `upstream ${answer.status}`);
    throw new GitSourceError(`uploading source bundle to Brimlet failed: ${why}`);
  }
  if (!answer.data?.ref)
    throw new GitSourceError('source upload response missing `ref` (server-side version).');
  return answer.data;
}
