'use client';

import { LayoutGrid } from 'lucide-react';
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import type { CanvasMode } from '@/common/design/frame-messages';
import { Button, ConfirmDialog, cn, EmptyState, ErrorNote, Spinner } from '@/src/components/kit';
import { BoardSaveBar, PagePicker, ZoomControls } from './board-controls';
import { BoardStage } from './board-stage';
import { ModeToolbar, useTools } from './canvas-tools';
import { countUnsaved } from './edit-history.pure';
import { PageInspector } from './page-inspector';
import { PageList } from './page-list';
import { ShareButton } from './share-button';
import { useArtboards } from './use-artboards';
import { useDesignBoard } from './use-board';
import { useBoardKeys } from './use-board-keys';
import { useBoardView } from './use-board-view';
import { useGestures } from './use-gestures';
import { useHandOvers } from './use-hand-overs';
import { useKeptEdits } from './use-kept-edits';
import { usePageEdits } from './use-page-edits';
import { usePagesInView } from './use-pages-in-view';

/** The design board of a project: all its pages side by side, live, to look at, to use, to change and to mark. */
export function DesignSurface(asked: {
  projectId: string;
  /** The file of the page to begin at, or of a picture of it. */
  first?: string;
}) {
  // The outer element is the container whose width the layout in `Surface` is measured by. It has
  // to be a separate element, because container queries look at an ancestor and never at the
  // element they style.
  return (
    <div className="@container h-full min-h-0">
      <Surface {...asked} />
    </div>
  );
}

/**
 * Holds the state that the parts of the board share and ties their hooks together. The order of
 * the hooks matters: what was kept of the edits decides which pages are needed, these go into the
 * artboards, and only then can the editing hook be given both.
 */
