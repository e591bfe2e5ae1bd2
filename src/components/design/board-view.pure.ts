import { boundsOfPlaces, type Point } from '@/common/design/board-lines.pure';
import type { BoardPlace } from '@/common/design/design-records';

/** Where one looks: a point of the board is drawn at `point * zoom + offset`. */
export interface View extends Point {
  zoom: number;
}

export interface Size {
  width: number;
  height: number;
}

const [MIN_ZOOM, MAX_ZOOM] = [0.02, 4];
/** What stands on a page can still be read. */
const LEGIBLE = 0.5;
/** At the top and bottom, controls lie over the board. */
const [MARGIN, HIGH_MARGIN] = [48, 84];

const clampZoom = (zoom: number): number => Math.min(Math.max(zoom, MIN_ZOOM), MAX_ZOOM);

/** The point under the pointer stays under it. */
export function zoomedAt(view: View, { x, y }: Point, wanted: number): View {
  const zoom = clampZoom(wanted);
  const by = zoom / view.zoom;
  return { x: x - (x - view.x) * by, y: y - (y - view.y) * by, zoom };
}

export const toBoard = ({ x, y, zoom }: View, at: Point): Point => ({
  x: (at.x - x) / zoom,
  y: (at.y - y) / zoom,
});

/** How far a way on the screen leads on the board. */
export const wayOnBoard = ({ zoom }: View, { x, y }: Point): Point => ({ x: x / zoom, y: y / zoom });

/** Shows all of a place, centred, and never larger than life. */
export function viewOf({ x, y, width, height }: BoardPlace, window: Size): View {
  const scale = (room: number, length: number, margin: number) =>
    Math.max(room - 2 * margin, 40) / Math.max(length, 1);
  const zoom = clampZoom(
    Math.min(scale(window.width, width, MARGIN), scale(window.height, height, HIGH_MARGIN), 1),
  );
  return {
    x: (window.width - width * zoom) / 2 - x * zoom,
    y: (window.height - height * zoom) / 2 - y * zoom,
    zoom,
  };
}

/** Moves no further than it takes to have all of a box of the window in sight; where that is too small, its beginning. */
export function viewWith(view: View, box: BoardPlace, window: Size): View {
  const way = (start: number, length: number, room: number, margin: number) =>
    Math.max(margin - start, Math.min(0, room - margin - length - start));
  return {
    x: view.x + way(box.x, box.width, window.width, MARGIN),
    y: view.y + way(box.y, box.height, window.height, HIGH_MARGIN),
    zoom: view.zoom,
  };
}

/** What one sees first: all pages, or as many of the first ones as can still be read. */
export function firstView(places: readonly BoardPlace[], window: Size): View {
  const all = boundsOfPlaces(places);
  if (!all) return { x: window.width / 2, y: window.height / 2, zoom: 1 };
  const view = viewOf(all, window);
  if (view.zoom >= LEGIBLE) return view;
  const inOrder = [...places].sort((one, other) => one.y - other.y || one.x - other.x);
  let shown = viewOf(inOrder[0]!, window);
  for (let count = 2; count <= inOrder.length; count++) {
    const next = viewOf(boundsOfPlaces(inOrder.slice(0, count))!, window);
    if (next.zoom < LEGIBLE) break;
    shown = next;
  }
  return { ...shown, y: HIGH_MARGIN - inOrder[0]!.y * shown.zoom };
}

/** The ids of what can be seen and, with `around`, of what is a part of a window away from it; the nearest first. */
export function visibleIn<P extends BoardPlace & { id: string }>(
  places: readonly P[],
  view: View,
  window: Size,
  around = 0.25,
): string[] {
  const [across, down] = [window.width * around, window.height * around];
  const distance = ({ x, y, width, height }: P) =>
    Math.hypot(
      (x + width / 2) * view.zoom + view.x - window.width / 2,
      (y + height / 2) * view.zoom + view.y - window.height / 2,
    );
  return places
    .filter(({ x, y, width, height }) => {
      const [left, top] = [x * view.zoom + view.x, y * view.zoom + view.y];
      return (
        left < window.width + across &&
        left + width * view.zoom > -across &&
        top < window.height + down &&
        top + height * view.zoom > -down
      );
    })
    .sort((one, other) => distance(one) - distance(other))
    .map(({ id }) => id);
}

// Sizes of pages

export const HANDLES = [
  { id: 'nw', cursor: 'nwse-resize' },
  { id: 'n', cursor: 'ns-resize' },
  { id: 'ne', cursor: 'nesw-resize' },
  { id: 'e', cursor: 'ew-resize' },
  { id: 'se', cursor: 'nwse-resize' },
  { id: 's', cursor: 'ns-resize' },
  { id: 'sw', cursor: 'nesw-resize' },
  { id: 'w', cursor: 'ew-resize' },
] as const;

export type HandleId = (typeof HANDLES)[number]['id'];

const [MIN_SIDE, MAX_WIDTH, MAX_HEIGHT] = [120, 6000, 12_000];

/** The side opposite to the one that is pulled stays where it is. */
export function resized(place: BoardPlace, handle: HandleId, dx: number, dy: number): BoardPlace {
  const side = (length: number, by: number, most: number) =>
    Math.min(Math.max(Math.round(length + by), MIN_SIDE), most);
  const [west, north] = [handle.includes('w'), handle.includes('n')];
  const width = side(place.width, handle.includes('e') ? dx : west ? -dx : 0, MAX_WIDTH);
  const height = side(place.height, handle.includes('s') ? dy : north ? -dy : 0, MAX_HEIGHT);
  return {
    x: west ? place.x + place.width - width : place.x,
    y: north ? place.y + place.height - height : place.y,
    width,
    height,
  };
}
