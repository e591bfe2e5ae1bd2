import { existsSync, readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { byFileName } from '@/common/files/listing-order.pure';
import { loginShellSettings, type ShellSettings } from '@/system/login-shell';
import { withoutOwnMode } from '@/system/own-mode.pure';
import { withoutDetour } from '@/system/proxy-variables.pure';
import { pathEntries, pathKey, pathSeparator, pathText, withEntries } from './path-variable.pure';

/**
 * An app started from a desktop inherits a bare PATH, while agent tools install themselves where only
 * the user's own shell looks. So PATH is widened by that shell's, and by the folders installers use.
 */
const EXTRA_BIN_DIRS: readonly string[] = extraBinDirs(homedir(), process.env);

let shell: ShellSettings | undefined;
let asked: Promise<void> | undefined;
let asking: Promise<void> | undefined;

/** Waits until the user's login shell has said its PATH; asked once per process. */
export const ensureLoginShellPath = (): Promise<void> => asked ?? askLoginShell();

/**
 * For a user who has installed something since: its folder may be one that only new terminals know. What was known counts
 * until the answer is there.
 */
export function askLoginShell(): Promise<void> {
  asking ??= loginShellSettings().then((settings) => {
    shell = settings ?? shell;
    asking = undefined;
  });
  asked ??= asking;
  return asking;
}

/** Asks anew the next time: the user has installed something since. */
export function forgetLoginShellPath(): void {
  asked = undefined;
}

/** Starts asking, so that the first detection and the first run find the answer ready. */
export function warmAgentPath(): void {
  void ensureLoginShellPath();
}

/** Where to look beyond the inherited PATH, as far as it is known now. */
export function furtherBinDirs(): string[] {
  return withEntries(
    pathEntries(shell?.path),
    EXTRA_BIN_DIRS.filter((folder) => existsSync(folder)),
  );
}

/** The app's environment with the PATH on which agent tools are looked up and run. */
export async function agentPathEnv(): Promise<NodeJS.Dict<string>> {
  await ensureLoginShellPath();
  return envWithAgentPath();
}

/** The same at once, without the login shell's part while that is still being asked. */
export function envWithAgentPath(env: NodeJS.Dict<string> = process.env): NodeJS.Dict<string> {
  const entries = withEntries(pathEntries(pathText(env)), furtherBinDirs());
  return asInTerminal(env, entries);
}

/** For a shell that stays open while its user installs something: it looks in folders that an installer has yet to make. */
export const withFoldersToCome = (env: NodeJS.Dict<string>): NodeJS.Dict<string> => ({
  ...env,
  [pathKey(env)]: withEntries(pathEntries(pathText(env)), EXTRA_BIN_DIRS).join(pathSeparator()),
});

/** An environment in which tools run as in the user's own terminal, but with this PATH. */
export const asInTerminal = (env: NodeJS.Dict<string>, path: string[]): NodeJS.Dict<string> =>
  withoutDetour({
    ...shell?.network,
    ...withoutOwnMode(env),
    [pathKey(env)]: path.join(pathSeparator()),
  });

function extraBinDirs(home: string, env: NodeJS.Dict<string>): string[] {
  const below = (folder: string | undefined, ...names: string[]) =>
    folder ? names.map((name) => join(folder, name)) : [];
  return [
    ...below(home, '.local/bin', '.opencode/bin', '.cursor/bin', '.bun/bin', '.cargo/bin', '.deno/bin'),
    ...below(home, '.npm-global/bin'),
    ...nodeVersionDirs(join(home, '.nvm/versions/node')),
    ...below(home, '.volta/bin', '.asdf/shims', '.local/share/mise/shims'),
    ...below(home, 'Library/pnpm', '.local/share/pnpm', '.yarn/bin'),
    ...below(env.APPDATA, 'npm'),
    ...below(env.LOCALAPPDATA, 'pnpm', 'Volta/bin', 'Programs/nodejs'),
    ...(env.NVM_SYMLINK ? [env.NVM_SYMLINK] : []),
    '/opt/homebrew/bin',
    '/usr/local/bin',
  ];
}

/** The newest first: where the shell doesn't choose one, apps need it sooner than an old one. */
function nodeVersionDirs(folder: string): string[] {
  try {
    return readdirSync(folder)
      .sort((a, b) => byFileName(b, a))
      .map((version) => join(folder, version, 'bin'));
  } catch {
    return [];
  }
}
