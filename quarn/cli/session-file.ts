import { rmSync } from 'node:fs';
import type { SessionHandshake } from '@/common/daemon/session';
import { brimletFile } from '@/system/home-paths';
import { writeJsonFile } from '@/system/json-file';

const sessionPath = () => brimletFile('session.json');

/** Tells the `brimlet` tool where the daemon listens. The file may hold a token: nobody else may read it. */
export async function writeSession(session: SessionHandshake): Promise<string> {
  await writeJsonFile(sessionPath(), session, { mode: 0o600 });
  return sessionPath();
}

/** At once, because the app is quitting. */
export function clearSession(): void {
  rmSync(sessionPath(), { force: true });
}
