import { isRecord } from '@/common/daemon/json.pure';
import { APP_PROCESS_NAME } from '@/system/home-paths';
import type { DesktopWindow } from './desktop-types';

/** The name under which an app runs that has not been packaged. */
const RUNTIME = 'Electron';

/** Owners of windows that no person would call one, and the app itself. */
const NOT_LISTED: Readonly<Partial<Record<NodeJS.Platform, readonly string[]>>> = {
  darwin: ['Window Server', 'Dock', 'SystemUIServer', 'Control Center', 'Notification Center', 'Spotlight'],
  win32: [
    'textinputhost',
    'applicationframehost',
    'shellexperiencehost',
    'searchhost',
    'startmenuexperiencehost',
    'lockapp',
    'systemsettings',
    'windowsterminal',
  ],
};

/** Reads what the scripts for macOS and Windows print. PowerShell prints a lone row without a list around it. */
export function readWindowRows(output: string): DesktopWindow[] {
  const rows: unknown = JSON.parse(output.trim() || '[]');
  return [rows].flat().flatMap((row) => {
    if (!isRecord(row)) return [];
    const { id, owner, title, x, y, w, h, active } = row;
    const region = { x: Number(x), y: Number(y), width: Number(w), height: Number(h) };
    const names = { owner: String(owner ?? ''), title: String(title ?? '').trim() };
    return [{ id: Number(id), ...names, region, active: active === true }];
  });
}

/** Without the app itself, the system's own and those that have no name at all. */
export function listedWindows(
  windows: readonly DesktopWindow[],
  platform = process.platform,
): DesktopWindow[] {
  const fold = (name: string) => (platform === 'win32' ? name.toLowerCase() : name);
  const hidden = new Set([...(NOT_LISTED[platform] ?? []), APP_PROCESS_NAME, RUNTIME].map(fold));
  return windows.filter(
    ({ owner, title }) => !hidden.has(fold(owner)) && Boolean(title.trim() || owner.trim()),
  );
}

export const titleOfWindow = ({ title, owner }: DesktopWindow) => title.trim() || owner;
