import { homedir } from 'node:os';
import { join } from 'node:path';

/** The name under which the app and its background work appear to the system. */
export const APP_PROCESS_NAME = 'Brimlet AI Agent';

const WINDOWS_HOME = /^%USERPROFILE%(?=[\\/]|$)/i;

/**
 * A path that may begin with the home folder, as people and agents write it. Who begins with `~\` or `%USERPROFILE%` writes as
 * on Windows: there a backslash parts names, on every system. Elsewhere it can be a letter of a name.
 */
export function atHome(path: string): string {
  const written = path.replace(WINDOWS_HOME, '~');
  if (!written.startsWith('~')) return path;
  const rest = written.slice(1);
  const isWindows = written !== path || rest.startsWith('\\');
  return join(homedir(), isWindows ? rest.replaceAll('\\', '/') : rest);
}

/** The daemon's own small files. */
export const brimletDir = () => join(homedir(), '.brimlet');
/** A file in the daemon's folder, such as `session.json`. */
export const brimletFile = (name: string) => join(brimletDir(), name);
/** Where app folders live: `~/brimlet/<org>/<project>/<app>`. */
export const appsRoot = () => join(homedir(), 'brimlet');
/** The local workspace. On macOS and Windows this is the same folder as `appsRoot`. */
export const workspaceRoot = () => join(homedir(), 'Brimlet');
