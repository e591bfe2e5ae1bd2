import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { onPlatform } from '@/test/on-platform';
import { readApps } from './applications';
import { displayOfWindow, orderDisplays, screenLabel } from './display-order.pure';
import { resolveKeys } from './key-names.pure';
import { readMenuEntry } from './linux-menu';
import { missingPermission } from './platform/macos-desktop';
import { complaintOf } from './platform/powershell';
import { findUIAElementByRef, flattenUIATree, type UiaTreeNode } from './platform/uia-tree.pure';
import { listedWindows, readWindowRows } from './platform/window-list.pure';
import { windowContext } from './window-context';
import { findWindow } from './window-search';

// Vitest lifts these calls above the imports, so the modules under test load with empty objects
// here instead of the real runtime and services.
vi.mock('@/desktop/runtime', () => ({}));
vi.mock('./platform/desktop-services', () => ({}));

test('a window belongs to the display that holds its middle, the primary one being the first', () => {
  const area = (x: number) => ({ x, y: 0, width: 100, height: 100 });
  // Display 1 starts at x 0, display 2 at -100 and display 3 at 100. They are handed over as 3, 1,
  // 2 so that the order can't come out right by chance.
  const displays = [3, 1, 2].map((id) => ({ id, bounds: area([0, -100, 100][id - 1]!) }));
  const ordered = orderDisplays(displays, 1);
  expect(ordered.map(({ id }) => id)).toEqual([1, 2, 3]);
  const areas = ordered.map(({ bounds }) => bounds);
  const labelAt = (x: number) =>
    screenLabel(displayOfWindow({ x: x - 10, y: 0, width: 20, height: 20 }, areas));
  // Each number is the middle of a window 20 wide. 100 is the first point of display 3, since a
  // right edge belongs to the next display, and 999 lies on none and falls back to index 0.
  expect([50, -1, 100, 999].map(labelAt)).toEqual(['Main Display', 'Display 2', 'Display 3', 'Main Display']);
});

test('keys are known by several names, and an unknown one is refused', () => {
  expect(resolveKeys(['Cmd', 'CTRL', 'Enter', 'A', 'ß', ' ', 'F12'])).toEqual(
    'super control return a ß space f12'.split(' '),
  );
  for (const keys of ['ctrl+c', [], undefined]) expect(() => resolveKeys(keys)).toThrow('non-empty array');
  // "constructor" is refused too, though a plain object used as a table would find it on its
  // prototype.
  for (const key of ['constructor', 'page_up', '']) expect(() => resolveKeys([key])).toThrow('Unknown key');
});

test('finds a window by a part of its title or an expression, which may not hold up the app', () => {
  const row = (title: string, owner: string) => ({ id: 1, title, owner, w: 90, h: 90 });
  // Against "^(a+)+$" this title makes a backtracking matcher try about 2^59 ways to split the
  // letters before it gives up at the "!".
  const slow = `${'a'.repeat(60)}!`;
  const rows = [
    row('Inbox', 'Mail'),
    row('', ''),
    row('x', 'Electron'),
    row('a(b', 'Code'),
    row(slow, 'Web'),
  ];
  const windows = listedWindows(readWindowRows(JSON.stringify(rows)), 'darwin');
  const find = (text: string) => findWindow(windows, text).title;
  // "mail" matches the owner, not the title. "A(B" is no valid expression, so it can be found only
  // as plain text.
  expect(['mail', '^in.ox$', 'A(B'].map(find)).toEqual(['Inbox', 'Inbox', 'a(b']);
  expect(() => find('^(a+)+$')).toThrow('No window found matching title: "^(a+)+$"');
  // PowerShell prints a lone row as it is.
  const lone = readWindowRows(JSON.stringify(row('Settings', 'SystemSettings')));
  // The lone object still becomes one row, but on Windows that row is not listed as a window.
  // Empty output gives no rows instead of a parse error.
  expect([lone.length, listedWindows(lone, 'win32').length, readWindowRows('').length]).toEqual([1, 0, 0]);
});

