import type { PagePushes } from '@/common/channels';
import type { VoiceConnectionState, VoiceHudRequests, VoiceTranscriptUpdate } from '@/common/channels/shell';
import type { VoiceHudContent } from '@/common/records/voice-hud-content';
import type { BrowserWindow } from '@/desktop/runtime';
import { screen } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';
import { push } from './channels/register';
import { createFloatingWindow, keepOverEverything } from './floating-window';
import { getMainWindow } from './main-window';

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

/**
 * A bar at the top of the screen with what the voice assistant and the agents are doing. The main
 * window's own panel gets everything too; this one exists only once somebody has asked for it, and
 * never takes the focus.
 */
let hudWindow: BrowserWindow | undefined;
/** Hidden by the user: nothing but a wish of theirs brings it back. */
let userDismissed = false;
let lastAutoShowTime = 0;
let pendingHide: NodeJS.Timeout | undefined;
let voiceState: VoiceConnectionState = 'idle';
/** The last news from before the window's page listened; none once it does. */
let untold: PagePushes['voice-hud:content'][] | undefined = [];
const MOST_UNTOLD = 20;

export function registerVoiceHudChannels(localhostUrl: string): void {
  answerPages<VoiceHudRequests>({
    'voice-hud:ready': beginVoiceHud,
    'voice-hud:open': () => showVoiceHud(localhostUrl, true),
    'voice-hud:set-content': (_page, content) => updateVoiceHudContent(localhostUrl, content),
    'voice-hud:set-transcript': (_page, update) => updateVoiceHud(localhostUrl, update),
    'voice-hud:set-state': (_page, state) => updateVoiceHudState(state),
    'voice-hud:resize': (_page, height) => resizeVoiceHud(height),
    'voice-hud:collapse': collapseVoiceHud,
    'voice-hud:dismiss': hideVoiceHud,
  });
}

/** The window's page listens from now on. */
export function beginVoiceHud(): VoiceConnectionState {
  for (const news of untold ?? []) push(hudWindow, 'voice-hud:content', news);
  untold = undefined;
  return voiceState;
}

export function getVoiceHudWindow(): BrowserWindow | null {
  return hudWindow ?? null;
}

export function isVoiceHudVisible(): boolean {
  return hudWindow !== undefined && !hudWindow.isDestroyed() && hudWindow.isVisible();
}

export function showVoiceHud(localhostUrl: string, showImmediately = false): void {
  if (showImmediately) {
    userDismissed = false;
    clearTimeout(pendingHide);
  }
  if (!hudWindow) {
    createHudWindow(localhostUrl, showImmediately);
  } else if (showImmediately) {
    // A farewell that had begun is taken back.
    push(hudWindow, 'voice-hud:show', undefined);
    hudWindow.showInactive();
  }
}

function updateVoiceHud(_localhostUrl: string, update: VoiceTranscriptUpdate): void {
  push(getMainWindow(), 'voice-hud:update', update);
  push(hudWindow, 'voice-hud:update', update);
}

function updateVoiceHudState(state: VoiceConnectionState): void {
  voiceState = state;
  push(getMainWindow(), 'voice-hud:state', state);
  push(hudWindow, 'voice-hud:state', state);
}

export function updateVoiceHudContent(_localhostUrl: string, content: VoiceHudContent): void {
  const news = { content, timestamp: new Date().toISOString() };
  push(getMainWindow(), 'voice-hud:content', news);
  if (untold) untold = content.type === 'clear' ? [] : [...untold, news].slice(-MOST_UNTOLD);
  if (!hudWindow) return;

  const rested = Date.now() - lastAutoShowTime >= AUTO_SHOW_COOLDOWN_MS;
  if (!userDismissed && !isVoiceHudVisible() && AUTO_SHOW_TYPES.has(content.type) && rested) {
    hudWindow.showInactive();
    lastAutoShowTime = Date.now();
  }
  if (!untold) push(hudWindow, 'voice-hud:content', news);
}

/** Fits the window to its content; the width stays what the user made it. */
function resizeVoiceHud(contentHeight: number): void {
  if (!hudWindow || !Number.isFinite(contentHeight)) return;
  const [width = HUD_DEFAULT_WIDTH] = hudWindow.getSize();
  hudWindow.setSize(width, Math.round(Math.min(Math.max(contentHeight, HUD_MIN_HEIGHT), HUD_MAX_HEIGHT)));
}

function collapseVoiceHud(): void {
  resizeVoiceHud(HUD_COMPACT_HEIGHT);
}

export function hideVoiceHud(): void {
  userDismissed = true;
  if (!hudWindow) return;
  push(hudWindow, 'voice-hud:hide', undefined);
  clearTimeout(pendingHide);
  pendingHide = setTimeout(() => hudWindow?.hide(), HIDE_DELAY_MS);
}

export function closeVoiceHud(): void {
  hudWindow?.close();
  hudWindow = undefined;
}

export function toggleVoiceHud(localhostUrl: string): void {
  if (!isVoiceHudVisible()) {
    showVoiceHud(localhostUrl, true);
    return;
  }
  userDismissed = true;
  clearTimeout(pendingHide);
  hudWindow?.hide();
}

function createHudWindow(localhostUrl: string, showWhenReady: boolean): void {
  const { width } = screen.getPrimaryDisplay().workAreaSize;
  const window = createFloatingWindow({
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
  hudWindow = window;
  keepOverEverything(window);
  window.once('ready-to-show', () => {
    if (showWhenReady && !userDismissed) window.showInactive();
  });
  window.once('closed', () => {
    if (hudWindow !== window) return;
    clearTimeout(pendingHide);
    hudWindow = undefined;
    untold = [];
  });
  window.loadURL(`${localhostUrl}/voice-hud`).catch(() => {}); // Closing it ends the load.
}
