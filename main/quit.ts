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
let asking = false;
let steps: () => readonly QuitStep[] = () => [];
let mayQuit: () => true | Promise<boolean> = () => true;
/** The last thing that happens here. It has to quit the app. */
let finish = () => app.quit();

export function isQuitting(): boolean {
  return state !== 'running';
}

/**
 * Runs the steps one after another when the application quits, ahead of its windows closing, and
 * then ends every process that the app started. Only then the quit goes on.
 */
export function quitInOrder(
  ownSteps: typeof steps,
  /** Asked before anything ends. */
  ownQuestion = mayQuit,
): void {
  steps = ownSteps;
  mayQuit = ownQuestion;
  app.on('before-quit', (event) => {
    if (state === 'done') return;
    event.preventDefault();
    askToQuit();
  });
}

/** Quits in order too, and leaves the end to somebody who has more to do with it, such as the installer of an update. */
export function quitAndLeaveTo(last: () => void): void {
  finish = last;
  askToQuit();
}

function askToQuit(): void {
  if (state !== 'running' || asking) return;
  const answer = mayQuit();
  if (answer === true) {
    quit();
    return;
  }
  asking = true;
  void answer
    .catch(() => true)
    .then((may) => {
      asking = false;
      if (may) quit();
      else finish = () => app.quit();
    });
}

function quit(): void {
  if (state !== 'running') return;
  state = 'quitting';
  void runAll(steps()).then(() => {
    state = 'done';
    finish();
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
  // It may have gone before it could be reached.
  connect(lifeline.replace(/^@/, '\0'))
    .on('error', () => {})
    .once('close', leave)
    .unref();
}

/** There may be nobody left to answer what the app asks before it quits. */
function leave(): void {
  app.quit();
  setTimeout(quit, ANSWER_MS).unref();
}

async function runAll(all: readonly QuitStep[]): Promise<void> {
  for (const { name, run } of all) {
    try {
      await Promise.race([run(), sleep(STEP_LIMIT_MS, undefined, { ref: false })]);
    } catch (error) {
      console.error(`[Brimlet] ${name} did not end cleanly:`, error);
    }
  }
  await stopAllChildren();
}
