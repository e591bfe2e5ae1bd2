import { personHere } from '@/src/quarn-client/remembered-person';

/**
 * Files that wait beside a draft, by the same place. They outlive the page and the app as its text does, but are too large
 * to lie where that lies. What the browser doesn't keep stays for as long as the page does.
 */
export interface DraftFile {
  file: File;
  note?: string;
  /** Where it lies in the cloud, if it was handed over already. */
  url?: string;
}

const STORE = 'files';
/** In bytes. The browser makes a copy of each; of a film, that would take as long and as much room as the film. */
const LARGEST = 50 * 1024 * 1024;
const NONE: readonly DraftFile[] = [];
/** The files themselves, so that whoever comes back has the same ones. */
const known = new Map<string, readonly DraftFile[]>();

/** Nothing where it can't be done. */
function inStore<T>(mode: IDBTransactionMode, ask: (files: IDBObjectStore) => IDBRequest<T>) {
  return new Promise<T | undefined>((done) => {
    if (typeof indexedDB === 'undefined') return done(undefined);
    const opening = indexedDB.open('brimlet-drafts');
    opening.onupgradeneeded = () => opening.result.createObjectStore(STORE);
    opening.onerror = () => done(undefined);
    opening.onsuccess = () => {
      const database = opening.result;
      const change = database.transaction(STORE, mode);
      const request = ask(change.objectStore(STORE));
      change.oncomplete = () => done(request.result);
      change.onabort = () => done(undefined);
      database.close();
    };
  });
}

/** A draft is seen by its writer alone. */
const keyOf = (place: string) => `${personHere()} ${place}`;

export async function readDraftFiles(place: string | undefined): Promise<readonly DraftFile[]> {
  if (!place) return NONE;
  const key = keyOf(place);
  const kept = known.get(key) ?? (await inStore<readonly DraftFile[]>('readonly', (all) => all.get(key)));
  if (!known.has(key)) known.set(key, kept ?? NONE);
  return known.get(key) ?? NONE;
}

/** For a field that is about to read what waits at its own place. */
export function moveDraftFiles(from: string, to: string): void {
  const files = known.get(keyOf(from)) ?? NONE;
  if (files.length === 0) return;
  keepDraftFiles(from, NONE);
  keepDraftFiles(to, [...files, ...(known.get(keyOf(to)) ?? NONE)]);
}

export function keepDraftFiles(place: string | undefined, files: readonly DraftFile[]): void {
  if (!place) return;
  const key = keyOf(place);
  if (files.length === 0 && known.get(key)?.length === 0) return;
  known.set(key, files);
  const lasting = files.filter(({ file }) => file.size <= LARGEST);
  void inStore(
    'readwrite',
    (all): IDBRequest => (lasting.length > 0 ? all.put(lasting, key) : all.delete(key)),
  );
}
