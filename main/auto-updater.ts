import type { UpdaterRequests, UpdateState } from '@/common/channels/shell';
import { messageOf } from '@/common/text/error-message.pure';
import { app } from '@/desktop/runtime';
import { answerPages, pageChannels } from '@/system/page-channels';
import type { Quit } from './quit';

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

/** Looks for releases by itself and downloads none unasked. Whatever changes, every window hears it. */
export class AutoUpdater {
  private state: UpdateState = { status: 'idle' };
  private facility: UpdateFacility | undefined;
  private timers: NodeJS.Timeout[] = [];
  private stopAnswering = () => {};
  private whenChanged = () => {};

  constructor(private readonly quit: Pick<Quit, 'quitAndLeaveTo'>) {}

  getUpdateState(): UpdateState {
    return this.state;
  }

  onUpdateStateChange(callback: () => void): void {
    this.whenChanged = callback;
  }

  async initAutoUpdater(load = loadFacility): Promise<void> {
    this.stopAnswering = answerPages<UpdaterRequests>({
      'updater:getState': () => this.state,
      'updater:checkForUpdates': () => this.checkForUpdates(),
      'updater:downloadUpdate': () => this.downloadUpdate(),
      'updater:quitAndInstall': () => this.quitAndInstall(),
    });
    const facility = await load();
    this.facility = facility;
    if (!facility) return;

    facility.autoDownload = false;
    facility.autoInstallOnAppQuit = true;
    facility.allowDowngrade = false;
    facility.on('checking-for-update', () => this.change({ status: 'checking' }));
    facility.on('update-available', (info) => this.change({ status: 'available', info }));
    facility.on('update-not-available', (info) => this.change({ status: 'not-available', info }));
    facility.on('download-progress', ({ percent, bytesPerSecond, total, transferred }) =>
      this.change({ status: 'downloading', progress: { percent, bytesPerSecond, total, transferred } }),
    );
    facility.on('update-downloaded', (info) => this.change({ status: 'downloaded', info }));
    facility.on('error', (error) => this.change({ status: 'error', error: error.message }));

    const check = () => {
      // Pages would offer it once more, or say that it failed, and it would be installed all the same.
      if (this.state.status === 'downloading' || this.state.status === 'downloaded') return;
      void this.checkForUpdates();
    };
    this.timers = [setTimeout(check, FIRST_CHECK_MS), setInterval(check, CHECK_INTERVAL_MS)];
    console.log('Auto-updater initialized');
  }

  cleanupAutoUpdater(): void {
    this.timers.forEach(clearTimeout);
    this.timers = [];
    this.stopAnswering();
  }

  async downloadUpdate(): Promise<{ success: true } | { success: false; error: string }> {
    try {
      await this.installed().downloadUpdate();
      return { success: true };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  /**
   * Shows the installer and starts the app again after it. What still runs ends first: the installer gives the app a
   * second, and the new one would hand over to the old one and leave.
   */
  quitAndInstall(): void {
    const installer = this.facility;
    if (!installer) return;
    this.quit.quitAndLeaveTo(() => {
      app.releaseSingleInstanceLock();
      // An update that can't be installed doesn't keep an app open in which nothing works any more.
      installer.on('error', () => app.quit());
      installer.quitAndInstall(false, true);
    });
  }

  private async checkForUpdates(): Promise<unknown> {
    try {
      const result = await this.installed().checkForUpdates();
      // The rest of the result can't travel to a page.
      return result && { isUpdateAvailable: result.isUpdateAvailable, updateInfo: result.updateInfo };
    } catch (error) {
      return { error: messageOf(error) };
    }
  }

  private change(next: UpdateState): void {
    this.state = next;
    pageChannels().broadcast('updater:stateChanged', next);
    this.whenChanged();
  }

  private installed(): UpdateFacility {
    if (this.facility) return this.facility;
    throw new Error('This copy of Brimlet runs from its sources. Update those to get a newer version.');
  }
}

/** Only an installed app has a release feed; the package can't even be loaded elsewhere. */
async function loadFacility(): Promise<UpdateFacility | undefined> {
  return app.isPackaged ? (await import('electron-updater')).default.autoUpdater : undefined;
}
