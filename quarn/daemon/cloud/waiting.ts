import { idIn } from './arrival.pure';
import type { UpstreamResult } from './upstream';

/** What was handed over. */
export interface Handed {
  /** What the cloud answered; nothing once that takes longer than anybody should wait for it. */
  readonly answer: Promise<UpstreamResult | undefined>;
  /** The same, however long it takes. */
  readonly taken: Promise<UpstreamResult>;
  /** The id of the new record, or what stands for it in all that is handed over later; null when there is none. */
  id(): string | null;
}

/** How long somebody waits for a cloud that seems to be there. */
const PATIENCE_MS = 1_000;

/** One thing in the outbox, from when it was handed over until the cloud has taken it. */
export class Waiting implements Handed {
  readonly taken: Promise<UpstreamResult>;
  readonly answer: Promise<UpstreamResult | undefined>;
  /** Resolves when it is safe on the disk. */
  kept: Promise<void> | undefined;
  /** An earlier attempt may have arrived. */
  isInDoubt = false;
  /** Until when the cloud may still be at work on that attempt, in milliseconds since 1970; zero once that is over. */
  mayArriveUntil = 0;
  isAsked = false;
  /** Somebody still waits for the answer. */
  isAwaited = true;
  /** The path of the list that its record stands in. */
  list?: string;
  /** The id of its record once it is over; null when there is none. */
  record?: string | null;
  private end: (result: UpstreamResult) => void = () => {};
  private leave: () => void = () => {};
  private readonly patience: NodeJS.Timeout;

  constructor(
    readonly name: string,
    /** The whole errand as it stands in the file; empty once it is over. */
    public line: string,
    /** Hears when somebody gets to know the record by its name. */
    private readonly onNamed: (named: Waiting) => void,
  ) {
    this.taken = new Promise((done) => {
      this.end = done;
    });
    this.answer = new Promise((done) => {
      this.leave = () => done(undefined);
      void this.taken.then(done);
    });
    this.patience = setTimeout(() => this.waitNoLonger(), PATIENCE_MS);
    this.patience.unref();
  }

  waitNoLonger(): void {
    clearTimeout(this.patience);
    this.isAwaited = false;
    this.leave();
  }

  finish(result: UpstreamResult): void {
    clearTimeout(this.patience);
    this.record = (result.ok && idIn(result.data)) || null;
    this.line = '';
    this.end(result);
  }

  id(): string | null {
    if (this.record !== undefined) return this.record;
    this.onNamed(this);
    return this.name;
  }
}
