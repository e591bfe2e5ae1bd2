type Done = { success: true } | { success: false; error: string };

export interface BrowserProfile {
  directory: string;
  name: string | null;
  email: string | null;
  shortcutName: string | null;
}

/** An extension of the owner's browser that has shown the token of this start. */
export interface BrowserExtension {
  id: string;
  version: string;
}

export interface ExtensionStatus {
  /** Whether an extension could connect at all. */
  listening: boolean;
  connected?: BrowserExtension;
  /** It wants to connect, and its owner hasn't let it in. */
  waiting?: BrowserExtension;
}

/** Pictures in this family of answers are bare base64 PNG, without `data:` in front. */
export interface WindowThumbnail {
  title: string;
  region: { x: number; y: number; width: number; height: number };
  thumbnail: string | null;
  screenIndex: number;
  screenLabel: string;
}

export interface RunningApp {
  name: string;
  bundleId: string;
  pid: number;
  icon: string | null;
}

export interface BrowserTabInfo {
  title: string;
  url: string;
  browser: string;
  browserIcon?: string;
  favIconUrl?: string;
  thumbnail?: string;
}

/** A program that can be launched: an application, or a command-line tool. */
export interface ExecutableEntry {
  kind: 'app' | 'cli';
  name: string;
  path: string;
  description: string;
  icon?: string;
  cliCommands: string[];
  isWebShellApp: boolean;
}

interface ScreenInfo {
  id: number;
  label: string;
  width: number;
  height: number;
  primary: boolean;
}

export interface ScreenContext {
  platform: string;
  method: 'peekaboo' | 'fallback' | 'none';
  activeWindow: { title: string; app: string } | null;
  screenshot: string | null;
  elements: unknown[];
  elementCount: number;
  error?: string;
}

export interface VoiceSystemInfo {
  platform: string;
  arch: string;
  release: string;
  hostname: string;
  uptime_hours: number;
  cpu: string;
  memory_total_gb: number;
  memory_free_gb: number;
  memory_used_percent: number;
}

interface CaptureSource {
  id: string;
  name: string;
  thumbnail: string;
  appIcon: string | null;
  display_id: string;
}

interface PermissionState {
  status: string;
  granted: boolean;
}

export interface SystemPermissions {
  platform: string;
  microphone: PermissionState;
  camera: PermissionState;
  screen: PermissionState;
  accessibility: { trusted: boolean };
}

export interface PermissionRequestResults {
  microphone: { granted: boolean; error: string | null };
  camera: { granted: boolean; error: string | null };
  screen: { granted: boolean; error: string | null; requiresManualSetup: boolean };
  accessibility: { trusted: boolean; error: string | null; requiresManualSetup: boolean };
}

export interface BrowserRequests {
  'browser:listProfiles': (userDataDir: string) => { profiles: BrowserProfile[]; error: string | null };
  'open-chrome-extensions-page': () => Done;
  /** Opens the page of a shop for extensions, in a browser that takes them. */
  'browser:open-extension-shop': (url: string) => Done;
}

export interface ExtensionRequests {
  'browser-extension:getStatus': () => ExtensionStatus;
  /** Lets an extension in, now or when it comes back. */
  'browser-extension:connect': (id: string) => ExtensionStatus;
  'browser-extension:disconnect': () => ExtensionStatus;
}

export interface VoiceDesktopRequests {
  /** Whether the voice agent may do this: what agents call the operation, and what they would pass to it. */
  'voice:permit': (tool: string, params: Record<string, unknown>) => Done;
  /** A file's text or a folder's entries, once the owner has let the voice agent have them. */
  'voice:read-file': (path: string) => { success: true; content: string } | { success: false; error: string };
  'voice:list-folder': (
    path: string,
  ) =>
    | { success: true; entries: { name: string; type: string; size?: number }[] }
    | { success: false; error: string };
  'voice:quit-app': (appName: string) => Done;
  'voice:focus-window': (title: string) => Done;
  'voice:system-info': () => VoiceSystemInfo;
  'voice:clipboard-read': () => string;
  'voice:clipboard-write': (text: string) => Done;
}

export interface PermissionRequests {
  'open-privacy-settings': (section: string) => Done;
  'request-screen-capture-access': () =>
    | { success: true; granted: boolean; status?: string; requiresManualSetup?: boolean; message?: string }
    | { success: false; error: string; granted: false };
  'screen-recording:get-sources': () => CaptureSource[];
  'request-accessibility-access': () =>
    | { success: true; trusted: boolean; requiresManualSetup?: boolean; message?: string }
    | { success: false; error: string; trusted: false };
  'check-system-permissions': () =>
    | { success: true; permissions: SystemPermissions }
    | { success: false; error: string };
  'request-all-permissions': () =>
    | {
        success: true;
        results: PermissionRequestResults;
        allGranted: boolean;
        requiresManualSetup: boolean;
        message: string;
      }
    | { success: false; error: string };
}

export interface ScreenContextRequests {
  'context:list-windows': () => { title: string }[];
  'context:list-windows-with-thumbnails': () => WindowThumbnail[];
  'context:list-applications': () => RunningApp[];
  'context:list-browser-tabs': (options?: { projectId?: string }) => BrowserTabInfo[];
  'context:list-executables': () => ExecutableEntry[];
  'context:get-screen-info': () => ScreenInfo[];
  'context:get-screen-thumbnail': (displayIndex: number) => string | null;
  'context:capture-screenshot-light': () => { screenshot: string; method: string } | null;
  'context:capture-screen-context': () => ScreenContext;
}

export interface DesktopPushes {
  'browser-extension:changed': ExtensionStatus;
  'voice-agent:speak': { message: string };
  'voice-agent:ask': { question: string; context: string };
  'voice-agent:context': { context: string };
}
