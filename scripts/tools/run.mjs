import { spawn } from 'node:child_process';
import { fileURLToPath } from 'node:url';

/** The project's folder. */
export const root = fileURLToPath(new URL('../..', import.meta.url)).replace(/[\\/]$/, '');

/** No tool that the project runs reports to its maker. */
Object.assign(process.env, {
  NEXT_TELEMETRY_DISABLED: '1',
  DO_NOT_TRACK: '1',
});

/** A fault that a person can mend: told as one sentence, without a stack. */
export class Obstacle extends Error {}

/** Runs a program to its end with this terminal, or ends it after a time. Answers its exit code. */
export function run(command, args, { env = process.env, quiet = false, timeoutMs } = {}) {
  return new Promise((done) => {
    const child = spawn(command, args, {
      cwd: root,
      env,
      stdio: quiet ? ['ignore', 'pipe', 'pipe'] : 'inherit',
      // npm is a script there, which only a shell starts.
      shell: process.platform === 'win32' && command === 'npm',
    });
    let output = '';
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (text) => {
        output += text;
      });
    }
    const late = () => {
      child.kill('SIGKILL');
      // What it started may go on and hold them.
      for (const stream of [child.stdout, child.stderr]) stream?.destroy();
      done({ code: 1, output });
    };
    const timer = timeoutMs && setTimeout(late, timeoutMs);
    child.once('error', () => done({ code: 127, output }));
    child.once('close', (code) => {
      clearTimeout(timer);
      done({ code: code ?? 1, output });
    });
  });
}

/** The whole of a script: an obstacle ends it with its sentence, anything else with its stack. */
export async function main(work) {
  try {
    await work();
  } catch (error) {
    console.error(error instanceof Obstacle ? `\n${error.message}` : error);
    process.exitCode = 1;
  }
}
