import { userInfo } from 'node:os';
import { runProcess } from '@/system/run-process';

/** Claude Code keeps its login here on a Mac, not in a file. */
export const CLAUDE_KEYCHAIN_SERVICE = 'Claude Code-credentials';

/** Whether the item exists. Silent: without asking for the secret the system shows no dialog. */
export async function keychainHasItem(service: string): Promise<boolean> {
  if (process.platform !== 'darwin') return false;
  return (await runProcess('security', itemOf(service), { timeoutMs: 3_000 })).ok;
}

/**
 * The secret itself. The system asks the user for permission in a dialog, so this is only for something
 * the user has just asked for. A refusal can't be told from a missing item: both give nothing.
 */
export async function readKeychainItem(service: string): Promise<string | undefined> {
  if (process.platform !== 'darwin') return undefined;
  const { ok, stdout } = await runProcess('security', [...itemOf(service), '-w'], { timeoutMs: 20_000 });
  return (ok && stdout.trim()) || undefined;
}

function itemOf(service: string): string[] {
  return ['find-generic-password', '-s', service, '-a', process.env.USER || userInfo().username];
}
