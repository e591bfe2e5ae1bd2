/** The markdown marks of a text while it is written. */
export type HighlightKind = 'syntax' | 'strong' | 'emphasis' | 'code' | 'strike' | 'link';

export interface Highlight {
  kind: HighlightKind;
  from: number;
  to: number;
}

const LINK = /\[([^\]\n]+)\]\(([^()\s]+)\)/;

/** In order: of two that begin at the same place, the earlier one counts. */
const MARKS: readonly [pattern: RegExp, markerLength: number, kind: HighlightKind][] = [
  [/`[^`\n]+`/, 1, 'code'],
  [/\*\*[^*\n]+\*\*/, 2, 'strong'],
  [/~~[^~\n]+~~/, 2, 'strike'],
  [/(?<![\w*])\*[^*\s][^*\n]*\*/, 1, 'emphasis'],
  [/(?<![\w_])_[^_\s][^_\n]*_(?!\w)/, 1, 'emphasis'],
];

export function highlightsOf(text: string): Highlight[] {
  const found: Highlight[] = [];
  let start = 0;
  while (start < text.length) {
    const rest = text.slice(start);
    const link = LINK.exec(rest);
    let best = link && { at: link.index, length: link[0].length, marker: 1, kind: 'link' as HighlightKind };
    for (const [pattern, marker, kind] of MARKS) {
      const match = pattern.exec(rest);
      if (match && (!best || match.index < best.at)) {
        best = { at: match.index, length: match[0].length, marker, kind };
      }
    }
    if (!best) break;
    const from = start + best.at;
    const to = from + best.length;
    // What closes a link is its address with everything around it.
    const closing = best.kind === 'link' && link ? best.length - 1 - link[1]!.length : best.marker;
    found.push(
      { kind: 'syntax', from, to: from + best.marker },
      { kind: best.kind, from: from + best.marker, to: to - closing },
      { kind: 'syntax', from: to - closing, to },
    );
    start = to;
  }
  return found;
}
