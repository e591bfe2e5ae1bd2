'use client';

import { X } from 'lucide-react';
import { createPortal } from 'react-dom';
import { useLogEnd } from '@/src/components/common/use-log-end';
import { IconButton } from '@/src/components/kit';
import { HudMotions } from './hud-indicator';
import { type HudItem, HudRow } from './hud-items';

/** What agents want the owner to know, over whatever page is open. */
export function ActivityCard({
  items,
  dismiss,
  clear,
}: {
  /**
   * Shown in the order given, with the last at the bottom. Their ids must differ, since they are
   * both the keys of the rows and what dismiss is called with.
   */
  items: readonly HudItem[];
  dismiss: (id: number) => void;
  /**
   * The close button calls this. The card has no hidden state of its own, so the parent has to
   * stop rendering it.
   */
  clear: () => void;
}) {
  // The id of the last item stands for the end of the list, and is undefined when the list is
  // empty.
  const end = useLogEnd<HTMLOListElement>(items.at(-1)?.id);
  // Drawn straight into the body, so no ancestor on the page can clip it. This needs a document,
  // so it can't be rendered on a server.
  return createPortal(
    <aside
      aria-label="From your agents"
      className="fixed top-13 right-3 z-30 w-[23rem] max-w-[calc(100vw-1.5rem)] animate-brimlet-in overflow-hidden rounded-xl bg-raised shadow-lg"
    >
      <HudMotions />
      <header className="flex h-10 items-center border-b pr-2 pl-4">
        <h2 className="flex-1 font-medium">From your agents</h2>
        <IconButton size="xs" label="Close" onClick={clear}>
          <X aria-hidden="true" />
        </IconButton>
      </header>
      <ol
        {...end}
        aria-live="polite"
        className="max-h-[min(26rem,60vh)] space-y-0.5 overflow-y-auto p-1.5 text-sm"
      >
        {items.map((item) => (
          <HudRow
            key={item.id}
            item={item}
            startsOpen={item.record.type === 'message'}
            onDismiss={() => dismiss(item.id)}
          />
        ))}
      </ol>
    </aside>,
    document.body,
  );
}