function Surface({ projectId, first }: { projectId: string; first?: string }) {
  const board = useDesignBoard(projectId);
  const { pages } = board;
  // The element that takes the focus and the gestures. All three refs are empty until the first
  // render is on the page, so they are passed on as refs and not read here.
  const frame = useRef<HTMLElement>(null);
  const world = useRef<HTMLDivElement>(null);
  const ground = useRef<HTMLDivElement>(null);
  const view = useBoardView(frame, world, ground);
  const { show, reach, showAll } = usePagesInView(board, view, first);
  // The one set of tools for the toolbar, the stage and the gestures. A second call would have a
  // mode of its own.
  const tools = useTools();
  const { mode, held } = tools;
  // Only ids are kept, and the pages are looked up in each render. A renamed page thus shows its
  // new title, and one that has left the board is simply not found, which also closes its delete
  // dialog.
  const [activeId, setActiveId] = useState<string | null>(null);
  const [deletingId, setDeletingId] = useState<string | null>(null);
  const active = pages.find(({ id }) => id === activeId);
  const deleting = pages.find(({ id }) => id === deletingId);
  const handedOver = useHandOvers(pages, projectId);

  // Called here and not inside `usePageEdits`, because the artboards depend on the unsaved changes
  // and `usePageEdits` in turn depends on the artboards.
  const kept = useKeptEdits(projectId);
  const { unsaved } = kept.edits;
  // The pages with unsaved changes and the active one, each once: with changes on a and b and b
  // active, the set holds a and b. The memo keeps the same set until one of the two inputs
  // changes.
  const needed = useMemo(
    () => new Set([...Object.keys(unsaved), ...(activeId ? [activeId] : [])]),
    [unsaved, activeId],
  );
  const artboards = useArtboards(pages, view, needed, mode === 'use');
  // Uses `edits`, which is declared further down. That works because this runs only on an event,
  // after the render has finished, and it lets `usePageEdits` be given `pick`, which needs
  // `choose`.
  const choose = (id: string) => {
    setActiveId(id);
    // Gets the id directly, since `activeId` still has its old value until the next render.
    edits.turnTo(id);
  };
  const pick = (id: string, byLink: boolean) => {
    choose(id);
    // The board moves only for a page reached by a link or from the list. One that was clicked
    // where it stands is in sight already.
    if (byLink) show(id);
    // Keys are for the board again, not for the page that was clicked.
    frame.current?.focus({ preventScroll: true });
  };
  const edits = usePageEdits({ projectId, board, frame, artboards, kept, mode, onPick: pick });
  // The page of the selected element goes before the active one. With nothing selected no page
  // matches, and the active page is taken.
  const edited = pages.find(({ id }) => id === edits.selection?.pageId) ?? active;

  const gestures = useGestures(frame, board, view, tools, () => setActiveId(null));
  // The toolbar and the keys both change the mode through here, so an arrow that was begun is
  // dropped whichever way the tool changes.
  const changeMode = (next: CanvasMode) => {
    tools.setMode(next);
    gestures.arrows.cancel();
  };
  // The result is spread on the outermost element, around both the board and the inspector, so
  // events that bubble up from either reach it.
  const keys = useBoardKeys(
    frame,
    {
      mode,
      page: active,
      view,
      edits,
      place: board.place,
      step: board.step,
      timeOfStep: board.timeOfStep,
      changeMode,
      unpick: () => setActiveId(null),
      show,
      showAll,
      addNote: gestures.notes.add,
      askToDelete: setDeletingId,
    },
    { onHold: tools.setHeld, onSave: edits.save },
  );

  // The panel beside the board takes some of its room.
  const isEditing = mode === 'inspect';
  // An effect event reads the latest `activeId` without making the effect depend on it. As a
  // dependency it would move the board at each pick while editing, not just when the panel opens.
  const makeRoom = useEffectEvent(() => activeId && show(activeId));
  useEffect(() => {
    // Runs after the render that opened the panel, so the board already has its smaller width.
    // Nothing moves when editing ends or no page is active.
    if (isEditing) makeRoom();
  }, [isEditing]);

  const create = async () => {
    const id = await board.createPage();
    // Without an id there is no new page to choose, and the active one stays.
    if (!id) return;
    choose(id);
    // It stands on the board by then.
    setTimeout(() => show(id));
  };

  // The layer with the controls covers the whole board but lets the pointer through, except on
  // elements marked `data-board-panel`, as the mode toolbar is. It also stops pointer presses
  // there from bubbling to the gestures of the section, so pressing a button doesn't drag the
  // board.
  return (
    // Beside a conversation there is no room for a page and what can be changed on it side by side.
    <div className="flex h-full min-h-0 @max-lg:flex-col" {...keys}>
      <section
        ref={frame}
        aria-label="Design board"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: its keys need a place to be pressed at
        tabIndex={0}
        className={cn(
          'relative min-h-0 min-w-0 flex-1 touch-none select-none overflow-clip bg-sunken outline-none focus-visible:shadow-[inset_0_0_0_1px_var(--bm-blue-text)]',
          held ? 'cursor-grab' : CURSOR[mode],
        )}
        {...gestures.handlers}
      >
        <div
          ref={ground}
          className="absolute -inset-8 bg-[radial-gradient(circle,var(--bm-border-control)_1px,transparent_1px)] bg-[length:24px_24px] will-change-transform"
        />
        <BoardStage
          ref={world}
          board={board}
          artboards={artboards}
          handedOver={handedOver}
          activeId={activeId}
          tools={tools}
          gestures={gestures}
          onPick={choose}
          onReach={reach}
          onDelete={setDeletingId}
        />

        {board.isRead && pages.length === 0 ? (
          <div className="absolute inset-0 grid place-items-center">
            <EmptyState
              // The dots of the ground end where one reads.
              className="rounded-xl bg-sunken"
              icon={<LayoutGrid />}
              title="Nothing is drawn yet"
              action={
                <Button size="sm" disabled={board.creating} onClick={create}>
                  New blank page
                </Button>
              }
            >
              Ask your team for a design. Every page they draw stands here, live.
            </EmptyState>
          </div>
        ) : null}
        {board.isRead ? null : (
          <div className="absolute inset-0 grid place-items-center">
            {board.error ? (
              <ErrorNote reason={board.error} onRetry={board.reload} />
            ) : (
              <Spinner label="Opening the board…" />
            )}
          </div>
        )}

        <div
          className="[container:board/size] pointer-events-none absolute inset-3 z-40 flex flex-col justify-between [&_[data-board-panel]]:pointer-events-auto"
          onPointerDown={(event) => event.stopPropagation()}
        >
          <div className="flex flex-wrap items-start justify-between gap-3">
            {pages.length > 0 ? (
              <PagePicker title={active?.title} count={pages.length}>
                {(close) => (
                  <PageList
                    pages={pages}
                    handOvers={handedOver}
                    activeId={activeId}
                    creating={board.creating}
                    onPick={(id) => {
                      close();
                      // Counts as a link, because a page chosen from the list may be out of sight.
                      pick(id, true);
                    }}
                    onCreate={() => create().then(close)}
                    onRename={board.renamePage}
                    onDelete={setDeletingId}
                    onClose={close}
                  />
                )}
              </PagePicker>
            ) : (
              <span />
            )}
            {board.isRead ? (
              // Beside a conversation the board has little room. It then stands below the others, however short it is.
              <div className="order-last flex basis-full empty:hidden @3xl/board:order-none @3xl/board:basis-auto">
                <BoardSaveBar projectId={projectId} pages={pages} inUse={mode === 'use'} edits={edits} />
              </div>
            ) : null}
            {pages.length > 0 ? (
              <ShareButton
                projectId={projectId}
                titles={pages.map(({ title }) => title)}
                hasUnsaved={mode !== 'use' && countUnsaved(unsaved, pages) > 0}
                onSave={edits.save}
              />
            ) : (
              <span />
            )}
          </div>
          {pages.length > 0 ? (
            <div className="grid grid-cols-[1fr_auto_1fr] items-end gap-3">
              <span />
              <ModeToolbar tools={tools} onMode={changeMode} />
              <div className="hidden justify-self-end @md/board:block">
                <ZoomControls
                  zoom={view.resting.zoom}
                  onZoom={view.zoomBy}
                  onFit={showAll}
                  onLife={() => view.zoomBy(1 / view.current().zoom)}
                />
              </div>
            </div>
          ) : null}
        </div>
      </section>

      <PageInspector
        open={isEditing}
        projectId={projectId}
        page={edited}
        url={artboards.sources[edited?.id ?? '']?.url}
        edits={edits}
      />
      {deleting ? (
        <ConfirmDialog
          title={`Delete "${deleting.title}"?`}
          description={
            deleting.missing
              ? `Its file ${deleting.file} is gone already. Now the page leaves the board, too.`
              : `Its file ${deleting.file} is deleted too.`
          }
          action="Delete page"
          onConfirm={async () => {
            const problem = await board.deletePage(deleting.id);
            // Only `null` means that the page was deleted. After a problem its edits must stay, as
            // the page is still there.
            if (problem === null) edits.forget(deleting.id);
            // Lets the dialog know how it went: `null`, or the problem.
            return problem;
          }}
          onClose={() => setDeletingId(null)}
        />
      ) : null}
    </div>
  );
}

/**
 * The type asks for an entry for each mode, so a new mode doesn't compile without one. An empty
 * string adds no class, and a held key shows the grabbing hand whatever the mode.
 */
const CURSOR: Readonly<Record<CanvasMode, string>> = {
  pan: '',
  use: '',
  inspect: '',
  connect: 'cursor-crosshair',
  draw: 'cursor-crosshair',
  note: 'cursor-copy',
};
