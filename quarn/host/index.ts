import { setTimeout as sleep } from 'node:timers/promises';
import type { ApiFetchRequest } from '@/common/daemon/envelope';
import { stopAllDevServers } from '@/quarn/daemon/apps/dev-servers';
import { outbox } from '@/quarn/daemon/cloud/lasting';
import { initUpstream, upstreamUntil } from '@/quarn/daemon/cloud/upstream';
import { setConsoleFeedTransport, stopConsoleFeed } from '@/quarn/daemon/console/console-feed';
import { stopRuns } from '@/quarn/daemon/planning/owner-stops';
import { beginNoMore, stopTurnsToCome } from '@/quarn/daemon/routes/turn-start';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { conversationCapture } from '@/quarn/daemon/runs/conversation-capture';
import { leaveAllTurns } from '@/quarn/daemon/runs/structured-turn';
import type { Approvals } from '@/quarn/daemon/server/approvals';
import { setDaemonPorts } from '@/quarn/daemon/server/ports';
import { QuarnDaemon } from '@/quarn/daemon/server/server';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { endOwnLeftovers } from '@/system/leftovers';
import { apiFetch, registerChannels } from './channels';
import { ensureCliInstalled } from './cli-refresh';
import { connectAreas, daemonHooks } from './daemon-wiring';
import { forgetHandshake, publishHandshake } from './handshake';
import { guarded, runStepsAfterDaemon, runStepsBeforeDaemon } from './start-steps';

const CLOUD_STEPS_TIMEOUT_MS = 5_000;
/** What quitting waits for the records of runs that it ends. */
const RUNS_END_MS = 1_500;
/** The same for a sign-in of another owner. An agent has ten seconds to end by itself. */
const OWNER_CHANGE_MS = 12_000;

let daemon: QuarnDaemon | undefined;

/** Starts the daemon of this process. Null when it can't run; the app comes up without it. */
export async function startQuarn(parts: DaemonParts): Promise<QuarnDaemon | null> {
  setDaemonPorts(parts.desktop);
  connectAreas();
  // What these steps ask of the cloud shares one limit: a slow network never keeps the app from starting.
  initUpstream(upstreamUntil(AbortSignal.timeout(CLOUD_STEPS_TIMEOUT_MS), parts.upstream));
  await runStepsBeforeDaemon(parts);
  initUpstream(parts.upstream);
  const started = await startDaemon(parts);
  // Takes as long as it likes, and agents keep their command also when the daemon can't run.
  void ensureCliInstalled({ refreshOnly: true });
  return started;
}

async function startDaemon(parts: DaemonParts): Promise<QuarnDaemon | null> {
  const started = new QuarnDaemon(parts, { ...daemonHooks, sessionChanged: () => publish(started) });
  const port = await guarded('start the daemon', () => started.start());
  if (port === undefined) return null;
  daemon = started;
  setConsoleFeedTransport((request) => started.requestSelf(request));
  await publish(started);
  await runStepsAfterDaemon(parts);
  return started;
}

/**
 * Ends the daemon and takes its session file away, so that no program knocks at a door that is gone.
 * Resolves when nothing runs any more that it or its agents started.
 */
export async function stopQuarn(): Promise<void> {
  const servers = stopAllDevServers();
  stopConsoleFeed();
  setConsoleFeedTransport(undefined);
  const session = daemon?.getSession();
  daemon?.stop();
  daemon = undefined;
  forgetHandshake(session);
  beginNoMore();
  await endAllRuns();
  await outbox.kept();
  await endOwnLeftovers();
  await servers;
}

/** Agents that are ended without this would read as failed, and the steps they are on with them. */
async function endAllRuns(): Promise<void> {
  leaveAllTurns();
  await untilNothingRuns(RUNS_END_MS);
}

async function untilNothingRuns(patienceMs: number): Promise<void> {
  const until = Date.now() + patienceMs;
  while (listActiveRuns().length > 0 && Date.now() < until) await sleep(20);
}

/**
 * Ends what agents of this computer do, and what they ask, before another owner signs in: from then on all that they
 * call would go out in that one's name. Steps of plans stay stopped until their owner is back.
 */
export async function endWorkOfOwner({ approvals }: Pick<DaemonParts, 'approvals'>): Promise<void> {
  approvals.denyAll();
  stopTurnsToCome();
  await stopRuns(listActiveRuns());
  await untilNothingRuns(OWNER_CHANGE_MS);
  conversationCapture.forget();
}

/** A request from within this process, answered as the pages' are. */
export const askDaemon = (request: ApiFetchRequest) => apiFetch(daemon, request);

/** Answers the pages' channels. They read the daemon at every call, so they may be there before it. */
export const registerQuarnIpc = (approvals: Approvals): void => registerChannels(approvals, () => daemon);

const publish = (started: QuarnDaemon) =>
  guarded('write the session file', () => publishHandshake(started.getSession()));
