import type { DesktopWindow, WindowChange, WindowSystem } from './desktop-types';
import { powershell } from './powershell';
import { listedWindows, readWindowRows } from './window-list.pure';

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
  [DllImport("user32.dll")] static extern bool SetProcessDPIAware();
  [DllImport("user32.dll")] static extern int GetWindowTextLength(IntPtr window);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern int GetWindowText(IntPtr window, StringBuilder text, int size);
  [DllImport("user32.dll")] static extern bool GetWindowRect(IntPtr window, out Rect rect);
  [DllImport("user32.dll")] static extern uint GetWindowThreadProcessId(IntPtr window, out uint pid);
  [DllImport("user32.dll")] static extern IntPtr GetShellWindow();
  [DllImport("user32.dll")] static extern IntPtr GetForegroundWindow();
  [DllImport("dwmapi.dll")] static extern int DwmGetWindowAttribute(IntPtr window, int name, out int value, int size);
  public static List<Row> All() {
    SetProcessDPIAware();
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

export const enumWindowsWin32 = async (): Promise<DesktopWindow[]> =>
  listedWindows(readWindowRows(await powershell(ENUMERATE, { timeout: 15_000 })));

const MINIMIZE = 6;
const RESTORE = 9;

const changeScript = ({ id, region }: DesktopWindow, change: WindowChange) => {
  const { x, y, width, height } = { ...region, ...change };
  const place = [x, y, width, height].map(Math.round).join(', ');
  const moves = change.x !== undefined || change.width !== undefined;
  return `$ErrorActionPreference = 'Stop'
$user = Add-Type -PassThru -Name Arrange -Namespace Brimlet -MemberDefinition @'
[DllImport("user32.dll")] public static extern bool SetProcessDPIAware();
[DllImport("user32.dll")] public static extern bool IsIconic(IntPtr window);
[DllImport("user32.dll")] public static extern bool ShowWindow(IntPtr window, int how);
[DllImport("user32.dll")] public static extern bool MoveWindow(IntPtr window, int x, int y, int w, int h, bool paint);
[DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);
[DllImport("user32.dll")] public static extern void keybd_event(byte key, byte scan, uint how, IntPtr more);
'@
$window = [IntPtr]${id}
[void]$user::SetProcessDPIAware()
${change.minimized ? `[void]$user::ShowWindow($window, ${MINIMIZE})` : ''}
${change.minimized === false ? `[void]$user::ShowWindow($window, ${RESTORE})` : ''}
${moves ? `if (-not $user::MoveWindow($window, ${place}, $true)) { throw 'Windows did not let the window be moved.' }` : ''}
${change.focus ? FOCUS : ''}`;
};

/** Windows lets only the program come to the front that the last key was for: so one is pressed that does nothing. */
const FOCUS = `if ($user::IsIconic($window)) { [void]$user::ShowWindow($window, ${RESTORE}) }
$user::keybd_event(0x12, 0, 0, 0)
$user::keybd_event(0x12, 0, 2, 0)
if (-not $user::SetForegroundWindow($window)) { throw 'Windows did not bring the window to the front.' }`;

export const win32Windows: WindowSystem = {
  list: enumWindowsWin32,
  async change(window, change) {
    await powershell(changeScript(window, change), { timeout: 15_000 });
  },
};
