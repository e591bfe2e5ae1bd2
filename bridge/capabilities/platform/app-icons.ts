import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app } from '@/desktop/runtime';

const icons = new Map<string, string | null>();

/** The icon that the system shows for an application or program, as a PNG in text. */
export async function iconOf(path: string): Promise<string | null> {
  if (!icons.has(path)) icons.set(path, await readIcon(path));
  return icons.get(path) ?? null;
}

async function readIcon(path: string): Promise<string | null> {
  try {
    const icon = await app.getFileIcon(path, { size: 'normal' });
    return icon.isEmpty() ? null : icon.toPNG({ scaleFactor: 2 }).toString('base64');
  } catch {
    return null;
  }
}

const WEB_SHELLS = ['Electron Framework.framework', 'Chromium Embedded Framework.framework'];

/** Whether an application of macOS is a web page in a frame of its own, which agents can use like one. */
export const isWebShellApp = (folder: string): boolean =>
  WEB_SHELLS.some((name) => existsSync(join(folder, 'Contents/Frameworks', name)));
