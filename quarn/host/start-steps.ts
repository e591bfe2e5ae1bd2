import { setTimeout as sleep } from 'node:timers/promises';
import type { JobRun } from '@/common/records/job-run';
import { warmAgentPath } from '@/quarn/cli/agent-path';
import { reapOrphanDevServers, startIdleSweep } from '@/quarn/daemon/apps/dev-servers';
import { type UpstreamLike, upstreamUntil } from '@/quarn/daemon/cloud/upstream';
import { resumeLivePlans } from '@/quarn/daemon/planning/project-task-runner';
import { endAbandonedTalks } from '@/quarn/daemon/routes/voice-talks';
import { activeRuns } from '@/quarn/daemon/runs/active-runs';
import { tellInterrupted } from '@/quarn/daemon/runs/interrupted-turns';
import { listLeftRunning, reconcileInterruptedJobs } from '@/quarn/daemon/runs/job-runs';
import { reconcileOpenRuns } from '@/quarn/daemon/runs/subtask-trace';
import { takeStockOfLeft } from '@/quarn/daemon/runs/turn-wrap-up';
import { keepSending } from '@/quarn/daemon/runs/unsent-work';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { gitBin, NO_GIT_MESSAGE } from '@/quarn/daemon/shipping/git-bin';
import { brimletFile } from '@/system/home-paths';
import { endAbandonedAgents } from '@/system/leftovers';
import { isAnotherAppRunning } from './handshake';

/** The app starts also while the cloud is slow. */
const CATCH_UP_MS = 2_000;

/**
 * What happens before the daemon takes its first request, in this order. Whatever closes the work of a process that died
 * belongs here: once requests come in, a run of this process would look the same. Gives what follows once the daemon
 * listens.
 */
export async function runStepsBeforeDaemon(daemon: DaemonParts): Promise<() => Promise<void>> {
  // Asked while the session file is still the other app's. While that app runs, what is open may be its work.
  const isAlone = !(await atStart('look for another app', isAnotherAppRunning));
  await atStart('find git', reportGit);
  await atStart('read the login shell', warmAgentPath);
  // Before anything starts in their folders again.
  await atStart('end the agents of an app that died', endAbandonedAgents);
  if (isAlone) await atStart('end the dev servers of an app that died', reapOrphanDevServers);
  // What has ended is told before anything counts as interrupted.
  await atStart('go on with what waits for the cloud', () =>
    daemon.outbox.open(brimletFile('outbox'), { isAlone }),
  );
  if (isAlone) await atStart('end the voice talks of an app that died', () => endAbandonedTalks(daemon));
  const closing = isAlone ? closeInterruptedWork(daemon) : undefined;
  await Promise.race([closing, sleep(CATCH_UP_MS, undefined, { ref: false })]);

  return async () => {
    await atStart('watch for idle dev servers', startIdleSweep);
    // Their agents start in the background: the app is there already. Steps that have ended are not done again.
    if (closing && isSignedIn(daemon))
      void atStart('go on with interrupted plans', () => closing.then(() => resumeLivePlans(daemon)));
    await atStart('send work that the cloud lacks', () => keepSending(daemon.upstream));
  };
}

/** A step that fails is a log line and never keeps the app from starting. */
export async function atStart<T>(what: string, run: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await run();
  } catch (error) {
    console.error(`[Brimlet Code] Could not ${what}:`, error);
    return undefined;
  }
}

/** Without an account there is nobody to ask what an earlier app has left. */
const isSignedIn = ({ host }: DaemonParts) => host.getBridgeJwt() !== undefined;

/** Plans wait for the first try, and go on without it when the cloud doesn't answer. */
const FIRST_TRY_MS = 5_000;
const RETRY_MS = 60_000;

/**
 * Closes records of work whose process died, once the cloud knows what had ended before. Without a network or an account
 * that has to wait, until a moment when nothing runs here: whatever is open then is nobody's. An account sees its own
 * records alone, so whoever signs in later has theirs closed then.
 */
async function closeInterruptedWork(daemon: DaemonParts): Promise<void> {
  const { upstream, outbox } = daemon;
  const closedFor = new Set<string | undefined>();
  /** Turns that nobody has told of yet, by account. Read before they are closed: the answer to that can get lost. */
  const cutOff = new Map<string | undefined, readonly JobRun[]>();
  let left: readonly JobRun[] = [];

  /** Gives whether it was the moment for it. */
  async function close(cloud: UpstreamLike, account: string | undefined): Promise<boolean> {
    if (!isSignedIn(daemon) || activeRuns.size > 0) return false;
    let closed = 0;
    try {
      left = cutOff.get(account) ?? (await listLeftRunning(cloud));
      cutOff.set(account, left);
      closed += await reconcileInterruptedJobs(cloud);
      cutOff.delete(account);
      await atStart('tell what was interrupted', () => tellInterrupted(daemon, left));
    } finally {
      closed += await reconcileOpenRuns(cloud);
      if (closed > 0)
        console.log(`[Brimlet Code] Closed ${closed} record(s) of work that an earlier run left open.`);
    }
    return true;
  }

  async function closeOnce(cloud: UpstreamLike): Promise<boolean> {
    const account = upstream.account?.();
    if (closedFor.has(account)) return false;
    closedFor.add(account);
    let isClosed = false;
    try {
      await outbox.caughtUp();
      isClosed = await close(cloud, account);
    } finally {
      if (!isClosed) closedFor.delete(account);
    }
    return isClosed;
  }

  await outbox.caughtUp();
  const inTime = upstreamUntil(AbortSignal.timeout(FIRST_TRY_MS), upstream);
  if (await atStart('close what an earlier run left open', () => closeOnce(inTime))) {
    // Only now: later on, somebody else may have worked in their folders.
    await atStart('record what agents left behind', () => takeStockOfLeft(daemon, left));
  }
  setInterval(() => void closeOnce(upstream).catch(() => false), RETRY_MS).unref();
}

function reportGit(): void {
  const git = gitBin();
  if (git) console.log(`[Brimlet Code] Using ${git.version} (${git.source}) at ${git.path}`);
  else console.warn(`[Brimlet Code] ${NO_GIT_MESSAGE}`);
}
