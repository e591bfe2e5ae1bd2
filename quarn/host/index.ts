import { setTimeout as sleep } from 'node:timers/promises';
import { grantFileForRead } from '@/collab/read-grants';
import type { ApiFetchRequest } from '@/common/daemon/envelope';
import { stopAllDevServers } from '@/quarn/daemon/apps/dev-servers';
import { Outbox } from '@/quarn/daemon/cloud/outbox';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import type { AttentionNotice } from '@/quarn/daemon/console/attention-news';
import { ConsoleFeed } from '@/quarn/daemon/console/console-feed';
import { stopRuns } from '@/quarn/daemon/planning/owner-stops';
import { beginNoMore, stopTurnsToCome } from '@/quarn/daemon/routes/turn-start';
import { forgetConversations } from '@/quarn/daemon/runs/active-conversation';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { leaveAllTurns } from '@/quarn/daemon/runs/structured-turn';
import { type ApprovalPresenter, Approvals } from '@/quarn/daemon/server/approvals';
import { localWork } from '@/quarn/daemon/server/local-work';
import { daemonParts } from '@/quarn/daemon/server/parts';
import { QuarnDaemon } from '@/quarn/daemon/server/server';
import type { DaemonParts } from '@/quarn/daemon/server/types';
import { endOwnLeftovers } from '@/system/leftovers';
import { apiFetch, registerChannels } from './channels';
import { ensureCliInstalled } from './cli-refresh';
import { daemonHooks, desktopParts, equipFolder } from './daemon-wiring';
import { forgetHandshake, publishHandshake } from './handshake';
import { buildHostContext } from './host-context';
import { guarded, runStepsBeforeDaemon } from './start-steps';

/** What quitting waits for the records of runs that it ends. */
const RUNS_END_MS = 1_500;
/** The same for a sign-in of another owner. An agent has ten seconds to end by itself. */
const OWNER_CHANGE_MS = 12_000;

let daemon: QuarnDaemon | undefined;
let consoleFeed: ConsoleFeed | undefined;
let outbox: Outbox | undefined;

/** What the daemon of this process works with. `onRefused` hears why the cloud will never take some work. */
export function partsOfApp(presenter: ApprovalPresenter, onRefused: (reason: string) => void): DaemonParts {
  const host = buildHostContext();
  const upstream = new UpstreamClient(host);
  const outbox = new Outbox(upstream, onRefused);
  const approvals = new Approvals(presenter);
  return daemonParts(host, { upstream, outbox, approvals, ...desktopParts(), equipFolder });
}

/** Starts the daemon of this process. Null when it can't run; the app comes up without it. */
export async function startQuarn(parts: DaemonParts): Promise<QuarnDaemon | null> {
  outbox = parts.outbox;
  const followUp = await runStepsBeforeDaemon(parts);
  const started = await startDaemon(parts);
  if (started) await followUp();
  // Takes as long as it likes, and agents keep their command also when the daemon can't run.
  void ensureCliInstalled({ refreshOnly: true });
  return started;
}

async function startDaemon(parts: DaemonParts): Promise<QuarnDaemon | null> {
  const started = new QuarnDaemon(parts, { ...daemonHooks, sessionChanged: () => publish(started) });
  const port = await guarded('start the daemon', () => started.start());
  if (port === undefined) return null;
  daemon = started;
  // Windows may have been waiting for it.
  consoleFeed?.refresh();
  await publish(started);
  return started;
}

/**
 * Ends the daemon and takes its session file away, so that no program knocks at a door that is gone.
 * Resolves when nothing runs any more that it or its agents started.
 */
export async function stopQuarn(): Promise<void> {
  const servers = stopAllDevServers();
  consoleFeed?.stop();
  const session = daemon?.getSession();
  daemon?.stop();
  daemon = undefined;
  forgetHandshake(session);
  beginNoMore();
  await endAllRuns();
  await outbox?.kept();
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
export async function endWorkOfOwner({ approvals, outbox }: DaemonParts): Promise<void> {
  approvals.denyAll();
  stopTurnsToCome();
  await stopRuns(outbox, listActiveRuns());
  await untilNothingRuns(OWNER_CHANGE_MS);
  forgetConversations();
}

/** A request from within this process, answered as the pages' are. */
export const askDaemon = (request: ApiFetchRequest) => apiFetch(daemon, request);

/**
 * Answers the pages' channels. They read the daemon at every call, so they may be there before it. `announce` is told what
 * begins to wait for the owner.
 */
export function registerQuarnIpc(approvals: Approvals, announce: (notice: AttentionNotice) => void): void {
  if (consoleFeed) return;
  consoleFeed = new ConsoleFeed((path) => daemon?.requestSelf({ path }), announce);
  registerChannels(() => daemon, approvals, consoleFeed);
  localWork.on('made', grantFileForRead);
}

const publish = (started: QuarnDaemon) =>
  guarded('write the session file', () => publishHandshake(started.getSession()));
