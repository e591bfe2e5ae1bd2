import type { DeckAnchor, DeckLayout, DeckMode, DeckSize } from '@/common/channels/shell';
import type { Rectangle } from '@/desktop/runtime';

const DECK_WIDTH = 560;
const PEEK_WIDTH = 460;
const NOTIFICATION_WIDTH = 400;
/** The height of a window whose page hasn't measured itself yet. */
export const MIN_HEIGHT = 96;
/** An explicit open is no sliver, even before the page has measured itself. */
export const OPEN_HEIGHT = 560;
const EDGE_MARGIN = 16;
const ANCHOR_MARGIN = 12;
const WIDE_CAP = 1_200;
const COLUMN_FLOOR = 420;

/** Where the deck lies on a display's free area, for content of a height. */
export function boundsFor(
  area: Rectangle,
  mode: DeckMode,
  { anchor, size }: DeckLayout,
  contentHeight: number,
): Rectangle {
  return mode !== 'notification' && size !== 'compact'
    ? expandedBounds(area, size)
    : sheetBounds(area, mode, mode === 'notification' ? 'top-right' : anchor, contentHeight);
}

/** The large sizes fill the height; content and anchor play no part. */
function expandedBounds(area: Rectangle, size: Exclude<DeckSize, 'compact'>): Rectangle {
  const y = area.y + EDGE_MARGIN;
  const height = Math.max(MIN_HEIGHT, area.height - 2 * EDGE_MARGIN);
  if (size === 'wide') {
    const width = Math.min(WIDE_CAP, area.width - 2 * EDGE_MARGIN);
    return { x: Math.round(area.x + (area.width - width) / 2), y, width, height };
  }
  const width = Math.max(COLUMN_FLOOR, Math.round(area.width / 2) - EDGE_MARGIN);
  const x = size === 'left' ? area.x + EDGE_MARGIN : area.x + area.width - width - EDGE_MARGIN;
  return { x, y, width, height };
}

function sheetBounds(area: Rectangle, mode: DeckMode, anchor: DeckAnchor, contentHeight: number): Rectangle {
  const width = { deck: DECK_WIDTH, peek: PEEK_WIDTH, notification: NOTIFICATION_WIDTH }[mode];
  const ceiling = area.height - ANCHOR_MARGIN - EDGE_MARGIN;
  const raw = {
    'top-left': area.x + EDGE_MARGIN,
    'top-center': area.x + (area.width - width) / 2,
    'top-right': area.x + area.width - width - EDGE_MARGIN,
  }[anchor];
  const rightmost = area.x + Math.max(0, area.width - width);
  return {
    x: Math.round(Math.min(Math.max(raw, area.x), rightmost)),
    y: Math.round(area.y + ANCHOR_MARGIN),
    width,
    height: Math.max(MIN_HEIGHT, Math.min(Math.ceil(contentHeight), ceiling)),
  };
}

/** Where a window belongs that was dropped here: its centre decides, not its edge. */
export function nearestAnchor(area: Rectangle, window: Pick<Rectangle, 'x' | 'width'>): DeckAnchor {
  const centre = window.x + window.width / 2;
  const third = area.width / 3;
  if (centre < area.x + third) return 'top-left';
  return centre > area.x + 2 * third ? 'top-right' : 'top-center';
}

/** Whether two places share any room; touching isn't enough. */
export function overlap(one: Rectangle, other: Rectangle): boolean {
  return (
    other.x + other.width > one.x &&
    other.x < one.x + one.width &&
    other.y + other.height > one.y &&
    other.y < one.y + one.height
  );
}
