import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { daemonPorts } from '@/quarn/daemon/server/ports';

/** A file or folder that ships with the app for its agents; in a checkout it lies in `resources/`. */
export function shippedFile(...path: string[]): string | undefined {
  const { isPackaged, resourcesPath } = daemonPorts();
  const root = isPackaged ? join(resourcesPath ?? '', 'quarn') : join(process.cwd(), 'resources');
  const found = join(root, ...path);
  return existsSync(found) ? found : undefined;
}
