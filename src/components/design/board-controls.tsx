'use client';

import { ChevronDown, CloudUpload, Maximize, Minus, Plus, Redo2, Undo2, X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import { Button, cn, IconButton, useBusy } from '@/src/components/kit';
import { shortcutLabel } from '@/src/components/kit/shortcut';
import { syncApp } from '@/src/quarn-client/sync-app';
import { countUnsaved } from './edit-history.pure';
import { changesWithoutPage } from './page-edits.pure';
import type { ChangedApp, SaveStatus } from './save-status.pure';
import type { PageEditing } from './use-page-edits';

const BAR = 'flex items-center rounded-lg bg-raised p-0.5 shadow-lg';

/**
 * Zooming goes by factors, so a step out and a step in cancel each other: 100% becomes 80%, and
 * 0.8 * 1.25 is 100% again.
 */
export function ZoomControls({
  zoom,
  onZoom,
  onFit,
  onLife,
}: {
  zoom: number;
  /**
   * Gets what to multiply the zoom by, not the zoom to reach.
   */
  onZoom: (factor: number) => void;
  onFit: () => void;
  onLife: () => void;
}) {
  return (
    <div className={BAR} role="toolbar" aria-label="Zoom" data-board-panel>
      <IconButton size="tool" label="Zoom out (−)" onClick={() => onZoom(1 / 1.25)}>
        <Minus />
      </IconButton>
      <button
        type="button"
        title="Show at real size (0)"
        className="bm-focus h-7 w-12 rounded-md text-muted-foreground text-xs tabular-nums hover:bg-accent hover:text-foreground"
        onClick={onLife}
      >
        {Math.round(zoom * 100)}%
      </button>
      <IconButton size="tool" label="Zoom in (+)" onClick={() => onZoom(1.25)}>
        <Plus />
      </IconButton>
      <IconButton size="tool" label="Show everything (F)" onClick={onFit}>
        <Maximize />
      </IconButton>
    </div>
  );
}

/** Opens the list of pages and names the one that was picked. */
export function PagePicker({
  title,
  count,
  children,
}: {
  /**
   * Without a title the button says "Pages" and adds the count.
   */
  title?: string;
  count: number;
  /**
   * Called while the list is open and not before, so a closed picker builds no list. The function
   * it gets closes the list but leaves the focus alone.
   */
  children: (close: () => void) => ReactNode;
}) {
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const onKey = (event: KeyboardEvent) => {
    // With the list closed, Escape passes through to the board, where it unpicks the page or goes
    // back to pan mode.
    if (!open || event.key !== 'Escape') return;
    // The picked page stays picked.
    event.stopPropagation();
    setOpen(false);
    // The list goes away together with whatever had the focus in it, so the focus is put back on
    // the button.
    button.current?.focus();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a key closes the whole list
    <div className="relative" data-board-panel onKeyDown={onKey}>
      <button
        ref={button}
        type="button"
        aria-expanded={open}
        className={cn(BAR, 'bm-focus h-8 max-w-72 gap-2 px-3 text-sm hover:text-foreground')}
        onClick={() => setOpen(!open)}
      >
        <span className="truncate font-medium">{title ?? 'Pages'}</span>
        {title ? null : <span className="text-faint text-xs tabular-nums">{count}</span>}
        <ChevronDown aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
      </button>
      {open ? children(() => setOpen(false)) : null}
    </div>
  );
}

/**
 * `Remark` looks its colour up by the tone of a status, so a new tone needs an entry here.
 */
const TONE = { ok: 'text-success', warn: 'text-warning', error: 'text-danger' };

/** What the files don't have yet, and how the last save went. */
export function BoardSaveBar({
  projectId,
  pages,
  inUse,
  edits,
}: {
  projectId: string;
  pages: readonly DesignPage[];
  /** Pages in use don't show changes, so they can't be saved from there. */
  inUse: boolean;
  edits: PageEditing;
}) {
  // The status lives in `edits`, not here: a save writes it there, and this bar and `SendOn`
  // replace or clear it through `setStatus`.
  const { saving, status, history, setStatus } = edits;
  const unsaved = countUnsaved(edits.unsaved, pages);
  // Changes whose page is not among `pages` get a remark of their own below, which stays until
  // they are forgotten.
  const gone = changesWithoutPage(edits.unsaved, pages);
  // `index` counts the entries that are in effect. With 3 entries and an index of 3 there is
  // something to undo and nothing to redo; at 1 both are possible, and at 0 only redo is.
  const canUndo = history.index > 0;
  const canRedo = history.index < history.entries.length;
  // `makeRoom` may keep the status for the sake of its apps but empties the message. This turns
  // false then, and the timer doesn't start over.
  const isDone = status?.tone === 'ok' && status.message !== '';
  // It lies over the pages. What can still be done stays at hand.
  const makeRoom = useEffectEvent(() =>
    setStatus(status?.apps?.length ? { ...status, message: '', reasons: [] } : null),
  );
  // Good news leaves after 5 seconds, while warnings and errors stay until they are closed or
  // replaced. As `isDone` is the one dependency, other renders in between don't start the time
  // anew.
  useEffect(() => {
    if (!isDone) return;
    const timer = setTimeout(() => makeRoom(), 5000);
    return () => clearTimeout(timer);
  }, [isDone]);
  // This has to stay below the hooks, which must run in the same order at each render. `canRedo`
  // counts too: with everything undone there is nothing to save, but the bar is still needed for
  // its redo button.
  if (unsaved === 0 && gone.length === 0 && !status && !canRedo) return null;
  return (
    <div
      className="flex max-w-[min(32rem,100%)] flex-col gap-1 rounded-lg bg-raised p-1 text-sm shadow-lg"
      data-board-panel
      role="status"
    >
      {unsaved > 0 || canRedo ? (
        <div className="flex flex-wrap items-center gap-0.5 pl-2">
          <span className="mr-2 whitespace-nowrap text-muted-foreground">
            {unsaved === 0 ? 'No changes' : unsaved === 1 ? '1 unsaved change' : `${unsaved} unsaved changes`}
          </span>
          {inUse ? (
            <span className="pr-2 text-faint">Kept until you edit again.</span>
          ) : (
            <>
              <IconButton
                size="tool"
                label={`Undo (${shortcutLabel('Z')})`}
                disabled={!canUndo || saving}
                onClick={edits.undo}
              >
                <Undo2 />
              </IconButton>
              <IconButton
                size="tool"
                label={`Redo (${shortcutLabel('Shift+Z')})`}
                disabled={!canRedo || saving}
                onClick={edits.redo}
              >
                <Redo2 />
              </IconButton>
              <Button
                size="xs"
                variant="ghost"
                className="ml-1 h-7"
                disabled={saving || unsaved === 0}
                onClick={edits.discard}
              >
                Discard
              </Button>
              <Button
                size="xs"
                className="h-7 px-3"
                disabled={unsaved === 0}
                onClick={edits.save}
                loading={saving}
              >
                Save
              </Button>
            </>
          )}
        </div>
      ) : null}
      {gone.map(({ pageId, reasons }) => (
        <Remark
          key={pageId}
          tone="warn"
          message="A page was moved or deleted before your changes of it were saved."
          reasons={reasons}
          closeLabel="Forget these changes"
          onClose={() => edits.forget(pageId)}
        />
      ))}
      {status ? (
        <Remark {...status} onClose={() => setStatus(null)}>
          {status.apps?.length ? (
            <SendOn projectId={projectId} apps={status.apps} onSent={setStatus} />
          ) : null}
        </Remark>
      ) : null}
    </div>
  );
}

/**
 * Serves both the lost changes and the last save. An empty message is left out, which lets a
 * status that `makeRoom` has shortened show just its button.
 */
function Remark({
  tone,
  message,
  reasons,
  closeLabel = 'Close',
  onClose,
  children,
}: Pick<SaveStatus, 'tone' | 'message' | 'reasons'> & {
  closeLabel?: string;
  onClose: () => void;
  children?: ReactNode;
}) {
  // The reasons double as React keys, which have to be unique, so repeated ones are taken out by
  // the Set before they are drawn.
  return (
    <div className="flex items-start gap-2 py-1 pr-1 pl-2">
      <div className="min-w-0 flex-1">
        {message ? <p className={cn('font-medium', TONE[tone])}>{message}</p> : null}
        {[...new Set(reasons)].map((reason) => (
          <p key={reason} className="text-muted-foreground text-xs">
            {reason}
          </p>
        ))}
        {children}
      </div>
      <IconButton size="xs" className="-m-0.5" label={closeLabel} onClick={onClose}>
        <X />
      </IconButton>
    </div>
  );
}

/** Brings the apps that a save has changed up to date in the cloud, for the team's other computers. */
function SendOn({
  projectId,
  apps,
  onSent,
}: {
  projectId: string;
  apps: readonly ChangedApp[];
  onSent: (status: SaveStatus) => void;
}) {
  // `busy` holds while the apps are being sent and puts the button in its loading state.
  const [busy, send] = useBusy(async () => {
    // Collects the apps that failed, so that the next try sends these and not the ones that got
    // through.
    const left: ChangedApp[] = [];
    // A Set, because several apps can fail for the same reason, which is then told once.
    const reasons = new Set<string>();
    // One app after the other, each awaited. A problem with one doesn't keep the rest from being
    // sent.
    for (const app of apps) {
      // Others may have sent theirs meanwhile, which have to come here first.
      const problem = await syncApp(projectId, app);
      // `syncApp` gives back the problem as text, and nothing when all went well.
      if (!problem) continue;
      left.push(app);
      reasons.add(problem);
    }
    // Replaces the whole status. If the second of three apps fails, `apps` holds that one and the
    // button stays for it. If none fails, the new status has no apps, so the button goes and the
    // message leaves by itself after a while.
    onSent(
      left.length === 0
        ? { tone: 'ok', message: 'The cloud has your changes too.', reasons: [] }
        : {
            tone: 'error',
            message: 'Your changes are saved here, but couldn’t be sent.',
            reasons: [...reasons],
            apps: left,
          },
    );
  });
  return (
    <Button
      size="xs"
      variant="outline"
      className="my-1 h-7"
      onClick={send}
      loading={busy}
      icon={<CloudUpload aria-hidden="true" />}
    >
      {busy ? 'Sending…' : 'Send to the cloud'}
    </Button>
  );
}
