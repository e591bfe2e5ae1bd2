import { beforeEach, expect, test, vi } from 'vitest';
import type { VoiceHudContent } from '@/common/records/voice-hud-content';
import { ApprovalHudWindow } from './approval-hud';
import type { ConfigManager } from './config-manager';
import { Notices } from './notices';
import { fakeWindows } from './testing/fake-window';
import { VoiceHud } from './voice-hud';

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
  vi.useFakeTimers({ now: 1_000_000 });
  return () => vi.useRealTimers();
});

test('a notice that is replaced takes only itself away, and each lives from when it is seen', () => {
  const { windows, made } = fakeWindows();
  const notices = new Notices(windows);
  notices.createNotificationWindow('One', '');
  const [first] = made;
  const closed = vi.spyOn(first!, 'close').mockImplementation(() => {}); // The system tells of it later.
  notices.createNotificationWindow('Two', '');
  expect(closed).toHaveBeenCalledOnce();
  made[1]!.emit('ready-to-show');
  first!.emit('closed');
  first!.emit('ready-to-show');

  expect(notices.getNotificationWindow()).toBe(made[1]);
  expect(first!.visible).toBe(false);
  vi.advanceTimersByTime(5_999);
  expect(notices.getNotificationWindow()).toBe(made[1]);
  vi.advanceTimersByTime(1);
  expect(notices.getNotificationWindow()).toBeNull();
});

test('a notice covers no other small window, whichever of the two comes first', () => {
  const { windows, made } = fakeWindows();
  const notices = new Notices(windows);
  windows.createFloatingWindow({});
  const [card] = made;
  card!.bounds = { x: 1024, y: 12, width: 400, height: 150 };
  const comeUp = () => {
    notices.createNotificationWindow('Saved', '');
    made.at(-1)!.emit('ready-to-show');
    return made.at(-1)!;
  };
  const notice = comeUp();
  expect(notice.bounds).toMatchObject({ x: 1040, y: 30 });
  card!.show();
  expect(notice.bounds).toMatchObject({ x: 1040, y: 162 });
  expect(comeUp().bounds).toMatchObject({ x: 1040, y: 162 });

  // Beside one that leaves no room there is no better place.
  card!.bounds = { x: 700, y: 16, width: 700, height: 868 };
  expect(comeUp().bounds).toMatchObject({ x: 1040, y: 30 });
});

test('a question that was answered while its window loaded never takes the focus', () => {
  const { windows, made } = fakeWindows();
  const approvals = new ApprovalHudWindow(windows, {} as ConfigManager);
  approvals.show();
  approvals.show();
  approvals.hide();
  const [hud] = made;
  hud!.emit('ready-to-show');
  expect(hud!.visible).toBe(false);

  approvals.show();
  expect(made).toHaveLength(1);
  expect(hud).toMatchObject({ visible: true });
  expect(hud!.focus).toHaveBeenCalledOnce();
});

test('the voice bar comes back for news, at most every three seconds, until the user hides it', () => {
  const { windows, made } = fakeWindows();
  const voice = new VoiceHud(windows, { getMainWindow: () => undefined });
  const news = { type: 'artifact', artifactType: 'text', title: '', content: '' } as const;
  const tell = (content: VoiceHudContent) => voice.updateVoiceHudContent(content);
  tell(news);
  expect(made).toHaveLength(0);

  voice.showVoiceHud();
  const [hud] = made;
  tell({ type: 'message', text: 'Hi', source: 'agent' });
  expect(voice.isVoiceHudVisible()).toBe(false);
  tell(news);
  expect(voice.isVoiceHudVisible()).toBe(true);

  // Its page hears of what came before it listened, once.
  const heard = () => hud!.webContents.send.mock.calls.map(([, { content }]) => content.type);
  expect(heard()).toEqual([]);
  voice.beginVoiceHud();
  voice.beginVoiceHud();
  expect(heard()).toEqual(['artifact', 'message', 'artifact']);

  hud!.hide();
  vi.advanceTimersByTime(2_999);
  tell(news);
  expect(voice.isVoiceHudVisible()).toBe(false);
  vi.advanceTimersByTime(1);
  tell(news);
  expect(voice.isVoiceHudVisible()).toBe(true);

  // A wish to see it again outruns the farewell that had begun.
  voice.hideVoiceHud();
  voice.showVoiceHud(true);
  vi.advanceTimersByTime(400);
  expect(voice.isVoiceHudVisible()).toBe(true);

  voice.hideVoiceHud();
  vi.advanceTimersByTime(10_000);
  tell(news);
  expect(voice.isVoiceHudVisible()).toBe(false);
});
