import { setTimeout as sleep } from 'node:timers/promises';
// biome-ignore lint/style/noRestrictedImports: plain Node knows no "@/"
import { takeLock } from '../../stand-ins/process-lock.mjs';
import { root } from './run.mjs';

async function waitForLock(name, sentence) {
  let lock = takeLock(name);
  if (!lock) console.log(sentence);
  while (!lock) {
    await sleep(200);
    lock = takeLock(name);
  }
  return lock;
}

/** Has this process count as one that runs the app from this folder, if it is the first. */
export const claimFolder = () => takeLock(`running from ${root}`);

/** For the app itself. One whose start was killed has it until it has quit. */
export const lockForApp = () =>
  waitForLock(`the app from ${root}`, 'Waiting for the last Brimlet to end, whose start was interrupted.');

/**
 * Installs or builds something in the project's folder while nobody else does. `work` gets the lock for the programs that
 * it runs: they can outlive a script that was killed, and still write.
 */
export async function oneAtATime(work) {
  const lock = await waitForLock(
    `installing and building in ${root}`,
    'Waiting for another installation or build in this folder to end.',
  );
  try {
    return await work(lock);
  } finally {
    lock.release();
  }
}
