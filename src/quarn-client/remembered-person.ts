import { dictionary, textOr, withDefault } from '@/common/records/schema';
import { jsonOf, keepInBrowser, recall, rememberedKeys, rememberedText } from './remembered';

/**
 * What a browser remembers belongs to whoever was signed in: drafts, messages that wait, changes that aren't saved. While
 * somebody else is here it lies apart, so that it is neither shown to them nor sent in their name, and it comes back with its
 * owner.
 */
const OWNER = 'brimlet-owner';
const APART = 'brimlet-kept-for:';
/** Outlives a page that is loaded anew meanwhile. */
const ARRIVING = 'brimlet-arriving';
const Texts = withDefault(dictionary(textOr('')), {});

/** How windows look is the same for everybody at this computer. A draft can be named after any folder, such as “shell”. */
const LOOKS = /^brimlet[-:](?:[a-z]+-)*(?:theme|pane|panel|shell|assistant|mode)$/;
/** What is read again anyway, and only shows sooner by this. It takes no room from what somebody wrote. */
const READ_AGAIN = /^brimlet(?:-account$|-apps$|:mention-items:)/;
/** What libraries keep there for themselves stays where they look for it. */
const isOurs = (key: string) => /^(?:brimlet|quarn)/.test(key);
const isPersonal = (key: string) =>
  isOurs(key) && key !== OWNER && key !== ARRIVING && !key.startsWith(APART) && !LOOKS.test(key);

/**
 * Whether the pages know already who is here, but this computer isn't signed in as them yet. What went out now would go out in
 * another's name, or end with the work of whoever was here before.
 */
export const isArriving = () => recall(ARRIVING, rememberedText) !== '';

export const haveArrived = () => keepInBrowser(ARRIVING, null);

const readOwner = () => recall(OWNER, (stored) => stored);

const followers = new Set<(from: string, to: string) => void>();

/** Whose things this window holds. They may have signed out in another one. */
let here = readOwner();

function follow(): void {
  const from = here;
  here = readOwner();
  if (from === null || here === null || from === here) return;
  for (const tell of followers) tell(from, here);
}
if (typeof window !== 'undefined') window.addEventListener('storage', follow);

/** For what lies elsewhere than among the texts that this browser remembers: by their id, nobody's by none. */
export const personHere = (): string => here ?? '';

/** For what a window holds of somebody only as long as it is open: it goes when they do. */
export const whenPersonLeaves = (forget: () => void) => followers.add(forget);

/**
 * For what somebody has under way and that lies nowhere but in this window: while another person is here, it waits for them.
 * Answers all that waits.
 */
export function waitForPerson<T>(leave: () => T, enter: (theirs: T | undefined) => void): () => T[] {
  const waiting = new Map<string, T>();
  followers.add((from, to) => {
    waiting.set(from, leave());
    const theirs = waiting.get(to);
    waiting.delete(to);
    enter(theirs);
  });
  return () => [...waiting.values()];
}

/** From now on this browser is that of the user with this id, or of nobody. */
export function belongTo(id: string | null): void {
  follow();
  const owner = readOwner();
  if (owner === (id ?? '') || (owner === null && id === null)) return;
  keepInBrowser(ARRIVING, id);
  // What an earlier version has left is that of whoever signs in next: mostly they are still signed in.
  if (owner !== null) {
    putApart(owner);
    if (id) bringBack(id);
  }
  keepInBrowser(OWNER, id ?? '');
  follow();
  // Windows hear by this event what others remember. In this one nobody would say it.
  window.dispatchEvent(new Event('storage'));
}

function putApart(owner: string): void {
  const keys = rememberedKeys('').filter(isPersonal);
  const theirs = keys
    .filter((key) => !READ_AGAIN.test(key))
    .map((key) => [key, recall(key, rememberedText)] as const);
  // There may be no room for both.
  for (const key of keys) keepInBrowser(key, null);
  if (!owner) return;
  // Nor for all of it, beside what lies there of others: then the longest goes.
  const kept = theirs.sort(([, one], [, other]) => one.length - other.length);
  while (kept.length > 0 && !keepInBrowser(APART + owner, Object.fromEntries(kept))) kept.pop();
}

function bringBack(id: string): void {
  const theirs = recall(APART + id, jsonOf(Texts));
  keepInBrowser(APART + id, null);
  for (const [key, text] of Object.entries(theirs)) keepInBrowser(key, text);
}
