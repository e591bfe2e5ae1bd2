import { messageOf } from '@/common/text/error-message.pure';
import { isUnanswered } from '@/src/actions/cloud-error';
import { personHere } from '@/src/quarn-client/remembered-person';
import { unsavedHolder } from '@/src/quarn-client/unsaved';

const QUIET_MS = 800;
const RETRY_MS = 5_000;

/**
 * Saves records that are typed in: the changes of each are merged, and leave once the person pauses. What couldn't be saved
 * is kept, under newer changes, and sent again.
 */
export class RecordSaver<C extends object> {
  /** Whose changes they are. */
  readonly person = personHere();
  /** Why what waits wasn't saved: a refusal only once all of it was refused. */
  failure: unknown = null;

  private readonly pending = new Map<string, C>();
  /** On their way. */
  private sending: ReadonlyMap<string, C> = new Map();
  private readonly gone = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private flight: Promise<void> | undefined;
  private readonly tellUnsaved = unsavedHolder('workflow', () => this.flush());

  constructor(
    /** Fails with why the record wasn't saved. */
    private readonly send: (id: string, changes: C) => Promise<unknown>,
    private readonly onStatus: (status: 'saving' | 'saved' | { failed: string }) => void,
  ) {}

  change(id: string, changes: C): void {
    this.pending.set(id, { ...this.pending.get(id), ...changes });
    this.tellUnsaved(true);
    this.schedule(QUIET_MS);
  }

  /** What isn't stored yet, by record: it lies over whatever is read meanwhile. */
  unsaved(): ReadonlyMap<string, C> {
    const all = new Map(this.sending);
    for (const [id, changes] of this.pending) all.set(id, { ...all.get(id), ...changes });
    return all;
  }

  /** Nothing waits, and nothing is on its way. */
  get isSettled(): boolean {
    return this.pending.size === 0 && !this.flight;
  }

  /** The record is gone: nothing of it is to be saved. */
  forget(id: string): void {
    this.gone.add(id);
    this.pending.delete(id);
    if (!this.flight) this.tellUnsaved(this.pending.size > 0);
  }

  /** True when all is saved. */
  async flush(): Promise<boolean> {
    clearTimeout(this.timer);
    await this.flight;
    if (!this.flight && this.pending.size > 0) {
      this.flight = this.sendAll().finally(() => {
        this.flight = undefined;
      });
    }
    await this.flight;
    return this.pending.size === 0;
  }

  /** Nothing is tried again: later it would write over what is newer. */
  stop(): void {
    clearTimeout(this.timer);
    this.pending.clear();
    this.tellUnsaved(false);
  }

  private schedule(afterMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.flush(), afterMs);
  }

  private async sendAll(): Promise<void> {
    this.onStatus('saving');
    const batch = [...this.pending];
    this.pending.clear();
    this.sending = new Map(batch);
    const failures: unknown[] = [];
    for (const [id, changes] of batch) {
      try {
        await this.send(id, changes);
      } catch (error) {
        if (this.gone.has(id)) continue;
        failures.push(error);
        this.pending.set(id, { ...changes, ...this.pending.get(id) });
      }
    }
    this.failure = failures.find(isUnanswered) ?? failures[0] ?? null;
    this.sending = new Map();
    this.tellUnsaved(this.pending.size > 0);
    this.onStatus(failures.length === 0 ? 'saved' : { failed: messageOf(this.failure) });
    if (failures.length > 0) this.schedule(RETRY_MS);
  }
}
