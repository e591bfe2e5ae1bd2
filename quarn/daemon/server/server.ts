import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { Agent, type RequestListener, request, type Server } from 'node:http';
import type { SessionHandshake } from '@/common/daemon/session';
import { LOOPBACK, listenOnLoopback, listenOnSocket, socketPathFor } from './listeners';
import { OrgIndex } from './org-index';
import { registerSecret } from './redact.pure';
import { requestPipeline, SOCKET_IS_AUTH_BOUNDARY } from './request-pipeline';
import type { DaemonHooks, DaemonParts } from './types';

export interface SelfRequest {
  /** With `/v1` and any query. */
  path: string;
  method?: string;
  body?: unknown;
  headers?: Record<string, string>;
}

export interface SelfAnswer {
  ok: boolean;
  status: number;
  text: string;
}

/** Connections of the app to itself are kept a moment, and given up well before the server would. */
const ownConnections = new Agent({ keepAlive: true, timeout: 2_000 });

const newKey = () => randomBytes(32).toString('hex');

/**
 * The local service through which pages, the `brimlet` tool and agents reach everything on this computer.
 * It has one door: the user's own socket (a pipe on Windows). Only where none can be had, it listens on
 * loopback and asks everybody for the token.
 */
export class QuarnDaemon {
  readonly orgIndex: OrgIndex;

  /** Both live as long as this run of the app; the internal key never leaves the process. */
  private readonly token = newKey();
  readonly internalKey = newKey();
  private readonly pipeline: ReturnType<typeof requestPipeline>;

  private server?: Server;
  private sockServer?: Server;
  private socketPath?: string;
  private port = 0;
  private startedAt?: number;
  private stopHealthWatch?: () => void;

  constructor(
    readonly parts: DaemonParts,
    private readonly hooks: DaemonHooks,
  ) {
    registerSecret(this.token);
    this.orgIndex = new OrgIndex(parts.upstream);
    this.pipeline = requestPipeline({
      daemon: parts,
      orgOf: this.orgIndex.orgOf,
      hooks,
      token: this.token,
      internalKey: this.internalKey,
    });
  }

  /** Resolves with the port: 0 on the socket. Rejects only when the fallback can't listen either. */
  async start(): Promise<number> {
    this.startedAt = Date.now();
    this.stopHealthWatch = this.hooks.startHealthWatch?.(this.parts);
    await this.listen();
    if (this.socketPath) void this.deliverSettlements();
    return this.port;
  }

  stop(): void {
    this.stopHealthWatch?.();
    this.stopHealthWatch = undefined;
    this.hooks.stopAllPreviewRoots?.();
    this.server?.close();
    this.server = undefined;
    this.sockServer?.close();
    this.sockServer = undefined;
    // Only the file of this instance: on the fallback another one may be serving the socket.
    if (this.socketPath && process.platform !== 'win32') rmSync(this.socketPath, { force: true });
    this.socketPath = undefined;
  }

  /** Calls the daemon's own API as the app itself: confined to no project. Rejects when nobody answers. */
  requestSelf({ path, method = 'GET', body, headers }: SelfRequest): Promise<SelfAnswer> {
    const text = body === undefined ? undefined : JSON.stringify(body);
    const target = this.socketPath ? { socketPath: this.socketPath } : { host: LOOPBACK, port: this.port };
    return new Promise((done, fail) => {
      const call = request(
        {
          ...target,
          agent: ownConnections,
          path,
          method,
          headers: {
            accept: 'application/json',
            authorization: `Bearer ${this.token}`,
            ...headers,
            'x-brimlet-internal': this.internalKey,
            ...(text !== undefined && {
              'content-type': 'application/json',
              'content-length': Buffer.byteLength(text),
            }),
          },
        },
        (response) => {
          const chunks: Buffer[] = [];
          response.on('data', (chunk: Buffer) => chunks.push(chunk));
          response.on('error', fail);
          response.on('end', () => {
            const status = response.statusCode ?? 0;
            const ok = status >= 200 && status <= 299;
            done({ ok, status, text: Buffer.concat(chunks).toString('utf8') });
          });
        },
      );
      call.on('error', fail);
      call.end(text);
    });
  }

  /** What other programs need to find and enter the daemon. No token where the socket alone is the key. */
  getSession(): SessionHandshake {
    const workspaceId = this.parts.host.getWorkspaceId();
    const defaultProjectId = this.parts.host.getDefaultProjectId();
    return {
      ...(workspaceId && { workspaceId }),
      ...(defaultProjectId && { defaultProjectId }),
      ...(this.socketPath ? { socketPath: this.socketPath } : { endpoint: this.getEndpoint() }),
      ...(!(this.socketPath && SOCKET_IS_AUTH_BOUNDARY) && { token: this.token }),
    };
  }

  getPort = () => this.port;
  getToken = () => this.token;
  getEndpoint = () => `http://${LOOPBACK}:${this.port}`;
  getSocketPath = () => this.socketPath;
  getStartedAt = () => this.startedAt;

  private async listen(): Promise<void> {
    const path = socketPathFor();
    const sockServer = await listenOnSocket(path, this.answer(true));
    if (sockServer) {
      this.sockServer = sockServer;
      this.socketPath = path;
      sockServer.on('error', (error) => void this.recover(sockServer, error));
      return;
    }
    console.warn('[Brimlet Code] No socket; falling back to 127.0.0.1 + bearer token.');
    const { server, port } = await listenOnLoopback(this.answer(false));
    this.server = server;
    this.port = port;
  }

  private answer(viaSocket: boolean): RequestListener {
    return (request, response) => this.pipeline(request, response, viaSocket);
  }

  /**
   * A listener reports an error for a single connection it could not take, too: as long as it listens, it
   * stays. One that is gone is replaced, so that the daemon never runs without a door.
   */
  private async recover(lost: Server, error: Error): Promise<void> {
    console.error('[Brimlet Code] Socket listener error:', error);
    if (lost.listening || lost !== this.sockServer) return;
    this.sockServer = undefined;
    this.socketPath = undefined;
    try {
      await this.listen();
      this.hooks.sessionChanged?.();
    } catch {
      // Logged by the listener; nothing is left to try.
    }
  }

  /** Never delays the start, and a failure waits for the next one. */
  private async deliverSettlements(): Promise<void> {
    try {
      const delivered = await this.hooks.flushPendingSettlements?.(this.parts.upstream);
      const { sent = 0, kept = 0 } = delivered ?? {};
      if (sent > 0)
        console.log(`[Brimlet Code] Delivered ${sent} queued settlement(s) from an earlier session.`);
      if (kept > 0) {
        console.warn(
          `[Brimlet Code] ${kept} settlement(s) still undelivered — real spend that has not reached the wallet. ` +
            'See ~/.brimlet/pending-settlements.json',
        );
      }
    } catch {
      // The queue is kept on disk.
    }
  }
}
