/*
 * Draws a design canvas as one SVG inside a complete HTML page that needs no script. The bounds of
 * boards, notes and ink set the view, and boards, arrows, ink and notes are then turned into
 * markup. They are joined in that order because SVG paints later elements over earlier ones, so
 * notes lie on top.
 */
import type { CanvasAnnotations } from '@/common/design/annotations.pure';
import { boundsOfPlaces, inkPath, linkGeometry, placeOfInk } from '@/common/design/board-lines.pure';
import type { BoardPlace } from '@/common/design/design-records';
import { escapeHtml } from './frame';

interface Board extends BoardPlace {
  id: string;
  title: string;
  picture: string | null;
}

/**
 * Free space on each side of the drawing, in canvas units. It also leaves room for the titles,
 * which stand 14 units above their boards and aren't part of the bounds.
 */
const AROUND = 60;
const BLUE = '#0071e3';

/**
 * A published design canvas, for people who have its address: as wide as their window, and each page as large as it is
 * once they press it.
 */
export function canvasPage(name: string, boards: Board[], { links, notes, ink }: CanvasAnnotations): string {
  const all = boundsOfPlaces([...boards, ...notes, ...ink.map(placeOfInk)]);
  // A canvas with nothing on it has no bounds. Zeros then give an empty view of 120 by 120.
  const { x, y, width, height } = all ?? { x: 0, y: 0, width: 0, height: 0 };
  const box = ({ x, y, width, height }: BoardPlace) =>
    `x="${x}" y="${y}" width="${width}" height="${height}"`;
  const pages = boards.map((board) => {
    const title = escapeHtml(board.title);
    // Null stays null, and the board is then drawn as its title and white rectangle, without link
    // or image.
    const picture = board.picture && escapeHtml(board.picture);
    return `<text x="${board.x}" y="${board.y - 14}">${title}</text><rect ${box(board)} fill="#fff" stroke="#dcdcd7" />
      ${picture ? `<a href="${picture}"><image ${box(board)} href="${picture}" preserveAspectRatio="xMidYMin" role="img" aria-label="${title}" /></a>` : ''}`;
  });
  const arrows = links.map(({ from, to, label }) => {
    // Links name their boards by id. One whose start or end isn't among the boards draws nothing.
    const [start, end] = [from, to].map((id) => boards.find((board) => board.id === id));
    if (!start || !end) return '';
    const { path, mid } = linkGeometry(start, end);
    return `<path d="${path}" stroke="${BLUE}" marker-end="url(#arrow)" />
      ${label ? `<text x="${mid.x}" y="${mid.y}" text-anchor="middle" fill="${BLUE}">${escapeHtml(label)}</text>` : ''}`;
  });
  const lines = ink.map(({ color, points }) => `<path d="${inkPath(points)}" stroke="${color}" />`);
  // SVG text doesn't wrap by itself, so a note is HTML inside a foreignObject, where the style of
  // `aside` breaks its lines.
  const words = notes.map(
    (note) => `<foreignObject ${box(note)}><aside>${escapeHtml(note.text)}</aside></foreignObject>`,
  );
  // Serves as the view's width and as the largest width in pixels, so the drawing shrinks in a
  // narrow window but never grows past its own size. Bounds from x 100 with a width of 1200 give
  // 1320, and the view starts at 40.
  const whole = width + 2 * AROUND;
  return `<!doctype html><html lang="en"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width">
  <title>${escapeHtml(name)} · Brimlet</title><style>
    body { margin: 0; background: #f2f2ef; color: #17181a; font: 20px/1.4 system-ui, sans-serif; }
    svg { display: block; width: 100%; max-width: ${whole}px; margin: auto; fill: #6a6d73; }
    svg, foreignObject { overflow: visible; }
    path { fill: none; stroke-width: 4; stroke-linecap: round; stroke-linejoin: round; }
    aside { min-height: 100%; padding: 12px; background: #fff5c2; border-radius: 4px; box-sizing: border-box; white-space: pre-wrap; overflow-wrap: break-word; }
  </style></head><body><svg viewBox="${x - AROUND} ${y - AROUND} ${whole} ${height + 2 * AROUND}">
    <defs><marker id="arrow" viewBox="0 0 10 10" refX="9" refY="5" markerWidth="6" markerHeight="6" orient="auto"><path d="M 0 0 L 10 5 L 0 10 Z" style="fill: ${BLUE}" /></marker></defs>
    ${[...pages, ...arrows, ...lines, ...words].join('')}</svg></body></html>`;
}
