/*
 * Answers questions about displays and the pointer from values held in memory, not from the
 * system. It begins with one display of 1920 by 1080 and the pointer at its centre. Plugging in
 * replaces the whole set and emits events by comparing positions in the old and new lists.
 */
import { EventEmitter } from 'node:events';
import type { Display, Point, Rectangle, Screen } from 'electron';
import { runtime } from './runtime';

type Members =
  | 'getPrimaryDisplay'
  | 'getAllDisplays'
  | 'getCursorScreenPoint'
  | 'getDisplayNearestPoint'
  | 'getDisplayMatching'
  | 'dipToScreenPoint';

/** A display as wide as most desks have, with room for a menu bar. */
function display(id: number, bounds: Rectangle, scaleFactor = 1): Display {
  const menuBar = 25;
  // A display 1080 high at y 0 gets a work area that starts at 25 and is 1055 high.
  const workArea = { ...bounds, y: bounds.y + menuBar, height: bounds.height - menuBar };
  const size = { width: bounds.width, height: bounds.height };
  const fixed = {
    scaleFactor,
    rotation: 0,
    internal: false,
    label: runtime.headless ? `Virtual display ${id}` : `Display ${id}`,
    touchSupport: 'unknown',
  };
  return {
    id,
    bounds,
    size,
    workArea,
    workAreaSize: { width: workArea.width, height: workArea.height },
    ...fixed,
  } as Display;
}

class Displays extends EventEmitter implements Pick<Screen, Members> {
  #displays: [Display, ...Display[]] = [display(1, { x: 0, y: 0, width: 1920, height: 1080 })];
  #cursor: Point = { x: 960, y: 540 };

  getPrimaryDisplay = () => this.#displays[0];
  getAllDisplays = () => [...this.#displays];
  getCursorScreenPoint = () => this.#cursor;
  dipToScreenPoint = (point: Point) => point;
  getDisplayNearestPoint(point: Point): Display {
    return this.getDisplayMatching({ ...point, width: 1, height: 1 });
  }
  getDisplayMatching(area: Rectangle): Display {
    const distance = ({ bounds }: Display) => {
      const x = area.x + area.width / 2;
      const y = area.y + area.height / 2;
      // Zero while the centre lies between the edges, otherwise the way to the nearer edge: for a
      // display from 0 to 1920, a centre at 2000 gives 80. Squared distances are enough for
      // comparing.
      const dx = Math.max(bounds.x - x, 0, x - (bounds.x + bounds.width));
      const dy = Math.max(bounds.y - y, 0, y - (bounds.y + bounds.height));
      return dx * dx + dy * dy;
    };
    // On a tie the earlier display stays, so the primary one wins where two touch.
    return this.#displays.reduce((near, other) => (distance(other) < distance(near) ? other : near));
  }

  /** What is plugged in, the primary display first. Tests say it, and a browser's first window on a real screen. */
  plug(areas: [Rectangle, ...Rectangle[]], scaleFactor?: number): void {
    const before = this.#displays;
    this.#displays = areas.map((bounds, index) => display(index + 1, bounds, scaleFactor)) as [
      Display,
      ...Display[],
    ];
    // The new set is already in place, so a listener that asks again sees it. Going from three
    // displays to one reports the second and third as removed and the first as changed, even if
    // its bounds are the same.
    for (const gone of before.slice(areas.length)) this.emit('display-removed', {}, gone);
    this.#displays.forEach((now, index) => {
      if (!before[index]) this.emit('display-added', {}, now);
      else this.emit('display-metrics-changed', {}, now, ['bounds', 'workArea']);
    });
  }

  /** For tests: where the pointer is. */
  pointAt(point: Point): void {
    this.#cursor = point;
  }
}

export const screen = new Displays();
