import { stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { done } from '@/collab/done';
import type { MediaType, NativeServiceRequests } from '@/common/channels/shell';
import { messageOf } from '@/common/text/error-message.pure';
import { app, nativeTheme, shell, systemPreferences } from '@/desktop/runtime';
import { windowOf } from '@/desktop/windows';
import { withoutOwnMode } from '@/system/own-mode.pure';
import { answerPages } from '@/system/page-channels';
import { runProcess } from '@/system/run-process';
import type { Notices } from './notices';
import { isExternalAddress } from './window-open.pure';

/** What pages get of the desktop beyond its pickers. No expected failure rejects a call. */
export function registerNativeServiceChannels(notices: Notices): void {
  answerPages<NativeServiceRequests>({
    ping: () => 'pong',
    'dark-mode:toggle': () => {
      nativeTheme.themeSource = nativeTheme.shouldUseDarkColors ? 'light' : 'dark';
      return nativeTheme.shouldUseDarkColors;
    },
    'dark-mode:system': () => {
      nativeTheme.themeSource = 'system';
    },

    'shell:openExternal': (_page, url) => done(() => openExternal(url)),
    'shell:openFolder': (_page, path) => done(() => openFolder(path)),
    'shell:openTerminalCommand': (_page, folder, command) =>
      done(() => openTerminalCommand(resolve(folder), command)),
    'files:get-native-icon': (_page, path) => nativeIcon(path),

    'send-notification': (_page, title, body) => {
      try {
        notices.createNotificationWindow(title, body);
      } catch (error) {
        console.error('Notification error:', error);
        return { error: messageOf(error) };
      }
    },
    'notification:play-sound': ({ pageId }) => {
      const window = windowOf(pageId);
      if (window) notices.playFloatingNotificationTick(window);
    },
    'request-media-access': (_page, type) => requestMediaAccess(type),
    'get-media-access-status': (_page, type) => mediaAccessStatus(type),
  });
}

async function openExternal(url: unknown): Promise<void> {
  if (!isExternalAddress(url)) throw new Error('Only web and email addresses can be opened.');
  await shell.openExternal(url);
}

/** Shows a folder; a file is shown in its folder, never started. */
async function openFolder(path: string): Promise<void> {
  const found = await stat(path).catch(() => undefined);
  if (!found) throw new Error(`There is no folder ${path} on this computer any more.`);
  if (!found.isDirectory()) return shell.showItemInFolder(path);
  const problem = await shell.openPath(path);
  if (problem) throw new Error(problem);
}

/** The command and the folder are arguments of the script, never part of its text. */
const TERMINAL_SCRIPT = `on run argv
  tell application "Terminal"
    do script "cd " & quoted form of (item 1 of argv) & "; " & (item 2 of argv)
    activate
  end tell
end run`;

/** Opens a terminal in which the user answers what the command asks. It outlives the app. */
async function openTerminalCommand(folder: string, command: string): Promise<void> {
  if (process.platform === 'darwin') {
    const { ok, stderr } = await runProcess('osascript', ['-e', TERMINAL_SCRIPT, '--', folder, command]);
    if (!ok) throw new Error(stderr.trim() || 'Terminal could not be opened.');
    return;
  }
  if (process.platform !== 'win32') throw new Error('unsupported_platform');
  // A process of ours would have no keyboard to be answered with. PowerShell opens a console of its own; the
  // command reaches that one's shell as it stands.
  const { ok, stderr } = await runProcess('powershell.exe', ['-NoProfile', '-Command', CONSOLE_SCRIPT], {
    cwd: folder,
    env: { ...withoutOwnMode(process.env), BRIMLET_TERMINAL_COMMAND: command },
  });
  if (!ok) throw new Error(stderr.trim() || 'A console could not be opened.');
}

const CONSOLE_SCRIPT = "Start-Process cmd.exe -ArgumentList ('/k ' + $env:BRIMLET_TERMINAL_COMMAND)";

async function nativeIcon(value: unknown): Promise<string | null> {
  if (typeof value !== 'string' || value.trim() === '') return null;
  try {
    const path = value.startsWith('file:') ? fileURLToPath(value) : value;
    if (!isAbsolute(path)) return null;
    await stat(path);
    const icon = await app.getFileIcon(path, { size: 'small' });
    return icon.isEmpty() ? null : icon.toDataURL();
  } catch {
    return null;
  }
}

async function requestMediaAccess(type: MediaType) {
  console.log(`[PERMISSIONS] Requesting access for ${type}`);
  try {
    // Only macOS asks the user for each app; elsewhere the status is the answer.
    const granted =
      process.platform === 'darwin'
        ? await systemPreferences.askForMediaAccess(type)
        : readMediaStatus(type) === 'granted';
    console.log(`[PERMISSIONS] ${type} access ${granted ? 'granted' : 'denied'}`);
    return { success: true as const, granted };
  } catch (error) {
    console.error(`[PERMISSIONS] Error requesting ${type} access:`, error);
    return { success: false as const, error: messageOf(error), granted: false as const };
  }
}

function mediaAccessStatus(type: MediaType) {
  try {
    const status = readMediaStatus(type);
    console.log(`[PERMISSIONS] ${type} access status: ${status}`);
    return { success: true as const, status };
  } catch (error) {
    console.error(`[PERMISSIONS] Error getting ${type} status:`, error);
    return { success: false as const, error: messageOf(error), status: 'unknown' as const };
  }
}

/** Linux has no such permission. */
function readMediaStatus(type: MediaType): string {
  return process.platform === 'linux' ? 'granted' : systemPreferences.getMediaAccessStatus(type);
}
