import { listRunningApps, listWindowsWithThumbnails } from '@/bridge/capabilities/applications';
import { listBrowserTabs } from '@/bridge/capabilities/browser-tabs';
import { listInstalledPrograms } from '@/bridge/capabilities/installed-programs';
import { windowSystem } from '@/bridge/capabilities/platform/desktop-automation';
import { displayThumbnail, primaryDisplayPicture, screenContext } from '@/bridge/capabilities/screen-context';
import type { ScreenContextRequests } from '@/common/channels/desktop';
import { screen } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';

/** What pages learn of the screen, so that the user can point an agent to it. */
export function registerScreenContextChannels(): void {
  answerPages<ScreenContextRequests>({
    'context:list-windows': async () => {
      const windows = await (await windowSystem()).list();
      return windows.flatMap(({ title }) => (title.trim() ? [{ title: title.trim() }] : []));
    },
    'context:list-windows-with-thumbnails': () => listWindowsWithThumbnails(),
    'context:list-applications': () => listRunningApps(),
    'context:list-executables': () => listInstalledPrograms(),
    'context:list-browser-tabs': async () => {
      const { tabs, error } = await listBrowserTabs();
      if (error) throw new Error(error);
      return tabs;
    },

    'context:get-screen-info': () => {
      const primary = screen.getPrimaryDisplay().id;
      return screen.getAllDisplays().map(({ id, size: { width, height } }, index) => ({
        id,
        label: `Screen ${index + 1}`,
        width,
        height,
        primary: id === primary,
      }));
    },
    'context:get-screen-thumbnail': (_page, index) =>
      orNull('Failed to get screen thumbnail', () => displayThumbnail(index)),
    'context:capture-screenshot-light': () =>
      orNull('Lightweight screenshot failed', async () => ({
        screenshot: await primaryDisplayPicture(),
        method: 'display',
      })),
    'context:capture-screen-context': screenContext,
  });
}

async function orNull<T>(failure: string, read: () => Promise<T>): Promise<T | null> {
  try {
    return await read();
  } catch (error) {
    console.warn(`[Context] ${failure}:`, error instanceof Error ? error.message : error);
    return null;
  }
}
