import { createHash } from 'node:crypto';
import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { recordOf } from '@/common/daemon/json.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { stripAnsi } from '@/common/text/terminal-text.pure';
import { askLoginShell, ensureLoginShellPath } from '@/quarn/cli/agent-path';
import { readJsonFile, writeJsonFile } from '@/system/json-file';
import { wasOffline } from '@/system/npx';
import { serialQueue } from '@/system/serial-queue';
import { unfinishedFolders } from '@/system/unfinished-folders';
import { spawnDevProcess } from './dev-process';
import {
  commandExists,
  ownPython,
  type PackageManager,
  packageManager,
  pythonExecutable,
  systemPython,
  systemRuntimeEnv,
} from './project-runtime';

export type Runtime = 'node' | 'python';

export interface InstallResult {
  /** An install was started. */
  ran: boolean;
  /** There was nothing to do, or it went well. */
  ok: boolean;
  /** The end of what it printed. */
  log?: string;
  tool?: PackageManager | 'pip';
  /** This computer can't install anything for the folder. */
  missingRuntime?: Runtime;
}

/** How pip tells that it reached nobody. A package that is unknown to its index ends the same, but without the first line. */
const PIP_OFFLINE = /after connection broken by .*No matching distribution found/s;

/** Whether packages are missing only because there was no way to them. */
export function lackedNetwork({ ok, log = '' }: InstallResult): boolean {
  const said = stripAnsi(log);
  return !ok && (wasOffline(said) || PIP_OFFLINE.test(said));
}

const RUNTIMES = {
  node: { name: 'Node.js', site: 'https://nodejs.org/en/download' },
  python: { name: 'Python', site: 'https://www.python.org/downloads' },
};
const SITES: Partial<Record<PackageManager, string>> = {
  pnpm: 'https://pnpm.io/installation',
  yarn: 'https://yarnpkg.com/getting-started/install',
  bun: 'https://bun.sh/docs/installation',
};

/** What has to be installed, and where to get it. Node.js can be there without the app's own package manager. */
export function missingProgram(runtime: Runtime, manager?: PackageManager | 'pip') {
  const site = manager && manager !== 'pip' ? SITES[manager] : undefined;
  if (runtime === 'node' && manager && site && commandExists('node'))
    return { name: manager, site, tool: manager };
  return { ...RUNTIMES[runtime], tool: undefined };
}

/** Longer than any install that still gets somewhere. */
const INSTALL_TIMEOUT_MS = 5 * 60_000;
const MAX_LOG = 4_000;

/** What Expo needs to be reached from outside the network. Without it Expo asks, and nobody is there to answer. */
const TUNNEL_PACKAGE = '@expo/ngrok';

/**
 * Installs what the folder's manifest names, unless that is there already. An install that was broken off leaves a
 * `node_modules` behind that doesn't count; with `requireBin`, neither does one without that program.
 */
export const ensureDependencies = (cwd: string, options: InstallOptions = {}): Promise<InstallResult> =>
  queue(resolve(cwd), async () => {
    const result = await install(cwd, options);
    if (!result.missingRuntime) return result;
    // Its owner may have installed it since, in a folder that only new terminals know.
    await askLoginShell();
    return install(cwd, options);
  });

interface InstallOptions {
  requireBin?: string | null;
  signal?: AbortSignal;
  onOutput?(text: string): void;
}

const brokenOff = unfinishedFolders('broken-off-installs');

// A start and a check may ask at one moment, and two installs in one folder spoil each other.
const queue = serialQueue();

async function install(cwd: string, options: InstallOptions): Promise<InstallResult> {
  const { requireBin } = options;
  try {
    if (existsSync(join(cwd, 'package.json'))) {
      const isComplete = (!requireBin || binInstalled(cwd, requireBin)) && !(await brokenOff.has(cwd));
      if (isComplete && existsSync(join(cwd, 'node_modules'))) return { ran: false, ok: true };
      return await withPackageManager(cwd, ['install'], options);
    }
    if (existsSync(join(cwd, 'requirements.txt')))
      return { ...(await installPython(cwd, options)), tool: 'pip' };
  } catch (error) {
    // The app's own start says best what it misses.
    console.warn('[Brimlet Code] Could not see what an app needs:', error);
  }
  return { ran: false, ok: true };
}

