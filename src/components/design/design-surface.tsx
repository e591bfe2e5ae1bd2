'use client';

import { LayoutGrid } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { type CanvasNote, INK_COLORS } from '@/common/design/annotations.pure';
import type { DesignPage } from '@/common/design/design-records';
import type { CanvasMode } from '@/common/design/frame-messages';
import type { ConversationArtifact } from '@/common/steps/conversation-records';
import { toDeliverable } from '@/src/components/files/deliverables.pure';
import { Button, ConfirmDialog, cn, EmptyState, ErrorNote, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { InkLayer, LinkLayer, StickyNote } from './annotation-layers';
import { Artboard, type ArtboardEvents } from './artboard';
import { PagePicker, SaveBar, ZoomControls } from './board-controls';
import { boundsOf, firstView, viewOf, visibleIn } from './board-view.pure';
import { MODES, ModeToolbar } from './canvas-tools';
import { withMark, withoutMarks } from './canvasAnnotations.pure';
import { countUnsaved } from './edit-history.pure';
import { handOversOf } from './hand-over.pure';
import { InspectorPanel, type InspectorTab } from './inspector-panel';
import { PageList } from './page-list';
import { ShareButton } from './share-button';
import { useArtboards } from './use-artboards';
import { useBoard } from './use-board';
import { useBoardView } from './use-board-view';
import { useGestures } from './use-gestures';
import { useKeptEdits } from './use-kept-edits';
import { usePageEdits } from './use-page-edits';
import { usePictureTools } from './use-picture-tools';

const TYPES = 'input, textarea, select, [contenteditable], [role=dialog]';

/** The design board of a project: all its pages side by side, live, to look at, to use, to change and to mark. */
export function DesignSurface({ projectId }: { projectId: string }) {
  const store = useBoard(projectId);
  const { isRead, pages: stored, marks, error, reload, creating } = store;
  const frame = useRef<HTMLElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const ground = useRef<HTMLDivElement>(null);
  const view = useBoardView(frame, world, ground);
  const [mode, setMode] = useState<CanvasMode>('pan');
  const [activeId, setActiveId] = useState<string | null>(null);
  const [held, setHeld] = useState(false);
  const [hovered, setHovered] = useState<string | null>(null);
  const [color, setColor] = useState<string>(INK_COLORS[0]);
  const [erasing, setErasing] = useState(false);
  const [editingNote, setEditingNote] = useState<string | null>(null);
  const [deleting, setDeleting] = useState<string | null>(null);
  const [tab, setTab] = useState<InspectorTab>('simple');

  const handedOver = useHandOvers(stored, projectId);
  const kept = useKeptEdits(projectId);
  const { unsaved } = kept.edits;
  const needed = useMemo(
    () => new Set([...Object.keys(unsaved), ...(activeId ? [activeId] : [])]),
    [unsaved, activeId],
  );
  const artboards = useArtboards(stored, view, needed, mode === 'use');

  const show = useCallback(
    (id: string) => {
      const page = stored.find((one) => one.id === id);
      if (page) view.fly(viewOf(page, view.size()));
    },
    [stored, view],
  );
  const pick = useCallback(
    (id: string, byLink: boolean) => {
      setActiveId(id);
      if (byLink) show(id);
      // Keys are for the board again, not for the page that was clicked.
      frame.current?.focus({ preventScroll: true });
    },
    [show],
  );
  const edits = usePageEdits({ projectId, board: store, frame, artboards, kept, mode, onPick: pick });
  const gestures = useGestures({
    board: store,
    pages: stored,
    marks,
    view,
    mode,
    held,
    color,
    erasing,
    onPick: setActiveId,
    onEditNote: setEditingNote,
  });
  const { moving, movingNote, stroke, wire, armed, target } = gestures;
  const pages = useMemo(
    () =>
      moving ? stored.map((page) => (page.id === moving.id ? { ...page, ...moving.place } : page)) : stored,
    [stored, moving],
  );

  const fit = useCallback(() => {
    const all = boundsOf(stored);
    if (all) view.fly(viewOf(all, view.size()));
  }, [stored, view]);
  const isOpen = useRef(false);
  useEffect(() => {
    if (isOpen.current || stored.length === 0 || view.size().width === 0) return;
    isOpen.current = true;
    view.set(firstView(stored, view.size()));
  }, [stored, view]);

  const changeMode = useCallback(
    (next: CanvasMode) => {
      setMode(next);
      gestures.cancelWire();
      setHovered(null);
    },
    [gestures.cancelWire],
  );

  // The panel beside the board takes some of its room.
  const isEditing = mode === 'inspect';
  // biome-ignore lint/correctness/useExhaustiveDependencies: only as the panel opens
  useEffect(() => {
    if (isEditing && activeId) show(activeId);
  }, [isEditing]);

  const latest = useRef({ mode, show, view, stored, gestures, artboards });
  latest.current = { mode, show, view, stored, gestures, artboards };
  const events = useMemo<ArtboardEvents>(
    () => ({
      onPick(id) {
        if (latest.current.mode === 'connect') latest.current.gestures.wireFrom(id);
        setActiveId(id);
      },
      onReach(id) {
        const { view: at, stored: all, show: fly } = latest.current;
        if (!visibleIn(all, at.current(), at.size(), -0.1).includes(id)) fly(id);
      },
      onDelete: setDeleting,
      onStartMove: gestures.startMove,
      onStartResize: gestures.startResize,
      onStartWire: gestures.startWire,
      onHover: setHovered,
      onLoaded: artboards.onLoaded,
    }),
    [gestures.startMove, gestures.startResize, gestures.startWire, artboards.onLoaded],
  );

  const create = async () => {
    const id = await store.createPage();
    if (id) setActiveId(id);
    if (id) setTimeout(() => latest.current.show(id));
  };

  const { mark } = store;
  const noteEvents = useMemo(
    () => ({
      onStartMove: gestures.startMoveNote,
      onEdit: setEditingNote,
      onDone(note: CanvasNote, text: string) {
        setEditingNote((id) => (id === note.id ? null : id));
        // The field goes, and with it the place where keys are heard.
        if (document.activeElement?.matches('textarea')) frame.current?.focus({ preventScroll: true });
        if (text !== note.text) markNow.current(withMark('notes', { ...note, text }));
      },
      onDelete: (id: string) => markNow.current(withoutMarks('notes', [id])),
    }),
    [gestures.startMoveNote],
  );
  const markNow = useRef(mark);
  markNow.current = mark;
  const deleteLink = useCallback((id: string) => markNow.current(withoutMarks('links', [id])), []);

  const active = stored.find(({ id }) => id === activeId);
  const node = edits.selection?.node ?? null;
  const edited = edits.selection ? stored.find(({ id }) => id === edits.selection!.pageId) : active;
  const pictures = usePictureTools(projectId, edited, node, artboards.sources[edited?.id ?? '']?.url);

  const onKeyDown = (event: KeyboardEvent) => {
    const at = event.target as HTMLElement;
    const key = event.key.toLowerCase();
    const command = event.ctrlKey || event.metaKey;
    if (command && key === 's') {
      event.preventDefault();
      // A field tells what was typed when it is left. The next keys are for the board.
      frame.current?.focus({ preventScroll: true });
      return void edits.save();
    }
    if (at.matches(TYPES) || at.closest('[role=dialog]')) return;
    if (key === ' ') {
      // Whoever came to a control by keyboard presses it.
      if (at !== frame.current && at.matches(':focus-visible')) return;
      event.preventDefault();
      return setHeld(true);
    }
    if (key === 'control' || key === 'meta') return setHeld(true);
    const done = command
      ? key === 'z'
        ? event.shiftKey
          ? edits.redo
          : edits.undo
        : key === 'y'
          ? edits.redo
          : undefined
      : keyAction(event, key);
    if (!done) return;
    event.preventDefault();
    done();
  };

  const keyAction = (event: KeyboardEvent, key: string): (() => void) | undefined => {
    const known = MODES.find((one) => one.key === key);
    if (known) return () => changeMode(known.id === mode ? 'pan' : known.id);
    const [dx, dy] = ARROWS[key] ?? [0, 0];
    if (dx || dy) {
      const far = event.shiftKey ? 100 : 10;
      if (mode === 'pan' && active && event.target === frame.current) {
        const { x, y, width, height } = active;
        return () => store.place(active.id, { x: x + dx * far, y: y + dy * far, width, height });
      }
      const { x, y, zoom } = view.current();
      return () => view.set({ x: x - dx * far * 6, y: y - dy * far * 6, zoom });
    }
    switch (key) {
      case '+':
      case '=':
        return () => view.zoomBy(1.25);
      case '-':
        return () => view.zoomBy(1 / 1.25);
      case '0':
        return () => view.zoomBy(1 / view.current().zoom);
      case 'f':
        return fit;
      case 'escape':
        return () => (mode === 'pan' ? setActiveId(null) : changeMode('pan'));
      case 'enter':
        if (event.target !== frame.current) return undefined;
        if (mode === 'note') {
          const { width, height } = view.size();
          const { left, top } = frame.current!.getBoundingClientRect();
          return () =>
            gestures.addNote(view.pointOf({ clientX: left + width / 2, clientY: top + height / 2 }));
        }
        return active && (() => show(active.id));
      case 'delete':
      case 'backspace':
        return mode === 'pan' && active && event.target === frame.current
          ? () => setDeleting(active.id)
          : undefined;
      default:
        return undefined;
    }
  };

  const keys = useRef(onKeyDown);
  keys.current = onKeyDown;
  useEffect(() => {
    let isHere = false;
    const notice = ({ target }: Event) => {
      isHere = Boolean(frame.current?.parentElement?.contains(target as Node));
    };
    // What had the focus may be gone, such as a button that was needed once: the keys are still for the board.
    const onKey = (event: KeyboardEvent) => {
      if (!isHere || event.target !== document.body) return;
      frame.current?.focus({ preventScroll: true });
      keys.current(event);
    };
    const listeners = [
      ['focusin', notice],
      ['pointerdown', notice],
      ['keydown', onKey],
    ] as [string, EventListener][];
    for (const [name, listener] of listeners) window.addEventListener(name, listener);
    return () => {
      for (const [name, listener] of listeners) window.removeEventListener(name, listener);
    };
  }, []);

  const tree = edited && edits.trees[edited.id];
  const toDelete = stored.find(({ id }) => id === deleting);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keys work wherever one is on the board
    <div
      className="flex h-full min-h-0"
      onKeyDown={({ nativeEvent }) => onKeyDown(nativeEvent)}
      onKeyUp={({ key }) => [' ', 'Control', 'Meta'].includes(key) && setHeld(false)}
      onBlur={({ currentTarget, relatedTarget }) => !currentTarget.contains(relatedTarget) && setHeld(false)}
    >
      <section
        ref={frame}
        aria-label="Design board"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: its keys need a place to be pressed at
        tabIndex={0}
        className={cn(
          'relative min-w-0 flex-1 touch-none select-none overflow-clip bg-sunken outline-none focus-visible:shadow-[inset_0_0_0_1px_var(--bm-blue-text)]',
          held ? 'cursor-grab' : CURSOR[mode],
        )}
        {...gestures.handlers}
      >
        <div
          ref={ground}
          className="absolute -inset-8 bg-[radial-gradient(circle,var(--bm-border-control)_1px,transparent_1px)] bg-[length:24px_24px] will-change-transform"
        />
        <div
          ref={world}
          className="absolute top-0 left-0 size-0 origin-top-left [--legible:max(1,var(--unzoom))] [--unzoom:1]"
        >
          {pages.map((page) => {
            const source = artboards.sources[page.id];
            return (
              <Artboard
                key={page.id}
                page={page}
                url={source?.url}
                nonce={source?.nonce}
                error={source?.error}
                live={artboards.live.has(page.id)}
                active={page.id === activeId}
                moving={page.id === moving?.id}
                armed={page.id === armed || page.id === wire?.from}
                targetable={
                  Boolean(armed || wire) && page.id !== armed && page.id !== wire?.from && page.id !== target
                }
                ringed={page.id === target || (page.id === hovered && !wire)}
                handedOver={handedOver.has(page.id)}
                mode={mode}
                held={held}
                events={events}
              />
            );
          })}
          <LinkLayer
            pages={pages}
            links={marks.links}
            wire={wire}
            interactive={mode === 'connect'}
            onDelete={deleteLink}
          />
          <InkLayer ink={stroke ? [...marks.ink, stroke] : marks.ink} />
          {marks.notes.map((note) => (
            <StickyNote
              key={note.id}
              note={note.id === movingNote?.id ? movingNote : note}
              editing={note.id === editingNote}
              draggable={(mode === 'pan' || mode === 'note') && !held}
              {...noteEvents}
            />
          ))}
        </div>

        {isRead && stored.length === 0 ? (
          <div className="absolute inset-0 grid place-items-center">
            <EmptyState
              icon={<LayoutGrid />}
              title="Nothing is drawn yet"
              action={
                <Button size="sm" disabled={creating} onClick={create}>
                  New blank page
                </Button>
              }
            >
              Ask your team for a design. Every page they draw stands here, live.
            </EmptyState>
          </div>
        ) : null}
        {isRead ? null : (
          <div className="absolute inset-0 grid place-items-center">
            {error ? <ErrorNote reason={error} onRetry={reload} /> : <Spinner label="Opening the board…" />}
          </div>
        )}

        <div
          className="@container/board pointer-events-none absolute inset-3 z-40 flex flex-col justify-between [&_[data-board-panel]]:pointer-events-auto"
          onPointerDown={(event) => event.stopPropagation()}
        >
          <div className="flex items-start justify-between gap-3">
            {stored.length > 0 ? (
              <PagePicker title={active?.title} count={stored.length}>
                {(close) => (
                  <PageList
                    pages={stored}
                    handOvers={handedOver}
                    activeId={activeId}
                    creating={creating}
                    onPick={(id) => {
                      close();
                      pick(id, true);
                    }}
                    onCreate={() => create().then(close)}
                    onRename={store.renamePage}
                    onDelete={setDeleting}
                    onClose={close}
                  />
                )}
              </PagePicker>
            ) : (
              <span />
            )}
            <SaveBar
              projectId={projectId}
              unsaved={countUnsaved(edits.unsaved, stored)}
              inUse={mode === 'use'}
              saving={edits.saving}
              status={edits.status}
              canUndo={edits.history.index > 0}
              canRedo={edits.history.index < edits.history.entries.length}
              onUndo={edits.undo}
              onRedo={edits.redo}
              onSave={edits.save}
              onDiscard={edits.discard}
              onStatus={edits.setStatus}
            />
            {stored.length > 0 ? <ShareButton projectId={projectId} /> : <span />}
          </div>
          {stored.length > 0 ? (
            <div className="grid grid-cols-[1fr_auto_1fr] items-end gap-3">
              <span />
              <ModeToolbar
                mode={mode}
                color={color}
                erasing={erasing}
                onMode={changeMode}
                onColor={setColor}
                onErasing={setErasing}
              />
              <div className="hidden justify-self-end @md/board:block">
                <ZoomControls
                  zoom={view.resting.zoom}
                  onZoom={view.zoomBy}
                  onFit={fit}
                  onLife={() => view.zoomBy(1 / view.current().zoom)}
                />
              </div>
            </div>
          ) : null}
        </div>
      </section>

      {mode === 'inspect' ? (
        <InspectorPanel
          key={edited?.id}
          tree={tree?.tree ?? null}
          truncated={tree?.truncated ?? false}
          node={node}
          pictures={pictures}
          tab={tab}
          onTab={setTab}
          disabled={edits.saving}
          onSelect={(id) => edited && edits.select(edited.id, id)}
          // A picture can take a while: it goes to the element that it was made for.
          onPatch={(patch) => edits.selection && edits.patch(edits.selection, patch)}
        />
      ) : null}
      {toDelete ? (
        <ConfirmDialog
          title={`Delete "${toDelete.title}"?`}
          description={`Its file ${toDelete.file} is deleted too.`}
          action="Delete page"
          onConfirm={async () => {
            const problem = await store.deletePage(toDelete.id);
            if (problem === null) edits.forget(toDelete.id);
            return problem;
          }}
          onClose={() => setDeleting(null)}
        />
      ) : null}
    </div>
  );
}

const ARROWS: Readonly<Record<string, [number, number]>> = {
  arrowleft: [-1, 0],
  arrowright: [1, 0],
  arrowup: [0, -1],
  arrowdown: [0, 1],
};

const CURSOR: Readonly<Record<CanvasMode, string>> = {
  pan: '',
  use: '',
  inspect: '',
  connect: 'cursor-crosshair',
  draw: 'cursor-crosshair',
  note: 'cursor-copy',
};

/** Which pages the team has handed over as finished, with the last time. */
function useHandOvers(pages: readonly DesignPage[], projectId: string) {
  const { data } = useQuarnFetch<ConversationArtifact[]>('/project-artifacts', {});
  return useMemo(() => {
    const files = (data ?? [])
      .filter((row) => !('project_id' in row) || row.project_id === projectId)
      .map((row) => ({
        path: toDeliverable(row).path,
        at: row.promoted_at ?? row.created_at ?? '',
        note: row.promoted_note?.trim() ?? '',
      }));
    return handOversOf(pages, files);
  }, [data, pages, projectId]);
}
