import { setTimeout as sleep } from 'node:timers/promises';
import type { JobRun } from '@/common/records/job-run';
import { warmAgentPath } from '@/quarn/cli/agent-path';
import { reapOrphanDevServers, startIdleSweep } from '@/quarn/daemon/apps/dev-servers';
import { outbox } from '@/quarn/daemon/cloud/lasting';
import { getUpstream, UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import { resumeLivePlans } from '@/quarn/daemon/planning/project-task-runner';
import { endAbandonedTalks } from '@/quarn/daemon/routes/voice-talks';
import { activeRuns } from '@/quarn/daemon/runs/active-runs';
import { tellInterrupted } from '@/quarn/daemon/runs/interrupted-turns';
import { listLeftRunning, reconcileInterruptedJobs } from '@/quarn/daemon/runs/job-runs';
import { reconcileOpenRuns } from '@/quarn/daemon/runs/subtask-trace';
import { keepSending } from '@/quarn/daemon/runs/unsent-work';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { gitBin, NO_GIT_MESSAGE } from '@/quarn/daemon/shipping/git-bin';
import { brimletFile } from '@/system/home-paths';
import { endAbandonedAgents } from '@/system/leftovers';
import { isAnotherAppRunning } from './handshake';
import { buildHostContext } from './host-context';

type Step = [what: string, run: (daemon: DaemonParts) => unknown];

/**
 * What happens before the daemon takes its first request, in this order. Whatever closes the work of a
 * process that died belongs here: once requests come in, a run of this process would look the same.
 */
const beforeDaemon: Step[] = [
  ['look for another app', lookAround],
  ['find git', reportGit],
  ['read the login shell', warmAgentPath],
  // Before anything starts in their folders again.
  ['end the agents of an app that died', endAbandonedAgents],
  ['end the dev servers of an app that died', () => isAlone && reapOrphanDevServers()],
  // What has ended is told before anything counts as interrupted.
  ['go on with what waits for the cloud', () => outbox.open(brimletFile('outbox'), { isAlone })],
  ['end the voice talks of an app that died', ({ upstream }) => isAlone && endAbandonedTalks(upstream)],
  ['close interrupted work', closeInterruptedWork],
];

/** What follows once the daemon listens. */
const afterDaemon: Step[] = [
  ['watch for idle dev servers', () => startIdleSweep()],
  ['go on with interrupted plans', resumePlans],
  ['send work that the cloud lacks', keepSending],
];

export const runStepsBeforeDaemon = (daemon: DaemonParts) => runSteps(beforeDaemon, daemon);
export const runStepsAfterDaemon = (daemon: DaemonParts) => runSteps(afterDaemon, daemon);

/** One after another; a step that fails is a log line and never keeps the app from starting. */
async function runSteps(steps: readonly Step[], daemon: DaemonParts): Promise<void> {
  for (const [what, run] of steps) await guarded(what, () => run(daemon));
}

export async function guarded<T>(what: string, run: () => T | Promise<T>): Promise<T | undefined> {
  try {
    return await run();
  } catch (error) {
    console.error(`[Brimlet Code] Could not ${what}:`, error);
    return undefined;
  }
}

let isAlone = true;

/** Asked while the session file is still the other app's. */
async function lookAround(): Promise<void> {
  isAlone = !(await isAnotherAppRunning());
}

/**
 * Whether what an earlier app left is this one's. Without an account there is nobody to ask; and while
 * another app runs on this computer, what is open may be its work.
 */
const mayTakeOver = () => isAlone && buildHostContext().getBridgeJwt() !== undefined;

/** Their agents start in the background: the app is there already. Steps that have ended are not done again. */
function resumePlans(daemon: DaemonParts): void {
  if (!mayTakeOver()) return;
  void guarded('go on with interrupted plans', async () => {
    await closing;
    await resumeLivePlans(daemon);
  });
}

const RETRY_MS = 60_000;
/** The app starts also while the cloud is slow. */
const CATCH_UP_MS = 2_000;

let closing: Promise<void> = Promise.resolve();

/**
 * Closes records of work whose process died, once the cloud knows what had ended before. Without a network or an account
 * that has to wait, until a moment when nothing runs here: whatever is open then is nobody's.
 */
async function closeInterruptedWork(): Promise<void> {
  if (!isAlone) return;
  closing = outbox.caughtUp().then(async () => {
    if (await guarded('close what an earlier run left open', closeRecords)) return;
    const timer = setInterval(async () => {
      if (await closeRecords().catch(() => false)) clearInterval(timer);
    }, RETRY_MS);
    timer.unref();
  });
  await Promise.race([closing, sleep(CATCH_UP_MS, undefined, { ref: false })]);
}

/** Turns of an earlier run that nobody has told of yet. Read before they are closed: the answer to that can get lost. */
let cutOff: JobRun[] | undefined;

/** Whether it was the moment for it. */
async function closeRecords(): Promise<boolean> {
  if (!mayTakeOver() || activeRuns.size > 0) return false;
  let closed = 0;
  try {
    cutOff ??= await listLeftRunning();
    closed += await reconcileInterruptedJobs();
    const jobs = cutOff;
    cutOff = undefined;
    await guarded('tell what was interrupted', () =>
      tellInterrupted(new UpstreamClient(buildHostContext()), jobs),
    );
  } finally {
    closed += await reconcileOpenRuns(getUpstream());
    if (closed > 0)
      console.log(`[Brimlet Code] Closed ${closed} record(s) of work that an earlier run left open.`);
  }
  return true;
}

function reportGit(): void {
  const git = gitBin();
  if (git) console.log(`[Brimlet Code] Using ${git.version} (${git.source}) at ${git.path}`);
  else console.warn(`[Brimlet Code] ${NO_GIT_MESSAGE}`);
}
