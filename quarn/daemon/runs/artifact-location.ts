import { tmpdir } from 'node:os';
import { resolve, sep } from 'node:path';
import { firstText } from '@/common/daemon/json.pure';
import { localWork } from '@/quarn/daemon/server/local-work';
import { devOnlyEnv } from '@/system/dev-only-env';
import { isInside } from '@/system/safe-path';

/**
 * Where an artifact lies on this computer. A record lasts, so it never names a file that the system is going to
 * delete; and pages may only read what they were granted, so a file is granted when it is recorded.
 */

/** The folders that systems empty on their own. macOS reaches some of them under two names. */
const EMPTIED = ['/tmp', '/var/tmp', '/var/folders'].flatMap((folder) => [folder, `/private${folder}`]);
const WINDOWS_TEMP = /[\\/]appdata[\\/]local[\\/]temp[\\/]/i;
/** A letter alone in front of the colon is a Windows drive. */
const SCHEME = /^[a-z][a-z0-9+.-]+:/i;

/** Letters count alike in either case, and a path that climbs out of such a folder is judged where it lands. */
function isDisposablePath(path: string): boolean {
  const { TMPDIR, TEMP, TMP } = process.env;
  const at = resolve(path.trim()).toLowerCase();
  // A test lives in a temporary folder itself, and says which one counts for it.
  const only = devOnlyEnv('BRIMLET_TEMPORARY');
  if (only) return isInside(resolve(only).toLowerCase(), at);
  const roots = [...EMPTIED, tmpdir(), TMPDIR, TEMP, TMP].filter((root) => root !== undefined && root !== '');
  return (
    roots.some((root) => isInside(resolve(root as string).toLowerCase(), at)) || WINDOWS_TEMP.test(at + sep)
  );
}

/** The system deletes it, and the agent's folder would have kept it. */
export const liesInPassing = (path: string, cwd: string): boolean =>
  isDisposablePath(path) && !isDisposablePath(cwd);

/** The path as it may be recorded, or null when it won't last. */
export function usableArtifactPath(path: unknown): string | null {
  const text = firstText(path);
  return !text || isDisposablePath(text) ? null : text;
}

/** Lets the pages show exactly this file. */
export function grantArtifactRead(path: unknown): void {
  const file = usableArtifactPath(path);
  if (file !== null && !SCHEME.test(file)) localWork.emit('made', resolve(file));
}
