import type { Done } from '@/common/channels/files';
import { messageOf } from '@/common/text/error-message.pure';
import { pageChannels } from '@/system/page-channels';
import { validatePath } from './access-roots';
import { type TreeWatch, watchTree } from './tree-watch';

const QUIET_MS = 300;

let activeWatcher: TreeWatch | undefined;
let quiet: NodeJS.Timeout | undefined;
/** The last folder asked for: another may be asked for while one still begins. */
let latest = 0;

/** Tells every window about changes in one folder, the last one asked for. Many changes at once are told as one. */
export async function watchDirectory(target: string): Promise<Done> {
  const folder = await validatePath(target);
  stopWatching();
  const mine = latest;
  const failed = (error: unknown) => {
    console.error('[Collab] Failed to watch directory:', error);
    if (mine === latest) stopWatching();
  };
  const changed = (eventType: string, fileName: string) => {
    if (mine !== latest) return;
    clearTimeout(quiet);
    quiet = setTimeout(
      () => pageChannels().broadcast('collab:fileChanged', { eventType, fileName }),
      QUIET_MS,
    );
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
  activeWatcher?.close();
  activeWatcher = undefined;
  return watched;
}
