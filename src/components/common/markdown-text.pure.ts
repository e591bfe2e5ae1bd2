import { anyPattern } from '@/common/text/any-pattern.pure';
import { BLANKS } from '@/common/text/blanks.pure';
import { WINDOWS_PATH } from '@/common/text/escaped-signs.pure';
import { FENCE, splitAtFences } from '@/common/text/fences.pure';
import { addressOf } from '@/common/text/web-address.pure';

/** The sanitizer puts it before all names that a text gives its parts: none can pass for a part of the page. */
export const OWN_NAMES = 'user-content-';

/** Tags that need no other end. */
export const EMPTY_TAG = /^(?:br|hr|img|input|source|wbr)$/i;

/** Code keeps every character of its lines; only empty lines around it go. */
function tidyFence(block: string): string {
  const lines = block.split('\n');
  const closed = lines.length > 1 && FENCE.test(lines.at(-1)!);
  const body = lines.slice(1, closed ? -1 : undefined);
  while (body.length && !body[0]!.trim()) body.shift();
  while (body.length && !body.at(-1)!.trim()) body.pop();
  return [lines[0], ...body, ...(closed ? [lines.at(-1)!] : [])].join('\n');
}

/** Code in a line, or where a link leads. */
const CODE_OR_LINK = /`[^`\n]*`|\]\(((?:[^()\n<>"]|\([^()\n<>"]{0,99}\)){1,300})\)/g;

/** Names of files are written as they are. A blank in one would end its address. */
const wholeNames = (text: string) =>
  text.replace(CODE_OR_LINK, (whole, name = '') =>
    /\S .*\.\w{1,8}(?::\d+)*$/.test(name) ? `](<${name.trim()}>)` : whole,
  );

/** Code in a line, or a path of Windows. */
const CODE_OR_PATH = anyPattern('g', [/`[^`\n]*`/, WINDOWS_PATH]);

/** In "C:\.ssh\*" no backslash is there to hide what the dot and the star could mean. */
const wholePaths = (text: string) =>
  text.replace(CODE_OR_PATH, (whole) =>
    whole.startsWith('`') ? whole : whole.replace(/\\|(?<=\\)[*_~[](?!\*)/g, '\\$&'),
  );

/** Code in a line, the words of a link, or an address that stands by itself. */
const CODE_OR_ADDRESS = /`[^`\n]*`|\[[^[\]\n]*\]\(|(?<![(<["'=\w])https?:\/\/[^\s<>`|]+/gi;

