import {
  app,
  ClipboardItem,
  clipboard,
  type Display,
  Notification,
  nativeTheme,
  net,
  powerMonitor,
  screen,
  shell,
} from '@/desktop/runtime';
import { serialQueue } from '@/system/serial-queue';
import type { Area } from './desktop-types';

/** What the capabilities use of the desktop around them, so that they themselves run and are tested in plain Node. */

export { showBox } from '@/desktop/boxes';

export type Urgency = 'normal' | 'critical' | 'low';

/** Shows one of the system's own notices; false where it has none. */
export function showNotice(notice: { title: string; body: string; urgency: Urgency }): boolean {
  if (!Notification.isSupported()) return false;
  new Notification(notice).show();
  return true;
}

export const readClipboardText = (): Promise<string> => clipboard.readText();
export const writeClipboardText = (text: string): Promise<void> => clipboard.writeText(text);

const clipboardTurns = serialQueue();

/** Puts a text on the clipboard for as long as something takes, for one at a time. What the owner had copied comes back. */
export const withCopied = <T>(text: string, work: () => Promise<T>): Promise<T> =>
  clipboardTurns('clipboard', async () => {
    const copied = await Promise.all((await clipboard.read()).map(readWhole));
    await clipboard.writeText(text);
    try {
      return await work();
    } finally {
      const kept = copied.filter(({ types }) => types.length > 0);
      if (kept.length > 0) await clipboard.write(kept);
      else clipboard.clear();
    }
  });

/** What an item tells is read only when it is asked for, and by then something else may be copied. */
async function readWhole(item: ClipboardItem): Promise<ClipboardItem> {
  const data: ConstructorParameters<typeof ClipboardItem>[0] = {};
  for (const type of item.types) {
    const value = await item.getType(type).catch(() => undefined);
    if (value !== undefined) data[type] = value;
  }
  return new ClipboardItem(data);
}

/** The data of each copied thing in the first of its image formats, if it has one. */
export async function* copiedImages(): AsyncGenerator<Uint8Array> {
  for (const item of await clipboard.read()) {
    const type = item.types.find((name) => name.startsWith('image/'));
    const data = type && (await item.getType(type).catch(() => undefined));
    if (data instanceof Blob) yield new Uint8Array(await data.arrayBuffer());
  }
}

const IDLE_SECONDS = 60;

export const powerStatus = () => ({
  onBattery: powerMonitor.isOnBatteryPower(),
  idleTime: powerMonitor.getSystemIdleTime(),
  idleState: powerMonitor.getSystemIdleState(IDLE_SECONDS),
});

export const displayFacts = () => ({
  primaryId: screen.getPrimaryDisplay().id,
  displays: screen
    .getAllDisplays()
    .map(({ id, label, bounds, workArea, scaleFactor, rotation, internal, size, workAreaSize }) => ({
      id,
      label,
      bounds,
      workArea,
      scaleFactor,
      rotation,
      internal,
      size,
      workAreaSize,
    })),
  cursorPosition: screen.getCursorScreenPoint(),
});

/** Where a display lies for the pointer. All systems but macOS count real pixels there. */
export function pointerArea({ bounds, scaleFactor }: Pick<Display, 'bounds' | 'scaleFactor'>): Area {
  if (process.platform === 'darwin') return bounds;
  const { x, y } = screen.dipToScreenPoint({ x: bounds.x, y: bounds.y });
  const pixels = (length: number) => Math.round(length * scaleFactor);
  return { x, y, width: pixels(bounds.width), height: pixels(bounds.height) };
}

export const themeFacts = () => ({
  shouldUseDarkColors: nativeTheme.shouldUseDarkColors,
  shouldUseHighContrastColors: nativeTheme.shouldUseHighContrastColors,
  shouldUseInvertedColorScheme: nativeTheme.shouldUseInvertedColorScheme,
  themeSource: nativeTheme.themeSource,
});

export const appFacts = () => ({
  electronVersion: process.versions.electron,
  nodeVersion: process.versions.node,
  chromeVersion: process.versions.chrome,
  appVersion: app.getVersion(),
  appName: app.getName(),
  locale: app.getLocale(),
});

/** Whether the machine has a network connection at all. */
export const isOnline = (): boolean => net.isOnline();

/** Hands an address to the program that the system opens it with. */
export const openUrl = (url: string): Promise<void> => shell.openExternal(url);

/** Opens a file or folder in its program. Answers what the system says when it can't, else an empty text. */
export const openPath = (path: string): Promise<string> => shell.openPath(path);
