import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@/common/daemon/json.pure';

export { APP_MARKER, PROJECT_MARKER } from '@/common/daemon/folder-project.pure';

/** Marks an agent's own folder. */
export const AGENT_MARKER = '.brimlet-agent';
/** Stands in a folder path for an organization nobody could name. */
export const UNKNOWN_ORG = 'no-org';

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
