import { escapeHtml } from './frame';

interface Board {
  title: string;
  x: number;
  y: number;
  width: number;
  height: number;
  picture: string | null;
}

interface Note {
  x: number;
  y: number;
  width: number;
  height: number;
  text: string;
}

/** A published design canvas, for people who have its address. */
export function canvasPage(name: string, boards: Board[], notes: Note[]): string {
  const all = [...boards, ...notes];
  const left = Math.min(...all.map(({ x }) => x), 0) - 40;
  const top = Math.min(...all.map(({ y }) => y), 0) - 60;
  const place = ({ x, y, width, height }: Note | Board) =>
    `left:${x - left}px;top:${y - top}px;width:${width}px;height:${height}px`;
  const pages = boards.map(
    (board) => `<figure style="${place(board)}"><figcaption>${escapeHtml(board.title)}</figcaption>
      ${board.picture ? `<img src="${escapeHtml(board.picture)}" alt="${escapeHtml(board.title)}">` : '<p>No picture</p>'}</figure>`,
  );
  const words = notes.map((note) => `<aside style="${place(note)}">${escapeHtml(note.text)}</aside>`);
  return `<!doctype html><html lang="en"><head><meta charset="utf-8"><title>${escapeHtml(name)} · Brimlet</title><style>
    body { margin: 0; background: #f2f2ef; color: #17181a; font: 13px/1.4 system-ui, sans-serif; }
    main { position: relative; } figure, aside { position: absolute; margin: 0; }
    figcaption { position: absolute; bottom: 100%; padding-bottom: 8px; color: #6a6d73; white-space: nowrap; }
    img { width: 100%; height: 100%; object-fit: cover; background: #fff; border-radius: 8px; box-shadow: 0 1px 3px rgb(0 0 0 / .15); }
    aside { padding: 10px; background: #fff3c4; border-radius: 6px; box-sizing: border-box; white-space: pre-wrap; }
  </style></head><body><main>${pages.join('')}${words.join('')}</main></body></html>`;
}
