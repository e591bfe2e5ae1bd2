/*
 * Stands in for the parts of Electron that reach beyond the app's windows: shortcuts, clipboard,
 * opening things in other programs, notices, theme, permissions, power, network and screen
 * capture. Much of it is kept in this module's own memory, so a registered shortcut, copied text
 * or a shown notice lives as long as the process and never reaches the desktop. What does reach
 * out does so by starting the system's opener, by reading the power supply files and network
 * interfaces, or by sending to the app's own pages. Records such as `opened` and
 * `Notification.shown` let whoever drives the app see what it did.
 */
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import { dirname, join } from 'node:path';
import type {
  Clipboard,
  GlobalShortcut,
  Net,
  NotificationConstructorOptions,
  PowerMonitor,
  Shell,
} from 'electron';
import { dialogControl } from './dialogs';
import { NativeImage } from './native-image';
import { requireReady, runtime } from './runtime';
import { screen } from './screen';
import { BrowserWindow } from './windows';

/**
 * One callback for each accelerator, compared as the exact string; another spelling of the same
 * keys is another entry.
 */
const shortcuts = new Map<string, () => void>();

export const globalShortcut = {
  register(accelerator, callback) {
    requireReady('globalShortcut cannot be used before the app is ready');
    // The first registration wins: a second one gets false and the earlier callback stays.
    if (shortcuts.has(accelerator)) return false;
    shortcuts.set(accelerator, callback);
    return true;
  },
  registerAll(accelerators, callback) {
    // Results are dropped here, so an accelerator already taken keeps its old callback while the
    // others are still registered.
    for (const accelerator of accelerators) globalShortcut.register(accelerator, callback);
  },
  isRegistered: (accelerator) => shortcuts.has(accelerator),
  unregister: (accelerator) => void shortcuts.delete(accelerator),
  unregisterAll: () => shortcuts.clear(),
} satisfies Pick<
  GlobalShortcut,
  'register' | 'registerAll' | 'isRegistered' | 'unregister' | 'unregisterAll'
>;

/** For tests: presses a system-wide shortcut. */
export function pressShortcut(accelerator: string): void {
  const callback = shortcuts.get(accelerator);
  if (!callback)
    throw new Error(`Nothing listens to ${accelerator}. Registered: ${[...shortcuts.keys()].join(', ')}.`);
  callback();
}

