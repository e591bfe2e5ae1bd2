import type { BrowserWindow } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import { createFloatingWindow } from './floating-window';

const WIDTH = 380;
const HEIGHT = 132;
const MARGIN = 20;
const TOP = MARGIN + 10;
const LIFETIME_MS = 6_000;
const TICK_SPACING_MS = 1_500;

let banner: BrowserWindow | undefined;
let dismissal: NodeJS.Timeout | undefined;
let lastTick = 0;

export function getNotificationWindow(): BrowserWindow | null {
  return banner ?? null;
}

/** Shows one notice over whatever the user is doing, without taking the focus. A newer one replaces it. */
export function createNotificationWindow(localhostUrl: string, title: string, body: string): void {
  closeNotificationWindow();
  const [encodedTitle, encodedBody] = [encodeURIComponent(title), encodeURIComponent(body)];
  const window = createFloatingWindow({
    x: screen.getPrimaryDisplay().workAreaSize.width - WIDTH - MARGIN,
    y: TOP,
    width: WIDTH,
    height: HEIGHT,
    // The page draws a card with its own shadow; the system's would outline the whole window.
    hasShadow: false,
    resizable: false,
    movable: false,
    focusable: false,
    webPreferences: {
      devTools: false,
      additionalArguments: [`--notification-title=${encodedTitle}`, `--notification-body=${encodedBody}`],
    },
  });
  banner = window;
  window.setAlwaysOnTop(true, 'screen-saver');

  window.once('ready-to-show', () => {
    if (banner !== window) return;
    window.showInactive();
    playFloatingNotificationTick(window);
    dismissal = setTimeout(closeNotificationWindow, LIFETIME_MS);
  });
  // Closing is told late: by then a newer banner may stand here.
  window.once('closed', () => {
    if (banner === window) forget();
  });
  window.loadURL(`${localhostUrl}/notification?title=${encodedTitle}&body=${encodedBody}`).catch((error) => {
    if (banner === window) console.error('Notification error:', error);
  });
}

function closeNotificationWindow(): void {
  const window = banner;
  forget();
  if (window && !window.isDestroyed()) window.close();
}

function forget(): void {
  clearTimeout(dismissal);
  banner = undefined;
}

/** A quiet, glass-like tick, made in the page: no file, no network. At most one in a while for the whole app. */
export function playFloatingNotificationTick(window: BrowserWindow): void {
  if (window.isDestroyed() || !window.isVisible()) return;
  const now = Date.now();
  if (now - lastTick < TICK_SPACING_MS) return;
  lastTick = now;
  // With the rights of a gesture, so that it sounds in a window without focus. Silence is no failure.
  window.webContents.executeJavaScript(TICK, true).catch(() => {});
}

const TICK = `(async () => {
  const audio = new AudioContext();
  try {
    await audio.resume();
    const t = audio.currentTime;
    const gain = audio.createGain();
    gain.gain.setValueAtTime(0.0001, t);
    gain.gain.exponentialRampToValueAtTime(0.045, t + 0.004);
    gain.gain.exponentialRampToValueAtTime(0.0001, t + 0.11);
    gain.connect(audio.destination);
    const tone = audio.createOscillator();
    tone.type = 'sine';
    tone.frequency.setValueAtTime(1850, t);
    tone.frequency.exponentialRampToValueAtTime(1150, t + 0.09);
    tone.connect(gain);
    tone.onended = () => audio.close();
    tone.start(t);
    tone.stop(t + 0.12);
  } catch {
    await audio.close();
  }
})()`;
