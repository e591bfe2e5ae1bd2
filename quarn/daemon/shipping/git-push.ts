import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import { whyRefused } from '@/quarn/daemon/cloud/upstream';
import { withFolderLock } from '@/system/folder-lock';
import { LAST_SENT, SERVER_REFS } from './git-adopt';
import { cleanupBundle, createBundle, noteSent, ownServed } from './git-bundle';
import { readSource, type ServerCopy, sourcePath } from './git-pull';
import { materializeLocalGit } from './git-source';
import { FULL_ID, GitSourceError, git, isPartOf } from './repository';
import { untilTouched } from './untouched';

/**
 * Makes the server's branch what the folder is. It replaces other work only after that has been here, where it stays among
 * the restore points.
 */
export async function syncPushRaw(copy: ServerCopy, cwd: string, branch?: string): Promise<{ ref: string }> {
  if (!hasAppSource(cwd)) {
    throw new GitSourceError(
      "There's nothing in this folder yet, so there's nothing to send. Ask your agent to build the app first.",
    );
  }
  const reply = await readSource(copy, branch);
  if (!reply.ok && reply.status !== 404) {
    throw new GitSourceError(whyRefused(reply, `could not read server head (upstream ${reply.status})`));
  }
  const server = reply.data;
  const target = server?.branch ?? branch;
  const head = FULL_ID.test(server?.head ?? '') ? server!.head!.toLowerCase() : undefined;
  const { ref, bundle } = await withFolderLock(cwd, async () => {
    if (head && !(await hasMet(cwd, head))) {
      throw new GitSourceError(
        "Brimlet's copy of this app has changes that this folder doesn't know yet. Bring them in with `brimlet sync`, which also sends yours.",
      );
    }
    const { ref } = await materializeLocalGit(cwd);
    const known = server?.gitDeltaVersion === 1 && head ? await ownServed(cwd, head) : undefined;
    const base = known && (await isPartOf(cwd, known)) ? known : undefined;
    return { ref, bundle: await createBundle(cwd, ref, base, known) };
  });
  try {
    const sent = await copy.upstream.call({
      method: 'POST',
      path: sourcePath(copy),
      query: { branch: target, baseSha: bundle.base, ...copy.repository },
      binary: bundle.bytes,
      contentType: 'application/x-git-bundle',
      changes: [{ kind: 'versions', of: { projectId: copy.projectId } }],
    });
    if (!sent.ok) throw new GitSourceError(whyRefused(sent, `push failed (upstream ${sent.status})`));
    await withFolderLock(cwd, () => noteSent(cwd, ref, bundle.head, target));
    return { ref };
  } finally {
    await cleanupBundle(bundle.bundlePath);
  }
}

/**
 * Whether nothing is lost here when a commit of the server is replaced. To have fetched it is not enough: bringing it in may
 * have failed.
 */
async function hasMet(folder: string, commit: string): Promise<boolean> {
  const args = ['for-each-ref', '--count=1', `--contains=${commit}`, 'refs/heads', 'refs/brimlet'];
  return (await git(folder, args)).stdout !== '' || (await isPartOf(folder, commit));
}

/** Whether the folder still is what came from the server, or went there. */
export const isAsSent = (folder: string): Promise<boolean> =>
  untilTouched(folder, 'sent', async () => {
    const [changes, sent] = await Promise.all([
      git(folder, ['status', '--porcelain', '--ignore-submodules=dirty']),
      git(folder, ['for-each-ref', '--points-at=HEAD', SERVER_REFS, LAST_SENT]),
    ]);
    return changes.ok && changes.stdout === '' && sent.stdout !== '';
  });
