'use client';

import { useEffect, useState } from 'react';
import type { DeckLayout, DeckSnapshot } from '@/common/channels/shell';
import type { HandoverItem } from '@/common/daemon/console';
import { useAuth } from '@/src/auth/auth-context';
import { COMMAND_CENTER, projectHref } from '@/src/components/common/page-links.pure';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { useActiveScope } from '@/src/components/desktop-window/use-active-scope';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { DeckNotificationCard } from './deck-notification-card';
import { DeckPanel, type DeckView } from './deck-panel';
import { DeckReviewPanel } from './deck-review-panel';
import { DeckSignedOut } from './deck-signed-out';

/** The one floating window of the command center. The process says what it shows. */
export function CommandDeckPage() {
  const { mode, reveal, turn } = useDeckState();
  const { projectId, projectName } = useActiveScope();
  const { status } = useAuth();
  const { layout, changeLayout } = useDeckLayout(turn);
  // Kept while the window is away: whoever calls it again goes on where they were.
  const [view, setView] = useState<DeckView>('overview');
  const [reviewed, setReviewed] = useState<HandoverItem | null>(null);
  if (mode === 'hidden') return null;

  const hide = () => void desktopApi()?.deckHide();
  const onHeight = (height: number) => void desktopApi()?.deckResize({ mode, height });
  const navigate = (href: string) => void desktopApi()?.deckNavigate(href);
  const fill = layout.size !== 'compact';

  if (mode === 'notification') {
    if (!reveal) return null;
    const isOfOpenProject = !reveal.projectId || reveal.projectId === projectId;
    const review = async () => {
      // A request of one agent has a page of its own. Everything else is in the panel, which shows the open project.
      const opened = reveal.href || !isOfOpenProject ? undefined : await desktopApi()?.deckSetMode('deck');
      if (opened?.ok) return setView('overview');
      const about = reveal.projectId || projectId;
      const home = about ? projectHref(about) : '/home';
      await desktopApi()?.deckNavigate(reveal.href ?? home + COMMAND_CENTER);
      await desktopApi()?.deckHide();
    };
    return (
      // A new card each time: the window shows once the page has measured it.
      <FloatingCard key={turn} hasMaterial onHeight={onHeight}>
        <div
          onPointerEnter={() => void desktopApi()?.deckEngaged(true)}
          onPointerLeave={() => void desktopApi()?.deckEngaged(false)}
        >
          <DeckNotificationCard
            title={reveal.title}
            body={reveal.body}
            projectName={isOfOpenProject ? projectName : null}
            onReview={review}
            onDismiss={hide}
          />
        </div>
      </FloatingCard>
    );
  }
  if (status === 'signed-out') {
    return <DeckSignedOut fill={fill} onSignIn={() => navigate('/')} onHide={hide} onHeight={onHeight} />;
  }
  if (mode === 'peek' && reviewed) {
    return (
      <DeckReviewPanel
        projectId={projectId}
        fill={fill}
        onHeight={onHeight}
        navigate={navigate}
        item={reviewed}
        onBack={() => void desktopApi()?.deckSetMode('deck')}
        onClose={hide}
      />
    );
  }
  return (
    <DeckPanel
      key={projectId}
      projectId={projectId}
      projectName={projectName}
      view={view}
      layout={layout}
      fill={fill}
      onHeight={onHeight}
      navigate={navigate}
      onView={setView}
      onLayout={changeLayout}
      onReview={(item) => {
        setReviewed(item);
        void desktopApi()?.deckSetMode('peek');
      }}
      onHide={hide}
    />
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

/** Read with each show: the place may have been changed in the main window, or by dragging. */
function useDeckLayout(turn: number) {
  const [layout, setLayout] = useState<DeckLayout>({ anchor: 'top-right', size: 'compact' });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each show asks again
  useEffect(() => {
    desktopApi()
      ?.deckGetConfig()
      .then(setLayout, () => {});
  }, [turn]);
  const changeLayout = async (choice: Partial<DeckLayout>) => {
    const answer = await desktopApi()?.deckSetLayout(choice);
    if (answer?.ok) setLayout(answer);
  };
  return { layout, changeLayout };
}
