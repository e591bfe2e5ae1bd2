/**
 * Text of ours inside files that belong to the user: between two marker lines, rewritten when it
 * changes, with everything around it left as it is. The markers are comments to every shell and don't
 * show in Markdown.
 */
export interface BlockMarkers {
  begin: string;
  end: string;
}

/** The PATH line in a shell's start-up file, and the teaching text in AGENTS.md. */
export const PRODUCT_BLOCK: BlockMarkers = {
  begin: '# <!-- brimlet:begin -->',
  end: '# <!-- brimlet:end -->',
};

/** The team's roles in the main agent's teaching file. */
export const ROLES_BLOCK: BlockMarkers = {
  begin: '# <!-- brimlet-team:begin -->',
  end: '# <!-- brimlet-team:end -->',
};

/** The file's text with the block in its place, or at the end when it had none. */
export function withBlock(text: string, markers: BlockMarkers, body: string): string {
  const block = `${markers.begin}\n${body}\n${markers.end}\n`;
  const place = findBlock(text, markers);
  if (place) return text.slice(0, place.start) + block + text.slice(place.end);
  if (text === '') return block;
  return `${text}${text.endsWith('\n') ? '\n' : '\n\n'}${block}`;
}

/** What stands between the markers. */
export function blockBody(text: string, markers: BlockMarkers): string | undefined {
  const place = findBlock(text, markers);
  return place && text.slice(place.bodyStart, place.bodyEnd).replace(/\r?\n$/, '');
}

interface BlockPlace {
  start: number;
  bodyStart: number;
  bodyEnd: number;
  end: number;
}

/**
 * The first begin line that is closed before another one opens. A marker that lost its partner is the
 * user's to keep: what follows it may be theirs.
 */
function findBlock(text: string, { begin, end }: BlockMarkers): BlockPlace | undefined {
  let open: { start: number; bodyStart: number } | undefined;
  let at = 0;
  for (const line of text.split(/(?<=\n)/)) {
    const next = at + line.length;
    const content = line.trimEnd();
    if (content === begin) open = { start: at, bodyStart: next };
    else if (content === end && open) return { ...open, bodyEnd: at, end: next };
    at = next;
  }
  return undefined;
}
