import { mkdtempSync, rmSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SessionHandshake } from '@/common/daemon/session';
import { ROUTES } from '@/quarn/daemon/routes';
import { projectFinders } from '@/quarn/daemon/routes/project-finders';
import { daemonParts } from '@/quarn/daemon/server/parts';
import { QuarnDaemon } from '@/quarn/daemon/server/server';
import type { DaemonHooks, Desktop } from '@/quarn/daemon/server/types';

/** Who a call pretends to be. */
export interface Caller {
  /** The folder the shell stands in. */
  cwd?: string;
  /** The agent run it belongs to. */
  runId?: string;
  headers?: Record<string, string>;
}

export interface DaemonAnswer {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests read answers of every shape.
  body: any;
}

export type DaemonClient = ReturnType<typeof daemonClient>;

/** Calls a daemon as the `brimlet` tool does: through the door that its session file names. */
export function daemonClient(session: SessionHandshake, caller: Caller = {}) {
  const call = (method: string, path: string, body?: unknown): Promise<DaemonAnswer> =>
    new Promise((done, fail) => {
      const endpoint = session.endpoint ? new URL(session.endpoint) : undefined;
      const sent = request(
        {
          ...(session.socketPath
            ? { socketPath: session.socketPath }
            : { host: endpoint?.hostname, port: endpoint?.port }),
          // Each call of the tool is a program of its own. A connection that is kept can end in the moment of the next call.
          agent: false,
          method,
          path,
          headers: {
            ...(session.token && { authorization: `Bearer ${session.token}` }),
            ...(caller.cwd && { 'x-brimlet-cwd': encodeURIComponent(caller.cwd) }),
            ...(caller.runId && { 'x-brimlet-run-id': caller.runId }),
            ...caller.headers,
          },
        },
        async (response) => {
          let text = '';
          response.setEncoding('utf8');
          try {
            for await (const chunk of response) text += chunk;
            done({ status: response.statusCode ?? 0, body: text && parse(text) });
          } catch (error) {
            fail(error);
          }
        },
      );
      sent.on('error', fail);
      // Text goes out as it is, so that a test can send what is no JSON.
      sent.end(typeof body === 'string' ? body : body === undefined ? undefined : JSON.stringify(body));
    });
  return {
    get: (path: string) => call('GET', path),
    post: (path: string, body?: unknown) => call('POST', path, body),
    put: (path: string, body?: unknown) => call('PUT', path, body),
    patch: (path: string, body?: unknown) => call('PATCH', path, body),
    remove: (path: string) => call('DELETE', path),
    /** The same daemon, called by somebody else. */
    as: (next: Caller) => daemonClient(session, next),
  };
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

export interface TestDaemonOptions {
  /** The cloud behind it. Without one nobody is signed in. */
  cloud?: { url: string; bridgeToken: string };
  /** The project the computer is linked to. */
  projectId?: string;
  desktop?: Desktop;
  hooks?: Partial<DaemonHooks>;
}

export interface TestDaemon extends DaemonClient {
  daemon: QuarnDaemon;
  /** Calls as the app's own pages do, in the owner's name. */
  page: DaemonClient;
  stop(): void;
}

/** A daemon in plain Node on a socket of its own, with every route of the app unless `hooks` says otherwise. */
export async function startTestDaemon(options: TestDaemonOptions = {}): Promise<TestDaemon> {
  const { cloud, projectId, desktop = {}, hooks } = options;
  const folder = mkdtempSync(join(tmpdir(), 'daemon-'));
  const daemon = new QuarnDaemon(
    daemonParts(
      {
        getBridgeJwt: () => cloud?.bridgeToken,
        getCoreApiUrl: () => cloud?.url ?? 'http://localhost:1',
        getWorkspaceId: () => projectId,
        getDefaultProjectId: () => projectId,
      },
      { desktop },
    ),
    { routes: ROUTES, projectFinders, ...hooks },
  );
  const before = process.env.BRIMLET_QUARN_SOCKET;
  process.env.BRIMLET_QUARN_SOCKET = join(folder, 'quarn.sock');
  try {
    await daemon.start();
  } finally {
    if (before === undefined) delete process.env.BRIMLET_QUARN_SOCKET;
    else process.env.BRIMLET_QUARN_SOCKET = before;
  }
  const headers = { 'x-brimlet-internal': daemon.internalKey };
  return {
    ...daemonClient(daemon.getSession()),
    daemon,
    page: daemonClient(daemon.getSession(), { headers }),
    stop() {
      daemon.stop();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
