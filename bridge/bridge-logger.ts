import { readFileSync, renameSync } from 'node:fs';
import { BridgeActivityEntry } from '@/common/records/bridge-activity';
import { listOf, readAs } from '@/common/records/schema';
import { writeJsonFile } from '@/system/json-file';

const MAX_ENTRIES = 1000;

/** The newest commands that the cloud sent to this computer, oldest first, kept across restarts. */
export class BridgeLogger {
  private entries: BridgeActivityEntry[] = [];
  private loaded = false;
  private saved: Promise<void> = Promise.resolve();
  private saveWaits = false;

  constructor(private readonly logPath: string) {}

  log(entry: BridgeActivityEntry): void {
    this.load();
    this.entries = [...this.entries, entry].slice(-MAX_ENTRIES);
    this.save();
  }

  /** The last `limit` entries, or all of them without a limit above 0. */
  getEntries(limit = 0): BridgeActivityEntry[] {
    this.load();
    return limit > 0 ? this.entries.slice(-limit) : [...this.entries];
  }

  clear(): void {
    this.entries = [];
    this.loaded = true;
    this.save();
  }

  /** Entries since midnight, local time. */
  getTodayCount(): number {
    this.load();
    const midnight = new Date().setHours(0, 0, 0, 0);
    return this.entries.filter((entry) => entry.timestamp >= midnight).length;
  }

  /** Settles once everything logged so far is on disk. */
  flush(): Promise<void> {
    return this.saved;
  }

  /** Once a run. What can't be read is set aside, so that the next save destroys nothing. */
  private load(): void {
    if (this.loaded) return;
    this.loaded = true;
    try {
      const stored = readAs(listOf(BridgeActivityEntry), JSON.parse(readFileSync(this.logPath, 'utf8')));
      if (!stored) throw new Error('The file holds no list.');
      this.entries = stored;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return;
      console.warn('[BridgeLogger] Failed to load activity log:', error);
      try {
        renameSync(this.logPath, `${this.logPath}.unreadable-${Date.now()}`);
      } catch {
        // Nothing there to set aside, or no right to: the log goes on in memory.
      }
    }
  }

  /** One write at a time; whatever is logged while it runs goes into the next one together. */
  private save(): void {
    if (this.saveWaits) return;
    this.saveWaits = true;
    this.saved = this.saved
      .then(() => {
        this.saveWaits = false;
        // The parameters of a command can hold anything, so the file is for its owner alone.
        return writeJsonFile(this.logPath, this.entries, { mode: 0o600 });
      })
      .catch((error) => console.error('[BridgeLogger] Failed to save activity log:', error));
  }
}
