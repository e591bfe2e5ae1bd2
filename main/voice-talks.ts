import { askDaemon } from '@/quarn/host';
import { pageChannels } from '@/system/page-channels';
import { BrowserWindow } from './desktop';

/** The talks with the voice agent, each with the page that holds it: one that is gone can't say that its talk is over. */
const held = new Map<string, number>();
const followed = new Set<number>();

export function registerVoiceTalkChannels(): void {
  pageChannels().handle('voice:hold-talk', ({ pageId }, talk, holds) => {
    if (!holds) return void held.delete(talk);
    held.set(talk, pageId);
    followPage(pageId);
  });
}

/** Ends what is still talked about: in one page, or everywhere because the app quits. */
export async function endHeldTalks(page?: number): Promise<void> {
  const over = [...held].filter(([, pageId]) => page === undefined || pageId === page);
  await Promise.all(
    over.map(([talk]) => {
      held.delete(talk);
      const path = `/voice-talks/${encodeURIComponent(talk)}`;
      return askDaemon({ path, method: 'PATCH', body: { status: 'ended' } });
    }),
  );
}

function followPage(pageId: number): void {
  if (followed.has(pageId)) return;
  const window = BrowserWindow.getAllWindows().find(
    (candidate) => !candidate.isDestroyed() && candidate.webContents.id === pageId,
  );
  if (!window) return void endHeldTalks(pageId);
  followed.add(pageId);
  window.webContents.on('did-navigate', () => void endHeldTalks(pageId));
  window.once('closed', () => {
    followed.delete(pageId);
    void endHeldTalks(pageId);
  });
}
