import type { MenuItemConstructorOptions } from '@/desktop/runtime';
import { removeDeveloperToolsMenuItems } from './window-open.pure';

const separator: MenuItemConstructorOptions = { type: 'separator' };

/** The "+" of the visible item means the one on Shift and "=". Many keyboards have it on a key of its own, or among the numbers. */
const MORE_ZOOM_KEYS = [
  ['zoomIn', 'CmdOrCtrl+='],
  ['zoomIn', 'CmdOrCtrl+numadd'],
  ['zoomOut', 'CmdOrCtrl+numsub'],
  ['resetZoom', 'CmdOrCtrl+num0'],
] as const;

/** The platform's usual menus, and the daemon's own: one click away when a run is stuck. */
export function applicationMenu(options: {
  platform: NodeJS.Platform;
  developerTools: boolean;
  openDaemonMonitor(): void;
  openContact(): void;
  openSettings(): void;
  /** Absent in builds that name none. */
  openDocumentation?(): void;
}): MenuItemConstructorOptions[] {
  const view: MenuItemConstructorOptions = {
    label: 'View',
    submenu: [
      { role: 'reload' },
      { role: 'forceReload' },
      { role: 'toggleDevTools' },
      separator,
      { role: 'resetZoom' },
      { role: 'zoomIn' },
      { role: 'zoomOut' },
      ...MORE_ZOOM_KEYS.map(([role, accelerator]) => ({ role, accelerator, visible: false })),
      separator,
      { role: 'togglefullscreen' },
    ],
  };
  const standard: MenuItemConstructorOptions[] = [
    ...(options.platform === 'darwin' ? [macMenu(options.openSettings)] : []),
    { role: 'fileMenu' },
    { role: 'editMenu' },
    view,
    { role: 'windowMenu' },
    {
      role: 'help',
      submenu: [
        ...(options.openDocumentation ? [{ label: 'Documentation', click: options.openDocumentation }] : []),
        { label: 'Contact us', click: options.openContact },
      ],
    },
  ];
  const daemon: MenuItemConstructorOptions = {
    label: 'Daemon',
    submenu: [
      { label: 'Open Daemon Monitor', accelerator: 'CmdOrCtrl+Alt+D', click: options.openDaemonMonitor },
    ],
  };
  return [...(options.developerTools ? standard : removeDeveloperToolsMenuItems(standard)), daemon];
}

/** The standard one has no settings, which are looked for here. */
const macMenu = (openSettings: () => void): MenuItemConstructorOptions => ({
  role: 'appMenu',
  submenu: [
    { role: 'about' },
    separator,
    { label: 'Settings…', accelerator: 'Cmd+,', click: openSettings },
    separator,
    { role: 'services' },
    separator,
    { role: 'hide' },
    { role: 'hideOthers' },
    { role: 'unhide' },
    separator,
    { role: 'quit' },
  ],
});
