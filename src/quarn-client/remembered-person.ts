import { dictionary, textOr, withDefault } from '@/common/records/schema';
import { desktopApi } from './desktop-api';
import { jsonOf, plainText, recall, remember, rememberedKeys } from './remembered';

/**
 * What a browser remembers belongs to whoever was signed in: drafts, messages that wait, changes that aren't saved. While
 * somebody else is here it lies apart, so that it is neither shown to them nor sent in their name, and it comes back with its
 * owner.
 */
const OWNER = 'brimlet-owner';
const APART = 'brimlet-kept-for:';
const Texts = withDefault(dictionary(textOr('')), {});

/** How windows look is the same for everybody at this computer. */
const LOOKS = /theme|pane|panel|shell|assistant|mode$/;
const isPersonal = (key: string) => key !== OWNER && !key.startsWith(APART) && !LOOKS.test(key);

/** From now on this browser is that of the user with this id, or of nobody. */
export function belongTo(id: string | null): void {
  const owner = recall(OWNER, (stored) => stored);
  if (owner === (id ?? '') || (owner === null && id === null)) return;
  // What an earlier version has left is that of whoever signs in next: mostly they are still signed in.
  if (owner !== null) {
    putApart(owner);
    if (id) bringBack(id);
  }
  remember(OWNER, id ?? '');
  // Windows hear by this event what others remember. In this one nobody would say it.
  window.dispatchEvent(new Event('storage'));
}

/**
 * Whether this computer is still signed in as somebody else: after a sign-in the pages know first who is here. What goes out
 * until then would go out in that person's name.
 */
export async function isSignedInAsAnother(): Promise<boolean> {
  const owner = recall(OWNER, plainText);
  const status = await desktopApi()?.bridgeGetStatus();
  return Boolean(owner && status?.isLoggedIn && status.userId !== owner);
}

function putApart(owner: string): void {
  const keys = rememberedKeys('brimlet').filter(isPersonal);
  const theirs = Object.fromEntries(keys.map((key) => [key, recall(key, plainText)]));
  // There may be no room for both.
  for (const key of keys) remember(key, null);
  if (owner && keys.length > 0) remember(APART + owner, theirs);
}

function bringBack(id: string): void {
  const theirs = recall(APART + id, jsonOf(Texts));
  remember(APART + id, null);
  for (const [key, text] of Object.entries(theirs)) remember(key, text);
}
