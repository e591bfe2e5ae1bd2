import { toSlashes } from '@/common/files/path-text.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** Pictures and recordings of this computer as addresses that a page can draw. */
const MOST = 60;
/** And no more than this together: a single photo can be as long as all others. */
const MOST_CHARACTERS = 120_000_000;
/** By path, latest used last; null for a file that can't be read. */
const known = new Map<string, string | null>();
const reading = new Map<string, Promise<string | null>>();
/** Who shows a file, and which. */
const listeners = new Map<() => void, string>();

/** What is known already; nothing for a file that nobody has read yet. */
export const peekLocalMedia = (path: string): string | null | undefined => known.get(path);

/** What was read before, at once. It is read again all the same, and who shows it hears when it is another one by now. */
export function readLocalMedia(path: string): Promise<string | null> {
  let request = reading.get(path);
  if (!request) {
    request = read(path);
    reading.set(path, request);
  }
  const held = known.get(path);
  return held ? Promise.resolve(held) : request;
}

async function read(path: string): Promise<string | null> {
  const address =
    (await desktopApi()
      ?.collabReadFileAsDataUrl(path)
      .catch(() => null)) || null;
  const before = known.get(path);
  known.delete(path);
  known.set(path, address);
  forgetOldest();
  // Whoever asks because of that gets this answer, and doesn't begin the next look.
  if (before !== undefined && before !== address) tell(path);
  reading.delete(path);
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

/** Hears when the file was written anew. */
export function subscribeLocalMedia(path: string, listener: () => void): () => void {
  listeners.set(listener, path);
  return () => listeners.delete(listener);
}

const isWithin = (place: string, path: string) =>
  path === place || toSlashes(path).startsWith(`${toSlashes(place)}/`);

function tell(place: string): void {
  for (const [listener, path] of [...listeners]) if (isWithin(place, path)) listener();
}

/** To be called after a file was written anew, or a folder with all that is in it. */
export function refreshLocalMedia(place: string): void {
  for (const held of [known, reading]) {
    for (const path of [...held.keys()]) if (isWithin(place, path)) held.delete(path);
  }
  tell(place);
}
