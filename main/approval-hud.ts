import type { ApprovalSurface, ApprovalSurfaceRequests } from '@/common/channels/shell';
import type { BrowserWindow } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import type { ApprovalPresenter } from '@/quarn/daemon/server/approvals';
import { takeHandsOff } from '@/system/hands-off';
import { answerPages, pageChannels } from '@/system/page-channels';
import { configManager } from './config-manager';
import { createFloatingWindow, keepOverEverything } from './floating-window';

const WIDTH = 420;
const MIN_HEIGHT = 148;
const MAX_HEIGHT = 720;
const TOP_MARGIN = 96;

/**
 * Asks over every other application when a daemon action waits for a yes. A question that nobody
 * sees is refused after a while, and the user sees only an agent that stalled: so it takes the focus
 * and follows the user, and can't be put away unanswered.
 */
let hudWindow: BrowserWindow | undefined;
/** A question still waits; the page may take longer to load than the user to answer elsewhere. */
let wanted = false;
/** An empty window must not take the focus. */
let painted = false;
let surface: ApprovalSurface | undefined;

export function approvalPresenter(localhostUrl: string): ApprovalPresenter {
  return {
    show() {
      takeHandsOff();
      if (approvalSurface() === 'hud') showApprovalHud(localhostUrl);
    },
    hide: hideApprovalHud,
  };
}

export function registerApprovalHudChannels(): void {
  answerPages<ApprovalSurfaceRequests>({
    'approval:getSurface': approvalSurface,
    'approval:setSurface': async (_page, wish) => {
      if (!isSurface(wish)) return approvalSurface();
      surface = wish;
      // The pages first, which draw it while this is saved: an open question is never out of sight.
      pageChannels().broadcast('approval:surfaceChanged', surface);
      try {
        await configManager.updateConfig({ approvalSurface: surface });
      } finally {
        if (surface === 'in-app') hideApprovalHud();
      }
      return surface;
    },
    'approval:resize': (_page, height) => resizeApprovalHud(height),
  });
}

export function getApprovalHudWindow(): BrowserWindow | null {
  return hudWindow ?? null;
}

export function showApprovalHud(localhostUrl: string): void {
  wanted = true;
  if (!hudWindow || hudWindow.isDestroyed()) {
    createHudWindow(localhostUrl);
  } else if (painted) {
    bringUp(hudWindow);
  }
}

function bringUp(window: BrowserWindow): void {
  if (!window.isVisible()) place(window);
  window.show();
  window.focus();
}

function resizeApprovalHud(contentHeight: number): void {
  if (!hudWindow || hudWindow.isDestroyed() || !Number.isFinite(contentHeight)) return;
  hudWindow.setSize(WIDTH, Math.min(Math.max(Math.ceil(contentHeight), MIN_HEIGHT), MAX_HEIGHT));
}

export function hideApprovalHud(): void {
  wanted = false;
  if (hudWindow && !hudWindow.isDestroyed() && hudWindow.isVisible()) hudWindow.hide();
}

export function closeApprovalHud(): void {
  hudWindow?.close();
  hudWindow = undefined;
}

function createHudWindow(localhostUrl: string): void {
  const window = createFloatingWindow({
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
  hudWindow = window;
  painted = false;
  keepOverEverything(window);
  window.once('ready-to-show', () => {
    if (hudWindow !== window) return;
    painted = true;
    if (wanted) bringUp(window);
  });
  window.once('closed', () => {
    if (hudWindow === window) hudWindow = undefined;
  });
  window.loadURL(`${localhostUrl}/approval-hud`).catch(() => {}); // Closing it ends the load.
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

function approvalSurface(): ApprovalSurface {
  const saved = surface ?? configManager.cached?.approvalSurface;
  return isSurface(saved) ? saved : 'hud';
}

function isSurface(value: unknown): value is ApprovalSurface {
  return value === 'hud' || value === 'in-app';
}
