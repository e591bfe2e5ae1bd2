// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { UpdateState } from '@/common/channels/shell';
import { UpdateBanner } from './update-banner';

afterEach(cleanup);

test('an update is offered, fetched and taken in; one that was put aside comes back once it is ready', async () => {
  // Does nothing until the banner hands over its listener on mounting. From then on the test plays
  // the updater by calling it.
  let push = (_: UpdateState) => {};
  const desktop = {
    updaterGetState: async () => ({ status: 'checking' }),
    onUpdaterStateChange: (listener: typeof push) => {
      push = listener;
      return () => {};
    },
    updaterDownloadUpdate: vi.fn(async () => ({ success: false, error: 'No room.' })),
    updaterCheckForUpdates: vi.fn(),
    updaterQuitAndInstall: vi.fn(),
  };
  // Has to be in place before rendering, because the banner looks for the desktop and subscribes
  // in an effect that runs on mounting.
  window.desktopApi = desktop as never;
  const { container } = render(<UpdateBanner />);
  // Wrapped in act so that the new state is drawn before the next expectation looks at the page.
  const tell = (state: object) => act(async () => push(state as UpdateState));
  const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));
  await tell({ status: 'not-available' });
  expect(container.textContent).toBe('');

  await tell({ status: 'available' });
  // The stub answers that the download failed, so one press leads through 'downloading' to
  // 'error', and the reason ends up in the title of the retry button. Both buttons are drawn only
  // where isWindows() is false.
  await press('Update');
  expect(screen.getByRole('button', { name: 'Retry Update' }).title).toBe('No room.');
  await press('Retry Update');
  expect(desktop.updaterCheckForUpdates).toHaveBeenCalled();

  await tell({ status: 'downloading', progress: { percent: 41.6 } });
  // 41.6 is rounded to 42.
  expect(container.textContent).toBe('Downloading update — 42%');
  await press('Dismiss');
  // More progress doesn't bring back a banner that was put aside; 'downloaded' does, as the next
  // step shows.
  await tell({ status: 'downloading', progress: { percent: 60 } });
  expect(container.textContent).toBe('');
  await tell({ status: 'downloaded' });
  await press('Restart to Update');
  expect(desktop.updaterQuitAndInstall).toHaveBeenCalled();
});
