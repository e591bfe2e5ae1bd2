import { setTimeout as sleep } from 'node:timers/promises';
import { listBrowserTabs } from './browser-tabs';
import { displayOfWindow, screenLabel } from './display-order.pure';
import { paramTextOr, requiredNumber, requiredText } from './params.pure';
import { cliOutput } from './platform/cli-runner';
import { windowSystem } from './platform/desktop-automation';
import type { DesktopWindow, WindowChange } from './platform/desktop-types';
import { captureArea, captureMacWindow, displaysInOrder } from './platform/display-shots';
import { isPeekabooAvailable, peekaboo, peekabooListApps } from './platform/macos-desktop';
import { powershell } from './platform/powershell';
import { assertScreenRecordingAllowed } from './platform/screen-permission';
import { listedWindows, titleOfWindow } from './platform/window-list.pure';
import { picture } from './screenshot';
import { startApplication } from './system';
import type { CapabilityModule } from './types';
import { findWindow } from './window-search';

/** The windows and applications of this computer. */
export const windowContext = {
  async getActiveWindow() {
    const active = (await openWindows()).find((window) => window.active);
    if (!active) throw new Error('No window has the focus.');
    return { title: titleOfWindow(active), region: active.region };
  },

  async listWindows() {
    const displays = displaysInOrder();
    const areas = displays.map(({ area }) => area);
    const windows = listedWindows(await openWindows()).map((window) => {
      const screenIndex = displayOfWindow(window.region, areas);
      return {
        title: titleOfWindow(window),
        windowId: window.id,
        region: window.region,
        displayId: displays[screenIndex]?.id ?? 0,
        screenIndex,
        screenLabel: screenLabel(screenIndex),
      };
    });
    return {
      windows,
      count: windows.length,
      displays: displays.map(({ id, bounds, isPrimary }, index) => ({
        id,
        bounds,
        isPrimary,
        label: screenLabel(index),
      })),
    };
  },

  focusWindow: (params) => change(requiredText(params, 'title'), { focus: true }, ['focus']),

  async moveWindow(params) {
    const to = { x: requiredNumber(params, 'x'), y: requiredNumber(params, 'y') };
    const words = ['move', '--x', to.x, '--y', to.y];
    return { ...(await change(requiredText(params, 'title'), to, words)), ...to };
  },

  async resizeWindow(params) {
    const to = { width: requiredNumber(params, 'width'), height: requiredNumber(params, 'height') };
    const words = ['resize', '--width', to.width, '--height', to.height];
    return { ...(await change(requiredText(params, 'title'), to, words)), ...to };
  },

  minimizeWindow: (params) => change(requiredText(params, 'title'), { minimized: true }),
  restoreWindow: (params) => change(requiredText(params, 'title'), { minimized: false, focus: true }),

  async captureWindowScreenshot(params) {
    assertScreenRecordingAllowed();
    return capture(await openWindow(requiredText(params, 'title')));
  },

  async focusAndCaptureWindow(params) {
    assertScreenRecordingAllowed();
    const window = await openWindow(requiredText(params, 'title'));
    const { change: changeWindow } = await windowSystem();
    const focused = changeWindow(window, { focus: true });
    // A Mac pictures the window alone, whatever lies over it.
    await (process.platform === 'darwin' ? focused.catch(() => {}) : focused);
    await sleep(DRAWN_AFTER_MS);
    // One that was minimized lies elsewhere now.
    const shown = (await openWindows()).find(({ id }) => id === window.id);
    if (!shown)
      throw new Error(`The window "${titleOfWindow(window)}" was closed before it could be pictured.`);
    return capture(shown);
  },

  listBrowserTabs: ({ browser }) => listBrowserTabs({ browser: paramTextOr(browser, '') }),

  async launchApp(params) {
    const name = requiredText(params, 'name');
    if (await isPeekabooAvailable()) await peekaboo('app', 'launch', name);
    else await startApplication(name);
    return { success: true, name };
  },

  async quitApp(params) {
    const name = requiredText(params, 'name');
    if (await isPeekabooAvailable()) await peekaboo('app', 'quit', '--app', name);
    else await quit(name);
    return { success: true, name };
  },

  async listApps() {
    if (!(await isPeekabooAvailable())) {
      return { apps: [], count: 0, error: 'listApps requires peekaboo on macOS' };
    }
    const apps = await peekabooListApps();
    return { apps, count: apps.length };
  },
} satisfies CapabilityModule;

/** A window that comes to the front is drawn there by then. */
const DRAWN_AFTER_MS = 500;

const openWindows = async () => (await windowSystem()).list();

/** One that no list shows, such as a terminal of Windows or a window of the app itself, is meant where no other fits. */
async function openWindow(title: string): Promise<DesktopWindow> {
  const windows = await openWindows();
  return findWindow([...listedWindows(windows), ...windows], title);
}

/** `words` are the command of Peekaboo that does the same, where it has one. */
async function change(title: string, to: WindowChange, words?: readonly (string | number)[]) {
  if (words && (await isPeekabooAvailable())) {
    const [verb = '', ...values] = words;
    await peekaboo('window', verb, '--window-title', title, ...values);
    return { success: true, title };
  }
  const window = await openWindow(title);
  await (await windowSystem()).change(window, to);
  return { success: true, title: titleOfWindow(window) };
}

async function capture(window: DesktopWindow) {
  const { id, region, hidden } = window;
  if (hidden) {
    throw new Error(
      `"${titleOfWindow(window)}" is minimized or on another workspace. Bring it to the front, then try again.`,
    );
  }
  const png = await (process.platform === 'darwin' ? captureMacWindow(id) : captureArea(region));
  return { ...picture(png), title: titleOfWindow(window), region };
}

const timeout = 5_000;

async function quit(name: string): Promise<void> {
  if (process.platform === 'darwin') {
    await cliOutput('osascript', { args: ['-e', QUIT_ON_MAC, '--', name], timeout });
  } else if (process.platform === 'win32') {
    await powershell(QUIT_ON_WINDOWS, { env: { BRIMLET_APP: name }, timeout });
  } else {
    throw new Error("Applications can't be quit by name on this platform.");
  }
}

const QUIT_ON_MAC = `on run argv
  tell application (item 1 of argv) to quit
end run`;

const QUIT_ON_WINDOWS = `$name = [Management.Automation.WildcardPattern]::Escape($env:BRIMLET_APP)
$found = @(Get-Process | Where-Object { $_.MainWindowHandle -ne 0 -and ($_.ProcessName -like "*$name*" -or $_.MainWindowTitle -like "*$name*") })
if ($found.Count -eq 0) { throw "No application of that name is open." }
$found | ForEach-Object { [void]$_.CloseMainWindow() }`;
