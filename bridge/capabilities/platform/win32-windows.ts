/*
 * Lists the windows of a Windows desktop and moves, minimizes, restores or focuses one of them, by
 * running PowerShell scripts that call user32 through small C# declarations. The listing script
 * prints JSON rows, which become `DesktopWindow` objects; the `id` of such a row is the window
 * handle that a change needs later. Both scripts switch to real pixels before they touch
 * coordinates, so a region that was listed can be used again as a place to move to. Each call runs
 * its own script, and no state is kept between them.
 */
import type { DesktopWindow, WindowChange, WindowSystem } from './desktop-types';
import { powershell, REAL_PIXELS } from './powershell';
import { readWindowRows } from './window-list.pure';

/** Passes over windows that nobody sees: hidden, without a title, tiny, on another virtual desktop, asleep. */
const ENUMERATE = `Add-Type -TypeDefinition @'
using System; using System.Collections.Generic; using System.Runtime.InteropServices; using System.Text;
public class WinEnum {
  public struct Rect { public int Left, Top, Right, Bottom; }
  public class Row { public long id; public string title; public int x, y, w, h; public uint pid; public bool active; }
  delegate bool Visit(IntPtr window, IntPtr data);
  [DllImport("user32.dll")] static extern bool EnumWindows(Visit visit, IntPtr data);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")] static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")] static extern IntPtr SetThreadDpiAwarenessContext(IntPtr how);
  [DllImport("user32.dll")] static extern int GetWindowTextLength(IntPtr window);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Rect rect);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
  [DllImport("user32.dll")] static extern IntPtr GetShellWindow();
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("dwmapi.dll")] static extern int DwmGetWindowAttribute(IntPtr window, int name, out int value, int size);
  public static List<Row> All() {
    SetThreadDpiAwarenessContext((IntPtr)(${REAL_PIXELS}));
    var rows = new List<Row>();
    var shell = GetShellWindow();
    var front = GetForegroundWindow();
    EnumWindows((window, data) => {
      int cloaked;
      Rect rect;
      uint pid;
      int length = GetWindowTextLength(window);
      if (window == shell || !IsWindowVisible(window) || length == 0) return true;
      if (DwmGetWindowAttribute(window, 14, out cloaked, 4) == 0 && cloaked != 0) return true;
      GetWindowRect(window, out rect);
      bool tiny = rect.Right - rect.Left <= 50 || rect.Bottom - rect.Top <= 50;
      if (tiny && !IsIconic(window)) return true;
      var text = new StringBuilder(length + 1);
      GetWindowText(window, text, text.Capacity);
      GetWindowThreadProcessId(window, out pid);
      rows.Add(new Row { id = window.ToInt64(), title = text.ToString(), x = rect.Left, y = rect.Top,
        w = rect.Right - rect.Left, h = rect.Bottom - rect.Top, pid = pid, active = window == front });
      return true;
    }, IntPtr.Zero);
    return rows;
  }
}
'@
ConvertTo-Json -Compress @([WinEnum]::All() | Select-Object id, title, x, y, w, h, active,
  @{ Name = 'owner'; Expression = { (Get-Process -Id $_.pid -ErrorAction SilentlyContinue).ProcessName } })`;

/**
 * Minimized windows escape the script's size limit of 50 pixels, so they are listed too. An owner
 * whose process can't be read becomes an empty string. Empty output means no windows, while output
 * that isn't JSON makes this reject.
 */
const enumWindowsWin32 = async (): Promise<DesktopWindow[]> =>
  readWindowRows(await powershell(ENUMERATE, { timeout: 15_000 }));

const NORMAL = 1;
const MINIMIZE = 6;
const RESTORE = 9;

/**
 * Flags for `SetWindowPos`. Each is a bit of its own, so adding different ones is the same as
 * combining them with "or".
 */
const KEEP_SIZE = 1;
const KEEP_PLACE = 2;
/**
 * Two bits: leave the stacking order alone and don't activate the window. A move therefore never
 * brings a window forward, and the zero handle passed as its neighbour is ignored.
 */
const KEEP_ORDER = 4 + 0x10;

const changeScript = ({ id }: DesktopWindow, change: WindowChange) => {
  const { x, y, width, height } = change;
  // Lengths that weren't given become 0 to fill their position in the call; the flags below tell
  // Windows to ignore them.
  const place = [x, y, width, height].map((length = 0) => Math.round(length)).join(', ');
  // `x` speaks for `y` too, and `width` for `height`, so each pair must be given whole. With only
  // x 100 and y 50 the sum is 20 + 1 = 21 and the size stays; with only a size it is 20 + 2 = 22.
  // With neither it is 23, and the script leaves the move out.
  const keep = KEEP_ORDER + (x === undefined ? KEEP_PLACE : 0) + (width === undefined ? KEEP_SIZE : 0);
  // The order matters: real pixels first, then minimizing or restoring, then the move, and focus
  // last, since the later steps check the state that the earlier ones left. `Stop` makes a failed
  // `Add-Type` end the script instead of letting it run on. `minimized` has three cases: true,
  // false, and undefined, which adds no line.
  return `$ErrorActionPreference = 'Stop'
$user = Add-Type -PassThru -Name Arrange -Namespace Brimlet -MemberDefinition @'
[DllImport("user32.dll")] public static extern IntPtr SetThreadDpiAwarenessContext(IntPtr how);
[DllImport("user32.dll")] public static extern bool IsIconic(IntPtr window);
[DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int how);
[DllImport("user32.dll")] public static extern bool IsZoomed(IntPtr window);
[DllImport("user32.dll")] public static extern bool SetWindowPos(IntPtr window, IntPtr after, int x, int y, int w, int h, uint how);
[DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
[DllImport("user32.dll")] public static extern void keybd_event(byte key, byte scan, uint how, IntPtr more);
'@
$window = [IntPtr]${id}
[void]$user::SetThreadDpiAwarenessContext([IntPtr](${REAL_PIXELS}))
${change.minimized ? `[void]$user::ShowWindow($window, ${MINIMIZE})` : ''}
${change.minimized === false ? `[void]$user::ShowWindow($window, ${RESTORE})` : ''}
${keep === KEEP_ORDER + KEEP_PLACE + KEEP_SIZE ? '' : arrange(`${place}, ${keep}`)}
${change.focus ? FOCUS : ''}`;
};

/** One that is minimized or fills its display would take the new place without showing it. */
const arrange = (place: string) =>
  `if ($user::IsIconic($window) -or $user::IsZoomed($window)) { [void]$user::ShowWindow($window, ${NORMAL}) }
if (-not $user::SetWindowPos($window, [IntPtr]::Zero, ${place})) { throw 'Windows did not let the window be moved.' }`;

/** Windows lets only the program come to the front that the last key was for: so one is pressed that does nothing. */
const FOCUS = `if ($user::IsIconic($window)) { [void]$user::ShowWindow($window, ${RESTORE}) }
$user::keybd_event(0x12, 0, 0, 0)
$user::keybd_event(0x12, 0, 2, 0)
if (-not $user::SetForegroundWindow($window)) { throw 'Windows did not bring the window to the front.' }`;

export const win32Windows: WindowSystem = {
  list: enumWindowsWin32,
  async change(window, change) {
    // Nothing is read from the output. A `throw` in the script gives a failing exit code, which
    // `powershell` turns into an error with that text.
    await powershell(changeScript(window, change), { timeout: 15_000 });
  },
};
