import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from './desktop';

/** Where the pages are served from, and the name of their build inside it. */
export function pagesFolder(development: boolean): { directory: string; buildFolder: string } {
  if (app.isPackaged) {
    const directory = join(process.resourcesPath, 'pages');
    return { directory, buildFolder: readFileSync(join(directory, 'build-folder'), 'utf8') };
  }
  const buildFolder = process.env.BRIMLET_PAGES_DIST || '.next';
  const root = app.getAppPath();
  return { directory: development ? root : join(root, buildFolder, 'standalone'), buildFolder };
}

/** A static file that the pages use too, such as the app's icon. */
export function publicFile(name: string): string {
  return join(pagesFolder(process.env.NODE_ENV === 'development').directory, 'public', name);
}
