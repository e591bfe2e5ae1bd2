import { existsSync } from 'node:fs';
import { join, parse, sep } from 'node:path';
import type { FileOutcome, FolderChange } from '@/common/channels/files';
import { messageOf } from '@/common/text/error-message.pure';
import { pageChannels } from '@/system/page-channels';
import { serialQueue } from '@/system/serial-queue';
import { watchTree } from '@/system/watch-tree';
import { validatePath } from './access-roots';
import { listNamed } from './folder-listing';

const QUIET_MS = 300;
/** Who writes on and on is followed all the same. */
const LONGEST_MS = 1_000;
/**
 * Looking at these is quicker than reading one large folder again. Where more has changed at once, as with a change of
 * branches, pages read again what they show of it.
 */
const MOST_NAMED = 2_000;

/** Ends the one that is there, also while it still begins. */
let activeWatch: AbortController | undefined;
/** Counts who asked for one, or for none: pages can be left while their folder is still looked at. */
let asked = 0;
let quiet: NodeJS.Timeout | undefined;
/** What pages know otherwise: names by the path of their folder from the watched one, and whether one may be new. */
const changes = new Map<string, Map<string, boolean>>();
let changedSince = 0;
/** What was looked at later is told later. */
const inTurn = serialQueue();

/** Tells every window about changes in one folder, the last one asked for. Many changes at once are told as one. */
export async function watchDirectory(target: string): Promise<FileOutcome> {
  const order = ++asked;
  const folder = await validatePath(target);
  if (order !== asked) return { success: true };
  endWatch();
  const mine = new AbortController();
  activeWatch = mine;
  const failed = (error: unknown) => {
    // What ends them all is met at many folders.
    if (mine.signal.aborted) return;
    console.error('[Collab] Failed to watch directory:', error);
    endWatch();
    pageChannels().broadcast('collab:watchEnded', { folder: target });
  };
  const changed = (eventType: string, fileName: string) => {
    if (mine.signal.aborted) return;
    if (changes.size === 0) changedSince = Date.now();
    const { dir, base } = parse(fileName);
    const path = dir.split(sep).join('/');
    const names = changes.get(path) ?? new Map<string, boolean>();
    changes.set(path, names.set(base, names.get(base) || eventType === 'rename'));
    clearTimeout(quiet);
    const tell = async () => {
      const changed = [...changes];
      changes.clear();
      const isMuch = changed.reduce((sum, [, names]) => sum + names.size, 0) > MOST_NAMED;
      const folders = await Promise.all(
        changed.map(([path, names]) => changesIn(folder, path, names, isMuch)),
      );
      if (mine.signal.aborted) return;
      const news = { folder: target, eventType, fileName, folders: folders.flat() };
      pageChannels().broadcast('collab:fileChanged', news);
    };
    quiet = setTimeout(
      () => inTurn(folder, tell),
      Math.min(QUIET_MS, Math.max(0, changedSince + LONGEST_MS - Date.now())),
    );
  };
  try {
    await watchTree(folder, changed, failed, mine.signal);
  } catch (error) {
    failed(error);
    return { success: false, error: messageOf(error) };
  }
  console.log(`[Collab] Watching directory: ${folder}`);
  return { success: true };
}

async function changesIn(
  root: string,
  path: string,
  changed: Map<string, boolean>,
  isMuch: boolean,
): Promise<FolderChange[]> {
  const names = [...changed.keys()];
  // Some systems know a file by its new name and its old one, where these differ in their case alone.
  const isClear = new Set(names.map((name) => name.toLowerCase())).size === names.length;
  if (!isClear || isMuch || changed.has('')) return [{ path, names, entries: null }];
  const entries = await listNamed(join(root, path), names);
  // The whole folder was deleted or moved away: whoever reads it again is told so.
  if (!path && entries.length === 0 && !existsSync(root)) return [{ path, names, entries: null }];
  // Another folder can have taken the place of one that pages have looked into.
  const replaced = entries.filter(({ name, isDirectory }) => isDirectory && changed.get(name));
  return [
    { path, names, entries },
    ...replaced.map(({ name }) => ({ path: path ? `${path}/${name}` : name, names: [], entries: null })),
  ];
}

/** Answers whether there was anything to stop. */
export function stopWatching(): boolean {
  asked++;
  const watched = activeWatch !== undefined;
  endWatch();
  return watched;
}

function endWatch(): void {
  clearTimeout(quiet);
  changes.clear();
  activeWatch?.abort();
  activeWatch = undefined;
}
