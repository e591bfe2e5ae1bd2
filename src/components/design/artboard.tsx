'use client';

import { BadgeCheck, Trash2, TriangleAlert } from 'lucide-react';
import { type CSSProperties, memo, type PointerEvent } from 'react';
import type { DesignPage } from '@/common/design/design-records';
import type { CanvasMode } from '@/common/design/frame-messages';
import { cn, Spinner } from '@/src/components/kit';
import { HANDLES, type HandleId } from './board-view.pure';

/** What happens on an artboard, told to the board. It stays the same object, so that nothing is drawn anew for it. */
interface ArtboardEvents {
  onPick: (id: string) => void;
  /** Reached by keyboard: it has to be in view. */
  onReach: (id: string) => void;
  onDelete: (id: string) => void;
  onStartMove: (event: PointerEvent, page: DesignPage) => void;
  onStartResize: (event: PointerEvent, page: DesignPage, handle: HandleId) => void;
  onStartWire: (event: PointerEvent, page: DesignPage) => void;
  /**
   * Gets null when the pointer leaves the page. It is called in connect mode alone.
   */
  onHover: (id: string | null) => void;
  /**
   * A picture that fails to load is reported here too, so this means that the waiting is over, not
   * that something can be seen.
   */
  onLoaded: (id: string) => void;
}

/**
 * `Artboard` passes the whole set on to `Body`, `Handles` and `outline`, each of which picks what
 * it needs.
 */
export interface ArtboardProps {
  page: DesignPage;
  url?: string;
  /**
   * It is the React key of the frame or picture as well: a new nonce throws the old element away
   * and mounts a fresh one.
   */
  nonce?: string;
  error?: string;
  /**
   * While false, no frame or picture is mounted, and a placeholder without a spinner takes its
   * place.
   */
  live: boolean;
  active: boolean;
  moving: boolean;
  /** An arrow begins here. */
  armed: boolean;
  /** An arrow may end here. */
  targetable: boolean;
  ringed: boolean;
  handedOver: boolean;
  mode: CanvasMode;
  /** Keys are held that belong to the board, so the page gets no pointer. */
  held: boolean;
  events: ArtboardEvents;
}

/**
 * allow-same-origin is left out, so the page runs in an origin of its own and can't reach this
 * window's document or storage. Together with allow-scripts it would let a page from the same
 * origin lift its own sandbox.
 */
const SANDBOX = 'allow-scripts allow-forms allow-popups allow-modals';
/** Everything around a page keeps its size on the screen, however far away one looks. */
const unzoomed = (pixels: number) => `calc(${pixels}px * var(--unzoom))`;

/**
 * The label, the page and the handles are siblings, so that the overflow-hidden box clips the page
 * but not what lies around it. The memo pays off as long as `events` and `page` keep their
 * identity between renders.
 */
