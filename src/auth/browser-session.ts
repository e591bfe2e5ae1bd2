'use client';

import type { Session, SupabaseClient } from '@supabase/supabase-js';
import { SESSION_COOKIE } from '@/common/session-cookie';
import { failureInWords } from '@/common/text/error-message.pure';
import { CloudError, isUnanswered } from '@/src/actions/cloud-error';
import {
  formatSessionRefreshFailureAlert,
  hasUnexpiredAccessSession,
  refreshSessionWithRetry,
} from '@/src/actions/session-refresh.pure';
import { PAGE_KEY } from './page-key';

let client: Promise<SupabaseClient['auth']> | undefined;
const followers = new Set<(session: Session | null) => void>();

/**
 * This window's client of the authentication service. It keeps the session in cookies and renews it. It is large, so
 * it is loaded by whoever needs it first: the frame stands without it.
 */
function authClient(): Promise<SupabaseClient['auth']> {
  client ??= import('@supabase/ssr').then(({ createBrowserClient }) => {
    const cookieOptions = { name: SESSION_COOKIE };
    const { auth } = createBrowserClient(location.origin, PAGE_KEY, { cookieOptions });
    auth.onAuthStateChange((event, session) => {
      // None to begin with says nothing: `restoreSession` has more patience than the client.
      if (session || event !== 'INITIAL_SESSION') for (const tell of followers) tell(session);
    });
    return auth;
  });
  return client;
}

/** A session with less than this left is renewed before anybody uses it. */
const RENEWED_BEFORE = 120_000;

const COOKIE = new RegExp(`^${SESSION_COOKIE}(?:\\.\\d)?=`);

/** What the client keeps in the cookies: JSON in base64, cut into numbered pieces when it is long. */
function storedSession(): Session | null {
  const pieces = document.cookie.split('; ').filter((cookie) => COOKIE.test(cookie));
  if (pieces.length === 0) return null;
  const text = pieces
    .sort()
    .map((piece) => piece.replace(COOKIE, ''))
    .join('');
  const bytes = atob(text.replace('base64-', '').replaceAll('-', '+').replaceAll('_', '/'));
  return JSON.parse(
    new TextDecoder().decode(Uint8Array.from(bytes, (byte) => byte.charCodeAt(0))),
  ) as Session;
}

/**
 * The stored session, renewed if it ran out; null when there is none or the service ended it. While the service can't
 * be reached nobody knows which, so it goes on asking.
 */
export async function restoreSession(): Promise<Session | null> {
  const stored = storedSession();
  if (!stored || hasUnexpiredAccessSession(stored, Date.now() + RENEWED_BEFORE)) return stored;
  const auth = await authClient();
  const { data } = await auth.getSession();
  if (data.session) return data.session;
  for (;;) {
    const outcome = await refreshSessionWithRetry(() => auth.refreshSession());
    if (outcome.session) return outcome.session;
    const { visibilityState } = document;
    console.warn(
      formatSessionRefreshFailureAlert({ outcome, session: null, visibilityState, online: navigator.onLine }),
    );
    if (!isUnanswered(outcome.error)) return null;
  }
}

/** Tells when the session is renewed, replaced or ended. The client for that comes once the page stands. */
export function followSession(tell: (session: Session | null) => void): () => void {
  followers.add(tell);
  const waiting = requestIdleCallback(authClient);
  return () => {
    cancelIdleCallback(waiting);
    followers.delete(tell);
  };
}

/** The user's access token; null when nobody is signed in. */
export async function browserAccessToken(): Promise<string | null> {
  const { data } = await (await authClient()).getSession();
  return data.session?.access_token ?? null;
}

let renewal: Promise<boolean> | undefined;

/**
 * For when the cloud refuses the session although its time isn't up. Renews it, once for all who ask within a minute,
 * and answers whether that worked; if it is refused too, the session ends here, which leads to the sign-in. It fails
 * when the service can't be reached, which ends nothing.
 */
export function renewRefusedSession(): Promise<boolean> {
  if (renewal) return renewal;
  renewal = renew();
  const forget = () => {
    renewal = undefined;
  };
  renewal.then((renewed) => setTimeout(forget, renewed ? 60_000 : 0), forget);
  return renewal;
}

async function renew(): Promise<boolean> {
  const { data, error } = await (await authClient()).refreshSession();
  if (error && isUnanswered(error)) throw new CloudError(failureInWords("Couldn't reach the service."));
  return data.session !== null;
}

/** Takes over a session that was opened elsewhere: by a form of this page or in the system browser. */
export async function adoptSession(tokens: { accessToken: string; refreshToken: string }): Promise<Session> {
  const { data, error } = await (await authClient()).setSession({
    access_token: tokens.accessToken,
    refresh_token: tokens.refreshToken,
  });
  if (error || !data.session) throw new Error(error?.message || 'Failed to establish session');
  if (!data.user) throw new Error('No user data in session');
  return data.session;
}

/** Signs this computer out. The session goes from here also when the service can't be told. */
export async function forgetSession(): Promise<void> {
  const { error } = await (await authClient()).signOut({ scope: 'local' });
  if (!error) return;
  for (const cookie of document.cookie.split('; ')) {
    const name = cookie.split('=')[0] ?? '';
    // biome-ignore lint/suspicious/noDocumentCookie: the client kept them, and there is no other way out
    if (name.startsWith(SESSION_COOKIE)) document.cookie = `${name}=; path=/; max-age=0`;
  }
  location.assign('/');
}
