import { revealCommandDeck } from '@/main/command-deck';
import { localhostUrl } from '@/main/ports';
import { isQuitting } from '@/main/quit';
import {
  setAttentionListener,
  setConsoleFeedTransport,
  stopConsoleFeed,
} from '@/quarn/daemon/console/console-feed';
import type { QuarnDaemon } from '@/quarn/daemon/server/server';

/** Lets the command centre read the daemon, and shows a card for whatever begins to wait for the owner. */
export function startCommandCentre(daemon: QuarnDaemon): void {
  setConsoleFeedTransport((request) => daemon.requestSelf(request));
  setAttentionListener(({ projectId, title, body, href }) => {
    if (isQuitting()) return;
    const home = projectId && `/projects/${encodeURIComponent(projectId)}/home`;
    void revealCommandDeck(localhostUrl, { reason: 'attention', title, body, href: href || home }).catch(
      () => {},
    );
  });
}

export function stopCommandCentre(): void {
  stopConsoleFeed();
  setConsoleFeedTransport(undefined);
}