test('elements without size are passed over, those inside them are not', () => {
  const node = (ref: string, width: number, children?: UiaTreeNode[]): UiaTreeNode => {
    return { ref, name: ref, controlType: 'pane', bounds: { x: 10, y: 0, width, height: 4 }, children };
  };
  const tree = node('w0', 50, [node('w1', 0, [node('w2', 5)])]);
  expect(flattenUIATree(tree).map(({ ref }) => ref)).toEqual(['w0', 'w2']);
  const seen = flattenUIATree(tree);
  // The answer is the middle of the element, rounded: 10 + 5 / 2 is 12.5 and becomes 13. "w1"
  // exists but has no width, and "w9" doesn't exist.
  expect(['w2', 'w1', 'w9'].map((ref) => findUIAElementByRef(tree, ref, seen))).toEqual([
    { x: 13, y: 2 },
    undefined,
    undefined,
  ]);

  // Another element may have that number by now, and one that was never seen was never meant.
  const changed = node('w0', 50, [{ ...node('w2', 5), name: 'Delete everything' }]);
  // Ref, type and bounds are the same as before, so the name alone has to give the change away.
  expect(findUIAElementByRef(changed, 'w2', seen)).toBeUndefined();
  expect(findUIAElementByRef(tree, 'w2', [])).toBeUndefined();
});

test('lists applications as a person knows them', () => {
  const app = (name: string, bundleId = name) => ({ name, bundleId, pid: 1, path: '' });
  const running = [
    app('Zed'),
    app('Mail'),
    app('Mail 2', 'Mail'),
    app('Zed Helper'),
    app('No id', ''),
    app('Safari', 'com.apple.Safari'),
    app('Safari Web', 'com.apple.Safari.WebApp'),
  ];
  // "Mail 2" shares its id with "Mail", "Safari Web" has an id that continues Safari's, and the
  // helper and the entry without an id go as well. What is left is sorted by name.
  expect(readApps(JSON.stringify(running)).map(({ name }) => name)).toEqual(['Mail', 'Safari', 'Zed']);
  const entry =
    '[Desktop Entry]\nName=Edit\nName[de]=Text\nExec="/opt/my editor" %F\n[Desktop Action new]\nName=New';
  expect(readMenuEntry(entry)).toMatchObject({ name: 'Edit', program: '/opt/my editor' });
  // The program has to be found behind "env" and its assignment, whose value looks like a path
  // itself.
  const withEnvironment = entry.replace('Exec=', 'Exec=env HINT=/a/b.desktop ');
  expect(readMenuEntry(withEnvironment)).toMatchObject({ program: '/opt/my editor' });
  // A text pattern replaces its first match only, so the new line lands right below the "[Desktop
  // Entry]" heading and not in the action's group.
  expect(readMenuEntry(entry.replace('\n', '\nNoDisplay=true\n'))).toBeUndefined();
});

test('an application whose name looks like an option of the script runner adds no script', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'osascript-'));
  // Put in front of the old PATH, the folder wins over a real osascript, while the shell's own
  // tools are still found.
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`);
  try {
    const runner = join(folder, 'osascript');
    // It writes each argument followed by "|" to a file beside itself, so the borders between
    // arguments can be checked.
    await writeFile(runner, '#!/bin/sh\nprintf "%s|" "$@" > "$0.args"\n');
    await chmod(runner, 0o755);
    const name = '-eproperty p : do shell script "id"';
    await onPlatform('darwin', () => windowContext.quitApp({ name }));
    // The name must arrive whole and after "--", as data for the script. Ahead of that mark,
    // osascript would read its "-e" as the start of another script line.
    expect(await readFile(`${runner}.args`, 'utf8')).toMatch(new RegExp(`^-e[|][^|]+[|]--[|]${name}[|]$`));
  } finally {
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true });
  }
});

test('tells what a tool complains of', () => {
  const thrown =
    'The system cannot find\r\nthe file.\r\nIn Zeile:1 Zeichen:1\r\n+ Start-Process\r\n+ ~~~~\r\n';
  // Breaks inside the message become spaces, and the text ends before the position lines, here in
  // German, so the cut can't rest on English words.
  expect(complaintOf(thrown)).toBe('The system cannot find the file.');
  const said = ['No SCREEN capture access', 'accessibility denied', 'broken'];
  expect(said.map(missingPermission)).toEqual(['Screen Recording', 'Accessibility', undefined]);
});
