'use client';

import { useEffect, useState } from 'react';
import type { DeckSnapshot } from '@/common/channels/shell';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { useActiveScope } from '@/src/components/desktop-window/use-active-scope';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { DeckNotificationCard } from './deck-notification-card';

/** The one floating window of the command centre. The process says what it shows. */
export function CommandDeckPage() {
  const { mode, reveal, turn } = useDeckState();
  const { projectName } = useActiveScope();
  if (mode === 'hidden' || !reveal) return null;

  const review = async () => {
    const opened = await desktopApi()?.deckSetMode('deck');
    if (opened?.ok) return;
    // Without the panel the news is read in the main window.
    await desktopApi()?.deckNavigate(reveal.href ?? '/');
    await desktopApi()?.deckHide();
  };

  return (
    // A new card each time: the window shows once the page has measured it.
    <FloatingCard key={turn} onHeight={(height) => void desktopApi()?.deckResize({ mode, height })}>
      <div
        onPointerEnter={() => void desktopApi()?.deckEngaged(true)}
        onPointerLeave={() => void desktopApi()?.deckEngaged(false)}
      >
        <DeckNotificationCard
          title={reveal.title}
          body={reveal.body}
          projectName={projectName}
          onReview={review}
          onDismiss={() => void desktopApi()?.deckHide()}
        />
      </div>
    </FloatingCard>
  );
}

/** Listens before it asks: a change in between would be lost. */
function useDeckState(): DeckSnapshot & { turn: number } {
  const [state, setState] = useState<DeckSnapshot & { turn: number }>({
    mode: 'hidden',
    reveal: null,
    turn: 0,
  });
  useEffect(() => {
    const api = desktopApi();
    if (!api) return;
    const take = (next: DeckSnapshot) => setState(({ turn }) => ({ ...next, turn: turn + 1 }));
    const stop = api.onDeckState(take);
    api.deckReady().then(take, () => {});
    return stop;
  }, []);
  return state;
}
