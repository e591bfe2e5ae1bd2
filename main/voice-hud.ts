import type { PagePushes } from '@/common/channels';
import type { VoiceConnectionState, VoiceHudRequests } from '@/common/channels/shell';
import type { VoiceHudContent } from '@/common/records/voice-hud-content';
import { isRecent } from '@/common/time-limit';
import type { BrowserWindow } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';
import { type AppWindows, keepOverEverything } from './app-window';
import { push } from './channels/register';
import type { MainWindow } from './main-window';

const HUD_DEFAULT_WIDTH = 580;
const HUD_MIN_WIDTH = 380;
const HUD_MAX_WIDTH = 900;
const HUD_MIN_HEIGHT = 60;
const HUD_COMPACT_HEIGHT = 120;
const HUD_MAX_HEIGHT = 900;
/** The page's farewell is over by then. */
const HIDE_DELAY_MS = 400;
const AUTO_SHOW_COOLDOWN_MS = 3_000;
const AUTO_SHOW_TYPES: ReadonlySet<VoiceHudContent['type']> = new Set(['task_progress', 'artifact']);
const MOST_UNTOLD = 20;

/**
 * A bar at the top of the screen with what the voice assistant and the agents are doing. The main
 * window's own panel gets everything too; this one exists only once somebody has asked for it, and
 * never takes the focus.
 */
export class VoiceHud {
  private window: BrowserWindow | undefined;
  /** Hidden by the user: nothing but a wish of theirs brings it back. */
  private userDismissed = false;
  private lastAutoShowTime = 0;
  private pendingHide: NodeJS.Timeout | undefined;
  private voiceState: VoiceConnectionState = 'idle';
  /** The last news from before the window's page listened; none once it does. */
  private untold: PagePushes['voice-hud:content'][] | undefined = [];

  constructor(
    private readonly windows: AppWindows,
    private readonly main: Pick<MainWindow, 'getMainWindow'>,
  ) {}

  registerVoiceHudChannels(): void {
    answerPages<VoiceHudRequests>({
      'voice-hud:ready': () => this.beginVoiceHud(),
      'voice-hud:open': () => this.showVoiceHud(true),
      'voice-hud:set-content': (_page, content) => this.updateVoiceHudContent(content),
      'voice-hud:set-transcript': (_page, update) => this.tellBoth('voice-hud:update', update),
      'voice-hud:set-state': (_page, state) => this.updateVoiceHudState(state),
      'voice-hud:resize': (_page, height) => this.resizeVoiceHud(height),
      'voice-hud:collapse': () => this.resizeVoiceHud(HUD_COMPACT_HEIGHT),
      'voice-hud:dismiss': () => this.hideVoiceHud(),
    });
  }

  /** The window's page listens from now on. */
  beginVoiceHud(): VoiceConnectionState {
    for (const news of this.untold ?? []) push(this.window, 'voice-hud:content', news);
    this.untold = undefined;
    return this.voiceState;
  }

  getVoiceHudWindow(): BrowserWindow | null {
    return this.window ?? null;
  }

  isVoiceHudVisible(): boolean {
    return this.window !== undefined && !this.window.isDestroyed() && this.window.isVisible();
  }

  showVoiceHud(showImmediately = false): void {
    if (showImmediately) {
      this.userDismissed = false;
      clearTimeout(this.pendingHide);
    }
    if (!this.window) {
      this.createHudWindow(showImmediately);
    } else if (showImmediately) {
      // A farewell that had begun is taken back.
      push(this.window, 'voice-hud:show', undefined);
      this.window.showInactive();
    }
  }

  updateVoiceHudContent(content: VoiceHudContent): void {
    const news = { content, timestamp: new Date().toISOString() };
    push(this.main.getMainWindow(), 'voice-hud:content', news);
    if (this.untold) {
      this.untold = content.type === 'clear' ? [] : [...this.untold, news].slice(-MOST_UNTOLD);
    }
    if (!this.window) return;

    const rested = !isRecent(this.lastAutoShowTime, AUTO_SHOW_COOLDOWN_MS);
    if (!this.userDismissed && !this.isVoiceHudVisible() && AUTO_SHOW_TYPES.has(content.type) && rested) {
      this.window.showInactive();
      this.lastAutoShowTime = Date.now();
    }
    if (!this.untold) push(this.window, 'voice-hud:content', news);
  }

  updateVoiceHudState(state: VoiceConnectionState): void {
    this.voiceState = state;
    this.tellBoth('voice-hud:state', state);
  }

  hideVoiceHud(): void {
    this.userDismissed = true;
    if (!this.window) return;
    push(this.window, 'voice-hud:hide', undefined);
    clearTimeout(this.pendingHide);
    this.pendingHide = setTimeout(() => this.window?.hide(), HIDE_DELAY_MS);
  }

  closeVoiceHud(): void {
    this.window?.close();
    this.window = undefined;
  }

  toggleVoiceHud(): void {
    if (!this.isVoiceHudVisible()) {
      this.showVoiceHud(true);
      return;
    }
    this.userDismissed = true;
    clearTimeout(this.pendingHide);
    this.window?.hide();
  }

  /** To the main window's own panel, and to this one if it is there. */
  private tellBoth<C extends 'voice-hud:update' | 'voice-hud:state'>(channel: C, news: PagePushes[C]): void {
    push(this.main.getMainWindow(), channel, news);
    push(this.window, channel, news);
  }

  /** Fits the window to its content; the width stays what the user made it. */
  private resizeVoiceHud(contentHeight: number): void {
    if (!this.window || !Number.isFinite(contentHeight)) return;
    const [width = HUD_DEFAULT_WIDTH] = this.window.getSize();
    const height = Math.min(Math.max(contentHeight, HUD_MIN_HEIGHT), HUD_MAX_HEIGHT);
    this.window.setSize(width, Math.round(height));
  }

  private createHudWindow(showWhenReady: boolean): void {
    const { width } = screen.getPrimaryDisplay().workAreaSize;
    const window = this.windows.createFloatingWindow({
      x: Math.round((width - HUD_DEFAULT_WIDTH) / 2),
      y: 0,
      width: HUD_DEFAULT_WIDTH,
      height: HUD_MIN_HEIGHT,
      minWidth: HUD_MIN_WIDTH,
      minHeight: HUD_MIN_HEIGHT,
      maxWidth: HUD_MAX_WIDTH,
      maxHeight: HUD_MAX_HEIGHT,
      // The page's card is all there is to see; the system's material and shadow would fill the window.
      hasShadow: false,
      // The live transcript keeps its pace while another application has the focus.
      webPreferences: { backgroundThrottling: false },
    });
    this.window = window;
    keepOverEverything(window);
    window.once('ready-to-show', () => {
      if (showWhenReady && !this.userDismissed) window.showInactive();
    });
    window.once('closed', () => {
      if (this.window !== window) return;
      clearTimeout(this.pendingHide);
      this.window = undefined;
      this.untold = [];
    });
    this.windows.loadPage(window, '/voice-hud').catch(() => {}); // Closing it ends the load.
  }
}
