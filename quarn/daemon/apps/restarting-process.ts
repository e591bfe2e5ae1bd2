import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { djb2 } from '@/common/text/hash.pure';
import { stripControlSequences } from '@/common/text/terminal-text.pure';
import { watchTree } from '@/system/watch-tree';
import type { DevProcess } from './dev-process';

interface Restarts {
  /** The folder of its code. */
  cwd: string;
  /** Node's own watcher runs it. */
  hasWatcher: boolean;
  spawn(): Promise<DevProcess>;
  /** Resolves once it answers, or has clearly failed to. */
  comesUp(proc: DevProcess): Promise<boolean>;
  /** It runs with other code than before. */
  onRestart(): void;
}

/** What a server reads when it starts. Its data is left out: it writes that itself. */
const CODE = /\.(?:[cm]?[jt]sx?|py)$/;
/** It reads these as well, and some write them: one that renews a token there would begin anew for ever. */
const SETTINGS = /(?:^|[\\/])\.env[^\\/]*$/;
/** What Node's watcher says when it has noticed a change, maybe behind the name that it has among several programs. */
const NOTICED = /^(?:\[[^\]]+\] )?Restarting '/m;
/** Who changes several files changes them together. */
const QUIET_MS = 200;
/** Node's watcher waits as long, and says so a moment later. */
const HEARD_MS = 2 * QUIET_MS;
/** By then it has written what it writes whenever it starts. */
const YOUNG_MS = 500;
/** Some write other code with each start, such as one with a date in it, and would begin anew for ever. */
const MOST_IN_A_ROW = 6;
/**
 * Somebody who saves again and again looks the same, but also rests. So the last starts in a row wait for that, and have all that
 * was saved until then.
 */
const quietBefore = (start: number) => QUIET_MS * 3 ** Math.max(0, start - 2);

/**
 * A server that doesn't notice when its code changes, and is started anew then. One that ends by itself has ended; one that
 * doesn't come up again waits for the next change, since somebody may be in the middle of one.
 *
 * One with Node's own watcher is started anew, too: on Linux that follows a file only until it is replaced as a whole. But only once
 * it has noticed something, since it alone knows which files matter, and never for what the server itself writes, such as its data.
 */
export class RestartingProcess implements DevProcess {
  private readonly over = new AbortController();
  private readonly exitListeners: (() => void)[] = [];
  private tell: (text: string) => void = () => {};
  private current!: DevProcess;
  /** It has come up with its code as it last was. */
  isUp = true;
  /** Once it has come up for the first time: until then whoever starts it judges what happens. */
  private isWatched = false;
  private isStale = false;
  /** Its own watcher has noticed something since it began. */
  private hasNoticed = false;
  /** How often it has begun anew without a rest. */
  private inARow = 0;
  /** What the files that were written had in them: a build writes the same ones again. */
  private readonly contents = new Map<string, number>();
  private work?: Promise<void>;

  private constructor(private readonly how: Restarts) {}

  static async start(how: Restarts): Promise<RestartingProcess> {
    const server = new RestartingProcess(how);
    const saw = (_type: string, name: string) => void server.saw(name);
    // Where that can't be watched, whoever changes something still says so in the end.
    await watchTree(how.cwd, saw, () => {}, server.over.signal).catch(() => {});
    server.follow(await how.spawn());
    return server;
  }

  get pid(): number {
    return this.current.pid;
  }
  ended = () => !this.work && this.isUp && this.current.ended();
  isDown = () => !this.work && !this.isUp && this.current.ended();
  beginsAnew = () => Boolean(this.work);
  exitCode = () => this.current.exitCode();

  onOutput(listener: (text: string) => void): void {
    this.tell = listener;
  }

  onExit(listener: () => void): void {
    this.exitListeners.push(listener);
  }

  async kill(): Promise<void> {
    this.over.abort();
    await this.current.kill();
    // It may have been about to begin another.
    await this.work;
    await this.current.kill();
  }

  /** It has come up: from now on it begins anew with its code, also with what has changed meanwhile. */
  watch(): void {
    this.isWatched = true;
    this.beginIfDue();
  }

  /** Also for changes that nobody sees from outside, such as those of its data. Resolves once it runs with all of them. */
  restart(): Promise<void> {
    this.isStale = true;
    this.inARow = 0;
    return this.begin();
  }

  /** Resolves once it runs with all that was written until now: it hears of that a moment later. */
  async caughtUp(): Promise<void> {
    await sleep(this.how.hasWatcher ? HEARD_MS : QUIET_MS);
    await this.work;
  }

  /** Its own watcher says which changes matter. */
  noticesChanges = () => this.how.hasWatcher && !this.current.ended();

  private async saw(name: string): Promise<void> {
    // One that waits may lack a setting, and writes none.
    if (!CODE.test(name) && !(SETTINGS.test(name) && this.isDown())) return;
    const content = djb2(await readFile(join(this.how.cwd, name), 'utf8').catch(() => ''));
    if (this.contents.get(name) === content) return;
    this.contents.set(name, content);
    this.noteChange();
  }

  /** Somebody has changed something of it. */
  noteChange(): void {
    this.isStale = true;
    this.beginIfDue();
  }

  private isDue = () => this.isStale && (this.hasNoticed || !this.noticesChanges());

  private beginIfDue(): void {
    if (this.isWatched && !this.over.signal.aborted && this.isDue()) void this.begin();
  }

  private begin(): Promise<void> {
    this.work ??= this.beginAnew()
      .catch((error) => {
        console.warn('[Brimlet Code] Could not start an app anew:', error);
        this.isUp = false;
      })
      .finally(() => {
        this.work = undefined;
        // Something may have changed in this very moment.
        if (this.isDue() && !this.over.signal.aborted) void this.begin();
        else if (this.ended()) this.tellExit();
      });
    return this.work;
  }

  private async beginAnew(): Promise<void> {
    // Its watcher is about to start it as well.
    if (this.how.hasWatcher) await this.current.kill();
    for (this.inARow = 0; this.isDue() && this.inARow < MOST_IN_A_ROW; this.inARow++) {
      await this.untilQuiet();
      await this.current.kill();
      if (this.over.signal.aborted) return;
      this.follow(await this.how.spawn());
      this.isUp = await this.how.comesUp(this.current);
      if (this.isUp) this.how.onRestart();
      await sleep(YOUNG_MS);
      if (this.over.signal.aborted) return;
    }
    this.isStale = false;
  }

  /** For long enough, and no longer once somebody wants it to begin or to end. */
  private async untilQuiet(): Promise<void> {
    for (let quiet = 0; this.isStale || quiet < quietBefore(this.inARow); quiet += QUIET_MS) {
      if (this.over.signal.aborted) return;
      if (this.isStale) quiet = 0;
      this.isStale = false;
      await sleep(QUIET_MS);
    }
  }

  private follow(proc: DevProcess): void {
    this.current = proc;
    this.hasNoticed = false;
    proc.onOutput((text) => {
      // The last words of one that was ended say nothing of the next.
      if (proc !== this.current) return;
      this.tell(text);
      if (!NOTICED.test(stripControlSequences(text))) return;
      this.hasNoticed = true;
      this.beginIfDue();
    });
    proc.onExit(() => {
      if (proc === this.current && this.ended()) this.tellExit();
    });
  }

  private tellExit(): void {
    for (const listener of this.exitListeners) listener();
  }
}
