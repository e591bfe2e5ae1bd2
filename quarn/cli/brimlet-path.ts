import { join } from 'node:path';
import { brimletDir } from '@/system/home-paths';
import { asInTerminal, ensureLoginShellPath, furtherBinDirs } from './agent-path';
import { pathEntries, pathText, withEntries } from './path-variable.pure';
import { launcherFileName } from './script-runtime.pure';

/** Where the `brimlet` command is installed. */
export const brimletBinDir = () => join(brimletDir(), 'bin');
export const brimletBinPath = () => join(brimletBinDir(), launcherFileName('brimlet'));

/**
 * The environment of everything the app starts for an agent or a person: `brimlet` resolves first, and
 * every tool that detection found is found here too.
 */
export function withBrimletPath(env: NodeJS.Dict<string> = process.env): NodeJS.Dict<string> {
  const entries = withEntries([brimletBinDir()], pathEntries(pathText(env)), furtherBinDirs());
  return asInTerminal(env, entries);
}

/** The same once the login shell has said its PATH: for the first child after the app's start. */
export async function withBrimletPathAsync(
  env: NodeJS.Dict<string> = process.env,
): Promise<NodeJS.Dict<string>> {
  await ensureLoginShellPath();
  return withBrimletPath(env);
}
