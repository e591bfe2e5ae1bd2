import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Session } from '@/desktop/runtime';
import { memoryHttp } from './memory-http';
import { interceptPages } from './page-interceptor';

export interface PageServerOptions {
  development: boolean;
  /** The project's folder in a development run, else the folder of the standalone build. */
  directory: string;
  /** The standalone build's own folder name, relative to `directory`. */
  buildFolder: string;
  port: number;
  /** Loading the page framework keeps this process busy for a while, so it waits for this. */
  after?: Promise<unknown>;
  /** A developer runs the page server outside the app: it is reached over the network, none is started. */
  external?: boolean;
}

export interface PageServer {
  localhostUrl: string;
  /** Lets the windows of a session load the app's pages. Returns the function that stops it. */
  createInterceptor(session: Session): () => void;
  /** Settles once the first page can be rendered. */
  ready: Promise<void>;
  close(): Promise<void>;
}

type Serve = (request: IncomingMessage, response: ServerResponse) => Promise<void>;

interface Framework {
  prepare(): Promise<void>;
  getRequestHandler(): Serve;
  close(): Promise<void>;
}

/**
 * The app's pages, served inside this process. No port is opened for them: windows ask for an
 * ordinary address on this computer, and the request is answered here before it reaches a network.
 *
 * Only a development run listens on that address for real. Changed code reaches open pages through a
 * WebSocket, which can't be answered on the way.
 */
export function createPageServer(options: PageServerOptions): PageServer {
  const { development, directory, buildFolder, port } = options;
  const localhostUrl = `http://localhost:${port}`;
  const byNetwork = { localhostUrl, createInterceptor: () => () => {} };
  if (options.external) return { ...byNetwork, ready: Promise.resolve(), close: async () => {} };

  let serve: Serve | undefined;
  const { server, handle } = memoryHttp(async (request, response) => {
    try {
      await ready;
      await serve!(request, response);
    } catch (error) {
      console.error('[Brimlet] Page server:', error);
      if (!response.headersSent) response.writeHead(500, { 'content-type': 'text/plain; charset=utf-8' });
      response.end('Brimlet could not draw this page. Restart the app; if it stays, install it again.');
    }
  });

  const folders = { built: join(directory, buildFolder), pictures: join(directory, 'public') };
  let framework: Framework | undefined;
  const ready = (async () => {
    if (development) await listen(server, port);
    await options.after;
    framework = loadFramework(options, server);
    await framework.prepare();
    serve = framework.getRequestHandler();
  })();
  ready.catch(() => {}); // Told with every page that asks.

  return {
    ...byNetwork,
    ...(development
      ? {}
      : { createInterceptor: (session) => interceptPages(session, localhostUrl, handle, folders) }),
    ready,
    async close() {
      server.close();
      server.closeAllConnections();
      await framework?.close();
    },
  };
}

async function listen(server: Server, port: number): Promise<void> {
  server.listen(port, 'localhost');
  await once(server, 'listening').catch((error: Error) => {
    throw new Error(
      `Port ${port} can't be used for the pages, probably because another development run has it. Close that one and start again. (${error.message})`,
    );
  });
}

function loadFramework(options: PageServerOptions, httpServer: unknown): Framework {
  const { development, directory, buildFolder, port } = options;
  process.env.NEXT_TELEMETRY_DISABLED = '1';
  if (!development) {
    (process.env as Record<string, string>).NODE_ENV ||= 'production';
    const built: { config: unknown } = JSON.parse(
      readFileSync(join(directory, buildFolder, 'required-server-files.json'), 'utf8'),
    );
    process.env.__NEXT_PRIVATE_STANDALONE_CONFIG = JSON.stringify(built.config);
    // The framework would fetch from "itself" over the network, with the user's cookies. Nobody is there.
    process.env.__NEXT_PRIVATE_ORIGIN = 'http://127.0.0.1:0';
  }
  // Taken from where the pages were built, never bundled: it loads its own files by path.
  const next = createRequire(join(directory, 'package.json'))('next');
  return next({ dev: development, dir: directory, hostname: 'localhost', port, httpServer, quiet: true });
}
