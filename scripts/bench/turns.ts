/*
 * Measures how long ten agent turns hold up the process that they run in, what memory they add and
 * how soon an agent starts. A script named `claude` stands first in PATH and replays recorded
 * lines. The daemon parts run in the main thread and talk to a small cloud in a worker, which is
 * this same module loaded again. HOME and PATH are changed for the whole process until
 * `measureTurns` ends, so nothing that needs the real ones can run beside it.
 */
import { once } from 'node:events';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { controls } from '@/quarn/daemon/runs/active-runs';
import { runStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import { daemonParts } from '@/quarn/daemon/server/parts';
import { longestWait } from './adapters';
import type { Figure } from './daemon';

/**
 * Together about 20,000 lines: ten turns, each with 200 lines a second for ten seconds.
 */
const TURNS = 10;
const LINES_A_SECOND = 200;
const SECONDS = 10;

/** Prints the recorded lines of a real agent at an even pace, with other ids each time around. */
const AGENT = `
  const lines = require('node:fs').readFileSync(process.argv[1], 'utf8').trim().split('\\n');
  let printed = 0;
  const started = Date.now();
  const timer = setInterval(() => {
    for (const due = ((Date.now() - started) / 1000) * ${LINES_A_SECOND}; printed < due; printed++) {
      const round = Math.floor(printed / lines.length);
      console.log(lines[printed % lines.length].replaceAll('toolu_', 'toolu_' + round + '_'));
    }
    if (printed >= ${LINES_A_SECOND * SECONDS}) clearInterval(timer);
  }, 20);
`;

/**
 * What ten agents at work cost everybody else: each prints 200 lines a second, and all of it is recorded in a cloud
 * that answers over HTTP. Also how long a turn takes until its agent is started.
 */
export async function measureTurns(): Promise<Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'bench-turns-'));
  const before = { HOME: process.env.HOME, PATH: process.env.PATH };
  const bin = join(home, 'bin');
  mkdirSync(bin);
  const agent = join(home, 'agent.cjs');
  // Run from a file, Node puts the script itself at `argv[1]`, so the recording moves on to
  // `argv[2]`.
  writeFileSync(agent, AGENT.replace('process.argv[1]', 'process.argv[2]'));
  const recorded = resolve('quarn/daemon/agents/recorded/claude.jsonl');
  // A first argument that begins with `--` ends at once, the run `start` just sleeps for 0.2
  // seconds, and any other replays the recording. `exec` puts the program in the place of the
  // shell, so no shell is left between it and whoever started it.
  writeFileSync(
    join(bin, 'claude'),
    `#!/bin/sh\ncase "$1" in --*) exit 0;; esac\n[ "$BRIMLET_RUN_ID" = start ] && exec sleep 0.2\nexec '${process.execPath}' '${agent}' '${recorded}'\n`,
  );
  chmodSync(join(bin, 'claude'), 0o755);
  Object.assign(process.env, { HOME: home, PATH: [bin, before.PATH].join(delimiter) });
  // On a thread of its own the cloud can't block this one, whose waits are being measured.
  const cloud = new Worker(fileURLToPath(import.meta.url));
  const [port] = (await once(cloud, 'message')) as [number];
  const daemon = daemonParts({
    getBridgeJwt: () => 'token',
    getCoreApiUrl: () => `http://127.0.0.1:${port}`,
    getWorkspaceId: () => undefined,
    getDefaultProjectId: () => undefined,
  });
  await daemon.outbox.open(join(home, 'outbox'), { isAlone: true });
  try {
    const turn = (conversationId: string) => {
      const work = { conversationId, agentType: 'claude_code', prompt: 'Work', cwd: home };
      return runStructuredTurn(daemon, work, {});
    };
    // Ten starts, of which the first is dropped; the fifth of the nine sorted ones is their
    // median.
    const starts: number[] = [];
    for (let i = 0; i < 10; i++) {
      starts.push(await timeToStart(() => void turn('start'), 'start'));
      // The starts share one key, so an entry left from the last turn would end the next
      // measurement at once.
      while (controls.size > 0) await sleep(20);
    }
    // The first one also asks the tool for its flags.
    const start = starts.slice(1).sort((a, b) => a - b)[4] ?? 0;

    const memory: number[] = [];
    const sampling = setInterval(() => memory.push(process.memoryUsage().rss / 1e6), 500);
    const value = await longestWait(async () => {
      await Promise.all(Array.from({ length: TURNS }, (_, i) => turn(`c${i}`)));
    });
    clearInterval(sampling);
    // The first half is left out as warming up. Of 20 samples the eleventh is the base, and the
    // highest from there on, less that base, is what was added.
    const half = memory.slice(Math.floor(memory.length / 2));
    const name = `${TURNS} turns, ${LINES_A_SECOND} lines a second each`;
    return [
      { name: 'From a turn to the start of its agent', value: start, limit: 50, unit: 'ms' },
      { name: `${name}: longest wait for anything else`, value, limit: 50, unit: 'ms' },
      {
        name: `${name}: memory that is added`,
        value: Math.max(...half) - (half[0] ?? 0),
        limit: 60,
        unit: 'MB',
      },
    ];
  } finally {
    // The listening server would otherwise keep the worker alive, and the process with it.
    await cloud.terminate();
    Object.assign(process.env, before);
    rmSync(home, { recursive: true, force: true });
  }
}

/**
 * Looks once per round of the event loop, which leaves the turn room to go on. The clock stops
 * when the entry in `controls` has a process, not when that process prints something.
 */
async function timeToStart(start: () => void, key: string): Promise<number> {
  const at = performance.now();
  start();
  while (!controls.get(key)?.proc) await nextTurn();
  return performance.now() - at;
}

/** Records nothing, and answers as a cloud in the same building would. */
function serve(): void {
  // The body has to be read, though nobody wants it, or `end` would not come. The answer follows 2
  // ms later and is the same for every request.
  const server = createServer((request, response) => {
    request.resume().on('end', () => {
      setTimeout(() => {
        response.writeHead(201, { 'content-type': 'application/json' });
        response.end('{"id":"1"}');
      }, 2);
    });
  });
  // The port is known only now, and `measureTurns` waits for this message before it sets up the
  // daemon.
  server.listen(0, '127.0.0.1', () => parentPort?.postMessage((server.address() as AddressInfo).port));
}

if (!isMainThread) serve();
