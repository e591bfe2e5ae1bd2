import { listChromiumExecutables } from './browser/chromium-browsers';
import { isCliAvailable } from './platform/cli-runner';

export interface CapabilityStatus {
  browser: boolean;
  peekaboo: boolean;
  platform: NodeJS.Platform;
}

/** Finds out, and says in the app's log, what of this computer agents can use that isn't there everywhere. */
export async function initializeCapabilities(): Promise<CapabilityStatus> {
  const { platform } = process;
  const peekaboo = await isCliAvailable('peekaboo');
  const browsers = installedBrowsers();
  console.log('[capabilities] Platform:', platform);
  console.log(
    '[capabilities] browser automation:',
    browsers.length > 0
      ? `available (${browsers.join(', ')})`
      : 'unavailable — no Chrome-based browser installed',
  );
  if (platform === 'darwin') {
    const missing = 'not found; input control uses the built-in mouse and keyboard automation';
    console.log('[capabilities] peekaboo:', peekaboo ? 'available' : missing);
  }
  return { browser: browsers.length > 0, peekaboo, platform };
}

function installedBrowsers(): string[] {
  try {
    return listChromiumExecutables().map(({ name }) => name);
  } catch {
    return [];
  }
}
