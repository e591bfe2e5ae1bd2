import { cliOutput } from './cli-runner';
import { powershell } from './powershell';
import { atomOf, connectX11, numbersOf, propertyOf } from './x11-connection';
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
  const role = (await propertyOf(x, front.id, 'WM_WINDOW_ROLE')).toString('latin1');
  if (role) return /FileChooser|FileDialog/.test(role);
  const kinds = await numbersOf(x, front.id, '_NET_WM_WINDOW_TYPE');
  return kinds.includes(await atomOf(x, '_NET_WM_WINDOW_TYPE_DIALOG'));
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
