/*
 * Starts, joins and closes the one browser session that agents share, which lives in
 * browserSession and the session functions. Launching and joining both close the current session
 * before they set up the next. Unusual programs and existing profiles need the owner's consent
 * first, and joining by endpoint is limited to this computer.
 */
import { paramTextOr } from '@/bridge/capabilities/params.pure';
import type { CapabilityModule } from '@/bridge/capabilities/types';
import { askBrowserOwner } from './ask-owner';
import { listChromiumExecutables } from './chromium-browsers';
import { discoverRunningBrowser } from './discovery';
import {
  isSingleInstanceBrowser,
  joinRunningBrowser,
  launchSingleInstanceBrowserViaCDP,
  notJoined,
} from './relaunch';
import { closeBrowser, ensureBrowser, getPage, joinBrowser } from './session';
import { browserSession, type LaunchOverrides } from './state';

/** How agents come by a browser, and let go of it. */
export const lifecycle = {
  async launchBrowser(params) {
    // Comes before the owner is asked, so a refused launch still ends the earlier session.
    await closeBrowser();
    // An empty string counts as not given.
    const text = (name: string) => paramTextOr(params[name], '') || undefined;
    const overrides: LaunchOverrides = {
      engine: text('engine'),
      executablePath: text('executablePath'),
      userDataDir: text('userDataDir'),
      profileDirectory: text('profileDirectory'),
      headless: params.headless === undefined ? undefined : Boolean(params.headless),
    };
    if (overrides.engine === 'webkit' && overrides.userDataDir) {
      console.log(
        '[browser] WebKit does not support profile cloning — launching fresh (userDataDir ignored)',
      );
      // Has to happen before the consent check and before `cloned` is worked out: the owner isn't
      // asked about a profile that goes unused, and the answer doesn't claim a clone.
      overrides.userDataDir = undefined;
    }
    await assertAllowed(overrides);
    const { executablePath } = overrides;
    if (executablePath && isSingleInstanceBrowser(executablePath)) {
      console.log(`[browser] Detected single-instance browser: ${executablePath} — using spawn+CDP flow`);
      // The browser object is taken out, so that the answer holds plain facts about the session.
      const { browser: _, ...joined } = await launchSingleInstanceBrowserViaCDP(
        executablePath,
        text('reason'),
      );
      const kind = { engine: 'chromium', persistent: false, cloned: false, singleInstance: true };
      return { ...joined, ...kind, executablePath };
    }
    // ensureBrowser takes no arguments, so the wishes must be in the session before it runs.
    browserSession.launchOverrides = overrides;
    await ensureBrowser();
    const cloned = overrides.userDataDir !== undefined;
    return {
      success: true,
      engine: browserSession.currentEngine,
      persistent: cloned,
      cloned,
      singleInstance: false,
      executablePath: executablePath ?? null,
    };
  },

  async closeBrowser() {
    // Chosen before closing, while the session can still tell whether there was a browser.
    const message = browserSession.browserInstance ? 'Browser session closed' : 'No active session';
    await closeBrowser();
    return { success: true, message };
  },

  async connectCDP(params) {
    // This check and the one on the address come before closing, so a refused call leaves the
    // current browser as it was.
    if (browserSession.currentEngine !== 'chromium') {
      throw new Error(
        `CDP connections are only supported with Chromium-based browsers. Current engine: ${browserSession.currentEngine}`,
      );
    }
    const endpoint = paramTextOr(params.endpoint, '') || `http://localhost:${Number(params.port) || 9222}`;
    // canParse goes first because new URL throws on a malformed address. The host name is compared
    // whole and without its port, so localhost.example.com doesn't pass as localhost.
    if (!URL.canParse(endpoint) || !THIS_COMPUTER.has(new URL(endpoint).hostname)) {
      throw new Error('Only a browser on this computer can be joined, as at http://localhost:9222.');
    }
    await closeBrowser();
    console.log(`[browser] Connecting to CDP endpoint: ${endpoint}`);
    await joinBrowser(endpoint, 'CDP browser disconnected');
    await getPage();
    return { success: true, endpoint };
  },

  /** `browser` is a part of its name, `reason` is what its owner is told. */
  async attachToExistingBrowser(params) {
    await closeBrowser();
    const wanted = paramTextOr(params.browser, '');
    const running = await discoverRunningBrowser(wanted);
    if (running) return joinRunningBrowser(running, paramTextOr(params.reason, ''));
    return notJoined(
      wanted,
      null,
      'No Chrome-based browser is open that could be joined. Open it first, or use launchBrowser.',
    );
  },
} satisfies CapabilityModule;

/**
 * URL keeps the brackets around an IPv6 host name, so they belong in the entry.
 */
const THIS_COMPUTER = new Set(['localhost', '127.0.0.1', '[::1]']);

/** Starting programs is for the owner to allow, and so is going where they are signed in. */
async function assertAllowed({ executablePath, userDataDir }: LaunchOverrides): Promise<void> {
  const isBrowser = listChromiumExecutables().some((each) => each.executablePath === executablePath);
  // Unmet conditions leave false or undefined, which the filter drops. An installed browser with a
  // profile folder leaves one wish, the profile; an unlisted program with a folder leaves two,
  // asked in one box.
  const wishes = [
    executablePath && !isBrowser && `start this program as its browser: ${executablePath}`,
    userDataDir && `use what you are signed in to in this browser profile: ${userDataDir}`,
  ].filter(Boolean);
  // A plain launch, with neither a foreign program nor a profile, asks nothing.
  if (wishes.length === 0) return;
  const answer = await askBrowserOwner({
    title: 'Start a Browser',
    message: `Brimlet AI Agent wants to\n\n${wishes.join('\n\n')}`,
    buttons: ['Cancel', 'Allow'],
  });
  // 1 is the position of Allow in the buttons; any other answer counts as a refusal.
  if (answer !== 1)
    throw new Error("The browser wasn't started, because its owner didn't allow it this way.");
}
