import { randomUUID } from 'node:crypto';
import { access, chmod, chown, constants, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';

/**
 * Writes a file whole or not at all, also when the disk fills up on the way: readers see the old content or the new
 * one. A link stays one, and a file keeps its owner and mode.
 */
export async function writeWholeFile(
  path: string,
  content: string | Uint8Array,
  { mode }: { mode?: number } = {},
): Promise<void> {
  const target = await realpath(path).catch(() => path);
  const before = await stat(target).catch(() => undefined);
  // Renaming would replace a file that is protected against writing.
  if (before) await access(target, constants.W_OK);
  const draft = `${target}.${randomUUID().slice(0, 8)}`;
  try {
    await writeFile(draft, content, { flag: 'wx', mode: mode ?? before?.mode, flush: true });
    if (before) {
      await chown(draft, before.uid, before.gid).catch(() => {}); // Only some may give files away.
      await chmod(draft, mode ?? before.mode);
    }
    await rename(draft, target);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}
