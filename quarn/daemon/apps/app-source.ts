import { readdirSync } from 'node:fs';
import { APP_MARKER } from '@/quarn/daemon/server/folder-markers';
import { ENV_FILE_ORDER } from './env-file';

/** What getting an app's folder ready leaves in it, also when its code could not be fetched. */
const NOT_SOURCE: ReadonlySet<string> = new Set([
  '.git',
  APP_MARKER,
  '.brimlet',
  'AGENTS.md',
  '.claude',
  ...ENV_FILE_ORDER,
]);

/** Whether a folder holds an app's code. Without any, there is nothing to start, publish or work on. */
export function hasAppSource(folder: string): boolean {
  try {
    return readdirSync(folder).some((name) => !NOT_SOURCE.has(name));
  } catch {
    return false;
  }
}
