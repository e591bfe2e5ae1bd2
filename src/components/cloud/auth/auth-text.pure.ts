/*
 * Prepares the sign-in records of a project for display: provider rows and labels, shortened
 * texts, and fallbacks for values that are missing. The functions are pure and share just the
 * table of provider names, whose key order is also the order of the rows.
 */
import type { EndUser, SignInProvider, SignInProviders } from '@/common/records/end-user';

const PROVIDERS = { google: 'Google', github: 'GitHub', vercel: 'Vercel' };

/**
 * An id outside the table is its own label. The own-property test keeps an id such as “toString”
 * from finding an inherited member.
 */
export const signInProviderLabel = (id: string) =>
  Object.hasOwn(PROVIDERS, id) ? PROVIDERS[id as keyof typeof PROVIDERS] : id;

/** All three, also those that the answer leaves out. */
export function providerRows({ providers, baseUrl }: SignInProviders): SignInProvider[] {
  return Object.keys(PROVIDERS).map((id) => {
    const known = providers.find((provider) => provider.id === id);
    if (known) return known;
    const redirectUri = baseUrl ? `${baseUrl.replace(/\/$/, '')}/callback/${id}` : null;
    return { id, clientId: null, credentials: id === 'google' ? 'shared' : 'none', redirectUri };
  });
}

/** Keeps both ends of a long text. */
export function shortenMiddle(text: string | null | undefined, limit: number): string {
  if (!text) return '—';
  if (text.length <= limit) return text;
  // The mark counts towards the limit: for 20 characters and a limit of 10, the tail is 4 and the
  // head 5, 10 in all. The tail is cut by position because slice(-0) would return the whole text.
  const tail = Math.floor((limit - 1) / 2);
  return `${text.slice(0, limit - 1 - tail)}…${text.slice(text.length - tail)}`;
}

/**
 * The flag may come as a boolean, a number or a string; the cast merely satisfies includes, which
 * compares without converting.
 */
export const isVerified = ({ emailVerified }: EndUser) =>
  [true, 1, '1', 'true'].includes(emailVerified as string);

export const trimmed = (text: string | null | undefined) => text?.trim() || null;

/** What stands in for a missing picture. */
export const initialOf = ({ name, email }: EndUser) =>
  [...(trimmed(name) ?? trimmed(email) ?? '?')][0]!.toUpperCase();
