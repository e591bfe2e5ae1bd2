/*
 * Lists and changes the windows of macOS through scripts that `osascript` runs outside this
 * process. One script prints the windows as JSON, which `readWindowRows` takes in; the other gets
 * a listed window and the wanted change as arguments. No handle passes between them, so the second
 * script searches the owner's windows anew by title and place.
 */
import { cliOutput } from './cli-runner';
import type { WindowSystem } from './desktop-types';
import { readWindowRows } from './window-list.pure';

/** The windows of all displays, without the desktop itself and without menus and the like. */
const LIST = `ObjC.import('CoreGraphics');
ObjC.import('AppKit');
const front = $.NSWorkspace.sharedWorkspace.frontmostApplication.processIdentifier;
const all = ObjC.deepUnwrap(ObjC.castRefToObject($.CGWindowListCopyWindowInfo($.kCGWindowListExcludeDesktopElements, 0)));
const rows = all
  .filter(({ kCGWindowLayer, kCGWindowBounds: { Width, Height } }) => kCGWindowLayer === 0 && Width > 50 && Height > 50)
  .map((window) => {
    const owner = window.kCGWindowOwnerName || '';
    const { X, Y, Width, Height } = window.kCGWindowBounds;
    const inFront = window.kCGWindowOwnerPID === front && Boolean(window.kCGWindowIsOnscreen);
    return { id: window.kCGWindowNumber, owner, title: window.kCGWindowName || owner, x: X, y: Y, w: Width, h: Height, inFront };
  });
const active = rows.find(({ inFront }) => inFront);
JSON.stringify(rows.map((row) => ({ ...row, active: row === active })));`;

/** Applications can tell their own title for a window, and several can have the same one. So its place counts, too. */
const CHANGE = `function run([owner, title, left, top, change]) {
  const { x, y, width, height, minimized, focus } = JSON.parse(change);
  const process = Application('System Events').processes.byName(owner);
  const likeness = (window) => {
    try {
      const name = window.name() || '';
      const isThere = String(window.position()) === left + ',' + top;
      return [name.includes(title), name === title, isThere].filter(Boolean).length;
    } catch (error) {
      return 0;
    }
  };
  const [best] = process.windows().map((window) => ({ window, like: likeness(window) })).sort((a, b) => b.like - a.like);
  if (!best || best.like === 0) throw new Error('"' + title + '" can not be changed now. It may be on another desktop.');
  const { window } = best;
  if (minimized !== undefined) window.attributes.byName('AXMinimized').value = minimized;
  if (x !== undefined) window.position = [x, y];
  if (width !== undefined) window.size = [width, height];
  if (focus) {
    process.frontmost = true;
    window.actions.byName('AXRaise').perform();
  }
}`;

/**
 * The `--` ends the options of `osascript`, so a title that begins with a dash still arrives as an
 * argument of `run`.
 */
const script = (text: string, args: string[], timeout: number) =>
  cliOutput('osascript', { args: ['-l', 'JavaScript', '-e', text, '--', ...args], timeout });

export const macWindows: WindowSystem = {
  list: async () => readWindowRows(await script(LIST, [], 10_000)),
  // The `id` goes unused. A window with the same title and place scores 3, one that has moved
  // since it was listed 2, and one known by its place alone 1.
  async change({ owner, title, region }, change) {
    // Compared as text: a region at 100, 50 matches only a window whose position reads "100,50".
    const place = [String(region.x), String(region.y)];
    // JSON leaves out undefined fields, so the script doesn't touch what they stand for.
    await script(CHANGE, [owner, title, ...place, JSON.stringify(change)], 5_000);
  },
};
