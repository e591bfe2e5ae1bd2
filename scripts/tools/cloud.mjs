import { spawn } from 'node:child_process';
import { Obstacle, root } from './run.mjs';

/** Whether the app of this environment talks to the cloud on this computer, and where that is. */
export function localCloudAddress(env) {
  const named = env.BRIMLET_CORE_API_SERVICE_BASE_URL;
  if (named) return undefined; // Whoever names an address runs what answers there.
  return /^\s*(local|localhost)\s*$/i.test(env.BRIMLET_ENV ?? '') ? 'http://127.0.0.1:8000' : undefined;
}

async function answers(address) {
  try {
    const response = await fetch(`${address}/auth/v1/health`, { signal: AbortSignal.timeout(2_000) });
    const { name } = await response.json();
    return name === 'Brimlet local cloud' ? 'cloud' : 'other';
  } catch (error) {
    return error.cause?.code === 'ECONNREFUSED' ? 'nothing' : 'other';
  }
}

/** Starts the local cloud where nothing answers yet. Answers its process, if one was started. */
export async function startLocalCloud(address, env) {
  const there = await answers(address);
  if (there === 'cloud') return undefined;
  if (there === 'other') {
    throw new Obstacle(
      `Another program uses port 8000, where Brimlet's local cloud belongs. Stop it, or name another cloud in BRIMLET_CORE_API_SERVICE_BASE_URL.`,
    );
  }
  const cloud = spawn(process.execPath, ['dist/cloud/index.js'], {
    cwd: root,
    env,
    stdio: ['ignore', 'pipe', 'inherit'],
    // Ctrl+C ends the app first, which still has something to tell it.
    detached: process.platform !== 'win32',
  });
  process.once('exit', () => cloud.kill('SIGTERM'));
  await new Promise((ready, fail) => {
    cloud.stdout.once('data', ready);
    cloud.once('exit', () => fail(new Obstacle('The local cloud did not start. The line above says why.')));
  });
  // Letters can't leave this computer: they are read here.
  cloud.stdout.pipe(process.stdout);
  return cloud;
}
