import { lstatSync, realpathSync } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path';

/** Whether `child` is `parent` or lies below it, going by the texts alone. */
export function isInside(parent: string, child: string): boolean {
  const way = relative(parent, child);
  return way === '' || (way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way));
}

/**
 * The absolute path of `path` below `root`, or nothing when it would leave it, by `..` or through a link.
 * What doesn't exist yet is judged by its nearest folder that does.
 */
export async function resolveInside(root: string, path: string): Promise<string | undefined> {
  if (path.includes('\0')) return undefined;
  const wanted = resolve(root, path);
  if (!isInside(resolve(root), wanted)) return undefined;
  const [realRoot, realWanted] = await Promise.all([nearestReal(resolve(root)), nearestReal(wanted)]);
  return realRoot && realWanted && isInside(realRoot, realWanted) ? wanted : undefined;
}

/** The same in one step, for small files that are read, changed and written before anything else happens. */
export function resolveInsideSync(root: string, path: string): string | undefined {
  if (path.includes('\0')) return undefined;
  const wanted = resolve(root, path);
  if (!isInside(resolve(root), wanted)) return undefined;
  const [realRoot, realWanted] = [nearestRealSync(resolve(root)), nearestRealSync(wanted)];
  return realRoot && realWanted && isInside(realRoot, realWanted) ? wanted : undefined;
}

function nearestRealSync(path: string): string | undefined {
  const missing: string[] = [];
  for (let at = path; ; at = dirname(at)) {
    try {
      return join(realpathSync(at), ...missing);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || dirname(at) === at) return undefined;
      if (lstatSync(at, { throwIfNoEntry: false })) return undefined;
      missing.unshift(basename(at));
    }
  }
}

/** The path with its links followed; a link that leads nowhere gives nothing, since it could lead anywhere later. */
async function nearestReal(path: string): Promise<string | undefined> {
  const missing: string[] = [];
  for (let at = path; ; at = dirname(at)) {
    try {
      return join(await realpath(at), ...missing);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT' || dirname(at) === at) return undefined;
      if (
        await lstat(at).then(
          () => true,
          () => false,
        )
      )
        return undefined;
      missing.unshift(basename(at));
    }
  }
}

/**
 * Fails for a path that Windows has no place for. Of a name with a colon it would keep the first half, and the text where no program
 * looks for it.
 */
export function assertPossible(path: string): void {
  const [sign] = (process.platform === 'win32' && /[<>:"|?*]/.exec(path.slice(2))) || [];
  if (sign) throw new Error(`Windows takes no “${sign}” in a name. Leave it out, then try again.`);
}

/** The same for something new. What ends like this, the programs of Windows neither open nor delete. */
export function assertNameable(path: string): void {
  assertPossible(path);
  if (process.platform === 'win32' && /[. ]$/.test(path))
    throw new Error('Windows takes no dot and no blank at the end of a name. Leave it out, then try again.');
}

/** A single file or folder name made of outside text, or nothing when none is left. */
export function safeLeafName(name: string): string | undefined {
  const leaf = name.replace(/[\\/:*?"<>|\0-\x1f]+/g, '-').replace(/^[.\s-]+|[.\s]+$/g, '');
  return leaf === '' ? undefined : shortName(leaf);
}

/** Systems take names of 255 bytes, and something may be put around this one. */
const MAX_NAME_BYTES = 200;

/** Cuts a long file name before its ending, which says what the file is. */
export function shortName(name: string): string {
  if (Buffer.byteLength(name) <= MAX_NAME_BYTES) return name;
  const ending = parse(name).ext;
  const kept = ending.length <= 16 ? ending : '';
  const room = MAX_NAME_BYTES - Buffer.byteLength(kept);
  // As a stream, so that a letter cut in two is left out.
  return new TextDecoder().decode(Buffer.from(name).subarray(0, room), { stream: true }) + kept;
}
