import { beforeEach, expect, test, vi } from 'vitest';
import type { VoiceHudContent } from '@/common/records/voice-hud-content';
import { FakeWindow } from './testing/fake-window';

const windows: FakeWindow[] = [];
vi.mock('./app-window', () => ({
  createAppWindow: () => {
    const window = new FakeWindow();
    windows.push(window);
    return window;
  },
}));
vi.mock('./main-window', () => ({ getMainWindow: () => undefined }));
vi.mock('./config-manager', () => ({ configManager: {} }));
vi.mock('@/desktop/runtime', () => ({
  BrowserWindow: {},
  ipcMain: {},
  screen: {
    getPrimaryDisplay: () => ({ workAreaSize: { width: 1440, height: 900 } }),
    getCursorScreenPoint: () => ({ x: 0, y: 0 }),
    getDisplayNearestPoint: () => ({ workArea: { x: 0, y: 0, width: 1440, height: 900 } }),
  },
}));

beforeEach(() => {
  vi.resetModules();
  vi.useFakeTimers({ now: 1_000_000 });
  windows.length = 0;
  return () => vi.useRealTimers();
});

test('a notice that is replaced takes only itself away, and each lives from when it is seen', async () => {
  const { createNotificationWindow, getNotificationWindow } = await import('./notification-window');
  createNotificationWindow('http://localhost', 'One', '');
  const [first] = windows;
  const closed = vi.spyOn(first!, 'close').mockImplementation(() => {}); // The system tells of it later.
  createNotificationWindow('http://localhost', 'Two', '');
  expect(closed).toHaveBeenCalledOnce();
  windows[1]!.emit('ready-to-show');
  first!.emit('closed');
  first!.emit('ready-to-show');

  expect(getNotificationWindow()).toBe(windows[1]);
  expect(first!.visible).toBe(false);
  vi.advanceTimersByTime(5_999);
  expect(getNotificationWindow()).toBe(windows[1]);
  vi.advanceTimersByTime(1);
  expect(getNotificationWindow()).toBeNull();
});

test('a question that was answered while its window loaded never takes the focus', async () => {
  const { showApprovalHud, hideApprovalHud } = await import('./approval-hud');
  showApprovalHud('http://localhost');
  showApprovalHud('http://localhost');
  hideApprovalHud();
  const [hud] = windows;
  hud!.emit('ready-to-show');
  expect(hud!.visible).toBe(false);

  showApprovalHud('http://localhost');
  expect(windows).toHaveLength(1);
  expect(hud).toMatchObject({ visible: true });
  expect(hud!.focus).toHaveBeenCalledOnce();
});

test('the voice bar comes back for news, at most every three seconds, until the user hides it', async () => {
  const { beginVoiceHud, hideVoiceHud, isVoiceHudVisible, showVoiceHud, updateVoiceHudContent } =
    await import('./voice-hud');
  const news = { type: 'artifact', artifactType: 'text', title: '', content: '' } as const;
  const tell = (content: VoiceHudContent) => updateVoiceHudContent('', content);
  tell(news);
  expect(windows).toHaveLength(0);

  showVoiceHud('http://localhost');
  const [hud] = windows;
  tell({ type: 'message', text: 'Hi', source: 'agent' });
  expect(isVoiceHudVisible()).toBe(false);
  tell(news);
  expect(isVoiceHudVisible()).toBe(true);

  // Its page hears of what came before it listened, once.
  const heard = () => hud!.webContents.send.mock.calls.map(([, { content }]) => content.type);
  expect(heard()).toEqual([]);
  beginVoiceHud();
  beginVoiceHud();
  expect(heard()).toEqual(['artifact', 'message', 'artifact']);

  hud!.hide();
  vi.advanceTimersByTime(2_999);
  tell(news);
  expect(isVoiceHudVisible()).toBe(false);
  vi.advanceTimersByTime(1);
  tell(news);
  expect(isVoiceHudVisible()).toBe(true);

  // A wish to see it again outruns the farewell that had begun.
  hideVoiceHud();
  showVoiceHud('http://localhost', true);
  vi.advanceTimersByTime(400);
  expect(isVoiceHudVisible()).toBe(true);

  hideVoiceHud();
  vi.advanceTimersByTime(10_000);
  tell(news);
  expect(isVoiceHudVisible()).toBe(false);
});
