import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { envWithAgentPath } from '@/quarn/cli/agent-path';
import { runProcess } from '@/system/run-process';
import { ttlCache } from '@/system/ttl-cache';

const MAX_OUTPUT = 10 * 1024 * 1024;
const CLI_CACHE_TTL_MS = 60_000;

export interface CliRunResult {
  stdout: string;
  stderr: string;
  exitCode: number;
}

export interface CliRunOptions {
  args?: readonly string[];
  /** In milliseconds. */
  timeout?: number;
  /** Laid over the app's own environment. */
  env?: Record<string, string>;
  cwd?: string;
  /** Ends the program; the call then fails with the signal's reason. */
  signal?: AbortSignal;
}

/** Runs a program without a shell. Fails when it can't start or takes too long; its exit code is part of the answer. */
export async function runCli(
  command: string,
  { args = [], timeout = 30_000, env, cwd, signal }: CliRunOptions = {},
): Promise<CliRunResult> {
  const tooMuch = new AbortController();
  const length = { stdout: 0, stderr: 0 };
  const result = await runProcess(command, args, {
    cwd,
    // An app started from a desktop has a bare PATH, on which no installed tool is found.
    env: { ...envWithAgentPath(), ...env },
    timeoutMs: timeout,
    signal: signal ? AbortSignal.any([tooMuch.signal, signal]) : tooMuch.signal,
    onOutput(text, from) {
      length[from] += text.length;
      if (length[from] > MAX_OUTPUT) tooMuch.abort();
    },
  });
  signal?.throwIfAborted();
  if (result.timedOut) throw new Error(`CLI command "${command}" timed out after ${timeout}ms`);
  if (tooMuch.signal.aborted) throw new Error(`CLI command "${command}" printed more than 10 MB`);
  if (result.error) throw new Error(`Failed to execute "${command}": ${result.error.message}`);
  return { stdout: result.stdout, stderr: result.stderr, exitCode: result.code ?? 1 };
}

/** What a program prints. Fails also when it ends with an error. */
export async function cliOutput(command: string, options?: CliRunOptions): Promise<string> {
  const { stdout, stderr, exitCode } = await runCli(command, options);
  if (exitCode !== 0)
    throw new Error(`"${command}" exited with code ${exitCode}: ${(stderr || stdout).trim()}`);
  return stdout;
}

export async function runCliJson(command: string, options?: CliRunOptions): Promise<unknown> {
  const stdout = await cliOutput(command, options);
  try {
    return JSON.parse(stdout);
  } catch {
    throw new Error(`Failed to parse JSON from "${command}" output: ${stdout.slice(0, 200)}`);
  }
}

const cliAvailability = ttlCache(CLI_CACHE_TTL_MS, (command: string) =>
  runCli(process.platform === 'win32' ? 'where' : 'which', { args: [command], timeout: 5_000 }).then(
    ({ exitCode }) => exitCode === 0,
    () => false,
  ),
);

/** Whether a program is on the search path; asked anew after a minute. */
export const isCliAvailable = (command: string): Promise<boolean> => cliAvailability.get(command);

/** Lends a path for a file that a program writes. Nobody else can read it, and it is gone when the work ends. */
export async function withTempFile<T>(suffix: string, work: (path: string) => Promise<T>): Promise<T> {
  const folder = await mkdtemp(join(tmpdir(), 'brimlet_'));
  try {
    return await work(join(folder, `file${suffix}`));
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
