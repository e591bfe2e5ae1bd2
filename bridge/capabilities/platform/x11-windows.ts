/*
 * Lists and rearranges windows on an X11 desktop and takes pictures of the screen, all over the
 * one shared connection. Each listing or change first finds out whether a window manager is
 * running. If so, its own window list is used, and minimizing and focusing are requested from it
 * by messages; if not, the code works on the root's children directly. Regions include the frame
 * drawn around a window, so sizes are converted between the inner window and its frame in both
 * directions.
 */
import type { Area, DesktopWindow, WindowSystem } from './desktop-types';
import type { RawImage } from './image-tools';
import { atomOf, connectX11, numbersOf, propertyOf, screenArea, type X11 } from './x11-connection';

const VIEWABLE = 2;
const ICONIC = 3;
const ALL_WORKSPACES = 0xffffffff;
const ABOVE = 0;
/** Tells a window manager that a person's tool asks, which it obeys. */
const PAGER = 2;

export const x11Windows: WindowSystem = {
  async list() {
    const x = await connectX11();
    const managed = await managedWindows(x);
    // `??` rather than `||` or a length check: a manager with no windows gives an empty list,
    // which must stay empty. Only a missing manager leads to the root's children.
    const windows = managed ?? (await x.ask<{ children: number[] }>('QueryTree', x.root)).children;
    const [workspace] = await numbersOf(x, x.root, '_NET_CURRENT_DESKTOP');
    const [active] = managed ? await numbersOf(x, x.root, '_NET_ACTIVE_WINDOW') : [await focusOf(x)];
    const found = await Promise.all(
      // One that has just been closed is no window any more.
      windows.map((id) => describe(x, id, active, Boolean(managed), workspace).catch(() => undefined)),
    );
    return found.filter((window) => window !== undefined);
  },

  async change({ id }, { x: left, y: top, width, height, minimized, focus }) {
    const x = await connectX11();
    const managed = await managedWindows(x);
    const frame = await frameOf(x, id);
    // Callers give the outer size, but X sets the inner one: 800 wide with borders of 1 and 1
    // becomes 798. An undefined length stays undefined, and a frame larger than the size leaves 1.
    const inside = (length: number | undefined, border: number) => length && Math.max(1, length - border);
    const place = {
      x: left,
      y: top,
      width: inside(width, frame.left + frame.right),
      height: inside(height, frame.top + frame.bottom),
    };
    // Only what was given is sent, so the rest stays as it is. The test is for undefined because 0
    // is a valid place.
    const given = Object.entries(place).flatMap(([key, at]) =>
      at === undefined ? [] : [[key, Math.round(at)] as const],
    );
    if (given.length > 0) await x.ask('ConfigureWindow', id, Object.fromEntries(given));
    if (minimized && !managed) {
      throw new Error("This desktop has no window manager, so windows can't be minimized.");
    }
    if (minimized) await tell(x, id, 'WM_CHANGE_STATE', [ICONIC]);
    // Strictly false: undefined means that the state isn't to be touched. Mapping is how X brings
    // a minimized window back.
    if (minimized === false) await x.ask('MapWindow', id);
    if (!focus) return;
    if (managed) {
      await tell(x, id, '_NET_ACTIVE_WINDOW', [PAGER, 0, 0]);
    } else {
      // With no manager to do it, the window is raised here; focus alone wouldn't change the
      // stacking.
      await x.ask('ConfigureWindow', id, { stackMode: ABOVE });
      await x.ask('SetInputFocus', id, 1);
    }
  },
};

/** The windows that the window manager knows, if there is one. */
async function managedWindows(x: X11): Promise<number[] | undefined> {
  const [manager] = await numbersOf(x, x.root, '_NET_SUPPORTING_WM_CHECK');
  // Undefined means no manager, an empty array a manager without windows. Callers rely on the
  // difference.
  return manager === undefined ? undefined : numbersOf(x, x.root, '_NET_CLIENT_LIST');
}

/** What the window manager draws around a window. */
async function frameOf(x: X11, window: number) {
  const [left = 0, right = 0, top = 0, bottom = 0] = await numbersOf(x, window, '_NET_FRAME_EXTENTS');
  return { left, right, top, bottom };
}

