// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { ConfigurationView } from '@/common/channels/bridge';
import * as configuration from '@/src/actions/desktop-configuration';
import { reads } from '@/src/quarn-client/reads';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { BrowserConfigurationPage } from './browser-configuration';

// Walks the browser form through three refusals and one save, and checks that each message names
// what is missing. The actions are mocked as a whole module and return undefined until told
// otherwise, so those that the form awaits get their results before it is rendered. User and
// project are set in their stores beforehand as well.
vi.mock('@/src/actions/desktop-configuration');
afterEach(() => {
  cleanup();
  // `reads` lives at module level, where unmounting doesn't reach it; what one test has read would
  // otherwise be there for the next.
  reads.clear();
});

test('a program, data folder or profile that isn’t there is named before it is saved', async () => {
  const browser = { browserType: 'chromium', headlessMode: false, persistSession: false };
  const view = { browser, saved: ['browser'] } as unknown as ConfigurationView;
  vi.mocked(configuration.readConfiguration).mockResolvedValue(view);
  vi.mocked(configuration.saveBrowserConfig).mockResolvedValue(view);
  // Just these two paths exist, so `/bin/chrom`, `/data` and `/mine/Ada` are each reported as
  // missing.
  vi.mocked(configuration.checkFolders).mockImplementation(async (paths) =>
    paths.map((path) => ({ path, exists: ['/bin/chrome', '/mine'].includes(path), accessible: true })),
  );
  const found = { type: 'chrome', executablePath: '/bin/chrome', userDataDirectory: '/mine' };
  vi.mocked(configuration.readBrowsers).mockResolvedValue({ browsers: [found] } as never);
  useBrimletUserStore.setState({ id: 'u' });
  useProjectStore.setState({ id: 'p' });
  vi.stubGlobal('quarnApi', {});
  const listBrowserProfiles = async () => ({ profiles: [] });
  vi.stubGlobal('desktopApi', { listBrowserProfiles, setUnsaved: vi.fn(), onLeaving: vi.fn() });
  render(<BrowserConfigurationPage />);

  const save = () => userEvent.click(screen.getByRole('button', { name: 'Save' }));
  const program = await screen.findByLabelText('Program');
  await userEvent.type(program, '/bin/chrom');
  await save();
  await screen.findByText(/no program “\/bin\/chrom” on/);
  // Typing goes on at the end of the field, which now holds `/bin/chrome`. The program passes, and
  // the check gets as far as the folder.
  await userEvent.type(program, 'e');
  await userEvent.type(screen.getByLabelText('Data folder'), '/data');
  await save();
  await screen.findByText(/no folder “\/data” on/);
  // Replaces `/data` with the found folder and must take the old message away without another
  // save.
  await userEvent.click(screen.getByRole('button', { name: 'Use mine' }));
  await screen.findByDisplayValue('/mine');
  expect(screen.queryByText(/no folder/)).toBeNull();
  await userEvent.type(screen.getByLabelText('Profile'), 'Ada');
  await save();
  await screen.findByText(/no profile “Ada” in/);
  // Stands after all three refusals, so none of them may have saved on the way.
  expect(configuration.saveBrowserConfig).not.toHaveBeenCalled();
  // With the profile empty, only the program and the folder are checked, and both exist.
  await userEvent.clear(screen.getByLabelText('Profile'));
  await save();
  await screen.findByText('Configuration saved');
});
