import type { DesktopApi } from '@/common/channels/window-api';
import { fileNameOf, joinPath, parentPathOf } from '@/common/files/path-text.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { refreshLocalMedia } from '@/src/components/common/local-media';
import { speak } from '@/src/components/kit/speak';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** Changes to files that others, agents above all, write to as well. */

export type FileSaveOutcome =
  | { saved: true }
  | { saved: false; changedOnDisk: true }
  | { saved: false; isGone: true }
  | { saved: false; reason: string };

/**
 * Writes a text, unless the file holds something else by now than what was read, or was moved away; `overwrite` says that
 * this doesn't matter.
 */
export async function saveFileText(
  path: string,
  text: string,
  read: string,
  overwrite = false,
): Promise<FileSaveOutcome> {
  const desktop = desktopApi();
  if (!desktop) return { saved: true };
  try {
    if (!overwrite) {
      const onDisk = await desktop.collabReadFile(path).catch(() => null);
      if (onDisk === null) {
        // Where it lies under another name by now, its owner would have it twice.
        const there = await entriesBeside(desktop, path);
        if (!there.some(({ name }) => name === fileNameOf(path))) return { saved: false, isGone: true };
      } else if (onDisk !== read && onDisk !== text) return { saved: false, changedOnDisk: true };
    }
    const answer = await desktop.collabWriteFile(path, text);
    if (!answer.success) return { saved: false, reason: answer.error };
    refreshLocalMedia(path);
    speak(`${fileNameOf(path)} is saved.`);
    return { saved: true };
  } catch (error) {
    return { saved: false, reason: messageOf(error) };
  }
}

const entriesBeside = (desktop: DesktopApi, path: string) =>
  desktop.collabListDirectoryShallow(parentPathOf(path) || '/').catch(() => []);

/** Gives an entry of a folder another name or place. Nothing that is there already is replaced. */
export async function moveEntry(rootPath: string, from: string, to: string): Promise<void> {
  const desktop = desktopApi();
  if (!desktop) return;
  const target = joinPath(rootPath, to);
  const name = fileNameOf(to);
  const there = await entriesBeside(desktop, target);
  const isSame = (other: string) => other === name || other.toLowerCase() === name.toLowerCase();
  const own = parentPathOf(from) === parentPathOf(to) ? fileNameOf(from) : null;
  if (there.some((entry) => entry.name !== own && isSame(entry.name))) {
    throw new Error(`There is already something called ${name} here. Choose another name.`);
  }
  const answer = await desktop.collabRenameEntry(joinPath(rootPath, from), target);
  if (!answer.success) throw new Error(answer.error);
}
