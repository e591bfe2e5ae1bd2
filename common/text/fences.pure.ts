/** A run of text, or a fenced code block with its fences. */
interface Piece {
  code: boolean;
  text: string;
}

/** Also inside lists and quotes, where marks or spaces stand before it. */
export const FENCE = /^((?:\s|>|[-*+]\s|\d{1,9}[.)]\s)*)(`{3,}(?!.*`)|~{3,})/;

/** Cuts a text at its fenced code blocks. A block that is never closed goes on to the end. */
export function splitAtFences(text: string): Piece[] {
  const pieces: Piece[] = [];
  let lines: string[] = [];
  let fence: { before: string; mark: string } | null = null;
  const close = (code: boolean) => {
    if (lines.length) pieces.push({ code, text: lines.join('\n') });
    lines = [];
  };
  for (const line of text.split('\n')) {
    if (line === '') {
      lines.push(line);
      continue;
    }
    const [start = '', before = '', mark = ''] = FENCE.exec(line) ?? [];
    const ends = !/[^\s>]/.test(before) && !line.slice(start.length).trim();
    if (fence === null && mark) {
      close(false);
      fence = { before, mark };
      lines.push(line);
    } else if (fence && ends && mark.startsWith(fence.mark) && before.length <= fence.before.length + 3) {
      lines.push(line);
      close(true);
      fence = null;
    } else lines.push(line);
  }
  close(fence !== null);
  return pieces;
}