/** The program a package script runs, when it plainly runs one that `node_modules` should hold. */
export function scriptBinary(command: string): string | null {
  if (/&&|;|\|/.test(command)) return null;
  const first = command
    .trim()
    .split(/\s+/)
    .find((word) => !/^[A-Za-z_]\w*=/.test(word));
  if (!first || /[/\\$`|&;<>(){}]/.test(first) || FROM_ELSEWHERE.has(first)) return null;
  return first;
}
const FROM_ELSEWHERE: ReadonlySet<string> = new Set('node npm npx pnpm yarn bun bunx sh bash'.split(' '));

const binInstalled = (cwd: string, bin: string): boolean =>
  (process.platform === 'win32' ? ['', '.cmd', '.exe', '.ps1'] : ['']).some((extension) =>
    existsSync(join(cwd, 'node_modules', '.bin', bin + extension)),
  );

/** Looks where the project itself would: in its folder and in every one above it. */
export function hasTunnelDependency(cwd: string): boolean {
  const manifest = join('node_modules', TUNNEL_PACKAGE, 'package.json');
  try {
    // One without a manifest is only believed in the app's own folder.
    if (existsSync(join(cwd, dirname(manifest)))) return true;
    for (let folder = realpathSync(cwd); ; folder = dirname(folder)) {
      if (existsSync(join(folder, manifest))) return true;
      if (folder === dirname(folder)) return false;
    }
  } catch {
    return false;
  }
}

export const installTunnelDependency = (cwd: string): Promise<InstallResult> =>
  queue(resolve(cwd), () =>
    withPackageManager(cwd, [packageManager(cwd) === 'npm' ? 'install' : 'add', TUNNEL_PACKAGE]),
  );

async function withPackageManager(
  cwd: string,
  args: readonly string[],
  options?: InstallOptions,
): Promise<InstallResult> {
  await ensureLoginShellPath();
  const tool = packageManager(cwd);
  if (!commandExists(tool)) return { ran: false, ok: false, missingRuntime: 'node', tool };
  return { ...(await runInstall(tool, args, cwd, options)), tool };
}

/** How "python" ends on a Windows where nobody has installed it. */
const LEADS_TO_STORE = 9009;

/** Python has no folder per project that shows an install, so the list that was installed is remembered. */
async function installPython(cwd: string, options: InstallOptions): Promise<InstallResult> {
  await ensureLoginShellPath();
  const python = systemPython();
  const missing: InstallResult = { ran: false, ok: false, missingRuntime: 'python' };
  if (!commandExists(python)) return missing;
  const wanted = join(cwd, 'requirements.txt');
  const stamp = join(cwd, '.brimlet', 'pip-installed.json');
  const hash = createHash('sha256').update(readFileSync(wanted)).digest('hex');
  // Deleted, or left without an interpreter by an upgrade of Python, the environment has nothing in it that counts.
  const hasOwn = ownPython(cwd) !== undefined;
  const installed = recordOf(await readJsonFile(stamp)).hash;
  if (hasOwn && installed === hash) return { ran: false, ok: true };

  let before = '';
  if (!hasOwn) {
    const made = await runInstall(python, ['-m', 'venv', '--clear', '.venv'], cwd, options);
    if (made.code === LEADS_TO_STORE) return missing;
    if (!made.ok) return made;
    before = made.log ?? '';
  }
  const run = (...args: string[]) => runInstall(pythonExecutable(cwd), ['-m', ...args], cwd, options);
  let result = await run('pip', 'install', '-r', wanted);
  // Some tools make environments without it, and so does a start that was broken off.
  if (!result.ok && result.log?.includes('No module named pip') && (await run('ensurepip')).ok) {
    result = await run('pip', 'install', '-r', wanted);
  }
  // Without the stamp the next start only installs once more.
  if (result.ok) await writeJsonFile(stamp, { hash }, { indent: 0 }).catch(() => {});
  return { ...result, log: `${before}\n${result.log ?? ''}`.trim() };
}

/** Runs one install to its end, or until it has clearly got stuck. */
async function runInstall(
  command: string,
  args: readonly string[],
  cwd: string,
  { signal, onOutput }: InstallOptions = {},
): Promise<Pick<InstallResult, 'ran' | 'ok' | 'log'> & { code?: number | null }> {
  let log = '';
  let isStopped = false;
  try {
    await brokenOff.note(cwd, true);
    const child = await spawnDevProcess(command, args, { cwd, env: systemRuntimeEnv() });
    child.onOutput((text) => {
      log = (log + text).slice(-MAX_LOG);
      onOutput?.(text);
    });
    const ok = await new Promise<boolean>((done) => {
      const stop = () => {
        isStopped = true;
        void child.kill().then(() => done(false));
      };
      const timer = setTimeout(stop, INSTALL_TIMEOUT_MS);
      if (signal?.aborted) stop();
      signal?.addEventListener('abort', stop, { once: true });
      child.onExit(() => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', stop);
        done(child.exitCode() === 0);
      });
    });
    if (!isStopped) await brokenOff.note(cwd, false);
    return { ran: true, ok, log, code: child.exitCode() };
  } catch (error) {
    return { ran: false, ok: false, log: messageOf(error) };
  }
}
