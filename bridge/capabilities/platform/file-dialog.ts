import { setTimeout as sleep } from 'node:timers/promises';
import { cliOutput } from './cli-runner';
import type { Area, ScreenPoint } from './desktop-types';
import { powershell } from './powershell';
import { atomOf, connectX11, numbersOf, propertyOf, screenArea, type X11 } from './x11-connection';
import { x11Windows } from './x11-windows';

/** Whether the keyboard belongs to a file dialog now. It is told by its kind: titles are in the owner's language. */
export function isFileDialogInFront(): Promise<boolean> {
  if (process.platform === 'darwin') return onMac();
  return process.platform === 'win32' ? onWindows() : onX11();
}

/** GTK names its file dialogs. What other toolkits open says at least that it is no window of its own. */
async function onX11(): Promise<boolean> {
  const front = (await x11Windows.list()).find(({ active }) => active);
  if (!front) return false;
  const x = await connectX11();
  const role = await roleOf(x, front.id);
  if (role) return FILE_DIALOG.test(role);
  const kinds = await numbersOf(x, front.id, '_NET_WM_WINDOW_TYPE');
  return kinds.includes(await atomOf(x, '_NET_WM_WINDOW_TYPE_DIALOG'));
}

const FILE_DIALOG = /FileChooser|FileDialog/;
const roleOf = async (x: X11, window: number) =>
  (await propertyOf(x, window, 'WM_WINDOW_ROLE')).toString('latin1');

/** How many file dialogs are open on X11. Those that don't say what they are count by their English names. */
export async function x11FileDialogs(): Promise<number> {
  const windows = await x11Windows.list();
  const x = await connectX11();
  const areDialogs = await Promise.all(
    windows.map(
      async ({ id, title }) =>
        /Open File|Save File|Choose|Select/i.test(title) ||
        FILE_DIALOG.test(await roleOf(x, id).catch(() => '')),
    ),
  );
  return areDialogs.filter(Boolean).length;
}

/**
 * Where a file dialog of GTK has the button that takes the choice: the last of its row, below or in a title bar of its own.
 * Keys don't reach it: in browsers Enter presses "Cancel", and the letter of "Open" is another one in each language.
 */
export async function acceptButton(dialog: number): Promise<ScreenPoint | undefined> {
  const x = await connectX11();
  const role = await roleOf(x, dialog);
  if (!role.startsWith('GtkFileChooser')) return undefined;
  const place = await placeOfButton(x, dialog);
  // Without a window manager a dialog can be larger than the screen.
  const screen = await screenArea(x);
  const [beyondX, beyondY] = [place.x - screen.width + 1, place.y - screen.height + 1];
  if (beyondX <= 0 && beyondY <= 0) return place;
  const { xPos, yPos } = await x.ask<{ xPos: number; yPos: number }>('GetGeometry', dialog);
  const moved = { x: xPos - Math.max(0, beyondX), y: yPos - Math.max(0, beyondY) };
  await x.ask('ConfigureWindow', dialog, moved);
  await sleep(MOVE_MS);
  return placeOfButton(x, dialog);
}
const INTO_BUTTON = { x: 40, y: 24 };
const MOVE_MS = 200;

async function placeOfButton(x: X11, dialog: number): Promise<ScreenPoint> {
  const { width, height } = await x.ask<Area>('GetGeometry', dialog);
  const at = await x.ask<{ destX: number; destY: number }>('TranslateCoordinates', dialog, x.root, 0, 0);
  const [left = 0, right = 0, top = 0] = await numbersOf(x, dialog, '_GTK_FRAME_EXTENTS');
  const [, , decorations] = await numbersOf(x, dialog, '_MOTIF_WM_HINTS');
  return {
    x: at.destX + (isRightToLeft() ? left + INTO_BUTTON.x : width - right - INTO_BUTTON.x),
    y: at.destY + (decorations === 0 ? top + INTO_BUTTON.y : height - INTO_BUTTON.y),
  };
}

/** Whether the desktop's language is written so; its dialogs are mirrored then. */
function isRightToLeft(): boolean {
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env;
  const [language = ''] = (LANGUAGE || LC_ALL || LC_MESSAGES || LANG || '').split(/[_:.@]/);
  if (!/^[a-z]{2,3}$/.test(language)) return false;
  // The name of it has changed between engines.
  const locale = new Intl.Locale(language) as Intl.Locale & { textInfo?: TextInfo; getTextInfo?(): TextInfo };
  return (locale.getTextInfo?.() ?? locale.textInfo)?.direction === 'rtl';
}
interface TextInfo {
  direction?: string;
}

/** Whether the dialog belongs to a web browser, which names its windows so. */
export async function isOfBrowser(dialog: number): Promise<boolean> {
  const x = await connectX11();
  const [owner] = await numbersOf(x, dialog, 'WM_TRANSIENT_FOR');
  if (!owner) return false;
  return /^(browser|pop-up)$/.test(await roleOf(x, owner));
}

/** The window in front, or the sheet on it, by the name that the system gives its own panels. */
const MAC_PANEL = `function run() {
  const [front] = Application('System Events').processes.whose({ frontmost: true })();
  const focused = front.attributes.byName('AXFocusedWindow').value();
  const panels = [focused, ...focused.sheets()];
  return panels.some((panel) => {
    try {
      return /^(open|save)-panel$/.test(panel.attributes.byName('AXIdentifier').value());
    } catch (error) {
      return false;
    }
  });
}`;

async function onMac(): Promise<boolean> {
  const told = await cliOutput('osascript', { args: ['-l', 'JavaScript', '-e', MAC_PANEL], timeout: 10_000 });
  return told.trim() === 'true';
}

/** All of the system's dialogs are of one class; those for files also hold its view of a folder. */
const WINDOWS_DIALOG = `$user = Add-Type -PassThru -Name Dialogs -Namespace Brimlet -MemberDefinition @'
[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
[DllImport("user32.dll", CharSet = CharSet.Unicode)] public static extern int GetClassName(IntPtr window, System.Text.StringBuilder name, int size);
[DllImport("user32.dll", CharSet = CharSet.Unicode)] public static extern IntPtr FindWindowEx(IntPtr parent, IntPtr after, string kind, string title);
'@
$front = $user::GetForegroundWindow()
$name = New-Object System.Text.StringBuilder 64
[void]$user::GetClassName($front, $name, 64)
$views = @('DUIViewWndClassName', 'SHELLDLL_DefView') | Where-Object { $user::FindWindowEx($front, [IntPtr]::Zero, $_, [NullString]::Value) -ne [IntPtr]::Zero }
($name.ToString() -eq '#32770') -and (@($views).Count -gt 0)`;

const onWindows = async () => (await powershell(WINDOWS_DIALOG, { timeout: 15_000 })) === 'True';
