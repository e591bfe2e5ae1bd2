'use client';

import { Plus, SquareTerminal, X } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { messageOf } from '@/common/text/error-message.pure';
import { closeTerminal, openTerminal, TerminalView } from '@/src/components/common/terminal-view';
import { useCollabStore } from '@/src/components/folders/collab-store';
import { ToolButton } from '@/src/components/folders/tool-button';
import { Button, cn, ErrorNote, scrollSideways } from '@/src/components/kit';

/** Shells in the open folder. Hiding them ends none. */
export function TerminalPanel() {
  // The list, the active id and whether the panel shows live in the store, so tabs are still there
  // when the panel is mounted again.
  const { terminals, activeTerminalId, setActiveTerminal, removeTerminal, setShowTerminal } =
    useCollabStore();
  // Only the last failure to open a shell is kept; each new try clears it first.
  const [problem, setProblem] = useState<string | null>(null);
  const tabs = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another one is in front
  useEffect(() => {
    // Only the name button of the active tab carries aria-current, so its parent is the whole tab
    // with its close button. 'nearest' moves the strip no further than needed, and without an
    // active tab nothing scrolls.
    const tab = tabs.current?.querySelector('[aria-current]')?.parentElement;
    tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [activeTerminalId, terminals.length]);

  // The shell is opened first and gets its tab only once its id is known. A failure therefore
  // leaves the tabs as they were and shows a note whose retry runs this again.
  const create = async () => {
    // The folder is remembered from before the wait, to be compared with the one that is open
    // after it.
    const { rootPath } = useCollabStore.getState();
    setProblem(null);
    try {
      const { id } = await openTerminal(rootPath ?? '');
      // The state is read again after the wait; the earlier one would miss a change of folder and
      // tabs added meanwhile.
      const store = useCollabStore.getState();
      // Another folder was opened meanwhile.
      if (store.rootPath !== rootPath) return closeTerminal(id);
      // With two tabs open the new one is called Terminal 3. The name is only a label made from
      // the count; tabs are told apart by id.
      store.addTerminal({ id, name: `Terminal ${store.terminals.length + 1}` });
    } catch (error) {
      console.error('[TerminalPanel] Failed to create terminal:', error);
      setProblem(messageOf(error));
    }
  };
  // A ref outlives a second run of the mount effect, as in React's Strict Mode during development.
  // Without it that run would still find no terminals, because the first is yet to open, and would
  // start another shell.
  const isNew = useRef(true);
  // As an effect event, create can be called from the mount effect without being one of its
  // dependencies.
  const begin = useEffectEvent(create);
  // Whoever opens the panel wants to type.
  useEffect(() => {
    // Shells left from an earlier showing are used again. Closing the last tab later starts no new
    // shell, since this runs on mount only; the empty state offers a button instead.
    if (isNew.current && useCollabStore.getState().terminals.length === 0) void begin();
    isNew.current = false;
  }, []);

  // The shell and its tab are two things: closeTerminal also serves create for a shell that never
  // got a tab, so the store has to be told separately.
  const close = (id: string) => {
    closeTerminal(id);
    removeTerminal(id);
  };

  return (
    <section aria-label="Terminal" className="flex h-full flex-col">
      <header className="flex h-8 shrink-0 items-center gap-1 pr-1.5 pl-3">
        <SquareTerminal aria-hidden="true" className="size-3.5 text-muted-foreground" />
        <h2 className="mr-2 font-medium text-xs">Terminal</h2>
        <div
          ref={tabs}
          onWheel={scrollSideways}
          className="flex min-w-0 gap-0.5 overflow-x-auto [scrollbar-width:none]"
        >
          {terminals.map(({ id, name }) => (
            <div
              key={id}
              className={cn(
                'group flex h-6 shrink-0 items-center rounded-sm text-muted-foreground text-xs hover:bg-accent',
                id === activeTerminalId && 'bg-secondary text-foreground hover:bg-secondary',
              )}
            >
              <button
                type="button"
                aria-current={id === activeTerminalId || undefined}
                onClick={() => setActiveTerminal(id)}
                className="bm-focus h-full max-w-32 truncate rounded-sm pl-2"
              >
                {name}
              </button>
              <button
                type="button"
                aria-label={`Close ${name}`}
                onClick={() => close(id)}
                className="bm-focus mx-0.5 grid size-4.5 place-items-center rounded-sm opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
              >
                <X aria-hidden="true" className="size-3" />
              </button>
            </div>
          ))}
        </div>
        <ToolButton label="New Terminal" className="size-6" onClick={() => void create()}>
          <Plus aria-hidden="true" />
        </ToolButton>
        <span className="flex-1" />
        <ToolButton label="Close Terminal" className="size-6" onClick={() => setShowTerminal(false)}>
          <X aria-hidden="true" />
        </ToolButton>
      </header>
      {problem ? <ErrorNote reason={problem} onRetry={() => void create()} className="m-2" /> : null}
      <div className="min-h-0 flex-1 bg-[#0a0a0a]" data-theme="dark">
        {terminals.map(({ id }) => (
          <TerminalView key={id} id={id} active={id === activeTerminalId} />
        ))}
        {terminals.length === 0 ? (
          <div className="grid h-full place-content-center justify-items-center gap-3 text-muted-foreground">
            No terminals open
            <Button size="sm" variant="outline" onClick={() => void create()}>
              New Terminal
            </Button>
          </div>
        ) : null}
      </div>
    </section>
  );
}
