import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { resolvePath } from '@/bridge/bridge-security';
import { checkCommand } from '@/bridge/guardrails';
import type { CapabilityParams } from '@/common/bridge/bridge-types';
import { commandLineOf } from '@/common/bridge/command-line.pure';
import { systemPython } from '@/quarn/daemon/apps/project-runtime';
import { orCallerGone } from '@/system/for-caller';
import { execCommandLine, onHandedPath, userShell } from '@/system/login-shell';
import { withoutOwnMode } from '@/system/own-mode.pure';
import { type RunOptions, runProcess } from '@/system/run-process';
import { paramTextOr, requiredText } from './params.pure';
import type { CapabilityModule, ProjectConfiguration } from './types';

const DEFAULT_TIMEOUT = 30_000;
/** A timer can't wait longer. */
const MAX_TIMEOUT = 2 ** 31 - 1;
/** Of each stream, in bytes. */
const MAX_OUTPUT = 10 * 1024 * 1024;

export interface ShellResult {
  /** The system's code as text when the command never ran to an end, such as `ENOENT`. */
  exitCode: number | string;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  /** Refused before it could start. */
  blocked?: true;
}

/** Command lines and scripts, run as in the user's own terminal. What happens to them is told in the result. */
export const shellCapability = {
  async runCommand(params, settings = {}): Promise<ShellResult> {
    const { args = [] } = params;
    if (!Array.isArray(args)) throw new Error('The parameter "args" must be a list of texts.');
    const command = requiredText(params, 'command');
    const line = commandLineOf({ command, args }, process.platform === 'win32');
    const timeoutMs = timeoutIn(params, settings);
    return refusalOf(line) ?? runInShell(line, folderIn(params, settings), timeoutMs, settings);
  },

  runPython: (params, settings = {}) => runScript(params, settings, systemPython(), 'bridge_py_', '.py'),

  runNode: (params, settings = {}) => runScript(params, settings, 'node', 'bridge_node_', '.js'),
} satisfies CapabilityModule;

/** Where a command runs. */
export const folderIn = ({ cwd }: CapabilityParams, { terminal }: ProjectConfiguration = {}): string =>
  resolvePath(paramTextOr(cwd, '') || terminal?.shell.workingDirectory || '~');

/** What no approval lets through. A script is judged by its source: the line that runs it only names a file. */
function refusalOf(text: string): ShellResult | undefined {
  const verdict = checkCommand(text);
  if (!verdict.blocked) return undefined;
  const stderr = `[brimlet-guardrail] Blocked (${verdict.rule}): ${verdict.reason}. This destructive action is disabled by Brimlet's safety policy.`;
  return { exitCode: 126, stdout: '', stderr, timedOut: false, blocked: true };
}

async function runScript(
  params: CapabilityParams,
  settings: ProjectConfiguration,
  interpreter: string,
  prefix: string,
  extension: string,
): Promise<ShellResult> {
  const code = requiredText(params, 'code');
  const timeoutMs = timeoutIn(params, settings);
  const refusal = refusalOf(code);
  if (refusal) return refusal;
  // In a folder of its own, or the script would import what other users left beside it.
  const folder = await mkdtemp(join(temporary(settings), `${prefix}${Date.now()}`));
  try {
    const path = join(folder, `script${extension}`);
    await writeFile(path, code);
    return await runInShell(`${interpreter} "${path}"`, folderIn({}, settings), timeoutMs, settings);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

const temporary = ({ filesystem }: ProjectConfiguration) =>
  filesystem?.storage.tempDirectory ? resolvePath(filesystem.storage.tempDirectory) : tmpdir();

function timeoutIn({ timeout }: CapabilityParams, { terminal }: ProjectConfiguration = {}): number {
  const usual = terminal ? terminal.shell.commandTimeoutSeconds * 1000 : DEFAULT_TIMEOUT;
  const wanted = Number(timeout) || usual;
  if (wanted < 0) throw new Error('The parameter "timeout" must not be negative.');
  return Math.min(wanted, MAX_TIMEOUT);
}

let running = 0;

/** Refused and not queued: a command may wait for another that it started itself. */
async function runInShell(...given: Parameters<typeof startInShell>): Promise<ShellResult> {
  const most = given[3]?.terminal?.shell.maxConcurrentCommands ?? Number.POSITIVE_INFINITY;
  if (running >= most) {
    throw new Error(
      `As many commands as the owner allows at once are running (${most}). Wait until one has ended.`,
    );
  }
  running += 1;
  try {
    return await startInShell(...given);
  } finally {
    running -= 1;
  }
}

/** What a program needs to find its way around, and nothing that the owner may have stored there. */
const PLAIN_ENVIRONMENT =
  /^(?:PATH|HOME|USER|LOGNAME|SHELL|LANG|LC_\w+|TERM|TZ|TMPDIR|TEMP|TMP|SystemRoot|SystemDrive|ComSpec|PATHEXT|USERPROFILE|USERNAME|APPDATA|LOCALAPPDATA|ProgramFiles.*|WINDIR)$/i;

async function startInShell(
  line: string,
  cwd: string,
  timeoutMs: number,
  { terminal }: ProjectConfiguration = {},
): Promise<ShellResult> {
  const tooMuch = new AbortController();
  const bytes = { stdout: 0, stderr: 0 };
  const options: RunOptions = {
    cwd,
    env:
      terminal?.shell.inheritSystemEnvironment === false
        ? Object.fromEntries(Object.entries(process.env).filter(([name]) => PLAIN_ENVIRONMENT.test(name)))
        : withoutOwnMode(process.env),
    endSignal: 'SIGHUP',
    timeoutMs,
    maxChars: MAX_OUTPUT,
    signal: orCallerGone(tooMuch.signal),
    onOutput(text, from) {
      bytes[from] += Buffer.byteLength(text);
      if (bytes[from] > MAX_OUTPUT) tooMuch.abort();
    },
  };
  const shell = terminal?.shell.defaultShell || userShell();
  const result = await (process.platform === 'win32'
    ? execCommandLine(line, options)
    : runInTerminalShell(shell, line, options));
  const { stdout, timedOut } = result;
  const stderr = result.stderr.replace(NO_TERMINAL, '');
  if (timedOut) return { exitCode: -1, stdout, stderr: 'Command timed out', timedOut };
  const exitCode = tooMuch.signal.aborted
    ? 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
    : (result.error?.code ?? result.code ?? 1);
  return { exitCode, stdout, stderr, timedOut };
}

/** Interactive too: many set their PATH in the file that only such a shell reads. */
async function runInTerminalShell(shell: string, line: string, options: RunOptions) {
  const flags = ['-l', '-i'];
  const whole = await onHandedPath(line, shell, flags, options.env);
  return runProcess(shell, [...flags, '-c', ...inShell(shell, whole)], options);
}

/** Such a Bash says "logout" where a line ends with `exit`, so the line gets a shell below it. */
const inShell = (shell: string, line: string) =>
  basename(shell) === 'bash' ? ['(eval "$1")', shell, line] : [line];

/** Bash's complaints that an interactive shell has no terminal here. */
const NO_TERMINAL =
  /^(?:\S*bash: (?:cannot set terminal process group .*|no job control in this shell)\r?\n)+/;
