import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentAdapter } from './adapter-types';

/**
 * What one argument may hold: Linux refuses more than 128 KiB, Windows a command line of over 32,767
 * characters, quotes included.
 */
const MAX_ARGUMENT_BYTES = process.platform === 'win32' ? 20_000 : 120_000;

/**
 * The prompt as a tool can take it. One that is too long for an argument goes into a file that only the
 * user can read, and the tool is told to read it; otherwise the turn would fail to start, without a reason.
 * Call `cleanup` when the run has ended.
 */
export async function promptFor(
  adapter: Pick<AgentAdapter, 'promptTransport'>,
  prompt: string,
): Promise<{ prompt: string; cleanup: () => Promise<void> }> {
  if (adapter.promptTransport === 'stdin' || Buffer.byteLength(prompt) <= MAX_ARGUMENT_BYTES) {
    return { prompt, cleanup: async () => {} };
  }
  const folder = await mkdtemp(join(tmpdir(), 'brimlet-prompt-'));
  const file = join(folder, 'prompt.md');
  await writeFile(file, prompt, { mode: 0o600 });
  return {
    prompt: `Your instructions for this turn are in the file ${file}. Read the whole file first, then do exactly what it says.`,
    cleanup: () => rm(folder, { recursive: true, force: true }).catch(() => {}),
  };
}
