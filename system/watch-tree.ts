import { type FSWatcher, watch } from 'node:fs';
import { lstat, opendir, readdir, realpath } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { HEAVY_DIRS } from '@/common/files/made-folders.pure';

/** Without a name, more has changed than the system could tell: Windows does so of what comes too fast. */
type Tell = (eventType: string, fileName: string) => void;

/**
 * Tells of changes anywhere below a folder, but in the heavy ones, until `stop`, which also ends what only begins. Other
 * systems watch a whole tree by themselves. On Linux each folder has a watch of its own, and Node would stand still until
 * every single one had it, packages too.
 */
export async function watchTree(
  folder: string,
  tell: Tell,
  failed: (error: Error) => void,
  stop: AbortSignal,
): Promise<void> {
  const root = await realpath(folder);
  const told: Tell = (eventType, fileName) => {
    if (!fileName.split(sep).some((name) => HEAVY_DIRS.has(name))) tell(eventType, fileName);
  };
  if (stop.aborted) return;
  if (process.platform === 'linux') {
    const tree = new FolderWatches(root, told, failed);
    // All programs of a person share a limited number of watches, so none outlives its use.
    stop.addEventListener('abort', () => tree.close());
    await tree.add(root);
    return;
  }
  watch(root, { recursive: true, signal: stop }, (eventType, name) => told(eventType, name ?? '')).on(
    'error',
    failed,
  );
}

const isReadable = (folder: string) =>
  opendir(folder).then(
    (opened) => opened.close().then(() => true),
    () => false,
  );

class FolderWatches {
  readonly #watches = new Map<string, FSWatcher>();
  #closed = false;

  constructor(
    readonly root: string,
    readonly tell: Tell,
    readonly failed: (error: Error) => void,
  ) {}

  /** Watches a folder with all below it. What isn't one, or is gone by now, is left. */
  async add(folder: string): Promise<void> {
    const found = await lstat(folder).catch(() => undefined);
    if (this.#closed || this.#watches.has(folder) || !found?.isDirectory()) return;
    const watcher = await this.#watch(folder);
    if (!watcher) return;
    // Only now: what comes meanwhile is told, and added by that.
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (entry.isDirectory() && !HEAVY_DIRS.has(entry.name)) await this.add(join(folder, entry.name));
    }
  }

  /** Nothing for a folder below that is closed to this person: databases keep such ones. */
  async #watch(folder: string): Promise<FSWatcher | undefined> {
    try {
      return this.#follow(folder);
    } catch (error) {
      // One that can be read fails for a reason that concerns them all.
      if (folder === this.root || (await isReadable(folder))) throw error;
      return undefined;
    }
  }

  #follow(folder: string): FSWatcher {
    const watcher = watch(folder, (eventType, name) => {
      if (!name) return;
      const path = join(folder, name);
      this.tell(eventType, relative(this.root, path));
      if (eventType !== 'rename' || HEAVY_DIRS.has(name)) return;
      // It came, went, or was replaced by another of that name.
      this.#drop(path);
      this.add(path).catch(this.failed);
    });
    this.#watches.set(folder, watcher);
    return watcher.on('error', folder === this.root ? this.failed : () => this.#drop(folder));
  }

  #drop(gone: string): void {
    for (const [folder, watcher] of this.#watches) {
      if (folder !== gone && !folder.startsWith(gone + sep)) continue;
      watcher.close();
      this.#watches.delete(folder);
    }
  }

  close(): void {
    this.#closed = true;
    this.#drop(this.root);
  }
}
