/*
 * Turns board rectangles and flat lists of coordinates into SVG path data and enclosing boxes.
 * Everything is computed from the arguments, with no state kept between calls. Path text is
 * rounded to a tenth, while the points and boxes that are returned keep their full precision.
 */
import type { BoardPlace } from './design-records';

/** How marks lie on the design board, wherever it is drawn. */

export interface Point {
  x: number;
  y: number;
}

const [LEAST_BEND, MOST_BEND] = [60, 320];
const between = (least: number, value: number, most: number) => Math.min(Math.max(value, least), most);
const middle = ({ x, y, width, height }: BoardPlace): Point => ({ x: x + width / 2, y: y + height / 2 });

/** An arrow between two pages: it leaves the one on the side that faces the other. */
export function linkGeometry(from: BoardPlace, to: BoardPlace) {
  const [a, b] = [middle(from), middle(to)];
  const [dx, dy] = [b.x - a.x, b.y - a.y];
  // On a tie the arrow runs horizontally, and two pages with the same centre get a `way` of 1, so
  // a side is chosen even then.
  const isAcross = Math.abs(dx) >= Math.abs(dy);
  const way = (isAcross ? dx : dy) >= 0 ? 1 : -1;
  const sideOf = (centre: Point, box: BoardPlace, side: number): Point =>
    isAcross
      ? { x: centre.x + (side * box.width) / 2, y: centre.y }
      : { x: centre.x, y: centre.y + (side * box.height) / 2 };
  const start = sideOf(a, from, way);
  const end = sideOf(b, to, -way);
  // Half the gap, kept within 60 and 320: ends 200 apart bend by 100, ends 40 apart by 60.
  const bend = between(LEAST_BEND, Math.hypot(end.x - start.x, end.y - start.y) / 2, MOST_BEND);
  const bent = (point: Point, side: number): Point =>
    isAcross ? { x: point.x + side * bend, y: point.y } : { x: point.x, y: point.y + side * bend };
  const [first, second] = [bent(start, way), bent(end, -way)];
  // The middle of a cubic Bézier curve, at t = 1/2, weighs its four points 1, 3, 3 and 1 eighths.
  // With x at 100, 200, 200 and 300 it gives 200.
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
  // An inner point only pulls the curve, which ends each piece halfway to the next point; the
  // closing straight line reaches the last one. The points 0,0, 10,0 and 10,10 give `M 0 0 Q 10 0
  // 10 5 L 10 10`.
  for (let i = 2; i + 3 < points.length; i += 2) {
    const [x, y] = [(points[i]! + points[i + 2]!) / 2, (points[i + 1]! + points[i + 3]!) / 2];
    path += ` Q ${at(i)} ${round(x)} ${round(y)}`;
  }
  return `${path} L ${at(points.length - 2)}`;
}

export function placeOfInk({ points }: { points: readonly number[] }): BoardPlace {
  const [xs, ys] = [0, 1].map((odd) => points.filter((_, i) => i % 2 === odd)) as [number[], number[]];
  const [x, y] = [Math.min(...xs), Math.min(...ys)];
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y };
}

export function boundsOfPlaces(places: readonly BoardPlace[]): BoardPlace | undefined {
  // `Math.min` of nothing is Infinity, so an empty list has to be answered first.
  if (places.length === 0) return undefined;
  const x = Math.min(...places.map((place) => place.x));
  const y = Math.min(...places.map((place) => place.y));
  const right = Math.max(...places.map((place) => place.x + place.width));
  const bottom = Math.max(...places.map((place) => place.y + place.height));
  return { x, y, width: right - x, height: bottom - y };
}
