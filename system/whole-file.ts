import { randomUUID } from 'node:crypto';
import {
  accessSync,
  chmodSync,
  chownSync,
  constants,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  type Stats,
  statSync,
  writeFileSync,
} from 'node:fs';
import { access, chmod, chown, realpath, rename, rm, stat, writeFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';

interface WholeFileOptions {
  /** 0600 for anything secret. A file that exists keeps its own mode without it. */
  mode?: number;
}

/**
 * Writes a file whole or not at all, also when the disk fills up on the way: readers see the old content or the new
 * one. A link stays one, and a file keeps its owner and mode.
 */
export async function writeWholeFile(
  path: string,
  content: string | Uint8Array,
  { mode }: WholeFileOptions = {},
): Promise<void> {
  const target = await realpath(path).catch(() => path);
  const before = await stat(target).catch(() => undefined);
  // Renaming would replace a file that is protected against writing.
  if (before) await access(target, constants.W_OK);
  const draft = draftOf(target);
  try {
    await writeFile(draft, content, draftOptions(before, mode));
    if (before) {
      await chown(draft, before.uid, before.gid).catch(() => {}); // Only some may give files away.
      await chmod(draft, mode ?? before.mode);
    }
    await putInPlace(draft, target);
  } catch (error) {
    await rm(draft, { force: true });
    throw error;
  }
}

/** Writes a new file whole or not at all. False when there is one, also one that came up in this moment. */
export async function createWholeFile(
  path: string,
  content: string | Uint8Array,
  { mode }: WholeFileOptions = {},
): Promise<boolean> {
  try {
    await writeFile(path, content, { flag: 'wx', mode, flush: true });
    return true;
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'EEXIST' || code === 'EISDIR') return false;
    // A part of it would pass for the file from now on.
    await rm(path, { force: true }).catch(() => {});
    throw error;
  }
}

interface ReplacingOptions extends WholeFileOptions {
  /** What the file has to hold still. It is compared last of all: writing to a disk takes long enough for others to write. */
  inPlaceOf?: Uint8Array;
}

/**
 * Replaces a file in one step, for small files whose old content was just read and that must not change in between. False when
 * it did, and nothing was written.
 */
export function writeWholeFileSync(
  path: string,
  content: string | Uint8Array,
  { mode, inPlaceOf }: ReplacingOptions = {},
): boolean {
  const target = attempt(() => realpathSync(path)) ?? path;
  const before = statSync(target, { throwIfNoEntry: false });
  if (before) accessSync(target, constants.W_OK);
  const draft = draftOf(target);
  try {
    writeFileSync(draft, content, draftOptions(before, mode));
    if (before) {
      attempt(() => chownSync(draft, before.uid, before.gid));
      chmodSync(draft, mode ?? before.mode);
    }
    if (inPlaceOf && !attempt(() => readFileSync(target))?.equals(inPlaceOf)) {
      rmSync(draft, { force: true });
      return false;
    }
    putInPlaceSync(draft, target);
    return true;
  } catch (error) {
    rmSync(draft, { force: true });
    throw error;
  }
}

/** Renames a file that was just written, also over another one. */
export async function putInPlace(draft: string, target: string): Promise<void> {
  for (let wait = 10; ; wait *= 2) {
    try {
      await rename(draft, target);
      return;
    } catch (error) {
      if (!isLookedAt(error) || wait > LONGEST_WAIT_MS) throw error;
      await sleep(wait);
    }
  }
}
const LONGEST_WAIT_MS = 640;

/** Everything else stands still meanwhile, so it gives up sooner. */
export function putInPlaceSync(draft: string, target: string): void {
  for (const until = Date.now() + 100; ; ) {
    try {
      renameSync(draft, target);
      return;
    } catch (error) {
      if (!isLookedAt(error) || Date.now() > until) throw error;
    }
  }
}

/**
 * Windows neither moves nor replaces a file that somebody has open. Virus scanners look into each new one, and others read the
 * old one in this very moment: both are done soon.
 */
const isLookedAt = (error: unknown): boolean =>
  process.platform === 'win32' &&
  ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');

const draftOf = (target: string) => `${target}.${randomUUID().slice(0, 8)}`;

const draftOptions = (before: Stats | undefined, mode: number | undefined) =>
  ({ flag: 'wx', mode: mode ?? before?.mode, flush: true }) as const;

function attempt<T>(step: () => T): T | undefined {
  try {
    return step();
  } catch {
    return undefined;
  }
}
