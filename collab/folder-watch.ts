import type { Done } from '@/common/channels/files';
import { parentPathOf } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { pageChannels } from '@/system/page-channels';
import { validatePath } from './access-roots';
import { watchTree } from './tree-watch';

const QUIET_MS = 300;
/** Who writes on and on is followed all the same. */
const LONGEST_MS = 1_000;

/** Ends the one that is there, also while it still begins. */
let activeWatch: AbortController | undefined;
/** Counts who asked for one, or for none: pages can be left while their folder is still looked at. */
let asked = 0;
let quiet: NodeJS.Timeout | undefined;
/** The folders that hold something else than what pages know, by their path from the watched one. */
const changedFolders = new Set<string>();
let changedSince = 0;

/** Tells every window about changes in one folder, the last one asked for. Many changes at once are told as one. */
export async function watchDirectory(target: string): Promise<Done> {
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
    await watchTree(folder, changed, failed, mine.signal);
  } catch (error) {
    failed(error);
    return { success: false, error: messageOf(error) };
  }
  console.log(`[Collab] Watching directory: ${folder}`);
  return { success: true };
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
  changedFolders.clear();
  activeWatch?.abort();
  activeWatch = undefined;
}
