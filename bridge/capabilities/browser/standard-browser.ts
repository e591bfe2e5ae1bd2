import { join } from 'node:path';
import { resolvePath } from '@/bridge/bridge-security';
import type { ProjectConfiguration } from '@/bridge/capabilities/types';
import { brimletFile } from '@/system/home-paths';
import { browserSession } from './state';

const NOTHING_OF_ITS_OWN = {
  executablePath: undefined,
  userDataDirectory: undefined,
  browserProfileDirectory: undefined,
};

/**
 * Lets the next browser be the one that the owner chose for the project. A data folder is copied afresh each time, so
 * nothing lasts in it.
 */
export function chooseStandardBrowser({ browser, projectId }: ProjectConfiguration = {}): void {
  // Only Chrome and its relatives can be driven. For another one they take what is installed of those.
  const chosen = browser && { ...browser, ...(browser.browserType !== 'chromium' && NOTHING_OF_ITS_OWN) };
  const lasts = chosen?.persistSession && !chosen.userDataDirectory && projectId;
  browserSession.standard = chosen
    ? {
        engine: 'chromium',
        executablePath: chosen.executablePath && resolvePath(chosen.executablePath),
        userDataDir: chosen.userDataDirectory,
        profileDirectory: chosen.browserProfileDirectory,
        headless: chosen.headlessMode || undefined,
        lastingProfile: lasts ? brimletFile(join('browsers', projectId.replace(/[^\w-]/g, '_'))) : undefined,
      }
    : {};
}
