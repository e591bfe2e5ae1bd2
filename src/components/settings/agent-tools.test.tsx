// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BridgeDevice } from '@/common/records/bridge-device';
import * as devices from '@/src/actions/bridge-devices';
import { reads, renewReads } from '@/src/quarn-client/reads';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { AgentToolsPage } from './agent-tools-page';

// Replaces every function of the module with an empty mock, so no test reaches the cloud; the
// answers are set below.
vi.mock('@/src/actions/bridge-devices');
const setTool = vi.mocked(devices.setDeviceTool);

// Plays a small cloud: `setDeviceTool` writes into `switches` and `getDeviceTools` reads from it,
// so a later reading tells of earlier presses. It is built anew for each test, with `read` on and
// `write` off.
beforeEach(() => {
  useBrimletUserStore.setState({ id: 'u' });
  useProjectStore.setState({ id: 'p' });
  // The desktop app and the cloud's device must name the same `deviceId`, or the page shows no
  // tools. The device's own `id`, 'd', is what the tool calls receive.
  vi.stubGlobal('desktopApi', { bridgeGetStatus: async () => ({ deviceId: 'here' }) });
  const device = { id: 'd', deviceId: 'here' };
  vi.mocked(devices.getUserBridgeDevice).mockResolvedValue(device as BridgeDevice);
  const switches: Record<string, boolean> = { read: true, write: false };
  setTool.mockImplementation(async (_device, _category, toolId, enabled) => {
    switches[toolId] = enabled;
    return true;
  });
  vi.mocked(devices.getDeviceTools).mockImplementation(async () => {
    const tools = Object.entries(switches).map(([toolId, enabled]) => {
      return { toolId, name: toolId, description: '', enabled };
    });
    return {
      categories: [{ categoryId: 'files', name: 'Files', description: '', riskLevel: 'LOW', tools }],
    };
  });
});
afterEach(() => {
  cleanup();
  // Readings are shared beyond a single page, so what one test has read could otherwise answer the
  // next.
  reads.clear();
});

const stateOf = (name: string) => screen.getByRole('switch', { name }).getAttribute('data-state');

test('a switch that the cloud doesn’t take goes back', async () => {
  render(<AgentToolsPage />);
  await userEvent.click(await screen.findByRole('button', { name: /Files/ }));
  let refuse: (reason: Error) => void = () => {};
  // The request stays open until `refuse` is called, which leaves time to see the switch already
  // on. This answer bypasses `switches`, so the cloud still has `write` off.
  setTool.mockReturnValueOnce(new Promise((_, refused) => (refuse = refused)));
  await userEvent.click(screen.getByRole('switch', { name: 'write' }));
  expect(stateOf('write')).toBe('checked');
  refuse(new Error('Your computer isn’t connected.'));
  await waitFor(() => expect(stateOf('write')).toBe('unchecked'));
  expect(stateOf('read')).toBe('checked');
});

test('a reading from before the press doesn’t put a switch back', async () => {
  render(<AgentToolsPage />);
  await userEvent.click(await screen.findByRole('button', { name: /Files/ }));
  // Taken before the press, so it has `write` off. The next reading is held back until `answer`
  // delivers this old state.
  const old = await devices.getDeviceTools('d');
  let answer = () => {};
  vi.mocked(devices.getDeviceTools).mockReturnValueOnce(new Promise((done) => (answer = () => done(old))));
  renewReads({ kind: 'bridge' });
  // The old reading must be under way before the press, or the test would not cover the overlap.
  await waitFor(() => expect(reads.isFetching()).toBe(1));
  await userEvent.click(screen.getByRole('switch', { name: 'write' }));
  const seen: (string | null)[] = [];
  // Records every change of the attributes, because a switch that flips back for a moment would
  // look right again in a check at the end.
  const watch = new MutationObserver(() => seen.push(stateOf('write')));
  watch.observe(screen.getByRole('switch', { name: 'write' }), { attributes: true });
  answer();
  await waitFor(() => expect(reads.isFetching()).toBe(0));
  expect([...seen, stateOf('write')]).not.toContain('unchecked');
  watch.disconnect();
});

test('the tools of another computer are none of this page', async () => {
  const other = { id: 'o', deviceId: 'elsewhere' };
  // The cloud answers with a computer whose `deviceId` isn't 'here', as it may when it doesn't
  // know this one.
  vi.mocked(devices.getUserBridgeDevice).mockResolvedValue(other as BridgeDevice);
  render(<AgentToolsPage />);
  await screen.findByText(/^No connected device found/);
  expect(devices.getUserBridgeDevice).toHaveBeenLastCalledWith('u', 'p', 'here');
});

test('a category turns on what is off, then everything off', async () => {
  render(<AgentToolsPage />);
  const all = await screen.findByRole('switch', { name: 'All of Files' });
  await userEvent.click(all);
  await userEvent.click(all);
  // Counted from the end, because calls from earlier tests may stand before these. The first click
  // sends only `write`, as `read` is already on; the second finds both on and turns both off.
  expect(setTool.mock.calls.slice(-3)).toEqual([
    ['d', 'files', 'write', true],
    ['d', 'files', 'read', false],
    ['d', 'files', 'write', false],
  ]);
});