/** Where no blank is written behind an address, all that follows would be taken for a part of it. */
const wholeAddresses = (text: string) =>
  text.replace(CODE_OR_ADDRESS, (whole) => {
    const address = addressOf(whole);
    const rest = whole.slice(address.length);
    return /^[`[]/.test(whole) || !/[^ -~]/.test(rest) ? whole : `<${address}>${rest}`;
  });

/** A space without width. It stands in a text only while that is read: before a space, no mark begins anything. */
export const NO_WIDTH = '\ufeff';

/** Lines of code, which are moved in as far as the items of an inner list. */
export const CODE_LINE = /^(?: {4}|\t)(?![ \t]*(?:[-*+]|\d+[.)])\s).*/imu;

/** Code, links and addresses, which stay as they are, and characters that are to stand for themselves. */
const KEPT_OR_PLAIN = anyPattern('gimu', [
  CODE_LINE,
  /(?<!`)(?<ticks>`+)(?!`)(?:(?!\n[ \t]*\n)[\s\S])+?(?<!`)\k<ticks>(?!`)/imu,
  // Where a link leads, a tag, and an address.
  /\]\([^()\n]*\)/imu,
  /<[^<>\n]*>/imu,
  /https?:\/\/[^\s<>`|]+/imu,
  BLANKS,
  // "12*20*3", "Partner*innen" and "10~12" have no marks. Scripts without small letters mostly have no spaces, either,
  // at which a star could stand.
  /(?<=[\p{LC}\p{N}])\*(?=[\p{LC}\p{N}])/imu,
  /(?<=[\p{L}\p{N}])~(?=[\p{L}\p{N}])/imu,
  // There a letter also stands right before or behind bold words, as in "**価格（税込）**は", whose stars it would leave.
  /[\p{L}\p{N}](?=\*\*[^\p{L}\p{N}\s*][^*\n]*\*\*)/imu,
  /(?<=\*\*[^*\n]*[^\p{L}\p{N}\s*]\*\*)[\p{L}\p{N}]/imu,
  // Stars between a price and a comma end something or nothing, as in "35 €*, 18 €*".
  /(?<=[\p{Sc}\p{Pe}%°]\*{1,3})(?=[,.;:!?/\p{Pe}])/imu,
]);

/**
 * Two dashes below a name begin a signature, and make it no heading; nor does one, with which a list begins whose words are
 * still to come.
 */
const NO_UNDERLINE = /(\n {0,3})-(?=-[ \t]*(?:\n|$)|[ \t]*$)/g;

/** Writes as characters of their own what people didn't mean as marks. */
export const plainWords = (text: string) =>
  text
    .replace(KEPT_OR_PLAIN, (whole) =>
      /^(?:[*_~]|[\p{L}\p{N}]$)/u.test(whole)
        ? whole.replace(/[*_~\p{L}\p{N}]/gu, (sign) => `&#${sign.codePointAt(0)};`)
        : whole || NO_WIDTH,
    )
    .replace(NO_UNDERLINE, '$1&#45;');

/** Agents and people leave out the blank lines that end a list, a heading or a quote. */
function tidyProse(text: string): string {
  return wholeAddresses(wholeNames(plainWords(wholePaths(text))))
    .replace(/\n\s*\n/g, '\n\n')
    .replace(/(\n[*-] [^\n]*)\n(?=[^*\-\n\s])/g, '$1\n\n')
    .replace(/(\n#{1,6} [^\n]*)\n(?=[^#\n])/g, '$1\n\n')
    .replace(/(\n>[^\n]*)\n(?=[^>\n])/g, '$1\n\n');
}

/** An article for a website often begins with "title: May", "date: …" between two rules; the second would make them a heading. */
const DETAILS_ON_TOP = /^---[ \t]*\n(?=[\w-]+:)(?:[ \t]*\S.*\n)*?(?=---[ \t]*(?:\n|$))/;

export function tidyMarkdown(text: string): string {
  return splitAtFences(text.replaceAll('\r\n', '\n').replace(DETAILS_ON_TOP, '$&\n'))
    .map(({ code, text: piece }) => (code ? tidyFence(piece) : tidyProse(piece)))
    .join('\n')
    .trim();
}

/** Emphasis and links: the parser tries each of these marks with each other one of its paragraph. */
const MARKS = /[*_~\]]/g;
const MOST_MARKS = 1_000;
const PARAGRAPH = /\n(?=[ \t]*(?:\n|[|>#]|[-+*][ \t]|\d{1,9}[.)][ \t]))/;
/** Lists and quotes inside each other, deeper than anybody writes. */
const TOO_DEEP = /^(?:[ \t]*(?:>|[-+*][ \t]|\d{1,9}[.)][ \t])){50}/m;

/**
 * Whether reading the text as markdown would hold up its window for seconds. That is output which only looks like
 * markdown, and reads best as it stands.
 */
export function isTangled(text: string): boolean {
  if (TOO_DEEP.test(text)) return true;
  if (marksIn(text) <= MOST_MARKS) return false;
  const prose = splitAtFences(text).filter((piece) => !piece.code);
  const paragraphs = prose.flatMap((piece) => piece.text.split(PARAGRAPH));
  return paragraphs.some((paragraph) => marksIn(paragraph) > MOST_MARKS);
}

const marksIn = (text: string) => text.match(MARKS)?.length ?? 0;

/** Any other names a file. */
export const leadsOutside = (address: string) => /^[a-z][a-z\d+.-]+:/i.test(address);

/** "src/a%20b.ts:12" and "src/a%20b.ts#L12" name a line of a file, "notes%20#2.md" none. */
export function pathOfLink(address: string): string {
  const path = address
    .replace(/(?<=\.\w{1,8})[?#].*|[?#](?!.*\.\w+(?::\d+)*$).*/, '')
    .replace(/(?::\d+){1,2}$/, '')
    .replace(/^\/(?=[a-z]:)/i, '');
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
