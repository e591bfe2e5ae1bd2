import type { Session } from '@/desktop/runtime';
import { type CookieMutations, cookieHeaderValue, cookieMutationsFor } from './cookies.pure';

/** Whose cookies are meant, by their names. */
type Filter = (name: string) => boolean;

const EVERY: Filter = () => true;

/** The session's cookies for an address, as a request carries them. Without them one is signed out, no more. */
export async function cookiesFor(session: Session, url: string, mine = EVERY): Promise<string> {
  const cookies = await session.cookies.get({ url }).catch(() => []);
  return cookieHeaderValue(cookies.filter(({ name }) => mine(name)));
}

/** Puts the cookies of an answer into the session, whose own network didn't see it. */
export async function keepCookies(
  session: Session,
  lines: readonly string[],
  url: string,
  mine = EVERY,
): Promise<void> {
  const { set, remove } = cookieMutationsFor(lines, url, Date.now());
  for (const { name } of remove.filter(({ name }) => mine(name))) {
    await session.cookies.remove(url, name).catch(() => {});
  }
  for (const cookie of set.filter(({ name }) => mine(name))) await keep(session, cookie);
}

async function keep({ cookies }: Session, cookie: CookieMutations['set'][number]): Promise<void> {
  try {
    await cookies.set(cookie);
  } catch {
    // A server on this computer has no certificate, and still sets the cookies it sets online.
    const sameSite = cookie.sameSite === 'no_restriction' ? 'lax' : cookie.sameSite;
    await cookies.set({ ...cookie, secure: false, sameSite }).catch(() => {});
  }
}
