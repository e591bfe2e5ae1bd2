import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { listChromiumBrowsers } from '@/bridge/capabilities/browser/chromium-browsers';
import { openChromiumExtensionsPage, openInChromium } from '@/bridge/capabilities/browser/open-in-chromium';
import { listChromiumProfiles } from '@/bridge/capabilities/browser/profiles';
import { done } from '@/collab/done';
import type { BrowserRequests } from '@/common/channels/desktop';
import { messageOf } from '@/common/text/error-message.pure';
import { app, shell } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';

/** The browsers of this computer, as pages ask about them. */
export function registerBrowserChannels(): void {
  answerPages<BrowserRequests>({
    'browser:listProfiles': async (_page, userDataDir) => {
      try {
        return { profiles: await listChromiumProfiles(userDataDir), error: null };
      } catch (error) {
        return { profiles: [], error: messageOf(error) || 'Failed to list profiles' };
      }
    },
    'open-chrome-extensions-page': () =>
      done(() => {
        const isOpen = openChromiumExtensionsPage();
        // For adding it by hand, where it came with the app.
        const manifest = join(
          app.isPackaged ? process.resourcesPath : app.getAppPath(),
          'chrome-extension/manifest.json',
        );
        if (existsSync(manifest)) shell.showItemInFolder(manifest);
        if (!isOpen) throw new Error('No browser that takes the extension was found on this computer.');
      }),
    'browser:open-extension-shop': (_page, url) =>
      done(async () => {
        if (!/^https?:\/\//.test(url)) throw new Error('This is no address of a page.');
        const [browser] = listChromiumBrowsers();
        if (!browser || !openInChromium(browser.id, url)) await shell.openExternal(url);
      }),
  });
}
