/** What a preview of local pages never serves, whatever a page links to. */

const REFUSED_FOLDERS: ReadonlySet<string> = new Set(['node_modules', 'venv']);
const KEY_MATERIAL = /\.(?:pem|key|p12|pfx|keystore|jks)$/i;

/** `path` is relative to the folder that is served. Hidden files hold keys, histories and settings. */
export const refusedByPreview = (path: string): boolean =>
  KEY_MATERIAL.test(path) ||
  path
    .split(/[\\/]/)
    .some((segment) => segment.startsWith('.') || REFUSED_FOLDERS.has(segment.toLowerCase()));

/** The file below the served folder that a request names, as relative path; null when it can't be read. */
export function pathOfRequest(url: string): string | null {
  try {
    return decodeURIComponent(url.split(/[?#]/, 1)[0]!).replace(/^[\\/]+/, '');
  } catch {
    return null;
  }
}

/** Players ask for "all from here on", and for more once they have played it. */
const MOST_AT_ONCE = 8 * 1024 * 1024;

/** The bytes that a request wants of a file: null for all of it, and also where it asks for several parts at once. */
export function partOfFile(
  range: string | undefined,
  size: number,
  most = MOST_AT_ONCE,
): { start: number; end: number } | 'beyond' | null {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(range?.trim() ?? '') ?? [];
  if (!from && !to) return null;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = Math.min(from && to ? Number(to) : size - 1, size - 1);
  return start > end ? 'beyond' : { start, end: Math.min(end, start + most - 1) };
}

/** A page with something more at the end of its body; a piece of a page gets it at its own end. All else stays as it is. */
export function addToPage(html: string, addition: string): string {
  const end = [...html.matchAll(/<\/body>/gi)].at(-1)?.index ?? html.length;
  return html.slice(0, end) + addition + html.slice(end);
}

/** Has a page call a function that uses nothing but its arguments. These stay values, whatever they hold. */
export function callInPage<A extends unknown[]>(run: (...values: A) => void, ...values: A): string {
  const written = values.map((value) => JSON.stringify(value).replaceAll('<', '\\u003c'));
  return `(${run})(${written.join(', ')});`;
}
