'use client';

import { ImageDown } from 'lucide-react';
import { type PointerEvent, useEffect, useRef } from 'react';
import { toast } from 'sonner';
import { boundsOfPlaces } from '@/common/design/board-lines.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { saveAsFile } from '@/src/components/common/open-links';
import { Button, useBusy } from '@/src/components/kit';
import { ZoomControls } from './board-controls';
import { viewOf } from './board-view.pure';
import type { ProposalCanvas } from './proposal.pure';
import { type Mockup, PROPOSAL_NOTE_SIZE, pictureOfProposal } from './proposal-picture';
import { useBoardView } from './use-board-view';

/** The proposed screens where the designer put them, to look at. */
export function ProposalWhiteboard({
  canvas,
  mockups,
}: {
  canvas: ProposalCanvas;
  mockups: ReadonlyMap<string, Mockup>;
}) {
  // The layout may leave out its notes; the empty default lets the bounds and the drawing below go
  // over them without a check.
  const { items, notes = [] } = canvas;
  // The second handler of `then` takes a failure to make the picture, so no file is saved in that
  // case. If the error has no message, the fixed sentence is shown instead.
  const [saving, savePicture] = useBusy(async () => {
    await pictureOfProposal(canvas, mockups).then(
      (picture) => saveAsFile(picture, 'Proposal.png'),
      (error) => toast.error(messageOf(error) || 'The picture couldn’t be made.'),
    );
  });
  const frame = useRef<HTMLElement>(null);
  const world = useRef<HTMLDivElement>(null);
  // Where the pointer was last seen during a press, and null between presses. A ref, because a
  // change to it needs no new render.
  const drag = useRef<{ x: number; y: number } | null>(null);
  const view = useBoardView(frame, world);
  // An item whose picture isn't in the map is neither drawn nor counted for the bounds. The `!` on
  // the lookup further down relies on this filter.
  const shown = items.filter(({ id }) => mockups.has(id));
  // Notes have a place but no size of their own, so each gets the fixed one to be measured. A note
  // with more text than fits grows taller than what is counted here.
  const bounds = boundsOfPlaces([...shown, ...notes.map((note) => ({ ...note, ...PROPOSAL_NOTE_SIZE }))]);
  // With nothing on the board there may be no bounds, and then the view stays as it is.
  const showAll = () => bounds && view.set(viewOf(bounds, view.size()));
  // The bounds as text, so that the effect compares numbers and not objects. A render that leaves
  // them equal doesn't run it again, and so doesn't undo where someone has moved or zoomed to.
  const place = JSON.stringify(bounds);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is shown whole whenever something else stands on it
  useEffect(() => void showAll(), [place]);

  // Moves the view by as much as the pointer went since the last event. Pressed at 100, 100 and
  // moved to 130, 90, a view at 20, 5 goes to 50, -5. The zoom is handed back unchanged.
  const pull = ({ clientX, clientY }: PointerEvent) => {
    // Moves also arrive while the pointer only hovers; without a press they change nothing.
    if (!drag.current) return;
    const { x, y, zoom } = view.current();
    view.set({ x: x + clientX - drag.current.x, y: y + clientY - drag.current.y, zoom });
    // The next move counts from here. Measured from the first press instead, each step would add
    // the whole way again.
    drag.current = { x: clientX, y: clientY };
  };
  // Serves a release and a cancelled pointer alike, since after either one the board must no
  // longer follow.
  const letGo = () => {
    drag.current = null;
  };
  return (
    <section
      ref={frame}
      aria-label="Proposed screens"
      className="relative h-[560px] cursor-grab touch-none select-none overflow-clip rounded-lg border bg-sunken"
      onPointerDown={(event) => {
        // The section keeps getting this pointer's events when it leaves the frame. Otherwise a
        // release outside would go unnoticed and the board would still follow on return.
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.current = { x: event.clientX, y: event.clientY };
      }}
      onPointerMove={pull}
      onPointerUp={letGo}
      onPointerCancel={letGo}
    >
      <div ref={world} className="absolute top-0 left-0 size-0 origin-top-left">
        {shown.map(({ id, x, y, width, height }) => {
          const { name, url, isPage } = mockups.get(id)!;
          return (
            <div
              key={id}
              className="absolute overflow-hidden rounded-md bg-white shadow-md"
              style={{ left: x, top: y, width, height }}
            >
              {isPage ? (
                <iframe
                  src={url}
                  title={name}
                  sandbox="allow-scripts"
                  tabIndex={-1}
                  className="pointer-events-none size-full border-0"
                />
              ) : (
                // biome-ignore lint/performance/noImgElement: its content is in its address
                <img src={url} alt={name} className="size-full object-contain" />
              )}
              <span
                className="absolute top-0 left-0 m-2 origin-top-left truncate rounded-full bg-black/65 px-2 py-0.5 text-2xs text-white"
                style={{ scale: 'var(--unzoom)', maxWidth: `calc(${width - 16}px / var(--unzoom))` }}
              >
                {name}
              </span>
            </div>
          );
        })}
        {notes.map(({ id, x, y, text }) => (
          <p
            key={id}
            className="absolute rounded-sm bg-[#fff5c2] p-2.5 text-[#3b3416] text-xs shadow-md"
            style={{ left: x, top: y, width: PROPOSAL_NOTE_SIZE.width, minHeight: PROPOSAL_NOTE_SIZE.height }}
          >
            {text}
          </p>
        ))}
      </div>
      {/* Presses on the controls are not the board's. */}
      <div
        className="absolute right-3 bottom-3 flex flex-wrap items-center justify-end gap-2"
        onPointerDown={(event) => event.stopPropagation()}
      >
        <Button
          size="sm"
          variant="outline"
          className="border-transparent bg-raised shadow-lg"
          onClick={savePicture}
          loading={saving}
          icon={<ImageDown aria-hidden="true" />}
        >
          Save as picture
        </Button>
        <ZoomControls
          zoom={view.resting.zoom}
          onZoom={view.zoomBy}
          onFit={showAll}
          onLife={() => view.zoomBy(1 / view.current().zoom)}
        />
      </div>
    </section>
  );
}
