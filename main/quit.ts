import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { app } from '@/desktop/runtime';
import { stopAllChildren } from '@/system/child-registry';
import { appImage } from './app-image';

/** Longer than a step should need; the app must not hang on a server that doesn't answer. */
const STEP_LIMIT_MS = 3_000;
/** Whoever started the app waits no longer than 20 s for it. */
const ANSWER_MS = 8_000;

const quitNow = () => app.quit();

export interface QuitStep {
  name: string;
  run(): unknown;
}

/** How the app ends: its owner is asked, then everything that it runs ends in order, and only then its windows. */
export class Quit {
  private state: 'running' | 'quitting' | 'done' = 'running';
  private asking = false;
  private steps: () => readonly QuitStep[] = () => [];
  private mayQuit: () => true | Promise<boolean> = () => true;
  /** The last thing that happens here. It has to quit the app. */
  private finish = quitNow;
  private isWantedAgain = false;

  isQuitting(): boolean {
    return this.state !== 'running';
  }

  /**
   * Runs the steps one after another when the application quits, ahead of its windows closing, and
   * then ends every process that the app started. Only then the quit goes on.
   */
  quitInOrder(
    steps: () => readonly QuitStep[],
    /** Asked before anything ends. */
    mayQuit = this.mayQuit,
  ): void {
    this.steps = steps;
    this.mayQuit = mayQuit;
    app.on('before-quit', (event) => {
      if (this.state === 'done') return;
      event.preventDefault();
      this.askToQuit();
    });
  }

  /** Quits in order too, and leaves the end to somebody who has more to do with it, such as the installer of an update. */
  quitAndLeaveTo(last: () => void): void {
    this.finish = last;
    this.askToQuit();
  }

  /** Brings the app up once more after its end. One that ends for somebody else, such as an installer, leaves that to them. */
  startAgain(): void {
    if (this.isWantedAgain || this.finish !== quitNow) return;
    this.isWantedAgain = true;
    const execPath = appImage();
    app.relaunch({ args: process.argv.slice(1), ...(execPath && { execPath }) });
  }

  /**
   * Quits when whoever started the app asks for it: with a signal, where the runtime doesn't do that by itself, or by
   * ending the connection that it opened for this.
   */
  quitWithStarter(lifeline = process.env.BRIMLET_LIFELINE): void {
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
      .once('close', () => this.leave())
      .unref();
  }

  private askToQuit(): void {
    if (this.state !== 'running' || this.asking) return;
    const answer = this.mayQuit();
    if (answer === true) {
      this.quit();
      return;
    }
    this.asking = true;
    void answer
      .catch(() => true)
      .then((may) => {
        this.asking = false;
        if (may) this.quit();
        else this.finish = quitNow;
      });
  }

  private quit(): void {
    if (this.state !== 'running') return;
    this.state = 'quitting';
    void runAll(this.steps()).then(() => {
      this.state = 'done';
      this.finish();
    });
  }

  /** There may be nobody left to answer what the app asks before it quits. */
  private leave(): void {
    app.quit();
    setTimeout(() => this.quit(), ANSWER_MS).unref();
  }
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
