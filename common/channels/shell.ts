import type { VoiceHudContent } from '@/common/records/voice-hud-content';

/** The newest release as the update feed describes it. */
interface ReleaseInfo {
  version: string;
  releaseDate?: string;
  releaseName?: string | null;
  releaseNotes?: unknown;
}

/** Replaced whole at every change: a `downloading` state carries no `info`. */
export type UpdateState =
  | { status: 'idle' | 'checking' }
  | { status: 'available' | 'not-available' | 'downloaded'; info: ReleaseInfo }
  | {
      status: 'downloading';
      progress: { percent: number; bytesPerSecond: number; total: number; transferred: number };
    }
  | { status: 'error'; error: string };

/** A sign-in under way in the system browser. Its secret stays in the process. */
export interface DesktopAuthTransaction {
  transactionId: string;
  /** What the user opens in the browser. */
  verificationUri: string;
  expiresAt: string;
  intervalSeconds: number;
  [more: string]: unknown;
}

export interface DesktopAuthPoll {
  /** `approved`, `cancelled`, `expired`; anything else means: not yet. */
  status: string;
  consumeToken?: string;
}

export interface DesktopAuthTokens {
  accessToken: string;
  refreshToken: string;
}

/** `path` is null when the user cancelled. */
export interface PickedPath {
  path: string | null;
  name: string;
}

export interface PickedImage extends PickedPath {
  dataUrl: string | null;
}

export interface ClassifiedPath {
  path: string;
  name: string;
  type: 'directory' | 'file' | 'unknown';
}

/** `dataUrl` is a preview: only of images, and only up to a size. */
export interface AttachmentDescription {
  path: string;
  name: string;
  dataUrl: string | null;
}

export type MediaType = 'microphone' | 'camera';
export type DeckMode = 'deck' | 'peek' | 'notification';
export const DECK_ANCHORS = ['top-left', 'top-center', 'top-right'] as const;
export type DeckAnchor = (typeof DECK_ANCHORS)[number];
export const DECK_SIZES = ['compact', 'left', 'right', 'wide'] as const;
export type DeckSize = (typeof DECK_SIZES)[number];

/** A notification card's content. `href` is a route of the app. */
export interface DeckReveal {
  title: string;
  body: string | null;
  href: string | null;
  /** Whose news it is, where that is known. */
  projectId: string | null;
}

export interface DeckSnapshot {
  mode: DeckMode | 'hidden';
  reveal: DeckReveal | null;
}

export interface DeckLayout {
  anchor: DeckAnchor;
  size: DeckSize;
}

export interface DeckConfig extends DeckLayout {
  enabled: boolean;
  hoverToExpand: boolean;
  launchAtStart: boolean;
  hideWhenIdle: boolean;
}

/** The saved `commandDeck` record. */
export interface DeckSettings extends Partial<DeckLayout> {
  enabled?: boolean;
  [more: string]: unknown;
}

export type ApprovalSurface = 'hud' | 'in-app';
export type VoiceConnectionState = 'connected' | 'speaking' | 'idle';

/** What the voice session heard or said last. */
interface VoiceTranscriptUpdate {
  source: 'user' | 'agent';
  text: string;
  final?: boolean;
}

/** What a page holds that would go with it: text of some kind, or a publish that waits for its turn. */
export type UnsavedKind = 'files' | 'typed' | 'keys' | 'team' | 'workflow' | 'publish';

type Done = { success: true } | { success: false; error: string };
type Accepted = { ok: boolean };

export interface StartRequests {
  /** Answers once everything else here can be asked. */
  'shell:is-up': () => void;
}

export interface MainWindowRequests {
  'window:is-full-screen': () => boolean;
  /** Whether the system tells of a screen reader, or of another such help, that reads this application. */
  'window:is-read-aloud': () => boolean;
  /** What a request to the page server carries as `PAGE_KEY_HEADER`. */
  'window:page-key': () => string;
}

export interface UnsavedRequests {
  /** What would be lost with the page. */
  'window:set-unsaved': (unsaved: readonly UnsavedKind[]) => void;
  /** The answer to "window:leaving": what couldn't be saved. */
  'window:ready-to-leave': (unsaved: readonly UnsavedKind[]) => void;
}

