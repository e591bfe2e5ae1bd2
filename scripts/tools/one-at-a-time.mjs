import { setTimeout as sleep } from 'node:timers/promises';
// biome-ignore lint/style/noRestrictedImports: plain Node knows no "@/"
import { takeLock } from '../../stand-ins/process-lock.mjs';
import { root } from './run.mjs';

/** Has this process count as one that runs the app from this folder, if it is the first. */
export const claimFolder = () => takeLock(`running from ${root}`);

/**
 * Installs or builds something in the project's folder while nobody else does. `work` gets the lock for the programs that
 * it runs: they can outlive a script that was killed, and still write.
 */
export async function oneAtATime(work) {
  const name = `installing and building in ${root}`;
  let lock = takeLock(name);
  if (!lock) console.log('Waiting for another installation or build in this folder to end.');
  while (!lock) {
    await sleep(200);
    lock = takeLock(name);
  }
  try {
    return await work(lock);
  } finally {
    lock.release();
  }
}
