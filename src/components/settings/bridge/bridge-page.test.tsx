// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { SecurityPolicy } from '@/common/bridge/bridge-types';
import { defaultSecurityPolicy } from '@/common/bridge/security-defaults.pure';
import type { DesktopApi } from '@/common/channels/window-api';
import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import { ActivityTab } from './activity-tab';
import { SecurityTab } from './security-tab';

/**
 * Two tests drive tabs of the bridge settings in jsdom against a fake `window.desktopApi`. The
 * cast lets a test list just the calls its tab needs, and it has to be installed before `render`,
 * because the tabs reach for it as they mount. The first test follows typed text and ticked boxes
 * to the object that arrives at `bridgeUpdateSecurity`; the second follows log entries to the rows
 * on screen and back to an empty log.
 */
const desktop = (api: Partial<DesktopApi>) => {
  window.desktopApi = api as DesktopApi;
};
afterEach(cleanup);

test('saves the policy as it was edited, also after a look at another page, with the keys that the page doesn’t offer', async () => {
  const saved: Partial<SecurityPolicy>[] = [];
  const policy = defaultSecurityPolicy('/home/ada', '/');
  desktop({
    // One key has a checkbox on the page and the other, `my.own`, has none, so a form that rebuilt
    // the list from its checkboxes would lose it.
    bridgeGetSecurity: async () => ({ ...policy, requireApprovalFor: ['shell.runCommand', 'my.own'] }),
    setUnsaved: async () => {},
    onLeaving: () => () => {},
    bridgeUpdateSecurity: async (next) => {
      saved.push(next);
      return { success: true };
    },
  });
  const page = render(<SecurityTab />);
  const paths = await screen.findByLabelText('Allowed Paths (one per line)');
  await userEvent.clear(paths);
  // `clear` leaves the box focused, and `paste` goes to whatever has the focus. Trimming and
  // dropping blank lines leaves two paths of the four lines.
  await userEvent.paste(' ~/Work/** \n\n  \n/srv/*');
  // Unmounting throws away the component's own state, so the paths can reach the save below only
  // if the edits are kept outside it.
  page.unmount();
  render(<SecurityTab />);
  const size = await screen.findByLabelText('Max File Size (MB)');
  await userEvent.clear(size);
  await userEvent.paste('1500');
  // The two clicks turn `['shell.runCommand', 'my.own']` into `['my.own']` and then `['my.own',
  // 'shell.runNode']`; `toEqual` checks that order too.
  await userEvent.click(screen.getByLabelText('Run shell command shell.runCommand'));
  await userEvent.click(screen.getByLabelText('Run Node.js code shell.runNode'));
  await userEvent.click(screen.getByRole('button', { name: 'Save Settings' }));
  await screen.findByText('Settings saved successfully');
  expect(saved).toEqual([
    {
      ...policy,
      allowedPaths: ['~/Work/**', '/srv/*'],
      maxFileSizeBytes: 1500 * 1024 * 1024,
      requireApprovalFor: ['my.own', 'shell.runNode'],
    },
  ]);
});

test('shows the newest first, by result, and clears the whole log whatever is shown', async () => {
  const entry = (method: string, result: 'success' | 'denied'): BridgeActivityEntry => {
    return { timestamp: 1, capability: 'shell', method, params: {}, result, executionTimeMs: 1 };
  };
  // Oldest first, the reverse of the rows expected below. `bridgeGetActivityLog` reads the
  // variable at each call, so it sees the emptied log later.
  let log = [entry('runCommand', 'success'), entry('runPython', 'success')];
  desktop({
    bridgeGetActivityLog: async () => log,
    bridgeClearActivityLog: async () => {
      log = [];
      return { success: true };
    },
    onBridgeActivity: vi.fn(() => () => {}),
  });
  render(<ActivityTab />);
  await screen.findByText('shell.runCommand');
  expect(screen.getAllByText(/^shell\./).map(({ textContent }) => textContent)).toEqual([
    'shell.runPython',
    'shell.runCommand',
  ]);
  // Neither entry was denied, so the list is empty while the log still holds two. The button to
  // clear it must be there all the same.
  await userEvent.click(screen.getByRole('radio', { name: 'Denied' }));
  screen.getByText('No activity entries');
  await userEvent.click(screen.getByRole('button', { name: 'Clear Log' }));
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Clear Log' })).toBeNull());
});
