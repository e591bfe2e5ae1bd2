import { existsSync } from 'node:fs';
import { userInfo } from 'node:os';
import { quotedFor } from '@/common/text/shell-quoting.pure';
import { type RunOptions, type RunResult, runProcess } from './run-process';

/** The shell the user logs in with: `SHELL`, else the first of the usual ones that exists. */
export function userShell(env: NodeJS.Dict<string> = process.env): string {
  const own = env.SHELL || (process.platform === 'win32' ? '' : (userInfo().shell ?? ''));
  return (
    [own, '/bin/zsh', '/bin/bash', '/bin/sh'].find((path) => path !== '' && existsSync(path)) ?? '/bin/sh'
  );
}

/** Runs a command line the way the user's own terminal would, start-up files included. POSIX only. */
export async function execLoginShell(commandLine: string, options: RunOptions = {}): Promise<RunResult> {
  const shell = userShell(options.env);
  const line = await onHandedPath(commandLine, shell, LOGIN, options.env);
  return runProcess(shell, [...LOGIN, '-c', line], options);
}

const LOGIN = ['-l'];

/**
 * The command line for a shell that reads its start-up files first. Some systems' files, such as Debian's, set the PATH anew, and
 * tools that were found a moment ago would be gone. The folders that get lost come back: in front where they were asked before
 * the system's, as those of a chosen version are, else behind.
 */
export async function onHandedPath(
  commandLine: string,
  shell: string,
  flags: readonly string[],
  env: NodeJS.Dict<string> = process.env,
): Promise<string> {
  const handed = foldersOf(env.PATH);
  const key = JSON.stringify([shell, flags, env.HOME, handed]);
  const asked = pathsAfterStart.get(key) ?? askShell(shell, flags, { env, timeoutMs: ASK_MS });
  pathsAfterStart.set(key, asked);
  const own = foldersOf((await asked)?.path);
  // Such as on a computer that is too busy to answer in time.
  if (own.length === 0) pathsAfterStart.delete(key);
  const isLost = (folder: string) => !own.includes(folder);
  if (own.length === 0 || !handed.some(isLost)) return commandLine;
  const kept = Math.max(
    0,
    handed.findIndex((folder) => !isLost(folder)),
  );
  const inFront = handed.slice(0, kept).join(':');
  const behind = handed.slice(kept).filter(isLost).join(':');
  // The PATH itself is read anew each time: its owner may have installed something since.
  const path = [inFront && quotedFor.posix(inFront), '"$PATH"', behind && quotedFor.posix(behind)];
  return `export PATH=${path.filter(Boolean).join(':')}; ${commandLine}`;
}

/** What start-up files make of a PATH, by all that they go by. */
const pathsAfterStart = new Map<string, ReturnType<typeof askShell>>();
const ASK_MS = 5_000;

const foldersOf = (path = '') => path.split(':').filter(Boolean);

/** The same on every platform: Windows has a command interpreter and no start-up files. */
export function execCommandLine(commandLine: string, options: RunOptions = {}): Promise<RunResult> {
  if (process.platform !== 'win32') return execLoginShell(commandLine, options);
  const interpreter = process.env.COMSPEC || 'cmd.exe';
  // Quoted as a whole and passed on as it stands, or the interpreter would read the line's own quotes differently. What it
  // says itself, such as names of files, comes in the system's old letters otherwise.
  return runProcess(interpreter, ['/d', '/s', '/c', `"chcp 65001 >nul & ${commandLine}"`], {
    ...options,
    windowsVerbatimArguments: true,
  });
}

const MARK = '__brimlet_path__';

export interface ShellSettings {
  path: string;
  /** The proxies and certificates without which nothing gets out of some companies. */
  network: Record<string, string>;
}

const OF_NETWORK = /^((?:(?:https?|all|no)_proxy)|NODE_EXTRA_CA_CERTS|SSL_CERT_FILE)=(.+)$/gim;

/**
 * What a terminal that is opened now has. An app started from a desktop has only the system's PATH, and the agent tools are
 * rarely on that: the user's start-up files name them.
 */
export async function loginShellSettings(timeoutMs = ASK_MS): Promise<ShellSettings | undefined> {
  if (process.platform === 'win32') {
    const places = [
      'HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment',
      'HKCU\\Environment',
    ];
    const question = places.map((place) => `reg query "${place}" /v Path`).join(' & ');
    const path = pathInRegistry((await execCommandLine(question, { timeoutMs })).stdout);
    return path ? { path, network: {} } : undefined;
  }
  // Most set it in the file that only an interactive shell reads. Some such files don't get along without a terminal.
  for (const flags of [[...LOGIN, '-i'], LOGIN]) {
    const settings = await askShell(userShell(), flags, { timeoutMs });
    if (settings) return settings;
  }
  return undefined;
}

/** There the PATH is the system's and then the user's. A program keeps that of its start, whatever is installed since. */
export const pathInRegistry = (printed: string, env: NodeJS.Dict<string> = process.env): string =>
  [...printed.matchAll(/^ +Path +REG_(?:EXPAND_)?SZ +(.*\S)/gim)]
    .map(([, path = '']) => path.replace(/%([^%;]+)%/g, (written, name) => env[name] ?? written))
    .join(';');

async function askShell(
  shell: string,
  flags: readonly string[],
  options: Pick<RunOptions, 'env' | 'timeoutMs'>,
): Promise<ShellSettings | undefined> {
  // Apart from the marks, or the shell would take the second one for a part of the variable's name.
  const line = `printf '%s' '${MARK}' "$PATH" '${MARK}'; echo; env`;
  const { stdout } = await runProcess(shell, [...flags, '-c', line], {
    ...options,
    maxChars: 100_000,
    endSignal: 'SIGHUP',
  });
  const [, path = '', variables = ''] = stdout.split(MARK);
  const network = [...variables.matchAll(OF_NETWORK)].map(([, name = '', value = '']) => [name, value]);
  return path.trim() ? { path: path.trim(), network: Object.fromEntries(network) } : undefined;
}
