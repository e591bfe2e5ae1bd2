import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { APP_MARKER, PROJECT_MARKER } from '@/common/daemon/folder-project.pure';
import { isRecord } from '@/common/daemon/json.pure';

export { APP_MARKER, PROJECT_MARKER };

/** What says whose a folder is. That belongs to the folder and not to its code: it stays, whatever becomes of the code. */
export const OWNER_MARKERS = [APP_MARKER, PROJECT_MARKER] as const;

/** Marks an agent's own folder. */
export const AGENT_MARKER = '.brimlet-agent';
/** Stands in a folder path for an organization nobody could name. */
export const UNKNOWN_ORG = 'no-org';

/**
 * Whether a folder is the place around a project's apps. The app's own marker decides: the project's may have come along
 * with the code.
 */
export const isProjectWorkspace = (folder: string) =>
  existsSync(join(folder, PROJECT_MARKER)) && !existsSync(join(folder, APP_MARKER));

/** The fields of a marker, or nothing when it is missing, unreadable or no JSON object. */
export function readMarker(folder: string, marker: string): Record<string, unknown> | undefined {
  const path = join(folder, marker);
  // Nearly every folder has none, and this is asked on every request of a shell.
  if (!existsSync(path)) return undefined;
  try {
    const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}
