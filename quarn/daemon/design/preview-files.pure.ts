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
