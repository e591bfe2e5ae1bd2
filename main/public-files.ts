import { join } from 'node:path';
import { app } from '@/desktop/runtime';

/** Where the pages are served from, and the name of their build inside it. */
export function pagesFolder(development: boolean): { directory: string; buildFolder: string } {
  const root = app.getAppPath();
  if (development) return { directory: root, buildFolder: process.env.BRIMLET_PAGES_DIST || '.next' };
  const directory = app.isPackaged
    ? join(process.resourcesPath, 'pages')
    : join(root, process.env.BRIMLET_PAGES || '.next/standalone');
  return { directory, buildFolder: '.next' };
}

/** A static file that the pages use too, such as the app's icon. */
export function publicFile(name: string): string {
  return join(pagesFolder(process.env.NODE_ENV === 'development').directory, 'public', name);
}
