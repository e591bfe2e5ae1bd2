import type { ScreenContext } from '@/common/channels/desktop';
import { messageOf } from '@/common/text/error-message.pure';
import type { NativeImage } from '@/desktop/runtime';
import { ttlCache } from '@/system/ttl-cache';
import { windowSystem } from './platform/desktop-automation';
import type { Area } from './platform/desktop-types';
import { captureArea, displaysInOrder } from './platform/display-shots';
import { readPicture, resizePng } from './platform/image-tools';
import { isPeekabooAvailable, peekabooActiveWindow, peekabooSee } from './platform/macos-desktop';
import { assertScreenRecordingAllowed } from './platform/screen-permission';
import { titleOfWindow } from './platform/window-list.pure';

const THUMBNAIL_WIDTH = 240;
const THUMBNAIL_LIFETIME_MS = 5_000;

const thumbnails = ttlCache(THUMBNAIL_LIFETIME_MS, async (index: number) => {
  assertScreenRecordingAllowed();
  const display = displaysInOrder()[index];
  if (!display) throw new Error(`There is no display ${index}.`);
  return base64(resizePng(await captureArea(display.area), THUMBNAIL_WIDTH));
});

/** A small picture of a display, by its place in the order. */
export const displayThumbnail = (index: number): Promise<string> => thumbnails.get(index);

export async function primaryDisplayPicture(): Promise<string> {
  assertScreenRecordingAllowed();
  const [primary] = displaysInOrder();
  if (!primary) throw new Error('This computer has no display.');
  return base64(await captureArea(primary.area));
}

const base64 = (png: Buffer) => png.toString('base64');

/** What the user looks at, as well as this system can tell. Never fails. */
export async function screenContext(): Promise<ScreenContext> {
  const { platform } = process;
  const nothing = { platform, activeWindow: null, screenshot: null, elements: [], elementCount: 0 };
  try {
    assertScreenRecordingAllowed();
    if (await isPeekabooAvailable()) {
      const seen = await Promise.all([peekabooActiveWindow(), peekabooSee()]).catch((error) => {
        console.warn('[Context] peekaboo could not see the screen:', error);
      });
      if (seen) {
        const [activeWindow, { png, elements }] = seen;
        const screenshot = base64(png);
        return {
          platform,
          method: 'peekaboo',
          activeWindow,
          screenshot,
          elements,
          elementCount: elements.length,
        };
      }
    }
    const active = (await (await windowSystem()).list()).find((window) => window.active);
    const title = active ? titleOfWindow(active) : '';
    const activeWindow = active ? { title, app: active.owner || title } : null;
    return { ...nothing, method: 'fallback', activeWindow, screenshot: await primaryDisplayPicture() };
  } catch (error) {
    return { ...nothing, method: 'none', error: messageOf(error) };
  }
}

export interface DisplayCapture {
  /** Where the display lies for windows. */
  area: Area;
  /** Nothing when it could not be taken. */
  picture: NativeImage | undefined;
  /** Pixels of the picture in one unit of the area. */
  scale: number;
}

/** A picture of every display, in their order. */
export async function captureAllDisplays(): Promise<DisplayCapture[]> {
  assertScreenRecordingAllowed();
  const captures: DisplayCapture[] = [];
  for (const { id, area } of displaysInOrder()) {
    const picture = await captureArea(area)
      .then(readPicture)
      .catch((error) => {
        console.warn(`[Context] Display ${id} could not be captured:`, error);
        return undefined;
      });
    captures.push({ area, picture, scale: picture ? picture.getSize().width / area.width : 1 });
  }
  return captures;
}
