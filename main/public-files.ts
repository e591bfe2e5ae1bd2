import { join } from 'node:path';
import { app } from './desktop';

/**
 * Where the pages were built. A packaged app keeps them outside its archive, because the page
 * framework reads them as plain files.
 */
export function pagesFolder(development: boolean): { directory: string; buildFolder: string } {
  const root = app.getAppPath().replace(/app\.asar$/, 'app.asar.unpacked');
  const buildFolder = (!app.isPackaged && process.env.BRIMLET_PAGES_DIST) || '.next';
  return { directory: development ? root : join(root, buildFolder, 'standalone'), buildFolder };
}

/** A static file that the pages use too, such as the app's icon. */
export function publicFile(name: string): string {
  return join(pagesFolder(process.env.NODE_ENV === 'development').directory, 'public', name);
}
