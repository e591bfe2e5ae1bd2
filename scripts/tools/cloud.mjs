import { spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
// biome-ignore lint/style/noRestrictedImports: plain Node knows no "@/"
import { takeLock } from '../../stand-ins/process-lock.mjs';
import { openLifeline } from './lifeline.mjs';
import { Obstacle, root } from './run.mjs';

/** Whether the app of this environment talks to the cloud on this computer, and where that is. */
export function localCloudAddress(env) {
  const named = env.BRIMLET_CORE_API_SERVICE_BASE_URL;
  if (named) return undefined; // Whoever names an address runs what answers there.
  return /^\s*(local|localhost)\s*$/i.test(env.BRIMLET_ENV ?? '') ? 'http://127.0.0.1:8000' : undefined;
}

/** A computer on which much else goes on takes its time. */
const BUSY_MS = 10_000;

async function answers(address) {
  try {
    const response = await fetch(`${address}/auth/v1/health`, { signal: AbortSignal.timeout(BUSY_MS) });
    const { name } = await response.json();
    return name === 'Brimlet local cloud' ? 'cloud' : 'other';
  } catch (error) {
    return error.cause?.code === 'ECONNREFUSED' ? 'nothing' : 'other';
  }
}

const lockOf = (address) => takeLock(`the local cloud at ${address}`);

/**
 * Resolves when a local cloud answers. It starts one unless it is there, and one of its own when that of another start
 * has ended with it.
 */
export async function ensureLocalCloud(address, env) {
  for (let waits = false; ; waits = true) {
    const lock = lockOf(address);
    const there = await answers(address);
    if (lock && there === 'nothing') return startCloud(address, env, lock);
    lock?.release();
    if (there === 'cloud') {
      if (!lock) void succeed(address, env);
      return;
    }
    if (lock) {
      throw new Obstacle(
        `Another program uses port ${new URL(address).port}, where Brimlet's local cloud belongs. Stop it, or name another cloud in BRIMLET_CORE_API_SERVICE_BASE_URL.`,
      );
    }
    if (!waits)
      console.log('Waiting for the local cloud of another start, which is just starting or ending.');
    await sleep(200);
  }
}

/** Waits until the cloud of another start has ended, and takes its place. */
async function succeed(address, env) {
  let lock = lockOf(address);
  while (!lock) {
    await sleep(1_000, undefined, { ref: false });
    lock = lockOf(address);
  }
  lock.release();
  await ensureLocalCloud(address, env).catch(({ message }) => console.error(message));
}

/** It ends with this process, whatever ends that, and has the lock until it has left its data. */
async function startCloud(address, env, lock) {
  const lifeline = await openLifeline();
  const cloud = spawn(process.execPath, ['dist/cloud/index.js'], {
    cwd: root,
    env: { ...env, BRIMLET_CLOUD_PORT: new URL(address).port, BRIMLET_LIFELINE: lifeline.address },
    stdio: ['ignore', 'pipe', 'inherit', lock.fd],
    // Ctrl+C ends the app first, which still has something to tell it.
    detached: process.platform !== 'win32',
  });
  lock.release();
  await new Promise((ready, fail) => {
    cloud.stdout.once('data', ready);
    cloud.once('exit', () => fail(new Obstacle('The local cloud did not start. The line above says why.')));
  });
  // Letters can't leave this computer: they are read here.
  cloud.stdout.pipe(process.stdout);
  cloud.stdout.unref();
  cloud.unref();
}
