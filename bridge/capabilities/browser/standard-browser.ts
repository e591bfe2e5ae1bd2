import { join } from 'node:path';
import type { ProjectSettings } from '@/bridge/capabilities/types';
import { brimletFile } from '@/system/home-paths';
import { session } from './state';

/**
 * Lets the next browser be the one that the owner chose for the project. A data folder is copied afresh each time, so
 * nothing lasts in it.
 */
export function chooseStandardBrowser({ browser: chosen, projectId }: ProjectSettings = {}): void {
  const lasts = chosen?.persistSession && !chosen.userDataDirectory && projectId;
  session.standard = chosen
    ? {
        engine: chosen.browserType,
        executablePath: chosen.executablePath,
        userDataDir: chosen.userDataDirectory,
        profileDirectory: chosen.browserProfileDirectory,
        headless: chosen.headlessMode || undefined,
        lastingProfile: lasts ? brimletFile(join('browsers', projectId.replace(/[^\w-]/g, '_'))) : undefined,
      }
    : {};
}
