import { existsSync } from 'node:fs';
import { userInfo } from 'node:os';
import { type RunOptions, type RunResult, runProcess } from './run-process';

/** The shell the user logs in with: `SHELL`, else the first of the usual ones that exists. */
export function userShell(env: NodeJS.Dict<string> = process.env): string {
  const own = env.SHELL || (process.platform === 'win32' ? '' : (userInfo().shell ?? ''));
  return (
    [own, '/bin/zsh', '/bin/bash', '/bin/sh'].find((path) => path !== '' && existsSync(path)) ?? '/bin/sh'
  );
}

/** Runs a command line the way the user's own terminal would, start-up files included. POSIX only. */
export function execLoginShell(commandLine: string, options: RunOptions = {}): Promise<RunResult> {
  return runProcess(userShell(options.env), ['-l', '-c', commandLine], options);
}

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
 * What the user's start-up files make of a terminal. An app started from a desktop has only the system's PATH, and the agent
 * tools are rarely on that. Nothing on Windows, where there is only one.
 */
export async function loginShellSettings(timeoutMs = 5_000): Promise<ShellSettings | undefined> {
  if (process.platform === 'win32') return undefined;
  // Apart from the marks, or the shell would take the second one for a part of the variable's name.
  const line = `printf '%s' '${MARK}' "$PATH" '${MARK}'; echo; env`;
  // Most set it in the file that only an interactive shell reads. Some such files don't get along without a terminal.
  for (const flags of [['-l', '-i'], ['-l']]) {
    const { stdout } = await runProcess(userShell(), [...flags, '-c', line], {
      timeoutMs,
      maxChars: 100_000,
      endSignal: 'SIGHUP',
    });
    const [, path = '', variables = ''] = stdout.split(MARK);
    const network = [...variables.matchAll(OF_NETWORK)].map(([, name = '', value = '']) => [name, value]);
    if (path.trim()) return { path: path.trim(), network: Object.fromEntries(network) };
  }
  return undefined;
}
