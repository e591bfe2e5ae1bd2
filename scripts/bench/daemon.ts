/*
 * Measures the daemon against a plain server that answers the same requests, as a ratio of
 * medians, and counts the requests that fail when a thousand arrive together. This module plays
 * two parts: the main thread runs `measureDaemon`, which starts a worker from this very module for
 * each role, and a worker runs `serve` and posts the result once its server is up. The cloud role
 * has to come first, as the other two pass requests on to its port. The daemon and the bare server
 * are reached by socket paths in a temporary folder that is removed at the end.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { Agent, createServer, request, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads';
import { ROUTES } from '@/quarn/daemon/routes';
import { projectFinders } from '@/quarn/daemon/routes/project-finders';
import { daemonParts } from '@/quarn/daemon/server/parts';
import { QuarnDaemon } from '@/quarn/daemon/server/server';

/** One measured figure and what it may be at most. */
export interface Figure {
  name: string;
  value: number;
  limit: number;
  unit: string;
}

interface Role {
  part: 'cloud' | 'bare' | 'daemon';
  socketPath: string;
  cloudPort: number;
}

const ANSWER = JSON.stringify({ id: 'u1', email: 'jane@example.com', name: 'Jane Doe' });

/**
 * What the daemon costs: the same requests to it and to a bare server of `node:http` that answers and passes
 * on the same, each in a thread and on a socket of its own, in turns.
 */
export async function measureDaemon(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'));
  const workers: Worker[] = [];
  const start = async (part: Role['part'], cloudPort = 0) => {
    const socketPath = join(folder, `${part}.sock`);
    const workerData: Role = { part, socketPath, cloudPort };
    const worker = new Worker(fileURLToPath(import.meta.url), { workerData });
    workers.push(worker);
    // The worker posts its message only when `serve` is through, so nobody sends a request before
    // the server is up.
    const [port] = (await once(worker, 'message')) as [number];
    return { port, socketPath };
  };
  try {
    const { port } = await start('cloud');
    const { socketPath: bare } = await start('bare', port);
    const { socketPath: daemon } = await start('daemon', port);
    return [
      await compare('GET /v1/health, against a bare server', daemon, bare, '/v1/health'),
      await compare('a relayed GET, against a bare relay', daemon, bare, '/v1/whoami'),
      await burst(daemon),
    ];
  } finally {
    await Promise.all(workers.map((worker) => worker.terminate()));
    rmSync(folder, { recursive: true, force: true });
  }
}

async function compare(name: string, daemon: string, bare: string, path: string): Promise<Figure> {
  const agent = new Agent({ keepAlive: true });
  const times: Record<string, number[]> = { [daemon]: [], [bare]: [] };
  // Forty of the sixty rounds count, which gives 40 × 50 = 2,000 times for each server.
  for (let round = 0; round < 60; round++) {
    for (const socketPath of [daemon, bare]) {
      for (let i = 0; i < 50; i++) {
        const start = performance.now();
        await get(socketPath, path, agent);
        // The first rounds warm both up.
        if (round >= 20) times[socketPath]!.push(performance.now() - start);
      }
    }
  }
  agent.destroy();
  // A ratio depends less on how fast this computer is than a time would: 0.3 ms against 0.2 ms
  // gives 1.5, which just passes.
  return { name, value: median(times[daemon]!) / median(times[bare]!), limit: 1.5, unit: 'times' };
}

/** A thousand callers at once: every one gets its answer. */
async function burst(socketPath: string): Promise<Figure> {
  const paths = ['/v1/health', '/v1/whoami', '/v1/status', '/v1/projects', '/v1/unknown'];
  const answers = await Promise.allSettled(
    Array.from({ length: 1_000 }, (_, i) => get(socketPath, paths[i % paths.length]!)),
  );
  // `get` rejects only when the request itself fails, so an answer to /v1/unknown counts as one
  // whatever its status.
  const lost = answers.filter(({ status }) => status === 'rejected');
  return { name: '1,000 mixed requests at once: lost', value: lost.length, limit: 0, unit: '' };
}

function get(socketPath: string, path: string, agent?: Agent): Promise<string> {
  return new Promise((done, fail) => {
    request({ socketPath, path, agent }, (response) => {
      let text = '';
      response.on('data', (chunk) => {
        text += chunk;
      });
      response.on('end', () => done(text));
    })
      .on('error', fail)
      .end();
  });
}

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

function reply(response: ServerResponse, text: string): void {
  // The length is in bytes, which differs from `text.length` as soon as a character takes more
  // than one.
  response.writeHead(200, { 'content-type': 'application/json', 'content-length': Buffer.byteLength(text) });
  response.end(text);
}

const agent = new Agent({ keepAlive: true });

/** Passes a request on with nothing but what `node:http` brings. */
function passOn(response: ServerResponse, path: string, port: number): void {
  const headers = { accept: 'application/json', authorization: 'Bearer token' };
  request({ port, host: '127.0.0.1', path, headers, agent }, (answer) => {
    let text = '';
    answer.on('data', (chunk) => {
      text += chunk;
    });
    // The cloud's answer is parsed and put under `data`, so its `id` goes out as `data.id`.
    answer.on('end', () => reply(response, JSON.stringify({ data: JSON.parse(text) })));
  }).end();
}

/** What a thread of the measurement does. It gives the port it listens on, if any. */
async function serve({ part, socketPath, cloudPort }: Role): Promise<number> {
  if (part === 'daemon') {
    // A worker has its own copy of process.env, so this reaches only the daemon's thread. It is
    // set before the daemon is built.
    process.env.BRIMLET_QUARN_SOCKET = socketPath;
    const host = {
      getBridgeJwt: () => 'token',
      getCoreApiUrl: () => `http://127.0.0.1:${cloudPort}`,
      getWorkspaceId: () => undefined,
      getDefaultProjectId: () => undefined,
    };
    return new QuarnDaemon(daemonParts(host), { routes: ROUTES, projectFinders }).start();
  }
  // The bare server turns /v1/whoami into /quarn/whoami by cutting off the first three characters.
  // The cloud gives the same answer to whatever path it is asked.
  const server = createServer((call, response) => {
    if (part === 'cloud') reply(response, ANSWER);
    else if (call.url === '/v1/health') reply(response, '{"ok":true,"service":"brimlet-quarn-daemon"}');
    else passOn(response, `/quarn${call.url?.slice(3)}`, cloudPort);
  });
  server.listen(part === 'cloud' ? { port: 0, host: '127.0.0.1', backlog: 4_096 } : { path: socketPath });
  await once(server, 'listening');
  const address = server.address();
  return typeof address === 'object' && address ? address.port : 0;
}

// This stays the last statement: `serve` uses `ANSWER` and `agent`, which have to be set by then.
// In the main thread nothing happens here.
if (!isMainThread) parentPort?.postMessage(await serve(workerData as Role));
