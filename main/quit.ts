import { setTimeout as sleep } from 'node:timers/promises';
import { stopAllChildren } from '@/system/child-registry';
import { app } from './desktop';

/** Longer than a step should need; the app must not hang on a server that doesn't answer. */
const STEP_LIMIT_MS = 3_000;

export interface QuitStep {
  name: string;
  run(): unknown;
}

let state: 'running' | 'quitting' | 'done' = 'running';

export function isQuitting(): boolean {
  return state !== 'running';
}

/**
 * Runs the steps one after another when the application quits, ahead of its windows closing, and
 * then ends every process that the app started. Only then the quit goes on.
 */
export function quitInOrder(
  steps: () => readonly QuitStep[],
  /** Asked before anything ends. */
  mayQuit: () => true | Promise<boolean> = () => true,
): void {
  const quit = () => {
    state = 'quitting';
    void runAll(steps()).then(() => {
      state = 'done';
      app.quit();
    });
  };
  let asking = false;
  app.on('before-quit', (event) => {
    if (state === 'done') return;
    event.preventDefault();
    if (state === 'quitting' || asking) return;
    const answer = mayQuit();
    if (answer === true) return quit();
    asking = true;
    void answer
      .catch(() => true)
      .then((may) => {
        asking = false;
        if (may) quit();
      });
  });
}

/** A signal ends the app without the quit sequence, but not without its child processes. */
export function quitOnSignals(): void {
  let leaving = false;
  const leave = () => {
    if (leaving) process.exit(0);
    leaving = true;
    void stopAllChildren(1_000).finally(() => process.exit(0));
  };
  process.on('SIGTERM', leave);
  process.on('SIGINT', leave);
}

async function runAll(steps: readonly QuitStep[]): Promise<void> {
  for (const { name, run } of steps) {
    try {
      await Promise.race([run(), sleep(STEP_LIMIT_MS, undefined, { ref: false })]);
    } catch (error) {
      console.error(`[Brimlet] ${name} did not end cleanly:`, error);
    }
  }
  await stopAllChildren();
}
