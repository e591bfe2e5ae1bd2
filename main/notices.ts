import { isRecent } from '@/common/time-limit';
import type { BrowserWindow, Rectangle } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import type { AppWindows } from './app-window';
import { overlap } from './command-deck-layout.pure';

const WIDTH = 380;
const HEIGHT = 132;
const MARGIN = 20;
const TOP = MARGIN + 10;
const LIFETIME_MS = 6_000;
const TICK_SPACING_MS = 1_500;

/** Notices over whatever the user is doing, one at a time, and the tick that small windows make. */
export class Notices {
  private banner: BrowserWindow | undefined;
  private dismissal: NodeJS.Timeout | undefined;
  private lastTick = 0;

  constructor(private readonly windows: AppWindows) {
    windows.onFloatingWindowShown(() => this.banner?.setBounds(this.place()));
  }

  getNotificationWindow(): BrowserWindow | null {
    return this.banner ?? null;
  }

  /** Shows one notice, without taking the focus. A newer one replaces it. */
  createNotificationWindow(title: string, body: string): void {
    this.closeNotificationWindow();
    const [encodedTitle, encodedBody] = [encodeURIComponent(title), encodeURIComponent(body)];
    const window = this.windows.createFloatingWindow({
      ...this.place(),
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
    this.banner = window;
    window.setAlwaysOnTop(true, 'screen-saver');

    window.once('ready-to-show', () => {
      if (this.banner !== window) return;
      window.setBounds(this.place());
      window.showInactive();
      this.playFloatingNotificationTick(window);
      this.dismissal = setTimeout(() => this.closeNotificationWindow(), LIFETIME_MS);
    });
    // Closing is told late: by then a newer banner may stand here.
    window.once('closed', () => {
      if (this.banner === window) this.forget();
    });
    const page = `/notification?title=${encodedTitle}&body=${encodedBody}`;
    this.windows.loadPage(window, page).catch((error) => {
      if (this.banner === window) console.error('Notification error:', error);
    });
  }

  /** A quiet, glass-like tick, made in the page: no file, no network. At most one in a while for the whole app. */
  playFloatingNotificationTick(window: BrowserWindow): void {
    if (window.isDestroyed() || !window.isVisible()) return;
    const now = Date.now();
    if (isRecent(this.lastTick, TICK_SPACING_MS, now)) return;
    this.lastTick = now;
    // With the rights of a gesture, so that it sounds in a window without focus. Silence is no failure.
    window.webContents.executeJavaScript(TICK, true).catch(() => {});
  }

  /** In the upper right corner, below the app's other small windows there: they have buttons. */
  private place(): Rectangle {
    const { width, height } = screen.getPrimaryDisplay().workAreaSize;
    const place = { x: width - WIDTH - MARGIN, y: TOP, width: WIDTH, height: HEIGHT };
    const others = this.windows.floatingWindows().filter((window) => window !== this.banner);
    for (const other of others.map((window) => window.getBounds()).sort((a, b) => a.y - b.y))
      if (overlap(place, other)) place.y = other.y + other.height;
    return place.y + HEIGHT > height ? { ...place, y: TOP } : place;
  }

  private closeNotificationWindow(): void {
    const window = this.banner;
    this.forget();
    if (window && !window.isDestroyed()) window.close();
  }

  private forget(): void {
    clearTimeout(this.dismissal);
    this.banner = undefined;
  }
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
