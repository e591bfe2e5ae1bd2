import type { CanvasAnnotations, InkStroke } from '@/common/design/annotations.pure';
import type { Point } from '@/common/design/board-lines.pure';

/** The names of the inks, in the order of `INK_COLORS`. */
export const INK_NAMES = ['Black', 'Red', 'Amber', 'Blue', 'Green'] as const;

const between = (least: number, value: number, most: number) => Math.min(Math.max(value, least), most);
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

/** From how marks are after a change to how they were before it. What others marked since then stays. */
export const withMarksOf =
  (before: CanvasAnnotations, after: CanvasAnnotations) =>
  (marks: CanvasAnnotations): CanvasAnnotations =>
    (['links', 'notes', 'ink'] as const).reduce((now, kind) => {
      const [old, changed]: { id: string }[][] = [before[kind], after[kind]];
      const back = old!.filter((mark) => !changed!.includes(mark));
      const added = changed!.filter(({ id }) => !old!.some((mark) => mark.id === id));
      const without = withoutMarks(
        kind,
        added.map(({ id }) => id),
      )(now);
      return back.reduce((all, mark) => withMark(kind, mark as never)(all), without);
    }, marks);

export const newMarkId = (kind: string): string => `${kind}-${crypto.randomUUID().slice(0, 8)}`;
