/** The markdown marks of a text while it is written. */
export type HighlightKind = 'syntax' | 'strong' | 'emphasis' | 'code' | 'strike' | 'link';

export interface Highlight {
  kind: HighlightKind;
  from: number;
  to: number;
}

/** In order: of two that begin at the same place, the earlier one counts. */
const MARKS: readonly [pattern: RegExp, markerLength: number, kind: HighlightKind][] = [
  [/\[([^[\]\n]+)\]\([^()\s]+\)/g, 1, 'link'],
  [/`[^`\n]+`/g, 1, 'code'],
  [/\*\*[^*\n]+\*\*/g, 2, 'strong'],
  [/~~[^~\n]+~~/g, 2, 'strike'],
  [/(?<![\w*])\*[^*\s][^*\n]*\*/g, 1, 'emphasis'],
  [/(?<![\w_])_[^_\s][^_\n]*_(?!\w)/g, 1, 'emphasis'],
];

export function highlightsOf(text: string): Highlight[] {
  const found: Highlight[] = [];
  // Each mark's next place is looked for only once the text has gone past it: people paste whole logs.
  const next: (RegExpExecArray | null | undefined)[] = MARKS.map(() => undefined);
  let start = 0;
  while (start < text.length) {
    let best: { match: RegExpExecArray; marker: number; kind: HighlightKind } | undefined;
    for (const [index, [pattern, marker, kind]] of MARKS.entries()) {
      let match = next[index];
      if (match === undefined || (match && match.index < start)) {
        pattern.lastIndex = start;
        match = next[index] = pattern.exec(text);
      }
      if (match && (!best || match.index < best.match.index)) best = { match, marker, kind };
    }
    if (!best) break;
    const { match, marker, kind } = best;
    const from = match.index;
    const to = from + match[0].length;
    // What closes a link is its address with everything around it.
    const closing = kind === 'link' ? match[0].length - 1 - match[1]!.length : marker;
    found.push(
      { kind: 'syntax', from, to: from + marker },
      { kind, from: from + marker, to: to - closing },
      { kind: 'syntax', from: to - closing, to },
    );
    start = to;
  }
  return found;
}

/** The marks that touch a stretch of the text. None goes past its line, so that only whole lines around it are read. */
export function highlightsWithin(text: string, from: number, to: number): Highlight[] {
  const start = from === 0 ? 0 : text.lastIndexOf('\n', from - 1) + 1;
  const lineEnd = text.indexOf('\n', to);
  return highlightsOf(text.slice(start, lineEnd < 0 ? text.length : lineEnd))
    .map((mark) => ({ ...mark, from: mark.from + start, to: mark.to + start }))
    .filter((mark) => mark.to > from && mark.from < to);
}
