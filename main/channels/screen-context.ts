import { listRunningApps, listWindowsWithThumbnails } from '@/bridge/capabilities/applications';
import { listBrowserTabs } from '@/bridge/capabilities/browser-tabs';
import { listInstalledPrograms } from '@/bridge/capabilities/installed-programs';
import { windowSystem } from '@/bridge/capabilities/platform/desktop-automation';
import { displayThumbnail, primaryDisplayPicture, screenContext } from '@/bridge/capabilities/screen-context';
import { screen } from '@/main/desktop';
import { pageChannels } from '@/system/page-channels';

/** What pages learn of the screen, so that the user can point an agent to it. */
export function registerScreenContextChannels(): void {
  const { handle } = pageChannels();
  handle('context:list-windows', () =>
    orElse([], 'Failed to list windows', async () => {
      const windows = await (await windowSystem()).list();
      return windows.flatMap(({ title }) => (title.trim() ? [{ title: title.trim() }] : []));
    }),
  );
  handle('context:list-windows-with-thumbnails', () =>
    orElse([], 'Failed to list windows with thumbnails', listWindowsWithThumbnails),
  );
  handle('context:list-applications', () => orElse([], 'Failed to list applications', listRunningApps));
  handle('context:list-executables', () => orElse([], 'Failed to list programs', listInstalledPrograms));
  handle('context:list-browser-tabs', async () => (await listBrowserTabs()).tabs);

  handle('context:get-screen-info', () => {
    const primary = screen.getPrimaryDisplay().id;
    return screen.getAllDisplays().map(({ id, size: { width, height } }, index) => ({
      id,
      label: `Screen ${index + 1}`,
      width,
      height,
      primary: id === primary,
    }));
  });
  handle('context:get-screen-thumbnail', (_page, index) =>
    orElse(null, 'Failed to get screen thumbnail', () => displayThumbnail(index)),
  );
  handle('context:capture-screenshot-light', () =>
    orElse(null, 'Lightweight screenshot failed', async () => ({
      screenshot: await primaryDisplayPicture(),
      method: 'display',
    })),
  );
  handle('context:capture-screen-context', screenContext);
}

async function orElse<T, D>(instead: D, failure: string, read: () => Promise<T>): Promise<T | D> {
  try {
    return await read();
  } catch (error) {
    console.warn(`[Context] ${failure}:`, error instanceof Error ? error.message : error);
    return instead;
  }
}
