import { spawn } from 'node:child_process';
import { homedir } from 'node:os';
import { dirname, join, relative, sep } from 'node:path';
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

/** By what Node.js calls them, and other tools. */
const UNWRITTEN = [
  {
    sign: /\b(ENOSPC|EDQUOT)\b|\(os error 28\)/,
    tell: (folder) => `The disk with ${folder} is full. Make room on it`,
  },
  {
    sign: /\bEROFS\b|\(os error 30\)/,
    tell: (folder) => `The disk with ${folder} can only be read. Move the project to another one`,
  },
  {
    sign: /\b(EACCES|EPERM)\b|\(os error 13\)/,
    tell: (folder) =>
      `Your user may not write everything in ${folder}. Make it yours, such as with sudo chown -R $(id -u) '${folder}'`,
  },
];

/** What to do about a file that couldn't be written, if that is what a message tells. */
function writeObstacle(message) {
  const found = UNWRITTEN.find(({ sign }) => sign.test(message));
  return found && new Obstacle(`${found.tell(folderIn(message))}, then run the same command again.`);
}

/** Why a tool failed: in a sentence, or in its own words. */
export const failureOf = (output, what) =>
  writeObstacle(output) ?? new Obstacle(`${output}\n${what} The lines above say why.`);

/** The folder that a person knows: the project, or what lies in their home folder. */
function folderIn(message) {
  const path = /'([^']+)'/.exec(message)?.[1] ?? root;
  if (!relative(root, path).startsWith('..')) return root;
  const [name, ...below] = relative(homedir(), path).split(sep);
  return name !== '..' && below.length > 0 ? join(homedir(), name) : dirname(path);
}

const HERE = ['inherit', 'inherit', 'inherit'];
const QUIETLY = ['ignore', 'pipe', 'pipe'];
const WITHOUT_ERRORS = ['inherit', 'inherit', 'pipe'];

/**
 * Runs a program to its end with this terminal, or ends it after a time. Answers its exit code, and what it said of that which
 * isn't shown. One that works under a `lock` keeps that until it has ended, and ends with this process: the next one begins its
 * work anew.
 */
export function run(command, args, options = {}) {
  const { env = process.env, quiet = false, hidesErrors = false, timeoutMs, lock } = options;
  const here = hidesErrors ? WITHOUT_ERRORS : HERE;
  return new Promise((done) => {
    const child = spawn(command, args, {
      cwd: root,
      env,
      stdio: [...(quiet ? QUIETLY : here), ...(lock ? [lock.fd] : [])],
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
    // npm would take minutes to end in order.
    const leave = () => lock && child.kill('SIGKILL');
    process.once('exit', leave);
    child.once('error', () => done({ code: 127, output }));
    child.once('close', (code) => {
      clearTimeout(timer);
      process.off('exit', leave);
      done({ code: code ?? 1, output });
    });
  });
}

/** The whole of a script: an obstacle ends it with its sentence, anything else with its stack. */
export async function main(work) {
  try {
    await work();
  } catch (error) {
    const obstacle = error instanceof Obstacle ? error : writeObstacle(String(error));
    console.error(obstacle ? `\n${obstacle.message}` : error);
    process.exitCode = 1;
  }
}
