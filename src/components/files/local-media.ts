import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * Pictures and recordings of this computer as addresses that a page can draw. A page may only read what
 * its owner let it: a file that was refused is asked for again once more has been allowed.
 */
const MOST = 60;
/** And no more than this together: a single photo can be as long as all others. */
const MOST_CHARACTERS = 120_000_000;
/** By path, latest used last; null for a file that can't be read. */
const known = new Map<string, string | null>();
const reading = new Map<string, Promise<string | null>>();
const listeners = new Set<(path?: string) => void>();

/** What is known already; nothing for a file that nobody has read yet. */
export const peekLocalMedia = (path: string): string | null | undefined => known.get(path);

export function readLocalMedia(path: string): Promise<string | null> {
  const held = known.get(path);
  if (held !== undefined) {
    known.delete(path);
    known.set(path, held);
    return Promise.resolve(held);
  }
  let request = reading.get(path);
  if (!request) {
    request = read(path);
    reading.set(path, request);
  }
  return request;
}

async function read(path: string): Promise<string | null> {
  const address =
    (await desktopApi()
      ?.collabReadFileAsDataUrl(path)
      .catch(() => null)) || null;
  reading.delete(path);
  known.set(path, address);
  forgetOldest();
  return address;
}

/** All but the latest can go. */
function forgetOldest(): void {
  let length = 0;
  for (const address of known.values()) length += address?.length ?? 0;
  for (const [path, address] of known) {
    if (known.size === 1 || (known.size <= MOST && length <= MOST_CHARACTERS)) return;
    known.delete(path);
    length -= address?.length ?? 0;
  }
}

/** Hears which file was written anew, or without a path that files which could not be read may be readable now. */
export function subscribeLocalMedia(listener: (path?: string) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** To be called after the page was allowed to read more, or a file was written anew. */
export function refreshLocalMedia(path?: string): void {
  for (const [key, address] of known) if (path ? key === path : address === null) known.delete(key);
  for (const listener of [...listeners]) listener(path);
}
