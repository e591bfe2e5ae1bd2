import type { UpdaterRequests, UpdateState } from '@/common/channels/shell';
import { messageOf } from '@/common/text/error-message.pure';
import { app } from '@/desktop/runtime';
import { answerPages, pageChannels } from '@/system/page-channels';
import { quitAndLeaveTo } from './quit';

const FIRST_CHECK_MS = 10_000;
const CHECK_INTERVAL_MS = 60 * 60_000;

/** What the updater uses of the runtime's release feed. */
export type UpdateFacility = Pick<
  import('electron-updater').AppUpdater,
  | 'autoDownload'
  | 'autoInstallOnAppQuit'
  | 'allowDowngrade'
  | 'on'
  | 'checkForUpdates'
  | 'downloadUpdate'
  | 'quitAndInstall'
>;

let state: UpdateState = { status: 'idle' };
let facility: UpdateFacility | undefined;
let timers: NodeJS.Timeout[] = [];
let stopAnswering = () => {};
let whenChanged = () => {};

export function getUpdateState(): UpdateState {
  return state;
}

export function onUpdateStateChange(callback: () => void): void {
  whenChanged = callback;
}

/** Looks for releases by itself and downloads none unasked. Whatever changes, every window hears it. */
export async function initAutoUpdater(load = loadFacility): Promise<void> {
  stopAnswering = answerPages<UpdaterRequests>({
    'updater:getState': getUpdateState,
    'updater:checkForUpdates': checkForUpdates,
    'updater:downloadUpdate': downloadUpdate,
    'updater:quitAndInstall': quitAndInstall,
  });
  facility = await load();
  if (!facility) return;

  facility.autoDownload = false;
  facility.autoInstallOnAppQuit = true;
  facility.allowDowngrade = false;
  facility.on('checking-for-update', () => change({ status: 'checking' }));
  facility.on('update-available', (info) => change({ status: 'available', info }));
  facility.on('update-not-available', (info) => change({ status: 'not-available', info }));
  facility.on('download-progress', ({ percent, bytesPerSecond, total, transferred }) =>
    change({ status: 'downloading', progress: { percent, bytesPerSecond, total, transferred } }),
  );
  facility.on('update-downloaded', (info) => change({ status: 'downloaded', info }));
  facility.on('error', (error) => change({ status: 'error', error: error.message }));

  timers = [setTimeout(checkForUpdates, FIRST_CHECK_MS), setInterval(checkForUpdates, CHECK_INTERVAL_MS)];
  console.log('Auto-updater initialized');
}

export function cleanupAutoUpdater(): void {
  timers.forEach(clearTimeout);
  stopAnswering();
  timers = [];
}

export async function downloadUpdate(): Promise<{ success: true } | { success: false; error: string }> {
  try {
    await installed().downloadUpdate();
    return { success: true };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

/**
 * Shows the installer and starts the app again after it. What still runs ends first: the installer gives the app a
 * second, and the new one would hand over to the old one and leave.
 */
export function quitAndInstall(): void {
  const installer = facility;
  if (!installer) return;
  quitAndLeaveTo(() => {
    app.releaseSingleInstanceLock();
    // An update that can't be installed doesn't keep an app open in which nothing works any more.
    installer.on('error', () => app.quit());
    installer.quitAndInstall(false, true);
  });
}

async function checkForUpdates(): Promise<unknown> {
  try {
    const result = await installed().checkForUpdates();
    // The rest of the result can't travel to a page.
    return result && { isUpdateAvailable: result.isUpdateAvailable, updateInfo: result.updateInfo };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

function change(next: UpdateState): void {
  state = next;
  pageChannels().broadcast('updater:stateChanged', state);
  whenChanged();
}

function installed(): UpdateFacility {
  if (facility) return facility;
  throw new Error('This copy of Brimlet runs from its sources. Update those to get a newer version.');
}

/** Only an installed app has a release feed; the package can't even be loaded elsewhere. */
async function loadFacility(): Promise<UpdateFacility | undefined> {
  return app.isPackaged ? (await import('electron-updater')).default.autoUpdater : undefined;
}
