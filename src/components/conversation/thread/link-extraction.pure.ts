const MOST = 2;
const LINK = /https?:\/\/[^\s<>()[\]"'`]+[^\s<>"'`]*/gi;
const CODE = /```[\s\S]*?```|`[^`\n]*`/g;
const FILES = /\.(?:png|jpg|jpeg|gif|webp|svg|mp4|mov|webm|mp3|wav|pdf|zip|dmg)$/i;

/** The links of a text that get a card: the first two that lead to pages. Links inside code are examples. */
export function extractLinks(text: string | null | undefined): string[] {
  const prose = (text ?? '').replace(CODE, (code) => ' '.repeat(code.length));
  const found = new Map<string, string>();
  for (const [match] of prose.matchAll(LINK)) {
    const link = withoutPunctuation(match);
    const key = link.replace(/\/+$/, '').toLowerCase();
    if (!FILES.test(link) && !found.has(key)) found.set(key, link);
    if (found.size === MOST) break;
  }
  return [...found.values()];
}

/** What ends the sentence isn't part of the address; a bracket is, when it was opened there. */
function withoutPunctuation(link: string): string {
  let end = link.length;
  let open = link.split(')').length - link.split('(').length;
  while (end > 0) {
    const last = link[end - 1]!;
    if (last === ')' && open > 0) open--;
    else if (!'.,;:!?"\''.includes(last)) break;
    end--;
  }
  return link.slice(0, end);
}
