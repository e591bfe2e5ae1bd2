import type { Area } from './platform/desktop-types';

/** The primary display first, then the others from left to right. */
export function orderDisplays<D extends { id: number; bounds: { x: number } }>(
  displays: readonly D[],
  primaryId: number,
): D[] {
  const others = displays.filter(({ id }) => id !== primaryId).sort((a, b) => a.bounds.x - b.bounds.x);
  return [...displays.filter(({ id }) => id === primaryId), ...others];
}

/** Which of the ordered displays holds the middle of a window; the first one if none does. */
export function displayOfWindow({ x, y, width, height }: Area, displays: readonly Area[]): number {
  const middle = { x: x + width / 2, y: y + height / 2 };
  const index = displays.findIndex(
    (area) =>
      middle.x >= area.x &&
      middle.x < area.x + area.width &&
      middle.y >= area.y &&
      middle.y < area.y + area.height,
  );
  return Math.max(0, index);
}

export const screenLabel = (index: number) => (index === 0 ? 'Main Display' : `Display ${index + 1}`);