const focusOf = async (x: X11) => (await x.ask<{ focus: number }>('GetInputFocus')).focus;

/**
 * The message goes to the root window, where the manager listens; `wid` only names the window it
 * is about.
 */
const tell = async (x: X11, window: number, message: string, data: number[]) =>
  x.ask('SendEvent', x.root, 0, REDIRECT, {
    name: 'ClientMessage',
    format: 32,
    wid: window,
    message_type: await atomOf(x, message),
    data,
  });
/** Who may rearrange windows hears what is sent to all of them. */
const REDIRECT = 0x180000;

async function describe(
  x: X11,
  id: number,
  active: number | undefined,
  managed: boolean,
  workspace: number | undefined,
): Promise<DesktopWindow | undefined> {
  // If one of these requests fails, the whole description rejects, and `list` drops that window.
  const [named, plain, className, frame, states, [place]] = await Promise.all([
    propertyOf(x, id, '_NET_WM_NAME'),
    propertyOf(x, id, 'WM_NAME'),
    propertyOf(x, id, 'WM_CLASS'),
    frameOf(x, id),
    numbersOf(x, id, '_NET_WM_STATE'),
    numbersOf(x, id, '_NET_WM_DESKTOP'),
  ]);
  const title = named.toString('utf8') || plain.toString('latin1');
  if (!title) return undefined;
  const { mapState } = await x.ask<{ mapState: number }>('GetWindowAttributes', id);
  // The root's children include windows that were never shown, so without a manager only visible
  // ones count. With one, unmapped windows stay in the list and are marked hidden.
  if (!managed && mapState !== VIEWABLE) return undefined;
  const { width, height } = await x.ask<Area>('GetGeometry', id);
  // `GetGeometry` places a window relative to its parent, which may be the manager's frame, so the
  // inner corner is translated to the root instead.
  const { destX, destY } = await x.ask<{ destX: number; destY: number }>(
    'TranslateCoordinates',
    id,
    x.root,
    0,
    0,
  );
  // An inner corner at 101, 130 with a frame of 1 left, 1 right, 30 top and 1 bottom gives 100,
  // 100, and 800 by 600 grows to 802 by 631.
  const region = {
    x: destX - frame.left,
    y: destY - frame.top,
    width: width + frame.left + frame.right,
    height: height + frame.top + frame.bottom,
  };
  // `WM_CLASS` holds two strings, each ended by a zero byte: the instance, then the class. The
  // second is taken.
  const owner = className.toString('latin1').split('\0')[1] ?? '';
  const elsewhere = place !== undefined && place !== ALL_WORKSPACES && place !== workspace;
  const minimized = states.includes(await atomOf(x, '_NET_WM_STATE_HIDDEN'));
  const hidden = elsewhere || minimized || mapState !== VIEWABLE;
  return { id, owner, title, region, active: id === active, hidden };
}

/** What the area shows, as far as it lies on the screen. */
export async function x11Picture(area?: Area): Promise<RawImage> {
  const x = await connectX11();
  const screen = await screenArea(x);
  const wanted = area ?? screen;
  // X refuses an area that reaches beyond the screen, so it is clipped. From x -50 with width 200,
  // left becomes 0 and width 150; the picture is then smaller than asked for.
  const left = Math.max(0, Math.round(wanted.x));
  const top = Math.max(0, Math.round(wanted.y));
  const width = Math.min(screen.width, Math.round(wanted.x + wanted.width)) - left;
  const height = Math.min(screen.height, Math.round(wanted.y + wanted.height)) - top;
  // Not a number, too, when a number was asked for and none given.
  if (!(width > 0 && height > 0)) throw new Error('That area lies outside the screen.');
  const { data } = await x.ask<{ data: Buffer }>(
    'GetImage',
    WHOLE_PIXELS,
    x.root,
    left,
    top,
    width,
    height,
    0xffffffff,
  );
  // Four bytes per pixel are expected; a 16-bit screen sends two and is refused here rather than
  // misread.
  if (data.length < width * height * 4) throw new Error('This screen shows too few colours to be pictured.');
  return { data: data.subarray(0, width * height * 4), width, height };
}
const WHOLE_PIXELS = 2;
