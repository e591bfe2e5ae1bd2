import { setTimeout as delay } from 'node:timers/promises';
import type { SeedResult, SyncResult } from '@/common/apps/source-sync';
import { hasAppSource } from '@/quarn/daemon/apps/app-source';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { withFolderLock } from '@/system/folder-lock';
import { recoverCachedBaseline } from './git-adopt';
import { gitBin, NO_GIT_MESSAGE } from './git-bin';
import { syncPull } from './git-sync';
import { headSha, isGitRepo } from './repository';

export interface SeedRequest {
  upstream: UpstreamLike;
  projectId: string;
  webAppId: string;
  cwd: string;
  branch?: string;
  timeoutMs?: number;
}

const BUDGET_MS = 60_000;

/**
 * Brings an app's first code into its folder. A new app's repository may still be filled on the server, so it is asked for
 * again and again for a while, each time later: every question costs the server a copy.
 */
export async function seedAppFolder(request: SeedRequest): Promise<SeedResult> {
  const { webAppId, cwd, branch, timeoutMs = BUDGET_MS, ...rest } = request;
  if (!gitBin()) {
    return {
      ok: false,
      seeded: false,
      ready: false,
      state: 'error',
      message: NO_GIT_MESSAGE,
      retryable: false,
    };
  }
  const startedAt = Date.now();
  const here = await findCodeHere(cwd, branch);
  if (here) return here;

  let last: SyncResult;
  for (let attempt = 1; ; attempt++) {
    last = await syncPull({ ...rest, cwd, branch, target: { webAppId } });
    if (last.ok && (await hasCode(cwd))) {
      return { ok: true, seeded: true, ready: true, state: last.state };
    }
    if (last.state === 'diverged') {
      const { state, message } = last;
      return { ok: false, seeded: false, ready: false, state, message, retryable: false };
    }
    const pause = Math.min(1000 * attempt, 5000);
    if (Date.now() - startedAt + pause >= timeoutMs) break;
    await delay(pause);
  }
  const { ok, state } = last;
  const message = ok
    ? "The app's repo has no code yet — the agent will start from scratch."
    : `${last.message || "Couldn't fetch the app's code"} — Brimlet may still be setting up this app's repo. Try again in a moment.`;
  return { ok, seeded: false, ready: false, state, message, retryable: true };
}

async function findCodeHere(cwd: string, branch: string | undefined): Promise<SeedResult | undefined> {
  const found = { ok: true, ready: true, state: 'synced' } as const;
  if (await hasCode(cwd)) return { ...found, seeded: false, message: 'already has code' };
  const isOwn = await isGitRepo(cwd);
  const isBack = isOwn && (await withFolderLock(cwd, () => recoverCachedBaseline(cwd, branch)));
  return isBack
    ? { ...found, seeded: true, message: 'recovered the generated app from this computer' }
    : undefined;
}

/** In a repository without a commit, files are left of an earlier try that was broken off. */
const hasCode = async (cwd: string): Promise<boolean> =>
  hasAppSource(cwd) && (!(await isGitRepo(cwd)) || (await headSha(cwd)) !== undefined);
