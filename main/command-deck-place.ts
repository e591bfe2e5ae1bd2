import { DECK_ANCHORS, DECK_SIZES, type DeckLayout, type DeckMode } from '@/common/channels/shell';
import { type BrowserWindow, type Rectangle, screen } from '@/desktop/runtime';
import { boundsFor, MIN_HEIGHT, nearestAnchor, OPEN_HEIGHT, overlap } from './command-deck-layout.pure';

/** A drag is over when nothing has moved for this long: not every system tells. */
const DROPPED_MS = 250;

/** Where the command deck stands: at the anchor and in the size that its owner chose. */
export class DeckPlace {
  private window: BrowserWindow | undefined;
  private chosen: DeckLayout = { anchor: 'top-right', size: 'compact' };
  private contentHeight = MIN_HEIGHT;
  /** Where we put the window. Our own moves are told like the user's, and are no drag. */
  private placed: Rectangle | undefined;

  constructor(
    private readonly mode: () => DeckMode,
    /** Called when a drag chose another anchor. */
    private readonly onDragged: () => void,
  ) {}

  get layout(): DeckLayout {
    return this.chosen;
  }

  /** Takes of a wish what there is. */
  takeLayout(wanted: Partial<DeckLayout> | undefined): void {
    const anchor = DECK_ANCHORS.find((known) => known === wanted?.anchor) ?? this.chosen.anchor;
    const size = DECK_SIZES.find((known) => known === wanted?.size) ?? this.chosen.size;
    this.chosen = { anchor, size };
  }

  /** Where the window belongs with content of this height. */
  boundsFor(height: number): Rectangle {
    return boundsFor(this.activeWorkArea(), this.mode(), this.chosen, height);
  }

  /** Follows what its page has measured. */
  fit(height: number): void {
    this.contentHeight = height;
    this.put();
  }

  put(height = this.contentHeight): void {
    if (!this.window) return;
    this.placed = this.boundsFor(height);
    this.window.setBounds(this.placed);
  }

  /** For a panel that opens, whatever its page has measured so far. */
  putOpen(): void {
    this.put(Math.max(this.contentHeight, OPEN_HEIGHT));
  }

  /** Keeps a window in its place until it closes, whatever its user drags and whichever display goes. */
  hold(window: BrowserWindow): void {
    this.window = window;
    let dropped: NodeJS.Timeout | undefined;
    window.on('move', () => {
      clearTimeout(dropped);
      dropped = setTimeout(() => this.snapToAnchor(window), DROPPED_MS);
    });
    const rescue = () => {
      if (!overlap(this.activeWorkArea(), window.getBounds())) this.put();
    };
    screen.on('display-added', rescue);
    screen.on('display-removed', rescue);
    screen.on('display-metrics-changed', rescue);
    window.once('closed', () => {
      clearTimeout(dropped);
      screen.off('display-added', rescue);
      screen.off('display-removed', rescue);
      screen.off('display-metrics-changed', rescue);
      if (this.window === window) this.window = undefined;
    });
  }

  /** A drag never leaves the window where it was dropped, but at the nearest anchor. */
  private snapToAnchor(window: BrowserWindow): void {
    const bounds = window.getBounds();
    const { placed } = this;
    // Displays that aren't counted in whole pixels round a little.
    if (placed && Math.hypot(bounds.x - placed.x, bounds.y - placed.y) < 3) return;
    const anchor = nearestAnchor(this.activeWorkArea(), bounds);
    if (anchor !== this.chosen.anchor) {
      this.chosen = { ...this.chosen, anchor };
      this.onDragged();
    }
    this.put();
  }

  /** It comes to the display that the user is on, and stays on its own from then on. */
  private activeWorkArea(): Rectangle {
    const display = this.window?.isVisible()
      ? screen.getDisplayMatching(this.window.getBounds())
      : screen.getDisplayNearestPoint(screen.getCursorScreenPoint());
    return display.workArea;
  }
}
