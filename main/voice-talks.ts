import type { TalkRequests } from '@/common/channels/shell';
import { to } from '@/common/daemon/routes';
import { windowOf } from '@/desktop/windows';
import type { AppDaemon } from '@/quarn/host/app-daemon';
import { answerPages } from '@/system/page-channels';
import type { VoiceHud } from './voice-hud';

/** The talks with the voice agent, each with the page that holds it: one that is gone can't say that its talk is over. */
export class HeldTalks {
  private readonly held = new Map<string, number>();
  private readonly followed = new Set<number>();

  constructor(
    private readonly ask: AppDaemon['ask'],
    private readonly voiceHud: Pick<VoiceHud, 'updateVoiceHudState'>,
  ) {
    answerPages<TalkRequests>({
      'voice:hold-talk': ({ pageId }, talk, holds) => {
        if (!holds) return void this.held.delete(talk);
        this.held.set(talk, pageId);
        this.follow(pageId);
      },
    });
  }

  /** Ends what is still talked about: in one page, or everywhere because the app quits. */
  async end(page?: number): Promise<void> {
    const over = [...this.held].filter(([, pageId]) => page === undefined || pageId === page);
    if (over.length > 0) this.voiceHud.updateVoiceHudState('idle');
    await Promise.all(
      over.map(([talk]) => {
        this.held.delete(talk);
        const path = to('/voice-talks/:talkId', { talkId: talk });
        return this.ask({ path, method: 'PATCH', body: { status: 'ended' } });
      }),
    );
  }

  private follow(pageId: number): void {
    if (this.followed.has(pageId)) return;
    const window = windowOf(pageId);
    if (!window) return void this.end(pageId);
    this.followed.add(pageId);
    window.webContents.on('did-navigate', () => void this.end(pageId));
    window.once('closed', () => {
      this.followed.delete(pageId);
      void this.end(pageId);
    });
  }
}
