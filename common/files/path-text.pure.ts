/**
 * Paths as text, for code that can't ask the disk. Agents write them both ways: with slashes and with
 * backslashes, whole and relative to the folder they work in.
 */
const SEPARATORS = /[\\/]+/;

/** From the root of a disk, a drive letter or a network share. */
export const isAbsolutePath = (path: string) => /^(?:\/|\\\\|[a-z]:[\\/])/i.test(path);

export const toSlashes = (path: string) => path.replaceAll('\\', '/');

/** The last piece of a path, or the path itself where it has none. */
export const fileNameOf = (path: string) => path.split(SEPARATORS).filter(Boolean).at(-1) ?? path;

/** The folder a path lies in; nothing for a bare name. */
export function parentPathOf(path: string): string {
  const folders = path.split(SEPARATORS).filter(Boolean).slice(0, -1);
  return folders.length === 0 ? '' : rootOf(path) + folders.join('/');
}

/** What a path begins with: one slash for the whole disk, two for a network share. */
const rootOf = (path: string) => toSlashes(/^[\\/]*/.exec(path)![0]);

/** Puts two pieces together with one separator, that which the folder uses. */
export function joinPath(folder: string, name: string): string {
  const separator = folder.includes('\\') && !folder.includes('/') ? '\\' : '/';
  return folder.replace(/(?<![\\/])[\\/]+$/, '') + separator + name.replace(/^\/+/, '');
}

/** Where something an agent named lies on this computer; null for a relative path without its folder. */
export function localArtifactPath(
  address: string | null | undefined,
  folder: string | null | undefined,
): string | null {
  const path = address?.trim();
  if (!path) return null;
  if (isAbsolutePath(path)) return path;
  return folder ? joinPath(folder, path.replace(/^\.?[\\/]+/, '')) : null;
}

/** Where a link in a document leads: it begins in the document's own folder. */
export function linkedPath(link: string, document: string): string {
  if (isAbsolutePath(link)) return link;
  const path: string[] = [];
  for (const name of [...toSlashes(parentPathOf(document)).split('/'), ...link.split(SEPARATORS)]) {
    if (name === '..') path.pop();
    else if (name && name !== '.') path.push(name);
  }
  return rootOf(document) + path.join('/');
}

/** The path that a "file:" address stands for; null for any other address. */
export function pathOfFileAddress(address: string | null | undefined): string | null {
  const text = /^file:\/\/(.*)$/is.exec(address ?? '')?.[1];
  if (text === undefined) return null;
  let path = text;
  try {
    path = decodeURIComponent(text);
  } catch {
    // Written without encoding, with a percent sign in its name.
  }
  return path.replace(/^\/(?=[a-z]:[\\/])/i, '');
}

export const fileAddressOf = (path: string) =>
  `file://${path.startsWith('/') ? '' : '/'}${toSlashes(path).split('/').map(encodeURIComponent).join('/')}`;

/** A folder of ours by its name, without the id behind it. */
export const folderLabel = (folder: string) => folder.replace(/(?<=.)-[\da-f]{8}$/, '');
