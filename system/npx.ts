import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import {
  type ProcessOptions,
  type RunOptions,
  type RunResult,
  runProcess,
  startProcess,
} from './run-process';

/**
 * Programs of npm packages. What a folder doesn't have installed is fetched only when the caller says so, because the
 * owner asked for it: otherwise a name that somebody else has taken would run their code here.
 *
 * An app opened from the desktop has no `npx` on its own PATH; `env` brings that of the user's shell.
 */
interface Fetching {
  fetch?: boolean;
}

export function runNpx(
  args: readonly string[],
  { fetch, ...options }: RunOptions & Fetching = {},
): Promise<RunResult> {
  const [command, ...first] = npx(options.env);
  return runProcess(command, [...first, ...npxArguments(args, fetch)], options);
}

/** For one that goes on running. */
export function startNpx(args: readonly string[], { fetch, ...options }: ProcessOptions & Fetching = {}) {
  const [command, ...first] = npx(options.env);
  return startProcess(command, [...first, ...npxArguments(args, fetch)], options);
}

/** How npm tells that it reached nobody. */
const OFFLINE =
  /^npm (?:error|ERR!) code (?:ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETUNREACH|EHOSTUNREACH|ERR_SOCKET_TIMEOUT)\s*$/im;

/** Whether a package couldn't be fetched for want of a network, by what was printed without colours. */
export const wasOffline = (output: string): boolean => OFFLINE.test(output);

export const notDownloaded = (what: string) =>
  `${what} couldn’t be downloaded. Check your internet connection, then try again.`;

const npxArguments = (args: readonly string[], fetch = false) => (fetch ? args : ['--no-install', ...args]);

/** On Windows `npx` is a batch file, which would read arguments as commands: the script behind it runs in its place. */
function npx(env: NodeJS.Dict<string> = process.env): [string, ...string[]] {
  if (process.platform !== 'win32') return ['npx'];
  const [, path = ''] = Object.entries(env).find(([name]) => name.toLowerCase() === 'path') ?? [];
  for (const folder of path.split(delimiter).filter(Boolean)) {
    const script = join(folder, 'node_modules', 'npm', 'bin', 'npx-cli.js');
    if (!existsSync(script)) continue;
    const node = join(folder, 'node.exe');
    return [existsSync(node) ? node : 'node', script];
  }
  return ['npx'];
}
