import type { Done } from '@/common/channels/files';
import { parentPathOf } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { pageChannels } from '@/system/page-channels';
import { validatePath } from './access-roots';
import { type TreeWatch, watchTree } from './tree-watch';

const QUIET_MS = 300;
/** Who writes on and on is followed all the same. */
const LONGEST_MS = 1_000;

let activeWatcher: TreeWatch | undefined;
let quiet: NodeJS.Timeout | undefined;
/** The folders that hold something else than what pages know, by their path from the watched one. */
const changedFolders = new Set<string>();
let changedSince = 0;
/** The last folder asked for: another may be asked for while one still begins. */
let latest = 0;

/** Tells every window about changes in one folder, the last one asked for. Many changes at once are told as one. */
export async function watchDirectory(target: string): Promise<Done> {
  const folder = await validatePath(target);
  stopWatching();
  const mine = latest;
  const failed = (error: unknown) => {
    console.error('[Collab] Failed to watch directory:', error);
    if (mine !== latest) return;
    stopWatching();
    pageChannels().broadcast('collab:watchEnded', { folder: target });
  };
  const changed = (eventType: string, fileName: string) => {
    if (mine !== latest) return;
    if (changedFolders.size === 0) changedSince = Date.now();
    changedFolders.add(parentPathOf(fileName));
    clearTimeout(quiet);
    const tell = () => {
      const folders = [...changedFolders];
      changedFolders.clear();
      pageChannels().broadcast('collab:fileChanged', { eventType, fileName, folders });
    };
    quiet = setTimeout(tell, Math.min(QUIET_MS, Math.max(0, changedSince + LONGEST_MS - Date.now())));
  };
  try {
    const watcher = await watchTree(folder, changed, failed);
    if (mine === latest) activeWatcher = watcher;
    else watcher.close();
  } catch (error) {
    failed(error);
    return { success: false, error: messageOf(error) };
  }
  console.log(`[Collab] Watching directory: ${folder}`);
  return { success: true };
}

/** Answers whether there was anything to stop. */
export function stopWatching(): boolean {
  const watched = activeWatcher !== undefined;
  latest++;
  clearTimeout(quiet);
  changedFolders.clear();
  activeWatcher?.close();
  activeWatcher = undefined;
  return watched;
}