/** Data on the clipboard, in one or more formats. */
export class ClipboardItem {
  readonly #data: Record<string, string | Blob | Promise<string | Blob>>;
  constructor(data: Record<string, string | Blob | Promise<string | Blob>>) {
    this.#data = data;
  }
  get types(): string[] {
    return Object.keys(this.#data);
  }
  async getType(type: string): Promise<Blob> {
    // Awaiting covers plain values and promises alike, and a format that isn't there gives
    // undefined, which becomes the error below.
    const value = await this.#data[type];
    if (value === undefined) throw new Error(`The clipboard holds no ${type}.`);
    // A string is wrapped in a Blob of the requested type; a Blob is handed out as it is, whatever
    // type it carries itself.
    return typeof value === 'string' ? new Blob([value], { type }) : value;
  }
}

/**
 * Replaced as a whole by each write or clear and never changed in place here, so an array that
 * `read` gave out earlier keeps its items.
 */
let copied: ClipboardItem[] = [];

/** A clipboard of the app's own: tests run side by side, and none may take another's text. */
const store: Pick<Clipboard, 'readText' | 'writeText' | 'has' | 'clear'> = {
  async readText() {
    // The first item that offers plain text is used, even if later ones offer it too.
    const item = copied.find(({ types }) => types.includes('text/plain'));
    return item ? (await item.getType('text/plain')).text() : '';
  },
  writeText: async (text) => {
    copied = [new ClipboardItem({ 'text/plain': text })];
  },
  has: async (type) => copied.some(({ types }) => types.includes(type)),
  clear: () => {
    copied = [];
  },
};
export const clipboard = {
  ...store,
  read: async () => copied,
  write: async (items: ClipboardItem[]) => {
    copied = items;
  },
};

/** Something handed to another program of the desktop. */
export interface Opened {
  how: 'external' | 'path' | 'folder';
  target: string;
}
export const opened: Opened[] = [];
const OPENERS: Record<string, string> = { darwin: 'open', win32: 'explorer.exe' };

/** Gives something to the program that the system opens it with; a test is only told. Answers whether there was one. */
function hand(how: Opened['how'], target: string): Promise<boolean> {
  // Noted before anything is tried, so the list also holds what could not be opened.
  opened.push({ how, target });
  const tell = () => console.log(`[desktop] To open in another program: ${target}`);
  if (runtime.headless) {
    tell();
    // Thrown before there is a promise: `openPath` turns it into its answer, `openExternal`
    // rejects, and `showItemInFolder` throws at its caller.
    if (!dialogControl.attended) throw new Error('This computer has no display to open it on.');
    return Promise.resolve(true);
  }
  const program = OPENERS[process.platform] ?? 'xdg-open';
  // For a folder the opener gets the directory around the target: /home/a/b.txt opens /home/a.
  const place = how === 'folder' ? dirname(target) : target;
  // Detached and then unreferenced, so that the app can end while the opener still runs.
  const opener = spawn(program, [place], { stdio: 'ignore', detached: true });
  opener.unref();
  return new Promise((done) => {
    const end = (isOpened: boolean) => {
      if (!isOpened) tell();
      done(isOpened);
    };
    // Comes when the program can't be started, for instance because it isn't installed. Without a
    // listener, Node would throw the event as an uncaught error.
    opener.once('error', () => end(false));
    // Windows answers 1 for what went well.
    opener.once('exit', (code) => end(!code || process.platform === 'win32'));
  });
}

export const shell = {
  // Nobody waits for what becomes of an address.
  openExternal: async (url) => void hand('external', url),
  openPath: async (path) => {
    if (!existsSync(path)) return 'Failed to open path';
    try {
      // An empty string means success, as in Electron; any other text is the reason for the
      // failure.
      return (await hand('path', path)) ? '' : 'Failed to open path';
    } catch (error) {
      return (error as Error).message;
    }
  },
  showItemInFolder: (path) => void hand('folder', path),
  beep: () => {},
} satisfies Pick<Shell, 'openExternal' | 'openPath' | 'showItemInFolder' | 'beep'>;

/** A system notice, remembered for whoever drives the app. Nobody else would ever see it. */
export class Notification extends EventEmitter {
  static readonly shown: Notification[] = [];
  static isSupported = () => dialogControl.attended;
  readonly title: string;
  readonly body: string;

