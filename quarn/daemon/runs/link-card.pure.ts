/*
 * Turns a page's HTML into the card for its link, by pattern matching alone and without any
 * request. The meta tags are first gathered into a map by name; each field then tries its names in
 * order of preference, and the title falls back to the title element. Text is decoded, put on one
 * line and cut to a limit, and whatever ends up empty becomes null, so callers need not tell
 * missing from blank.
 */
import type { LinkCard } from '@/common/cards/link-card';
import { beginningOf } from '@/common/text/text-clamp.pure';

export function readUnfurl(html: string, url: string): LinkCard {
  const meta = readMeta(html);
  // Cleaning comes before choosing, so an `og:title` of nothing but spaces gives way to
  // `twitter:title`.
  const first = (limit: number, ...names: string[]) =>
    names.map((name) => clean(meta.get(name), limit)).find((text) => text !== null) ?? null;
  return {
    url,
    title: first(160, 'og:title', 'twitter:title') ?? clean(titleElement(html), 160),
    description: first(240, 'og:description', 'description'),
    image: pictureAddress(first(500, 'og:image', 'twitter:image'), url),
    site: URL.canParse(url) ? new URL(url).hostname.replace(/^www\./, '') : '',
  };
}

/** One attribute; where none can be read, the tag ends. */
const ATTRIBUTE = /[\s/]*([^\s=>"'/]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+)))?/y;

/** The page's own statements by name; the first that says something counts. */
function readMeta(html: string): Map<string, string> {
  const found = new Map<string, string>();
  for (const tag of html.split(/<meta(?=[\s/])/i).slice(1)) {
    const attributes = new Map<string, string>();
    // The sticky pattern is shared and carries its position along, so every tag has to begin at 0.
    ATTRIBUTE.lastIndex = 0;
    for (let match = ATTRIBUTE.exec(tag); match; match = ATTRIBUTE.exec(tag)) {
      const [, name = '', ...values] = match;
      attributes.set(name.toLowerCase(), values.find(Boolean) ?? '');
    }
    const content = attributes.get('content');
    for (const key of ['property', 'name']) {
      const name = attributes.get(key)?.toLowerCase();
      if (name && content && !found.has(name)) found.set(name, content);
    }
  }
  return found;
}

function titleElement(html: string): string | undefined {
  const start = /<title(?:\s[^>]{0,500})?>/i.exec(html);
  return start ? html.slice(start.index + start[0].length).split(/<\/title/i, 1)[0] : undefined;
}

function clean(text: string | undefined, limit: number): string | null {
  const line = decodeEntities(text ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  if (line === '') return null;
  // The ellipsis counts towards the limit: of 240 characters, 239 are left for text.
  return line.length > limit ? `${beginningOf(line, limit - 1).trimEnd()}…` : line;
}

/** Never one that a page could not load from the web. */
function pictureAddress(address: string | null, page: string): string | null {
  if (address === null || !URL.canParse(address, page)) return null;
  const { protocol, href } = new URL(address, page);
  return protocol === 'https:' || protocol === 'http:' ? href : null;
}

const NAMED = new Map(
  Object.entries({
    amp: '&',
    lt: '<',
    gt: '>',
    quot: '"',
    apos: "'",
    nbsp: ' ',
    hellip: '…',
    middot: '·',
    bull: '•',
    ndash: '–',
    mdash: '—',
    lsquo: '‘',
    rsquo: '’',
    ldquo: '“',
    rdquo: '”',
    laquo: '«',
    raquo: '»',
    copy: '©',
    reg: '®',
    trade: '™',
    euro: '€',
    pound: '£',
    times: '×',
  }),
);

function decodeEntities(text: string): string {
  // A single pass, so `&amp;lt;` ends as `&lt;` and is not decoded again. Unknown names stay as
  // written.
  return text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w{2,8}));/gi, (whole, decimal, hex, name) => {
    if (name) return NAMED.get(name) ?? whole;
    const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
    // Seven decimal digits can exceed the last code point, for which `fromCodePoint` would throw.
    return code <= 0x10ffff ? String.fromCodePoint(code) : whole;
  });
}
