import { homedir } from 'node:os';
import { join } from 'node:path';

/** The name under which the app and its background work appear to the system. */
export const APP_PROCESS_NAME = 'Brimlet AI Agent';

/** A path that may begin with `~`, as people and agents write it. */
export const atHome = (path: string) => (path.startsWith('~') ? join(homedir(), path.slice(1)) : path);

/** The daemon's own small files. */
export const brimletDir = () => join(homedir(), '.brimlet');
/** A file in the daemon's folder, such as `session.json`. */
export const brimletFile = (name: string) => join(brimletDir(), name);
/** Where app folders live: `~/brimlet/<org>/<project>/<app>`. */
export const appsRoot = () => join(homedir(), 'brimlet');
/** The local workspace. On macOS and Windows this is the same folder as `appsRoot`. */
export const workspaceRoot = () => join(homedir(), 'Brimlet');
