import { setTimeout as sleep } from 'node:timers/promises';
import type { UnsavedKind, UnsavedRequests } from '@/common/channels/shell';
import { leaveQuestion } from '@/common/text/leave-question.pure';
import { app, type BrowserWindow, dialog } from '@/desktop/runtime';
import { answerPages } from '@/system/page-channels';
import { push } from './channels/register';
import type { Quit } from './quit';

/** Longer than saving takes while the cloud answers. */
const SAVE_MS = 4_000;

/** What the main window's page holds now that would go with it. */
export class UnsavedWork {
  private unsaved: readonly UnsavedKind[] = [];
  private onReady = () => {};

  constructor(private readonly quit: Pick<Quit, 'isQuitting'>) {}

  /** Registered once: the window can be created again, a channel can't. */
  registerUnsavedChannels(mainWindow: () => BrowserWindow | undefined): void {
    const isMain = (pageId: number) => pageId === mainWindow()?.webContents.id;
    answerPages<UnsavedRequests>({
      'window:set-unsaved': ({ pageId }, now) => {
        if (isMain(pageId)) this.unsaved = now;
      },
      'window:ready-to-leave': ({ pageId }, left) => {
        if (!isMain(pageId)) return;
        this.unsaved = left;
        this.onReady();
      },
    });
  }

  /** Whether the window's page may go. What saves itself does so first; the owner is asked about the rest. */
  mayLeave(window: BrowserWindow | undefined, show = () => {}): true | Promise<boolean> {
    if (this.unsaved.length === 0 || !window || window.isDestroyed()) return true;
    return this.saveAndAsk(window, show);
  }

  /** The same for a window that is closed or loaded anew: its page alone would keep it open without a word. */
  askBeforeLosing(window: BrowserWindow): void {
    let [asking, closing, leaving] = [false, false, false];
    const leaveWhen = async (may: () => true | Promise<boolean>, leave: () => void) => {
      if (asking) return;
      asking = true;
      leaving = await may();
      asking = false;
      if (leaving && !window.isDestroyed()) leave();
    };
    const close = () => window.close();
    const reload = () => window.webContents.reload();
    const holdsUnsaved = () => !this.quit.isQuitting() && !leaving && this.unsaved.length > 0;
    window.on('close', (event) => {
      closing = true;
      if (!holdsUnsaved()) return;
      event.preventDefault();
      void leaveWhen(() => this.mayLeave(window), close);
    });
    // Windows shuts down or signs out without closing anything, and goes on once whoever held it back has ended: the whole
    // app, also while a small window is open.
    window.on('query-session-end', (event) => {
      if (!holdsUnsaved()) return;
      event.preventDefault();
      app.quit();
    });
    window.webContents.on('will-prevent-unload', (event) => {
      if (this.quit.isQuitting() || leaving) return event.preventDefault();
      // A page inside this one, such as an app that is looked at, may hold text that only it knows of.
      if (this.unsaved.length === 0) void leaveWhen(() => this.ask(window), closing ? close : reload);
      else void leaveWhen(() => this.mayLeave(window), reload);
      closing = false;
    });
    window.webContents.on('did-navigate', () => {
      leaving = false;
    });
    window.once('closed', () => {
      this.unsaved = [];
    });
  }

  private async saveAndAsk(window: BrowserWindow, show: () => void): Promise<boolean> {
    const ready = new Promise<void>((done) => {
      this.onReady = done;
    });
    push(window, 'window:leaving', undefined);
    await Promise.race([ready, sleep(SAVE_MS)]);
    if (this.unsaved.length === 0 || window.isDestroyed()) return true;
    show();
    return this.ask(window);
  }

  private async ask(window: BrowserWindow): Promise<boolean> {
    return (await dialog.showMessageBox(window, leaveQuestion(this.unsaved))).response === 0;
  }
}