export const Artboard = memo(function Artboard(props: ArtboardProps) {
  const { page, active, moving, armed, targetable, ringed, handedOver, mode, held, events } = props;
  // In these two modes the pointer belongs to the page itself, so the layer that catches presses
  // is not drawn unless `held` is true.
  const isTouched = mode === 'inspect' || mode === 'use';
  // Where the page takes the pointer, its label is the one place left to drag it by, even while
  // keys are held. In pan mode the label gives way to held keys just as the page does.
  const movesByLabel = isTouched || (mode === 'pan' && !held);
  const press = (event: PointerEvent) => {
    if (event.button !== 0) return;
    // In the other modes, and in pan mode with keys held, nothing happens here. The event isn't
    // stopped in any case, so it bubbles on to the board, which can draw or scroll with it.
    if (mode === 'connect') events.onStartWire(event, page);
    else if (mode === 'pan' && !held) events.onStartMove(event, page);
  };
  return (
    <div
      data-page={page.id}
      className={cn('group/page absolute', (moving || active) && 'z-10')}
      style={{ left: page.x, top: page.y, width: page.width, height: page.height }}
    >
      <div
        className="absolute bottom-full left-0 flex h-6.5 origin-bottom-left items-center gap-1.5 pb-1 text-xs"
        // From far away it gets smaller after all, or it would lie on the page above: that leaves room for six of its lines.
        style={{
          scale: 'min(var(--unzoom), 6)',
          maxWidth: `max(72px, calc(${page.width}px / var(--unzoom)))`,
        }}
      >
        <button
          type="button"
          className={cn(
            'bm-focus min-w-0 select-none truncate rounded-sm px-0.5 leading-5',
            active ? 'font-medium text-foreground' : 'text-muted-foreground hover:text-foreground',
            movesByLabel && 'cursor-grab',
          )}
          aria-pressed={active}
          onPointerDown={(event) => {
            // Stopped before the mode is looked at: a press on the label doesn't reach the board
            // even where the label can't be dragged, and the click that follows still picks the
            // page.
            event.stopPropagation();
            if (movesByLabel && event.button === 0) events.onStartMove(event, page);
          }}
          onClick={() => events.onPick(page.id)}
          onFocus={({ target }) => target.matches(':focus-visible') && events.onReach(page.id)}
        >
          {page.title}
        </button>
        {handedOver ? (
          <BadgeCheck aria-label="Handed over by the team" className="size-3.5 shrink-0 text-success" />
        ) : null}
        {page.missing ? <span className="shrink-0 text-warning">file is gone</span> : null}
        <button
          type="button"
          title="Delete this page"
          aria-label={`Delete ${page.title}`}
          className="bm-focus shrink-0 rounded-sm p-0.5 text-transparent hover:text-danger! focus-visible:text-faint group-hover/page:text-faint"
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => events.onDelete(page.id)}
        >
          <Trash2 aria-hidden="true" className="size-3.5" />
        </button>
      </div>

      <div className="absolute inset-0 overflow-hidden bg-white" style={outline(props)}>
        <Body {...props} />
        {isTouched && !held ? null : (
          <div
            className={cn('absolute inset-0', mode === 'pan' && !held && 'cursor-grab')}
            onPointerDown={press}
            onPointerEnter={mode === 'connect' ? () => events.onHover(page.id) : undefined}
            onPointerLeave={mode === 'connect' ? () => events.onHover(null) : undefined}
          />
        )}
      </div>

      {mode === 'pan' && !held && !page.missing ? <Handles {...props} shown={active || moving} /> : null}
      {moving ? (
        <span
          className="absolute top-full left-1/2 rounded-sm bg-[#0071e3] px-1.5 py-0.5 font-medium text-2xs text-white tabular-nums"
          style={{ transformOrigin: 'top left', transform: 'scale(var(--unzoom)) translate(-50%, 8px)' }}
        >
          {Math.round(page.width)} x {Math.round(page.height)}
        </span>
      ) : null}
      {armed || targetable || ringed ? <span className="sr-only">{armed ? 'From here' : null}</span> : null}
    </div>
  );
});

/**
 * The first state that holds gives the line: armed, targetable, moving or ringed, active, then
 * none of them. A page that is both armed and active gets the solid 3px line. An outline takes no
 * room in the layout, so changing its width doesn't shift or shrink the page.
 */
function outline({ active, moving, armed, targetable, ringed }: ArtboardProps): CSSProperties {
  const line = (width: number, rest: string) => ({ outline: `${unzoomed(width)} ${rest}` });
  const lifted = '0 24px 60px rgb(0 0 0 / 0.35), 0 4px 14px rgb(0 0 0 / 0.25)';
  // Shadow and line are chosen apart from each other, so a page that is moved keeps its deep
  // shadow whatever line it has.
  return {
    boxShadow: moving ? lifted : '0 1px 3px rgb(0 0 0 / 0.12), 0 8px 28px rgb(0 0 0 / 0.07)',
    ...(armed
      ? line(3, 'solid #0071e3')
      : targetable
        ? line(2, 'dashed rgb(0 113 227 / 0.45)')
        : moving || ringed
          ? line(2, 'solid #0071e3')
          : active
            ? line(1, 'solid var(--bm-text-tertiary)')
            : line(1, 'solid var(--bm-separator)')),
  };
}

/**
 * The order of the cases matters: a missing file comes before an error, an error before waiting,
 * and only what is left gets an element that loads the url.
 */
