import type { PagePushes, PushChannel } from '@/common/channels';
import type { PageChannelReply } from '@/common/channels/reply';
import { failureInWords, messageOf } from '@/common/text/error-message.pure';
import { BrowserWindow, type IpcMainInvokeEvent, ipcMain } from '@/desktop/runtime';
import { windowOf } from '@/desktop/windows';
import type { PageAnswer, PageChannels } from '@/system/page-channels';

/**
 * The one place where pages and process meet: every request is checked here to come from a frame
 * that shows the app's own pages, whatever else a window may have loaded.
 */
export function createPageChannels(origin: string): PageChannels {
  return {
    handle(channel, answer) {
      ipcMain.handle(channel, (event, ...args) => reply(event, origin, answer, args));
      return () => ipcMain.removeHandler(channel);
    },
    broadcast(channel, payload) {
      for (const window of BrowserWindow.getAllWindows()) push(window, channel, payload);
    },
    sendTo(pageId, channel, payload) {
      push(windowOf(pageId), channel, payload);
    },
  };
}

/** Sends to one window; one that is gone misses nothing it could show. */
export function push<C extends PushChannel>(
  window: BrowserWindow | null | undefined,
  channel: C,
  payload: PagePushes[C],
): void {
  if (!window || window.isDestroyed() || window.webContents.isDestroyed()) return;
  window.webContents.send(channel, payload);
}

/** Failures travel as values: the runtime would put its own words before the sentence for the user. */
async function reply(
  event: IpcMainInvokeEvent,
  origin: string,
  answer: PageAnswer<never>,
  args: unknown[],
): Promise<PageChannelReply> {
  const url = event.senderFrame?.url ?? '';
  if (!URL.canParse(url) || new URL(url).origin !== origin) {
    return { failure: 'Only pages of Brimlet may ask this.' };
  }
  try {
    return { value: await answer({ pageId: event.sender.id, url }, ...(args as never)) };
  } catch (error) {
    return { failure: failureInWords(messageOf(error)) };
  }
}
