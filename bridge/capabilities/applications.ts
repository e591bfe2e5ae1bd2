import type { RunningApp, WindowThumbnail } from '@/common/channels/desktop';
import { isRecord } from '@/common/daemon/json.pure';
import type { NativeImage } from '@/desktop/runtime';
import { APP_PROCESS_NAME } from '@/system/home-paths';
import { displayOfWindow, screenLabel } from './display-order.pure';
import { iconOf } from './platform/app-icons';
import { cliOutput } from './platform/cli-runner';
import { windowSystem } from './platform/desktop-automation';
import type { DesktopWindow } from './platform/desktop-types';
import { captureMacWindow, displaysInOrder } from './platform/display-shots';
import { partOf, readPicture } from './platform/image-tools';
import { powershell } from './platform/powershell';
import { screenRecordingBlockedReason } from './platform/screen-permission';
import { listedWindows, titleOfWindow } from './platform/window-list.pure';
import { captureAllDisplays, type DisplayCapture } from './screen-context';

const MAC_APPS = `ObjC.import('AppKit');
const text = (value) => ObjC.unwrap(value) || '';
const inDock = $.NSApplicationActivationPolicyRegular;
JSON.stringify(ObjC.unwrap($.NSWorkspace.sharedWorkspace.runningApplications)
  .filter((app) => app.activationPolicy === inDock)
  .map((app) => ({ name: text(app.localizedName), bundleId: text(app.bundleIdentifier), pid: app.processIdentifier,
    path: text(app.bundleURL.path) })));`;

const WINDOWS_APPS = `ConvertTo-Json -Compress @(Get-Process | Where-Object MainWindowTitle | Sort-Object ProcessName -Unique |
  Select-Object @{ n = 'name'; e = { $_.ProcessName } }, @{ n = 'bundleId'; e = { $_.ProcessName } }, @{ n = 'pid'; e = { $_.Id } }, Path)`;

const timeout = 15_000;

/** The applications that have windows or could have some, by name. */
export async function listRunningApps(): Promise<RunningApp[]> {
  if (process.platform === 'darwin') {
    return runningApps(await cliOutput('osascript', { args: ['-l', 'JavaScript', '-e', MAC_APPS], timeout }));
  }
  if (process.platform === 'win32') return runningApps(await powershell(WINDOWS_APPS, { timeout }));
  const windows = await (await windowSystem()).list();
  return windows.map((window) => ({ name: titleOfWindow(window), bundleId: '', pid: 0, icon: null }));
}

async function runningApps(output: string): Promise<RunningApp[]> {
  const apps = readApps(output);
  return Promise.all(
    apps.map(async ({ path, ...app }) => ({ ...app, icon: path ? await iconOf(path) : null })),
  );
}

/** Each application once, without the helpers that some bring along and without the app itself. */
export function readApps(output: string): (Omit<RunningApp, 'icon'> & { path: string })[] {
  const rows: unknown = JSON.parse(output.trim() || '[]');
  const met = new Set<string>();
  return [rows]
    .flat()
    .filter(isRecord)
    .map(({ name, bundleId, pid, path, Path }) => ({
      name: String(name ?? ''),
      bundleId: String(bundleId ?? ''),
      pid: Number(pid),
      path: String(path ?? Path ?? ''),
    }))
    .filter(({ name, bundleId }) => {
      const isNew = bundleId !== '' && !met.has(bundleId);
      met.add(bundleId);
      return (
        isNew && !/Helper|Agent|Service|com\.apple\./.test(name) && !/^com\.apple\.Safari./.test(bundleId)
      );
    })
    .sort((a, b) => a.name.localeCompare(b.name));
}

const THUMBNAIL_WIDTH = 400;
const LEAST_SIDE = 50;
/** Less of a window than this shows nothing. */
const LEAST_PIXELS = 10;

/** Every window with a small picture of it and the display it is on. */
export async function listWindowsWithThumbnails(): Promise<WindowThumbnail[]> {
  const windows = listedWindows(await (await windowSystem()).list()).filter(
    ({ title, region }) =>
      !title.includes(APP_PROCESS_NAME) && region.width >= LEAST_SIDE && region.height >= LEAST_SIDE,
  );
  const captures = process.platform === 'darwin' ? [] : await captureAllDisplays();
  const areas = displaysInOrder().map(({ area }) => area);
  const found: WindowThumbnail[] = [];
  // One after the other: macOS gives the same picture to those who ask at once.
  for (const window of windows) {
    const screenIndex = displayOfWindow(window.region, areas);
    const picture = await pictureOf(window, captures[screenIndex]).catch(() => undefined);
    found.push({
      title: titleOfWindow(window),
      region: window.region,
      thumbnail: picture?.resize({ width: THUMBNAIL_WIDTH }).toPNG().toString('base64') ?? null,
      screenIndex,
      screenLabel: screenLabel(screenIndex),
    });
  }
  return found;
}

async function pictureOf(
  { id, region, hidden }: DesktopWindow,
  capture: DisplayCapture | undefined,
): Promise<NativeImage | undefined> {
  if (process.platform === 'darwin')
    return screenRecordingBlockedReason() ? undefined : readPicture(await captureMacWindow(id));
  if (!capture?.picture || hidden) return undefined;
  const { area, picture, scale } = capture;
  const part = {
    x: (region.x - area.x) * scale,
    y: (region.y - area.y) * scale,
    width: region.width * scale,
    height: region.height * scale,
  };
  return partOf(picture, part, LEAST_PIXELS);
}
