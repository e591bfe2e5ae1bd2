import type { ApprovalSurface, ApprovalSurfaceRequests } from '@/common/channels/shell';
import type { BrowserWindow } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import type { ApprovalPresenter } from '@/quarn/daemon/server/approvals';
import { takeHandsOff } from '@/system/hands-off';
import { answerPages, pageChannels } from '@/system/page-channels';
import { type AppWindows, keepOverEverything } from './app-window';
import type { ConfigManager } from './config-manager';

const WIDTH = 420;
const MIN_HEIGHT = 148;
const MAX_HEIGHT = 720;
const TOP_MARGIN = 96;

/**
 * Asks over every other application when a daemon action waits for a yes. A question that nobody
 * sees is refused after a while, and the user sees only an agent that stalled: so it takes the focus
 * and follows the user, and can't be put away unanswered.
 */
export class ApprovalHudWindow implements ApprovalPresenter {
  private window: BrowserWindow | undefined;
  /** A question still waits; the page may take longer to load than the user to answer elsewhere. */
  private wanted = false;
  /** An empty window must not take the focus. */
  private painted = false;
  private surface: ApprovalSurface | undefined;

  constructor(
    private readonly windows: AppWindows,
    private readonly config: ConfigManager,
  ) {}

  show(): void {
    takeHandsOff();
    if (this.approvalSurface() === 'hud') this.showApprovalHud();
  }

  hide(): void {
    this.hideApprovalHud();
  }

  registerApprovalHudChannels(): void {
    answerPages<ApprovalSurfaceRequests>({
      'approval:getSurface': () => this.approvalSurface(),
      'approval:setSurface': (_page, wish) => this.choose(wish),
      'approval:resize': (_page, height) => this.resizeApprovalHud(height),
    });
  }

  getApprovalHudWindow(): BrowserWindow | null {
    return this.window ?? null;
  }

  showApprovalHud(): void {
    this.wanted = true;
    if (!this.window || this.window.isDestroyed()) this.createHudWindow();
    else if (this.painted) bringUp(this.window);
  }

  hideApprovalHud(): void {
    this.wanted = false;
    const { window } = this;
    if (window && !window.isDestroyed() && window.isVisible()) window.hide();
  }

  closeApprovalHud(): void {
    this.window?.close();
    this.window = undefined;
  }

  private async choose(wish: ApprovalSurface): Promise<ApprovalSurface> {
    if (!isSurface(wish)) return this.approvalSurface();
    this.surface = wish;
    // The pages first, which draw it while this is saved: an open question is never out of sight.
    pageChannels().broadcast('approval:surfaceChanged', wish);
    try {
      await this.config.updateConfig({ approvalSurface: wish });
    } finally {
      if (this.surface === 'in-app') this.hideApprovalHud();
    }
    return this.surface;
  }

  private resizeApprovalHud(contentHeight: number): void {
    const { window } = this;
    if (!window || window.isDestroyed() || !Number.isFinite(contentHeight)) return;
    window.setSize(WIDTH, Math.min(Math.max(Math.ceil(contentHeight), MIN_HEIGHT), MAX_HEIGHT));
  }

  private createHudWindow(): void {
    const window = this.windows.createFloatingWindow({
      ...placement(),
      width: WIDTH,
      height: MIN_HEIGHT,
      // The card draws its own, clipped to its corners.
      hasShadow: false,
      resizable: false,
      fullscreenable: false,
      // A throttled clock would show time left that the daemon no longer gives.
      webPreferences: { backgroundThrottling: false },
    });
    this.window = window;
    this.painted = false;
    keepOverEverything(window);
    window.once('ready-to-show', () => {
      if (this.window !== window) return;
      this.painted = true;
      if (this.wanted) bringUp(window);
    });
    window.once('closed', () => {
      if (this.window === window) this.window = undefined;
    });
    this.windows.loadPage(window, '/approval-hud').catch(() => {}); // Closing it ends the load.
  }

  private approvalSurface(): ApprovalSurface {
    const saved = this.surface ?? this.config.cached?.approvalSurface;
    return isSurface(saved) ? saved : 'hud';
  }
}

function bringUp(window: BrowserWindow): void {
  if (!window.isVisible()) place(window);
  window.show();
  window.focus();
}

function place(window: BrowserWindow): void {
  const { x, y } = placement();
  window.setPosition(x, y);
}

/** Centred at the top of the display that the user is on. */
function placement(): { x: number; y: number } {
  const { workArea } = screen.getDisplayNearestPoint(screen.getCursorScreenPoint());
  return { x: Math.round(workArea.x + (workArea.width - WIDTH) / 2), y: workArea.y + TOP_MARGIN };
}

function isSurface(value: unknown): value is ApprovalSurface {
  return value === 'hud' || value === 'in-app';
}
