import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { execTargetFor } from '@/quarn/cli/exec-target.pure';
import type { AgentAdapter } from './adapter-types';

/**
 * What one argument may hold: Linux refuses more than 128 KiB, Windows a command line of over 32,767
 * characters, quotes included.
 */
const MAX_ARGUMENT_BYTES = process.platform === 'win32' ? 20_000 : 120_000;

/** Some tools are batch files on Windows. These take a single line, and less of it. */
const isBatchFile = (program: string, env: NodeJS.Dict<string>) =>
  execTargetFor(program, [], { env }).via === 'cmd';

/**
 * The prompt as a tool can take it. One that is too much for an argument goes into a file that only the
 * user can read, and the tool is told to read it; otherwise the turn would fail to start, without a reason.
 * Call `cleanup` when the run has ended.
 */
export async function promptFor(
  { promptTransport, binary }: Pick<AgentAdapter, 'promptTransport' | 'binary'>,
  prompt: string,
  env: NodeJS.Dict<string>,
): Promise<{ prompt: string; cleanup: () => Promise<void> }> {
  const fits = () => Buffer.byteLength(prompt) <= MAX_ARGUMENT_BYTES && !isBatchFile(binary, env);
  if (promptTransport === 'stdin' || fits()) {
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
