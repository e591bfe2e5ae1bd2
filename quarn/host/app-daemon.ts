import { setTimeout as sleep } from 'node:timers/promises';
import type { BridgeConfig } from '@/common/bridge/bridge-types';
import type { ApiFetchRequest } from '@/common/daemon/envelope';
import { stopAllDevServers } from '@/quarn/daemon/apps/dev-servers';
import { Outbox } from '@/quarn/daemon/cloud/outbox';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import type { AttentionNotice } from '@/quarn/daemon/console/attention-news';
import { ConsoleFeeder } from '@/quarn/daemon/console/console-feed';
import { stopRuns } from '@/quarn/daemon/planning/owner-stops';
import { heedStopsElsewhere } from '@/quarn/daemon/routes/stops-elsewhere';
import { beginNoMore, stopTurnsToCome } from '@/quarn/daemon/routes/turn-start';
import * as activeConversation from '@/quarn/daemon/runs/active-conversation';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { leaveAllTurns } from '@/quarn/daemon/runs/structured-turn';
import { forgetWrittenRequests } from '@/quarn/daemon/runs/written-requests';
import { type ApprovalPresenter, Approvals } from '@/quarn/daemon/server/approvals';
import { daemonParts } from '@/quarn/daemon/server/parts';
import { redactTexts } from '@/quarn/daemon/server/redact.pure';
import { QuarnDaemon } from '@/quarn/daemon/server/server';
import type { DaemonParts, OpenPageWindow } from '@/quarn/daemon/server/types';
import { endOwnLeftovers } from '@/system/leftovers';
import { apiFetch, DAEMON_NOT_RUNNING } from './api-fetch';
import { ensureCliInstalled } from './cli-refresh';
import { daemonHooks, desktopForDaemon, equipFolder } from './daemon-wiring';
import { forgetHandshake, publishHandshake } from './handshake';
import { buildHostContext } from './host-context';
import { atStart, runStepsBeforeDaemon } from './start-steps';

/** What quitting waits for the records of runs that it ends. */
const RUNS_END_MS = 1_500;
/** The same for a sign-in of another owner. An agent has ten seconds to end by itself. */
const OWNER_CHANGE_MS = 12_000;

/** How the owner hears of what happens behind the pages. */
export interface OwnerNews {
  /** The window that asks for approvals. */
  approvals: ApprovalPresenter;
  /** Something begins to wait for them. */
  announce(notice: AttentionNotice): void;
  /** The cloud will never take some work, for this reason. */
  refused(reason: string): void;
}

/** What it needs of the desktop process that it runs in. */
export interface Surroundings {
  /** Who is signed in, and to which cloud. */
  signIn(): BridgeConfig | undefined;
  openPageWindow: OpenPageWindow;
}

/**
 * The daemon of this app with all that it works with. Its parts are there before it listens. Windows are, too: what they
 * ask by then waits until it is known whether it runs.
 */
export class AppDaemon {
  readonly parts: DaemonParts;
  readonly feed: ConsoleFeeder;
  /** Nothing before it listens, and when it can't run. Whoever can wait asks `whenKnown` for it. */
  server?: QuarnDaemon;
  /** Resolves when it has come up, and also when it can't run: the app comes up without it. */
  started?: Promise<void>;
  private heedNoMore = () => {};
  private tellKnown = () => {};
  private readonly known = new Promise<void>((done) => {
    this.tellKnown = done;
  });

  constructor(owner: OwnerNews, { signIn, openPageWindow }: Surroundings) {
    const host = buildHostContext(signIn);
    const upstream = new UpstreamClient(host);
    const outbox = new Outbox(upstream, owner.refused, redactTexts);
    const approvals = new Approvals(owner.approvals);
    this.parts = daemonParts(host, {
      upstream,
      outbox,
      approvals,
      ...desktopForDaemon(openPageWindow),
      equipFolder,
    });
    this.feed = new ConsoleFeeder(
      this.parts.openProject,
      async (path) => {
        const server = await this.whenKnown();
        if (!server) throw new Error(DAEMON_NOT_RUNNING);
        return server.requestSelf({ path });
      },
      owner.announce,
    );
  }

  startQuarn(): Promise<void> {
    this.started = this.comeUp().finally(this.tellKnown);
    return this.started;
  }

  /** The daemon as soon as it listens; nothing when it can't run, or no longer does. */
  async whenKnown(): Promise<QuarnDaemon | undefined> {
    await this.known;
    return this.server;
  }

  private async comeUp(): Promise<void> {
    const followUp = await runStepsBeforeDaemon(this.parts);
    const server = new QuarnDaemon(this.parts, { ...daemonHooks, sessionChanged: () => publish(server) });
    const port = await atStart('start the daemon', () => server.start());
    if (port !== undefined) {
      // Agents look for the session file, and the first request that waits can start one.
      await publish(server);
      this.server = server;
      this.tellKnown();
      this.heedNoMore = heedStopsElsewhere(this.parts.upstream);
      await followUp();
    }
    // Takes as long as it likes, and agents keep their command also when the daemon can't run.
    void ensureCliInstalled({ refreshOnly: true });
  }

  /** A request from within this process, answered as the pages' are. */
  readonly ask = async (request: ApiFetchRequest) => apiFetch(await this.whenKnown(), request);

  /**
   * Ends it and takes its session file away, so that no program knocks at a door that is gone. Resolves when nothing runs
   * any more that it or its agents started.
   */
  async stopQuarn(): Promise<void> {
    const servers = stopAllDevServers();
    this.feed.stopConsoleFeed();
    this.heedNoMore();
    const session = this.server?.getSession();
    this.server?.stop();
    this.server = undefined;
    this.tellKnown();
    forgetHandshake(session);
    beginNoMore();
    // Agents that are ended without this would read as failed, and the steps they are on with them.
    leaveAllTurns();
    await untilNothingRuns(RUNS_END_MS);
    await this.parts.outbox.kept();
    await endOwnLeftovers();
    await servers;
  }

  /**
   * Ends what agents of this computer do, and what they ask, before another owner signs in: from then on all that they
   * call would go out in that one's name. Steps of plans stay stopped until their owner is back.
   */
  async endWorkOfOwner(): Promise<void> {
    const { approvals, outbox } = this.parts;
    approvals.denyAll();
    stopTurnsToCome();
    await stopRuns(outbox, () => true);
    await untilNothingRuns(OWNER_CHANGE_MS);
    activeConversation.forgetConversations();
    forgetWrittenRequests();
  }
}

async function untilNothingRuns(patienceMs: number): Promise<void> {
  const until = Date.now() + patienceMs;
  while (listActiveRuns().length > 0 && Date.now() < until) await sleep(20);
}

const publish = (server: QuarnDaemon) =>
  atStart('write the session file', () => publishHandshake(server.getSession()));
