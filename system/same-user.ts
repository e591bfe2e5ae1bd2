import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';
import { runProcess } from './run-process';

/**
 * Whether a connection on this computer comes from a program of the same user. All users of a computer share its ports,
 * and a program can write any origin into its request. Windows doesn't say, so there nobody is refused.
 */
export async function isFromSameUser({ remotePort = 0, localPort = 0 }: Socket): Promise<boolean> {
  if (process.platform === 'linux') {
    const tables = await Promise.all(
      ['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')),
    );
    const at = (port: number) => `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
    // Seen from the other end, which has a line of its own.
    const other = tables
      .flatMap((table) => table.split('\n'))
      .map((line) => line.trim().split(/\s+/))
      .find(([, own, far]) => own?.endsWith(at(remotePort)) && far?.endsWith(at(localPort)));
    return other?.[7] === String(process.getuid?.());
  }
  if (process.platform !== 'darwin') return true;
  const args = ['-nP', '-a', '-u', String(process.getuid?.()), `-iTCP:${remotePort}`, '-Fn'];
  const { stdout, error, timedOut } = await runProcess('lsof', args, { timeoutMs: 5_000 });
  // Its own end stands before the arrow; this process has the other one.
  return error !== undefined || timedOut || stdout.includes(`:${remotePort}->`);
}
