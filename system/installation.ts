import { existsSync } from 'node:fs';
import { join } from 'node:path';

export interface Installation {
  /** An installed app, not a development run. */
  isPackaged?: boolean;
  /** What an installed app brought along. In a development run this is the runtime's own. */
  resourcesPath?: string;
}

/** Only an installed app has files for agents among its resources. */
export function installation(): Installation {
  const { resourcesPath } = process as { resourcesPath?: string };
  return { isPackaged: Boolean(resourcesPath && existsSync(join(resourcesPath, 'quarn'))), resourcesPath };
}

/** A file or folder that ships with the app for its agents; in a checkout it lies in `resources/`. */
export function shippedFile(...path: string[]): string | undefined {
  const { isPackaged, resourcesPath = '' } = installation();
  const root = isPackaged ? join(resourcesPath, 'quarn') : join(process.cwd(), 'resources');
  const found = join(root, ...path);
  return existsSync(found) ? found : undefined;
}
