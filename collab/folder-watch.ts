import { type FSWatcher, watch } from 'node:fs';
import { sep } from 'node:path';
import type { Done } from '@/common/channels/files';
import { HEAVY_DIRS } from '@/common/files/heavy-folders.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { pageChannels } from '@/system/page-channels';
import { validatePath } from './access-roots';

const QUIET_MS = 300;

let activeWatcher: FSWatcher | undefined;
let quiet: NodeJS.Timeout | undefined;

/** Tells every window about changes in one folder, the last one asked for. Many changes at once are told as one. */
export async function watchDirectory(target: string): Promise<Done> {
  const folder = await validatePath(target);
  stopWatching();
  try {
    const watcher = watch(folder, { recursive: true }, (eventType, fileName) => {
      if (!fileName || fileName.split(sep).some((name) => HEAVY_DIRS.has(name))) return;
      clearTimeout(quiet);
      quiet = setTimeout(
        () => pageChannels().broadcast('collab:fileChanged', { eventType, fileName }),
        QUIET_MS,
      );
    });
    // Such as when the folder itself is removed.
    watcher.on('error', (error) => {
      console.error('[Collab] Failed to watch directory:', error);
      if (watcher === activeWatcher) stopWatching();
    });
    activeWatcher = watcher;
  } catch (error) {
    console.error('[Collab] Failed to watch directory:', error);
    return { success: false, error: messageOf(error) };
  }
  console.log(`[Collab] Watching directory: ${folder}`);
  return { success: true };
}

/** Answers whether there was anything to stop. */
export function stopWatching(): boolean {
  const watched = activeWatcher !== undefined;
  clearTimeout(quiet);
  activeWatcher?.close();
  activeWatcher = undefined;
  return watched;
}
