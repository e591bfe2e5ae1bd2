// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as devices from '@/src/actions/bridge-devices';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { AgentToolsPage } from './agent-tools-page';

vi.mock('@/src/actions/bridge-devices');
const setTool = vi.mocked(devices.setDeviceTool);

beforeEach(() => {
  useBrimletUserStore.setState({ id: 'u' });
  useProjectStore.setState({ id: 'p' });
  vi.stubGlobal('desktopApi', { bridgeGetStatus: async () => ({ deviceId: 'here' }) });
  const device = { id: 'd', deviceId: 'here' };
  vi.mocked(devices.getUserBridgeDevice).mockResolvedValue(device as devices.BridgeDevice);
  const tool = (toolId: string, enabled: boolean) => ({ toolId, name: toolId, description: '', enabled });
  const tools = [tool('read', true), tool('write', false)];
  const files = { categoryId: 'files', name: 'Files', description: '', riskLevel: 'LOW', tools };
  vi.mocked(devices.getDeviceTools).mockImplementation(async () => structuredClone({ categories: [files] }));
});
afterEach(cleanup);

const stateOf = (name: string) => screen.getByRole('switch', { name }).getAttribute('data-state');

test('a switch that the cloud doesn’t take goes back', async () => {
  render(<AgentToolsPage />);
  await userEvent.click(await screen.findByRole('button', { name: /Files/ }));
  let refuse: (reason: Error) => void = () => {};
  setTool.mockReturnValueOnce(new Promise((_, refused) => (refuse = refused)));
  await userEvent.click(screen.getByRole('switch', { name: 'write' }));
  expect(stateOf('write')).toBe('checked');
  refuse(new Error('Your computer isn’t connected.'));
  await waitFor(() => expect(stateOf('write')).toBe('unchecked'));
  expect(stateOf('read')).toBe('checked');
});

test('the tools of another computer are none of this page', async () => {
  const other = { id: 'o', deviceId: 'elsewhere' };
  vi.mocked(devices.getUserBridgeDevice).mockResolvedValue(other as devices.BridgeDevice);
  render(<AgentToolsPage />);
  await screen.findByText(/^No connected device found/);
  expect(devices.getUserBridgeDevice).toHaveBeenLastCalledWith('u', 'p', 'here');
});

test('a category turns on what is off, then everything off', async () => {
  setTool.mockResolvedValue(true);
  render(<AgentToolsPage />);
  const all = await screen.findByRole('switch', { name: 'All of Files' });
  await userEvent.click(all);
  await userEvent.click(all);
  expect(setTool.mock.calls.slice(-3)).toEqual([
    ['d', 'files', 'write', true],
    ['d', 'files', 'read', false],
    ['d', 'files', 'write', false],
  ]);
});
