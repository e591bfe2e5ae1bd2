import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import { SERVER_REFS } from './git-adopt';
import { cleanupBundle, createBundle, joinSent } from './git-bundle';
import { readSource, type ServerCopy, sourcePath } from './git-pull';
import { materializeLocalGit } from './git-source';
import { commitAt, FULL_ID, GitSourceError, git } from './repository';

/**
 * Makes the server's branch what the folder is. It replaces other work only after that has been here, where it stays among
 * the restore points. The caller holds the folder's lock.
 */
export async function syncPushRaw(copy: ServerCopy, cwd: string, branch?: string): Promise<{ ref: string }> {
  if (!hasAppSource(cwd)) {
    throw new GitSourceError(
      "There's nothing in this folder yet, so there's nothing to send. Ask your agent to build the app first.",
    );
  }
  const reply = await readSource(copy, branch);
  if (!reply.ok && reply.status !== 404) {
    throw new GitSourceError(reply.errorMessage || `could not read server head (upstream ${reply.status})`);
  }
  const server = reply.data ?? {};
  const head = FULL_ID.test(server.head ?? '') ? server.head!.toLowerCase() : undefined;
  if (head && !(await commitAt(cwd, head))) {
    throw new GitSourceError(
      "Brimlet's copy of this app has changes that this folder doesn't know yet. Bring them in with `brimlet sync`, which also sends yours.",
    );
  }
  const { repoPath, ref } = await materializeLocalGit(cwd);
  const isDelta =
    head && server.gitDeltaVersion === 1 && (await git(cwd, ['merge-base', '--is-ancestor', head, ref])).ok;
  const baseSha = isDelta ? head : undefined;
  const bundle = await createBundle(repoPath, ref, baseSha);
  try {
    const sent = await copy.upstream.call({
      method: 'POST',
      path: sourcePath(copy),
      query: { branch: server.branch ?? branch, baseSha, ...copy.repository },
      binary: bundle.bytes,
      contentType: 'application/x-git-bundle',
    });
    if (!sent.ok) throw new GitSourceError(sent.errorMessage || `push failed (upstream ${sent.status})`);
    await joinSent(repoPath, ref, bundle.head);
    return { ref };
  } finally {
    await cleanupBundle(bundle.bundlePath);
  }
}

/** Whether the folder still is what the server last sent. */
export async function isUntouched(folder: string): Promise<boolean> {
  const [changes, sent] = await Promise.all([
    git(folder, ['status', '--porcelain']),
    git(folder, ['for-each-ref', '--points-at=HEAD', SERVER_REFS]),
  ]);
  return changes.ok && changes.stdout === '' && sent.stdout !== '';
}
