import { readdirSync } from 'node:fs';
import { AGENT_MARKER, APP_MARKER } from '@/quarn/daemon/server/folder-markers';
import { ENV_FILE_ORDER } from './env-file';

/** What getting an app's folder ready leaves in it, also when its code could not be fetched. */
const NOT_SOURCE: ReadonlySet<string> = new Set([
  '.git',
  APP_MARKER,
  AGENT_MARKER,
  '.brimlet',
  'AGENTS.md',
  '.claude',
  ...ENV_FILE_ORDER,
]);

/** Whether any of a folder's entries is code. */
export const isAppSource = (names: readonly string[]): boolean => names.some((name) => !NOT_SOURCE.has(name));

/** Whether a folder holds an app's code. Without any, there is nothing to start, publish or work on. */
export function hasAppSource(folder: string): boolean {
  try {
    return isAppSource(readdirSync(folder));
  } catch {
    return false;
  }
}