  constructor(options: NotificationConstructorOptions = {}) {
    super();
    this.title = options.title ?? '';
    this.body = options.body ?? '';
  }
  show(): void {
    // Added before the event, so a listener already finds the notice in the list. Closing doesn't
    // take it out again.
    Notification.shown.push(this);
    this.emit('show', {});
  }
  close(): void {
    this.emit('close', {});
  }
}

class Theme extends EventEmitter {
  #source: 'system' | 'light' | 'dark' = 'system';
  get themeSource() {
    return this.#source;
  }
  set themeSource(source) {
    // Setting the same source again neither reaches the pages nor emits `updated`.
    if (source === this.#source) return;
    this.#source = source;
    const value = source === 'system' ? '' : source;
    for (const { webContents } of BrowserWindow.getAllWindows()) {
      const features = [{ name: 'prefers-color-scheme', value }];
      // A page still being prepared gets this once its target resolves. Nobody waits for it, so
      // `updated` is emitted before the pages have changed.
      void webContents.target.then(({ session }) => session.send('Emulation.setEmulatedMedia', { features }));
    }
    this.emit('updated');
  }
  get shouldUseDarkColors() {
    // With `system` this is false, whatever the desktop itself uses.
    return this.#source === 'dark';
  }
  readonly shouldUseHighContrastColors = false;
  readonly shouldUseInvertedColorScheme = false;
}
export const nativeTheme = new Theme();

/** What the person has allowed the app. Only macOS keeps account of it, and it begins with nothing. */
const allowed = new Set(process.platform === 'darwin' ? [] : ['microphone', 'camera', 'screen']);
const permissions = {
  getMediaAccessStatus: (type: string) => (allowed.has(type) ? 'granted' : 'not-determined'),
  // `add` returns the set, which is truthy, so asking grants the type, and later status calls say
  // `granted`.
  askForMediaAccess: async (type: string) => Boolean(allowed.add(type)),
  // The system itself asks for what the terminal's programs see and press.
  isTrustedAccessibilityClient: () => true,
};
const { getMediaAccessStatus } = permissions;
/**
 * The cast only satisfies the compiler. On Linux the lookup gives undefined, which `Object.assign`
 * skips, leaving a bare emitter.
 */
const offered = { darwin: permissions, win32: { getMediaAccessStatus } }[process.platform as 'darwin'];
/** Some systems lack some of it, and a call fails there. */
export const systemPreferences = Object.assign(new EventEmitter(), offered);

/** A browser doesn't tell when the user last touched anything outside it. */
export const powerMonitor = Object.assign(new EventEmitter(), {
  getSystemIdleTime: () => 0,
  getSystemIdleState: () => 'unknown',
  isOnBatteryPower: () => {
    const folder = '/sys/class/power_supply';
    // Where the folder doesn't exist, as on macOS and Windows, the list is empty and the answer is
    // false.
    const batteries = existsSync(folder) ? readdirSync(folder) : [];
    return batteries.some((name) => {
      const file = join(folder, name, 'status');
      // One discharging battery is enough. The file's text ends in a newline, hence the trim.
      return existsSync(file) && readFileSync(file, 'utf8').trim() === 'Discharging';
    });
  },
} satisfies Pick<PowerMonitor, 'getSystemIdleTime' | 'getSystemIdleState' | 'isOnBatteryPower'>);

/**
 * One address beyond loopback counts as online, so a local network without internet does too.
 */
export const isOnline: Net['isOnline'] = () =>
  Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal));

interface SourceOptions {
  types: ('screen' | 'window')[];
  thumbnailSize?: { width: number; height: number };
}

/**
 * The cast keeps the wider type, which a plain null would lose.
 */
const NO_ICON = null as NativeImage | null;

/** Pictures of the app's own windows; a browser sees no others. */
export const desktopCapturer = {
  async getSources({ types, thumbnailSize = { width: 150, height: 150 } }: SourceOptions) {
    const visible = BrowserWindow.getAllWindows().filter((window) => window.isVisible());
    const picture = async (window: BrowserWindow | undefined) =>
      window ? fitted(await window.capturePage(), thumbnailSize) : NativeImage.createEmpty();
    const screens = types.includes('screen')
      ? screen.getAllDisplays().map(async ({ id }, index) => ({
          id: `screen:${id}:0`,
          name: `Screen ${index + 1}`,
          display_id: String(id),
          appIcon: NO_ICON,
          thumbnail: await picture(visible[0]),
        }))
      : [];
    const windows = types.includes('window')
      ? visible.map(async (window) => ({
          id: `window:${window.id}:0`,
          name: window.getTitle(),
          display_id: '',
          appIcon: NO_ICON,
          thumbnail: await picture(window),
        }))
      : [];
    // Screens come before windows, and a single failed capture rejects the whole call.
    return Promise.all([...screens, ...windows]);
  },
};

function fitted(image: NativeImage, box: { width: number; height: number }): NativeImage {
  if (box.width === 0 || box.height === 0) return NativeImage.createEmpty();
  const { width, height } = image.getSize();
  // The smaller ratio keeps the proportions and the 1 prevents enlarging. 800 by 600 in a box of
  // 150 by 150 gives min(0.1875, 0.25, 1) = 0.1875, so 150 by 112.5; 100 by 80 gives 1 and the
  // image comes back untouched.
  const scale = Math.min(box.width / width, box.height / height, 1);
  return scale === 1 ? image : image.resize({ width: width * scale, height: height * scale });
}
