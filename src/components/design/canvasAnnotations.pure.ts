import type { CanvasAnnotations, InkStroke } from '@/common/design/annotations.pure';
import type { BoardPlace } from '@/common/design/design-records';

export interface Point {
  x: number;
  y: number;
}

/** The names of the inks, in the order of `INK_COLORS`. */
export const INK_NAMES = ['Black', 'Red', 'Amber', 'Blue', 'Green'] as const;

const [LEAST_BEND, MOST_BEND] = [60, 320];
const between = (least: number, value: number, most: number) => Math.min(Math.max(value, least), most);
const middle = ({ x, y, width, height }: BoardPlace): Point => ({ x: x + width / 2, y: y + height / 2 });

/** An arrow between two pages: it leaves the one on the side that faces the other. */
export function linkGeometry(from: BoardPlace, to: BoardPlace) {
  const [a, b] = [middle(from), middle(to)];
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  const isAcross = Math.abs(dx) >= Math.abs(dy);
  const way = (isAcross ? dx : dy) >= 0 ? 1 : -1;
  const sideOf = (centre: Point, box: BoardPlace, side: number): Point =>
    isAcross
      ? { x: centre.x + (side * box.width) / 2, y: centre.y }
      : { x: centre.x, y: centre.y + (side * box.height) / 2 };
  const start = sideOf(a, from, way);
  const end = sideOf(b, to, -way);
  const bend = between(LEAST_BEND, Math.hypot(end.x - start.x, end.y - start.y) / 2, MOST_BEND);
  const bent = (point: Point, side: number): Point =>
    isAcross ? { x: point.x + side * bend, y: point.y } : { x: point.x, y: point.y + side * bend };
  const [first, second] = [bent(start, way), bent(end, -way)];
  const half = (axis: 'x' | 'y') => (start[axis] + 3 * first[axis] + 3 * second[axis] + end[axis]) / 8;
  const at = ({ x, y }: Point) => `${round(x)} ${round(y)}`;
  return {
    start,
    end,
    path: `M ${at(start)} C ${at(first)}, ${at(second)}, ${at(end)}`,
    mid: { x: half('x'), y: half('y') },
  };
}

const round = (value: number) => Math.round(value * 10) / 10;

/** A stroke as a line that bends through its points instead of having corners at them. */
export function inkPath(points: readonly number[]): string {
  const at = (i: number) => `${round(points[i]!)} ${round(points[i + 1]!)}`;
  let path = `M ${at(0)}`;
  for (let i = 2; i + 3 < points.length; i += 2) {
    const [x, y] = [(points[i]! + points[i + 2]!) / 2, (points[i + 1]! + points[i + 3]!) / 2];
    path += ` Q ${at(i)} ${round(x)} ${round(y)}`;
  }
  return `${path} L ${at(points.length - 2)}`;
}

/** The strokes that a rubber of this radius touches. */
export function strokesAt(ink: readonly InkStroke[], { x, y }: Point, radius: number): InkStroke[] {
  return ink.filter(({ points }) => {
    for (let i = 0; i + 3 < points.length; i += 2) {
      const [ax, ay, bx, by] = points.slice(i, i + 4) as [number, number, number, number];
      const [dx, dy] = [bx - ax, by - ay];
      const along = between(0, ((x - ax) * dx + (y - ay) * dy) / (dx * dx + dy * dy || 1), 1);
      if (Math.hypot(x - ax - along * dx, y - ay - along * dy) <= radius) return true;
    }
    return false;
  });
}

type Kind = keyof CanvasAnnotations;

/** Puts a mark on the board, in the place of the one with its id. */
export const withMark =
  <K extends Kind>(kind: K, mark: CanvasAnnotations[K][number]) =>
  (marks: CanvasAnnotations): CanvasAnnotations => {
    const known = marks[kind] as { id: string }[];
    const isKnown = known.some(({ id }) => id === mark.id);
    const next = isKnown ? known.map((one) => (one.id === mark.id ? mark : one)) : [...known, mark];
    return { ...marks, [kind]: next };
  };

export const withoutMarks =
  (kind: Kind, ids: readonly string[]) =>
  (marks: CanvasAnnotations): CanvasAnnotations => ({
    ...marks,
    [kind]: (marks[kind] as { id: string }[]).filter(({ id }) => !ids.includes(id)),
  });

export const newMarkId = (kind: string): string => `${kind}-${crypto.randomUUID().slice(0, 8)}`;
