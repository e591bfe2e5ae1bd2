import { spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { timeLimit } from '@/common/time-limit';
import type { Site } from './rows';

/** Turns the source of an app into something that can be served, by the usual commands of its kind. */

const MINUTES = 10;
/** So much of a failed command's output tells why. */
const LAST_LINES = 6;

export interface BuildContext {
  folder: string;
  variables: Record<string, string>;
  signal: AbortSignal;
  log: (level: 'info' | 'stdout' | 'stderr', message: string) => void;
}

/** An app gets its own variables, not the settings of whoever runs this server. */
export function appEnvironment(variables: Record<string, string>): NodeJS.ProcessEnv {
  const { PATH, HOME, TMPDIR, LANG, SYSTEMROOT, APPDATA, LOCALAPPDATA, USERPROFILE } = process.env;
  const own = { PATH, HOME, TMPDIR, LANG, SYSTEMROOT, APPDATA, LOCALAPPDATA, USERPROFILE };
  return { ...own, ...variables } as unknown as NodeJS.ProcessEnv;
}

/** npm is a batch file on Windows, which only a shell starts. Of a path with a blank in it, that would start half. */
export const needsShell = (command: string): boolean => process.platform === 'win32' && command === 'npm';

/** On Windows it is called "py", or "python" where it came from the store. */
export function installedPython(): string {
  if (process.platform !== 'win32') return 'python3';
  const folders = (process.env.PATH ?? '').split(delimiter);
  return folders.some((folder) => existsSync(join(folder, 'py.exe'))) ? 'py' : 'python';
}

/** Ends a program together with everything it started. */
export function endTree(pid: number | undefined): void {
  if (!pid) return;
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(pid), '/t', '/f'], { stdio: 'ignore' });
    return;
  }
  try {
    process.kill(-pid, 'SIGKILL');
  } catch {
    // It ended by itself.
  }
}

function run(
  { folder, variables, signal, log }: BuildContext,
  command: string,
  ...args: string[]
): Promise<void> {
  log('info', `$ ${command} ${args.join(' ')}`);
  return new Promise((done, fail) => {
    const child = spawn(command, args, {
      cwd: folder,
      env: appEnvironment({ CI: '1', NEXT_TELEMETRY_DISABLED: '1', ...variables }),
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
      shell: needsShell(command),
    });
    const stop = () => endTree(child.pid);
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { once: true });
    const said: string[] = [];
    for (const level of ['stdout', 'stderr'] as const)
      child[level].setEncoding('utf8').on('data', (text: string) => {
        for (const line of text.split(/\r?\n/)) {
          if (!line.trim()) continue;
          log(level, line);
          // What npm says of itself tells nothing about the app.
          if (!/^(>|npm (error|ERR!|warn|notice)) /.test(line)) said.push(line);
        }
      });
    child.once('error', fail);
    child.once('close', (code) => {
      signal.removeEventListener('abort', stop);
      if (signal.aborted) fail(new Error(`The build took longer than ${MINUTES} minutes, or was replaced.`));
      else if (code === 0) done();
      else {
        const reason = said.slice(-LAST_LINES).join('\n');
        fail(new Error(`"${command} ${args.join(' ')}" ended with code ${code}. It said last:\n${reason}`));
      }
    });
  });
}

interface Package {
  scripts?: Record<string, string>;
}

async function buildNode(context: BuildContext): Promise<Site> {
  const { folder } = context;
  const { scripts = {} } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as Package;
  await run(
    context,
    'npm',
    existsSync(join(folder, 'package-lock.json')) ? 'ci' : 'install',
    '--no-audit',
    '--no-fund',
  );
  if (scripts.build) await run(context, 'npm', 'run', 'build');
  const start = ['start', 'preview'].find((name) => scripts[name]);
  if (start) {
    // These two, and what shows a finished build, take their port from nowhere else.
    const port = /\b(?:preview|vite|astro)\b/.test(`${start} ${scripts[start]}`)
      ? ['--', '--port', '$PORT']
      : [];
    return { kind: 'program', folder, command: 'npm', args: ['run', start, ...port] };
  }
  const built = ['dist', 'build', 'out'].map((name) => join(folder, name)).find((path) => existsSync(path));
  const site = built ?? folder;
  if (!readdirSync(site, { recursive: Boolean(built) }).some((name) => /\.(html|pdf)$/i.test(String(name))))
    throw new Error('There is nothing to show: package.json has no "start" script, and no page was built.');
  return { kind: 'files', folder: site, isCode: !built };
}

async function buildPython(context: BuildContext): Promise<Site> {
  const { folder } = context;
  const bin = join(folder, '.venv', process.platform === 'win32' ? 'Scripts' : 'bin');
  await run(context, installedPython(), '-m', 'venv', '.venv');
  const needs = existsSync(join(folder, 'requirements.txt')) ? ['-r', 'requirements.txt'] : ['.'];
  await run(context, join(bin, 'python'), '-m', 'pip', 'install', '--quiet', ...needs, 'uvicorn');
  const entry = ['api.index', 'main', 'app', 'app.main', 'src.main'].find((name) =>
    existsSync(join(folder, `${name.replaceAll('.', '/')}.py`)),
  );
  if (!entry) throw new Error('There is no api/index.py, main.py or app.py to start.');
  return { kind: 'program', folder, command: join(bin, 'python'), args: ['-m', 'uvicorn', `${entry}:app`] };
}

export function build(context: BuildContext): Promise<Site> {
  const has = (name: string) => existsSync(join(context.folder, name));
  const timed = { ...context, signal: timeLimit(MINUTES * 60_000, context.signal) };
  if (has('package.json')) return buildNode(timed);
  if (has('requirements.txt') || has('pyproject.toml')) return buildPython(timed);
  return Promise.resolve({ kind: 'files', folder: context.folder, isCode: true });
}
