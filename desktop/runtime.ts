/**
 * The one door to the desktop runtime. A name that isn't here isn't available where
 * Electron's program is missing: add it here and to the stand-in together.
 */

export type {
  BrowserWindowConstructorOptions,
  ContextMenuParams,
  Display,
  IpcMainInvokeEvent,
  MenuItemConstructorOptions,
  MessageBoxOptions,
  NativeImage,
  OpenDialogOptions,
  Rectangle,
  Session,
  WebContents,
  WebFrameMain,
} from 'electron';
export {
  app,
  BrowserWindow,
  ClipboardItem,
  clipboard,
  desktopCapturer,
  dialog,
  globalShortcut,
  ipcMain,
  Menu,
  Notification,
  nativeImage,
  nativeTheme,
  net,
  powerMonitor,
  screen,
  session,
  shell,
  systemPreferences,
  Tray,
} from 'electron';
