import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { stopAllChildren } from '@/system/child-registry';
import { app } from './desktop';

/** Longer than a step should need; the app must not hang on a server that doesn't answer. */
const STEP_LIMIT_MS = 3_000;

/** Whoever started the app waits no longer than 20 s for it. */
const ANSWER_MS = 8_000;

export interface QuitStep {
  name: string;
  run(): unknown;
}

let state: 'running' | 'quitting' | 'done' = 'running';
/** Quits without asking anybody. */
let quitUnasked = () => app.quit();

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
    if (state !== 'running') return;
    state = 'quitting';
    void runAll(steps()).then(() => {
      state = 'done';
      app.quit();
    });
  };
  quitUnasked = quit;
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

/**
 * Quits when whoever started the app asks for it: with a signal, where the runtime doesn't do that by itself, or by
 * ending the connection that it opened for this.
 */
export function quitWithStarter(lifeline = process.env.BRIMLET_LIFELINE): void {
  if (process.platform === 'win32') {
    process.on('SIGINT', () => app.quit());
    process.on('SIGHUP', () => app.quit());
  }
  if (!lifeline) return;
  // What the app starts has nothing to do with it.
  delete process.env.BRIMLET_LIFELINE;
  const held = connect(lifeline, () => held.once('close', leave));
  held.on('error', () => {}).unref();
}

/** There may be nobody left to answer what the app asks before it quits. */
function leave(): void {
  app.quit();
  setTimeout(() => quitUnasked(), ANSWER_MS).unref();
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
