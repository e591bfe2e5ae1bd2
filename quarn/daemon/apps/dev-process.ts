import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { networkInterfaces } from 'node:os';
import { setTimeout as sleep } from 'node:timers/promises';
import { quotedFor } from '@/common/text/shell-quoting.pure';
import { terminalReader } from '@/common/text/terminal-text.pure';
import { groupAlive, killTree } from '@/system/child-registry';
import { startProcess } from '@/system/run-process';

/** A program of an app that runs on, the same on every platform. */
export interface DevProcess {
  pid: number;
  /** Nothing of it runs any more, also not what it started. On Windows only the program itself can be asked. */
  ended(): boolean;
  /** It is about to run again, which can take as long as any start. */
  beginsAnew?(): boolean;
  /** It has ended, and begins anew by itself with the next change of its code. */
  isDown?(): boolean;
  exitCode(): number | null;
  onOutput(listener: (text: string) => void): void;
  onExit(listener: () => void): void;
  /** Ends it with all it started; resolves once nothing of it is left. */
  kill(): Promise<void>;
}

export interface DevProcessOptions {
  cwd: string;
  env: Record<string, string>;
}

/** Starts a program of an app without a visible console. Rejects when it can't be started. */
export const spawnDevProcess = (
  command: string,
  args: readonly string[],
  options: DevProcessOptions,
): Promise<DevProcess> =>
  process.platform === 'win32'
    ? startInTerminal(command, args, options)
    : startDirectly(command, args, options);

async function startDirectly(
  command: string,
  args: readonly string[],
  options: DevProcessOptions,
): Promise<DevProcess> {
  const child = startProcess(command, args, options);
  // What it says in its first moments is kept for whoever listens once it has started.
  const output = outputOf();
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', output.add);
    stream.on('error', () => {});
  }
  // A server that asks something fails where that can be told, and doesn't wait for ever.
  child.stdin.on('error', () => {});
  child.stdin.end();
  await once(child, 'spawn');
  child.on('error', () => {});
  const exited = endOf(child);
  return {
    pid: child.pid as number,
    ended: () => !groupAlive(child),
    exitCode: () => child.exitCode,
    onOutput: output.listen,
    onExit: (listener) => void exited.then(listener),
    kill: () => killTree(child),
  };
}

/** Its last words come after its end; what it left running in the background can keep them from ending. */
async function endOf(child: ChildProcess): Promise<void> {
  const closed = once(child, 'close');
  await once(child, 'exit');
  await Promise.race([closed, sleep(LAST_WORDS_MS)]);
}
const LAST_WORDS_MS = 200;

/**
 * On Windows a package script is a chain of programs, and each could open a console window of its own. A hidden terminal
 * gives all of them one console that nobody sees.
 */
async function startInTerminal(
  command: string,
  args: readonly string[],
  options: DevProcessOptions,
): Promise<DevProcess> {
  const { spawn } = await import('@lydell/node-pty');
  const line = [command, ...args].map(wordFor).join(' ');
  // As one text, which is passed on as it stands: in a list, the line's own quotes would be escaped for a program.
  const terminal = spawn(process.env.COMSPEC || 'cmd.exe', `/d /s /c "${line}"`, {
    ...options,
    name: 'xterm-256color',
    cols: 80,
    rows: 24,
  });
  const output = outputOf();
  const read = terminalReader();
  terminal.onData((text) => output.add(read(text)));
  let code: number | null = null;
  const exited = new Promise<void>((done) => {
    terminal.onExit(({ exitCode }) => {
      code = exitCode;
      done();
    });
  });
  return {
    pid: terminal.pid,
    ended: () => code !== null,
    exitCode: () => code,
    onOutput: output.listen,
    onExit: (listener) => void exited.then(listener),
    async kill() {
      if (code !== null) return;
      terminal.kill();
      await exited;
    },
  };
}

/** A batch file that is called by its bare name in quotes looks for its parts in the wrong folder. */
const wordFor = (word: string) => (/[\s"&|<>^]/.test(word) ? quotedFor.cmd(word) : word);

function outputOf() {
  let early = '';
  let listener: ((text: string) => void) | undefined;
  return {
    add(text: string) {
      if (listener) listener(text);
      else early += text;
    },
    listen(next: (text: string) => void) {
      listener = next;
      if (early) next(early);
      early = '';
    },
  };
}

/** Where a phone in the same network reaches this computer. */
export function lanAddress(): string | undefined {
  return Object.values(networkInterfaces())
    .flat()
    .find((address) => address?.family === 'IPv4' && !address.internal && address.address)?.address;
}
