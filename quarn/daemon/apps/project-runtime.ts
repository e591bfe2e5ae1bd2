import { accessSync, constants, existsSync, readFileSync, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { parseRecord, recordOf } from '@/common/daemon/json.pure';
import { envWithAgentPath } from '@/quarn/cli/agent-path';
import { resolveOnPath } from '@/quarn/cli/exec-target.pure';
import { pathEntries, pathText } from '@/quarn/cli/path-variable.pure';
import { readAppEnv } from './env-file';

/** What an app's own files say about the tools it is built with. Its declared type is never asked. */

export type PackageManager = 'npm' | 'pnpm' | 'yarn' | 'bun';

/** The folder's `package.json`; nothing when there is none that can be read. */
export function packageIn(cwd: string): Record<string, unknown> | undefined {
  try {
    return parseRecord(readFileSync(join(cwd, 'package.json'), 'utf8'));
  } catch {
    return undefined;
  }
}

/** Whether the folder's `package.json` names packages that it needs. */
export function needsPackages(cwd: string): boolean {
  const { dependencies, devDependencies } = packageIn(cwd) ?? {};
  return Object.keys({ ...recordOf(dependencies), ...recordOf(devDependencies) }).length > 0;
}

/** The scripts of the folder's `package.json`, in the file's order; none when there is no such file. */
export function scriptsIn(cwd: string): Record<string, string> {
  const scripts = recordOf(packageIn(cwd)?.scripts);
  return Object.fromEntries(
    Object.entries(scripts).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  );
}

export function packageManager(cwd: string): PackageManager {
  const has = (name: string) => existsSync(join(cwd, name));
  if (has('pnpm-lock.yaml')) return 'pnpm';
  if (has('yarn.lock')) return 'yarn';
  return has('bun.lockb') ? 'bun' : 'npm';
}

/** The interpreter of the app's own virtual environment; nothing where it has none. */
export function ownPython(cwd: string, environment = '.venv'): string | undefined {
  const own = process.platform === 'win32' ? ['Scripts/python.exe'] : ['bin/python3', 'bin/python'];
  return own.map((name) => join(cwd, environment, name)).find(existsSync);
}

/** The interpreter that runs an app: its own, else the computer's. */
export const pythonExecutable = (cwd: string): string => ownPython(cwd) ?? systemPython();

/**
 * The computer's Python. On Windows there is no "python3", and "python" leads to the store where its installer wasn't
 * asked to put it on the PATH; "py" is there all the same.
 */
export function systemPython(
  platform = process.platform,
  find = (name: string) => resolveOnPath(name, { env: systemRuntimeEnv() }),
): string {
  if (platform !== 'win32') return 'python3';
  const maybeStore = (path = '') => path === '' || /\\WindowsApps\\/i.test(path);
  return ['python', 'py'].find((name) => !maybeStore(find(name))) ?? 'python';
}

const INHERITED = /^(?:PATH|HOME|TMPDIR|TMP|TEMP|XDG_CONFIG_HOME|XDG_CACHE_HOME)$/;
/** Bash hands some of these on in capitals. Without the system's folder no Node.js starts. */
const INHERITED_ON_WINDOWS =
  /^(?:PATH|PATHEXT|System(?:Root|Drive)|windir|ComSpec|Program(?:Files|Data).*|PROCESSOR_ARCHITECTURE|USERPROFILE|USERNAME|(?:LOCAL)?APPDATA|TEMP|TMP)$/i;

/** What npm says of its own newer versions and of its progress is no part of what an app's programs print. */
export const WITHOUT_NPM_NEWS = { npm_config_update_notifier: 'false', npm_config_progress: 'false' };

/**
 * All that an app's own tools see of Brimlet's environment: its settings and keys are none of their business. PATH is the
 * one of the user's shell, because an app opened from the desktop finds no package manager on its own.
 */
export function systemRuntimeEnv(): Record<string, string> {
  const inherited = process.platform === 'win32' ? INHERITED_ON_WINDOWS : INHERITED;
  const env: Record<string, string> = { ...WITHOUT_NPM_NEWS };
  for (const [name, value] of Object.entries(envWithAgentPath())) {
    if (value !== undefined && inherited.test(name)) env[name] = value;
  }
  return env;
}

/** What a program of an app runs with: the app's own settings, and none of Brimlet's. */
export function appRuntimeEnv(folder: string): Record<string, string> {
  const env = systemRuntimeEnv();
  for (const { key, value, isOpen } of readAppEnv(folder)) {
    // Its beginning would hide from the app what it makes of the file itself.
    if (isOpen) continue;
    // An app may put its own programs first, and still needs what runs it.
    const path = /^path$/i.test(key) && pathKey(env);
    if (path) env[path] = `${value}${delimiter}${env[path]}`;
    else env[key] = value;
  }
  return env;
}

const pathKey = (env: Record<string, string>) => Object.keys(env).find((name) => /^path$/i.test(name));

/** Whether this computer can run the named program. */
export function commandExists(name: string): boolean {
  const env = systemRuntimeEnv();
  if (process.platform === 'win32') return resolveOnPath(name, { env }) !== undefined;
  return pathEntries(pathText(env)).some((folder) => isProgram(join(folder, name)));
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
