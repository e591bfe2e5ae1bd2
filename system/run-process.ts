import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { spawn } from 'node:child_process';
import { StringDecoder } from 'node:string_decoder';
import { type EndSignal, killTree, trackChild } from './child-registry';
import { withoutOwnMode } from './own-mode.pure';

export { killTree } from './child-registry';

export interface ProcessOptions {
  cwd?: string;
  /** The whole environment of the child; that which the app was started in when absent. */
  env?: NodeJS.Dict<string>;
  /** Only for the last-resort `cmd.exe` launch on Windows. */
  windowsVerbatimArguments?: boolean;
  /** SIGHUP for an interactive shell. */
  endSignal?: EndSignal;
}

export interface RunOptions extends ProcessOptions {
  /** Written to the child's standard input, which is closed either way. */
  input?: string | Uint8Array;
  /** The whole tree is ended after this time. No limit when absent. */
  timeoutMs?: number;
  /** How much of each output is kept, in characters (default 10 million). */
  maxChars?: number;
  /** Which end of a longer output is kept. */
  keep?: 'head' | 'tail';
  signal?: AbortSignal;
  onOutput?: (text: string, from: 'stdout' | 'stderr') => void;
}

export interface RunResult {
  /** The program ran and ended with exit code 0. */
  ok: boolean;
  code: number | null;
  signal: NodeJS.Signals | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  truncated: boolean;
  /** Why the program could not be started, such as `ENOENT`. */
  error?: NodeJS.ErrnoException;
}

/**
 * Starts a program that goes on running, without a shell, in a process group of its own.
 * It is registered, so that quitting ends it; `killTree` ends it earlier.
 */
export function startProcess(
  command: string,
  args: readonly string[],
  { env = withoutOwnMode(process.env), endSignal, ...options }: ProcessOptions = {},
): ChildProcessWithoutNullStreams {
  return trackChild(
    spawn(command, args, {
      ...options,
      env: {
        ...(process.platform === 'win32' && AS_READ),
        ...env,
        // Some programs work in the folder that this names, wherever they were started.
        ...(options.cwd && { PWD: options.cwd }),
      } as NodeJS.ProcessEnv,
      stdio: 'pipe',
      windowsHide: true,
      detached: process.platform !== 'win32',
    }),
    endSignal,
  );
}

/** Python writes in the system's old letters there, unless it is told how it is read. */
const AS_READ = { PYTHONIOENCODING: 'utf-8' };

/** What is known of a program before it ran. */
export const NOT_RUN: Readonly<RunResult> = {
  ok: false,
  code: null,
  signal: null,
  stdout: '',
  stderr: '',
  timedOut: false,
  truncated: false,
};

/** The end of a text that is longer than `most`. Cutting copies it, so whoever goes on writing lets it grow in between. */
const lastOf = (text: string, most: number, left = most) => (text.length > most ? text.slice(-left) : text);

/** How long the last words of a program are waited for when something it left running keeps its outputs open. */
const LAST_WORDS_MS = 1_000;

/**
 * Runs a program to its end and answers what it printed. What it leaves running, such as a server, goes on and isn't
 * waited for. Never rejects.
 */
export function runProcess(
  command: string,
  args: readonly string[],
  options: RunOptions = {},
): Promise<RunResult> {
  const { input, timeoutMs, maxChars = 10_000_000, keep = 'head', signal, onOutput, ...start } = options;
  return new Promise((done) => {
    const result = { ...NOT_RUN };
    let child: ChildProcessWithoutNullStreams;
    try {
      child = startProcess(command, args, start);
    } catch (error) {
      // Thrown at once for, say, a NUL in an argument.
      done({ ...result, error: error as NodeJS.ErrnoException });
      return;
    }

    let settled = false;
    const collect = (from: 'stdout' | 'stderr') => {
      const decoder = new StringDecoder('utf8');
      const take = (text: string) => {
        if (text === '' || settled) return;
        onOutput?.(text, from);
        result.truncated ||= result[from].length + text.length > maxChars;
        if (keep === 'head') result[from] += text.slice(0, maxChars - result[from].length);
        else result[from] = lastOf(result[from] + text, maxChars * 2, maxChars);
      };
      child[from].on('data', (chunk: Buffer) => take(decoder.write(chunk)));
      child[from].on('end', () => take(decoder.end()));
      child[from].on('error', () => {});
    };
    collect('stdout');
    collect('stderr');

    let lastWords: NodeJS.Timeout | undefined;
    const finish = (end: Partial<RunResult>) => {
      if (settled) return;
      settled = true;
      clearTimeout(timer);
      clearTimeout(lastWords);
      signal?.removeEventListener('abort', stop);
      const { stdout, stderr } = result;
      done({ ...result, stdout: lastOf(stdout, maxChars), stderr: lastOf(stderr, maxChars), ...end });
    };
    let ending: Promise<void> | undefined;
    const stop = () => {
      ending ??= killTree(child);
      // A grandchild that left the group can hold the pipes open: what was read by then is the answer.
      void ending.then(() => setTimeout(finish, 200, {}));
    };
    const timer = timeoutMs
      ? setTimeout(() => {
          result.timedOut = true;
          stop();
        }, timeoutMs)
      : undefined;
    if (signal?.aborted) stop();
    else signal?.addEventListener('abort', stop, { once: true });

    child.once('error', (error) => finish({ error }));
    const leave = async (code: number | null, endSignal: NodeJS.Signals | null) => {
      await ending; // Whoever stopped it may count on nothing being left.
      finish({ code, signal: endSignal, ok: code === 0 && !result.timedOut && !signal?.aborted });
    };
    child.once('close', leave);
    child.once('exit', (code, endSignal) => {
      // `setImmediate`: where this process was busy all the time, what has been printed is read first.
      lastWords = setTimeout(() => setImmediate(leave, code, endSignal), LAST_WORDS_MS);
    });
    child.stdin.on('error', () => {}); // The child may end without reading its input.
    child.stdin.end(input);
  });
}
