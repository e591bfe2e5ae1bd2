'use client';

import { BadgeCheck, Pencil, Plus, Trash2 } from 'lucide-react';
import { useRef, useState } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import { Button, cn, Spinner, useBusy } from '@/src/components/kit';
import { type HandOver, handedOverAgo } from './hand-over.pure';

/** All pages of the board by name. It lies over the board until something else is pressed. */
export function PageList({
  pages,
  handOvers,
  activeId,
  creating,
  onPick,
  onCreate,
  onRename,
  onDelete,
  onClose,
}: {
  pages: readonly DesignPage[];
  /**
   * By page id. A page without an entry shows its file name in the second line of its row instead.
   */
  handOvers: ReadonlyMap<string, HandOver>;
  activeId: string | null;
  creating: boolean;
  onPick: (id: string) => void;
  onCreate: () => void;
  /**
   * The row waits for this promise and shows a spinner beside the title meanwhile.
   */
  onRename: (id: string, title: string) => Promise<void>;
  onDelete: (id: string) => void;
  onClose: () => void;
}) {
  // The first button covers the whole window at z-30, below the list at z-40, so a press anywhere
  // outside the list lands on it and closes the list. It stays out of the tab order, because it is
  // only there for the pointer.
  return (
    <>
      <button
        type="button"
        aria-label="Close the list"
        tabIndex={-1}
        className="fixed inset-0 z-30 cursor-default"
        onClick={onClose}
      />
      <div
        className="absolute top-full left-0 z-40 mt-1.5 max-h-[min(420px,100cqh_-_3rem)] w-[min(20rem,100cqw)] animate-brimlet-in overflow-y-auto rounded-lg bg-popover p-1 shadow-lg"
        data-board-panel
      >
        <Button
          variant="ghost"
          autoFocus
          loading={creating}
          icon={<Plus aria-hidden="true" className="text-muted-foreground" />}
          className="w-full justify-start gap-2 rounded-sm px-2 font-normal text-foreground has-[>svg]:px-2"
          onClick={onCreate}
        >
          New blank page
        </Button>
        {pages.map((page) => (
          <Row
            key={page.id}
            page={page}
            handOver={handOvers.get(page.id)}
            active={page.id === activeId}
            onPick={onPick}
            onRename={onRename}
            onDelete={onDelete}
          />
        ))}
      </div>
    </>
  );
}

/**
 * A row is either a button that picks its page or a field that renames it, and `draft` alone
 * decides which. The tools for renaming and deleting are left out while the field is open.
 */
function Row({
  page: { id, title, file, syncs },
  handOver,
  active,
  onPick,
  onRename,
  onDelete,
}: {
  page: DesignPage;
  handOver?: HandOver;
  active: boolean;
  onPick: (id: string) => void;
  onRename: (id: string, title: string) => Promise<void>;
  onDelete: (id: string) => void;
}) {
  // Null means that nobody is renaming. An empty string is still a draft, so clearing the field
  // doesn't close it.
  const [draft, setDraft] = useState<string | null>(null);
  /** The keyboard goes on from the row whose name it wrote. */
  const goesOn = useRef(false);
  // Runs on Enter and when the field loses the focus. An empty or unchanged name only closes the
  // field: with the title "Home", the draft " Home " is trimmed to "Home" and nothing is sent.
  const [busy, commit] = useBusy(async () => {
    const next = draft?.trim();
    // Comes before the waiting, so the field closes at once and the row can show its spinner while
    // the new name is on its way.
    setDraft(null);
    if (!next || next === title) return;
    await onRename(id, next);
  });
  // Renaming starts from the present title, which the field selects when it gets the focus, so
  // typing replaces it and an arrow key keeps it.
  const tools = [
    { does: 'Rename', icon: <Pencil />, run: () => setDraft(title) },
    { does: 'Delete', icon: <Trash2 />, run: () => onDelete(id) },
  ];
  return (
    <div
      className={cn(
        'group/row relative flex items-center gap-1 rounded-sm pr-1 hover:bg-accent',
        active && 'bg-accent',
      )}
    >
      {draft === null ? (
        <button
          ref={(row) => {
            // React calls this when the button takes the place of the field. The flag is used up
            // right away, or a later render would pull the focus back to this row.
            if (row && goesOn.current) row.focus();
            goesOn.current = false;
          }}
          type="button"
          aria-current={active || undefined}
          className="bm-focus min-w-0 flex-1 rounded-sm px-2 py-1.5 text-left"
          onClick={() => onPick(id)}
        >
          <span className="flex items-center gap-1.5 text-sm">
            <span className={cn('truncate', active && 'font-medium')}>{title}</span>
            {busy ? <Spinner className="size-3.5" /> : null}
          </span>
          <span className="flex items-center gap-1.5 text-faint text-xs" title={file}>
            <span className="truncate">
              {handOver
                ? `${handedOverAgo(handOver.at, Date.now())}${handOver.note ? ` · ${handOver.note}` : ''}`
                : file}
            </span>
            {handOver ? (
              <BadgeCheck aria-label="Handed over by the team" className="size-3.5 shrink-0 text-success" />
            ) : null}
            {syncs ? null : (
              <span
                className="shrink-0 rounded-full bg-muted px-1.5 text-2xs text-muted-foreground"
                title="Outside every app folder, so this page stays on this computer"
              >
                local
              </span>
            )}
          </span>
        </button>
      ) : (
        <input
          // biome-ignore lint/a11y/noAutofocus: renaming begins with writing
          autoFocus
          aria-label={`New title of ${title}`}
          value={draft}
          maxLength={120}
          className="m-1 h-8 min-w-0 flex-1 rounded-md border border-input bg-raised px-2 text-sm outline-none focus:border-primary"
          onChange={({ target }) => setDraft(target.value)}
          onFocus={({ target }) => target.select()}
          onBlur={commit}
          onKeyDown={(event) => {
            // Keys pressed while writing a name stay in the field and don't reach key handlers
            // further up in the React tree.
            event.stopPropagation();
            // While a word is being composed, as in Japanese, Enter and Escape belong to the input
            // method and mustn't end the renaming.
            if (event.nativeEvent.isComposing) return;
            // Set anew with each key, so it is true only if the last one was Enter or Escape.
            // Whoever ends the renaming by pressing elsewhere keeps the focus there.
            goesOn.current = event.key === 'Enter' || event.key === 'Escape';
            // The row that has the focus then isn't pressed.
            if (goesOn.current) event.preventDefault();
            // Enter goes through the same checks as losing the focus. Escape only drops the draft,
            // so the title stays.
            if (event.key === 'Enter') void commit();
            else if (event.key === 'Escape') setDraft(null);
          }}
        />
      )}
      {draft === null
        ? tools.map(({ does, icon, run }) => (
            <button
              key={does}
              type="button"
              title={`${does} this page`}
              aria-label={`${does} ${title}`}
              className="bm-focus grid size-6 shrink-0 place-items-center rounded-sm text-muted-foreground opacity-0 hover:bg-secondary hover:text-foreground focus-visible:opacity-100 group-hover/row:opacity-100 [&_svg]:size-3.5"
              onClick={run}
            >
              {icon}
            </button>
          ))
        : null}
    </div>
  );
}