function Body({ page, live, url, nonce, error, mode, held, events }: ArtboardProps) {
  if (page.missing) {
    return (
      <Placeholder icon="missing" title={page.title} detail={page.file}>
        This page is on the canvas but its file is not on this computer any more. Ask the team to draw it
        again, or remove it from the canvas.
      </Placeholder>
    );
  }
  if (error) {
    return (
      <Placeholder icon="missing" title={page.title} detail={page.file}>
        {error}
      </Placeholder>
    );
  }
  // The spinner means that the page is live but its url or nonce has yet to come. A page that
  // isn't live shows its title and file without one.
  if (!live || !url || !nonce) {
    return <Placeholder icon={live ? 'loading' : 'idle'} title={page.title} detail={page.file} />;
  }
  // Both onLoad and onError of the picture lead here, so a broken file doesn't leave anyone
  // waiting for it.
  const loaded = () => events.onLoaded(page.id);
  // A picture runs no scripts and needs no sandbox. `draggable={false}` keeps the browser's own
  // image dragging out of the way.
  if (page.kind === 'picture') {
    return (
      // biome-ignore lint/performance/noImgElement: a file of this computer, as large as it is
      <img
        key={nonce}
        src={url}
        alt={page.title}
        draggable={false}
        onLoad={loaded}
        onError={loaded}
        className="size-full object-contain"
      />
    );
  }
  // A frame swallows the pointer events that happen over it, and a drag of the board that crosses
  // it would get lost. Unless the page is meant to be touched, it therefore gets no pointer, and
  // Tab skips the frame.
  const touched = (mode === 'use' || mode === 'inspect') && !held;
  return (
    <iframe
      // A frame that goes elsewhere would leave a step in the window's history.
      key={nonce}
      src={url}
      data-bm-artboard={nonce}
      title={page.title}
      sandbox={SANDBOX}
      referrerPolicy="no-referrer"
      tabIndex={touched ? undefined : -1}
      onLoad={loaded}
      className={cn('scheme-light size-full border-0 bg-white', !touched && 'pointer-events-none')}
    />
  );
}

/**
 * The text keeps its size on the screen until --unzoom passes 4. At 6, the 240px box is scaled to
 * 960px of board, which looks 160px wide.
 */
function Placeholder({
  icon,
  title,
  detail,
  children,
}: {
  /**
   * 'idle' draws no icon at all, just the two lines of text.
   */
  icon: 'loading' | 'missing' | 'idle';
  title: string;
  detail: string;
  children?: string;
}) {
  return (
    <div className="grid size-full place-items-center bg-sunken text-foreground">
      <div
        className="flex w-60 flex-col items-center gap-1 text-center text-sm"
        style={{ scale: 'min(var(--unzoom), 4)' }}
      >
        {icon === 'loading' ? <Spinner /> : null}
        {icon === 'missing' ? <TriangleAlert aria-hidden="true" className="size-5 text-warning" /> : null}
        <p className="max-w-full truncate font-medium">{title}</p>
        <p className="max-w-full truncate text-faint text-xs">{detail}</p>
        {children ? <p className="mt-1 text-muted-foreground text-xs">{children}</p> : null}
      </div>
    </div>
  );
}

/**
 * Mounted in pan mode for pages that have their file. `shown` keeps the handles visible; otherwise
 * they appear while the pointer is over the page.
 */
function Handles({ page, events, shown }: ArtboardProps & { shown: boolean }) {
  return HANDLES.map(({ id, cursor }) => {
    // The letters of the id give the place: 'se' has an e and an s, so it sits at 100% and 100%.
    // 'n' has neither w nor e and gets 50% across and 0 down, the middle of the upper edge.
    const at = (low: string, high: string) => (id.includes(low) ? 0 : id.includes(high) ? 100 : 50);
    return (
      <span
        key={id}
        data-handle={id}
        className={cn(
          'absolute size-[9px] border border-[#0071e3] bg-white',
          // Only invisible, each would be a layer of its own.
          !shown && 'hidden group-hover/page:block',
        )}
        style={{
          left: `${at('w', 'e')}%`,
          top: `${at('n', 's')}%`,
          translate: '-50% -50%',
          scale: 'var(--unzoom)',
          cursor,
        }}
        onPointerDown={(event) => event.button === 0 && events.onStartResize(event, page, id)}
      />
    );
  });
}