export interface NativeServiceRequests {
  ping: () => string;
  /** Turns light into dark and back for all windows; answers whether it is dark now. */
  'dark-mode:toggle': () => boolean;
  /** Follows the system again. */
  'dark-mode:system': () => void;
  /** Opens an http, https or mailto address in the system browser. */
  'shell:openExternal': (url: string) => Done;
  'shell:openFolder': (path: string) => Done;
  'shell:openTerminalCommand': (folder: string, command: string) => Done;
  'files:get-native-icon': (pathOrFileUrl: string) => string | null;
  // biome-ignore lint/suspicious/noConfusingVoidType: nothing at all when it worked
  'send-notification': (title: string, body: string) => { error: string } | void;
  'request-media-access': (
    type: MediaType,
  ) => { success: true; granted: boolean } | { success: false; error: string; granted: false };
  'get-media-access-status': (
    type: MediaType,
  ) => { success: true; status: string } | { success: false; error: string; status: 'unknown' };
  'notification:play-sound': () => void;
}

export interface DialogRequests {
  'dialog:select-file': () => PickedPath;
  'dialog:select-image': () => PickedImage;
  'dialog:select-images': () => AttachmentDescription[];
  'dialog:select-folder': () => PickedPath;
  'fs:classifyPaths': (paths: string[]) => ClassifiedPath[];
  'show-ai-request-dialog': (
    title: string,
    message: string,
    type: string,
  ) => { action: 'open' | 'dismiss' } | { error: string };
}

export interface UpdaterRequests {
  'updater:getState': () => UpdateState;
  'updater:checkForUpdates': () => unknown;
  'updater:downloadUpdate': () => Done;
  'updater:quitAndInstall': () => void;
}

export interface DesktopAuthRequests {
  'desktop-auth:start': () => DesktopAuthTransaction;
  'desktop-auth:poll': (transactionId: string) => DesktopAuthPoll;
  'desktop-auth:consume': (transactionId: string, consumeToken: string) => DesktopAuthTokens;
  'desktop-auth:cancel': (transactionId: string) => void;
}

export interface DeckRequests {
  'deck:ready': () => DeckSnapshot;
  'deck:resize': (measurement: { mode: DeckMode; height: number }) => Accepted;
  'deck:setMode': (mode: 'deck' | 'peek') => Accepted;
  'deck:hide': () => Accepted;
  'deck:engaged': (hovering?: boolean) => Accepted;
  'deck:toggle': () => Accepted;
  'deck:getConfig': () => DeckConfig;
  'deck:setConfig': (settings: DeckSettings) => DeckSettings;
  'deck:setLayout': (layout: Partial<DeckLayout>) => ({ ok: true } & DeckLayout) | { ok: false };
  /** Opens a route of the app in the main window. */
  'deck:navigate': (path: string) => Accepted;
}

export interface ChatWindowRequests {
  'minimize-chat-window': () => void;
  'set-chat-title': (title: string) => void;
}

export interface VoiceHudRequests {
  /** What the assistant is doing as the page of the bar begins to listen. */
  'voice-hud:ready': () => VoiceConnectionState;
  'voice-hud:set-content': (content: VoiceHudContent) => void;
  'voice-hud:resize': (contentHeight: number) => void;
  'voice-hud:collapse': () => void;
  'voice-hud:dismiss': () => void;
  'voice-hud:open': () => void;
  'voice-hud:set-transcript': (update: VoiceTranscriptUpdate) => void;
  'voice-hud:set-state': (state: VoiceConnectionState) => void;
}

export interface TalkRequests {
  /** Whether the calling page holds the talk with this record: one that it has ended itself, it doesn't. */
  'voice:hold-talk': (talk: string, holds: boolean) => void;
}

export interface ApprovalSurfaceRequests {
  'approval:getSurface': () => ApprovalSurface;
  'approval:setSurface': (surface: ApprovalSurface) => ApprovalSurface;
  'approval:resize': (contentHeight: number) => void;
}

export interface ShellPushes {
  /** A route the main window's page goes to. */
  'shell:navigate': string;
  'window:full-screen-changed': boolean;
  'window:read-aloud-changed': boolean;
  /** The page is to save now what it would save by itself. */
  'window:leaving': undefined;
  'updater:stateChanged': UpdateState;
  'approval:surfaceChanged': ApprovalSurface;
  'deck:state': DeckSnapshot;
  'voice:toggle': undefined;
  'voice-hud:update': VoiceTranscriptUpdate;
  'voice-hud:state': VoiceConnectionState;
  'voice-hud:content': { content: VoiceHudContent; timestamp: string };
  'voice-hud:hide': undefined;
  'voice-hud:show': undefined;
}
