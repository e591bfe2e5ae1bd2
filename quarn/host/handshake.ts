import { readFileSync } from 'node:fs';
import { type SessionHandshake, sessionIn } from '@/common/daemon/session';
import { clearSession, writeSession } from '@/quarn/cli/session-file';
import { socketAlive } from '@/quarn/daemon/server/listeners';
import { brimletFile } from '@/system/home-paths';
import { portOpen } from '@/system/loopback';
import { writeWholeFileSync } from '@/system/whole-file';

/**
 * The session file leads the `brimlet` tool to one daemon, and two apps may run side by side (an installed
 * one and a developer's). The later one takes the file over and gives it back when it ends.
 */
let takenOver: SessionHandshake | undefined;

export async function publishHandshake(session: SessionHandshake): Promise<void> {
  const current = readSession();
  if (current && !sameDoor(current, session) && (await answers(current))) takenOver = current;
  await writeSession(session);
}

/** Called while quitting: what must happen happens at once. */
export function forgetHandshake(own: SessionHandshake | undefined): void {
  const current = readSession();
  if (!current || (own && sameDoor(current, own))) {
    if (takenOver) {
      const text = JSON.stringify(takenOver, null, 2);
      writeWholeFileSync(brimletFile('session.json'), text, { mode: 0o600 });
    } else clearSession();
  }
  takenOver = undefined;
  // What is left is another app's, and stays while that app lives.
  const left = readSession();
  if (left) void answers(left).then((alive) => alive || clearSession());
}

/** Whether another app of this user runs beside this one. Asked before this one has a session of its own. */
export async function isAnotherAppRunning(): Promise<boolean> {
  const current = readSession();
  return current !== undefined && answers(current);
}

function readSession(): SessionHandshake | undefined {
  try {
    return sessionIn(readFileSync(brimletFile('session.json'), 'utf8'));
  } catch {
    return undefined;
  }
}

const sameDoor = (a: SessionHandshake, b: SessionHandshake) =>
  a.socketPath === b.socketPath && a.endpoint === b.endpoint;

async function answers({ socketPath, endpoint }: SessionHandshake): Promise<boolean> {
  if (socketPath) return socketAlive(socketPath);
  return endpoint !== undefined && portOpen(Number(new URL(endpoint).port));
}
