'use client';

import { createBrowserClient } from '@supabase/ssr';
import type { Session, SupabaseClient } from '@supabase/supabase-js';
import {
  formatSessionRefreshFailureAlert,
  refreshSessionWithRetry,
} from '@/src/actions/session-refresh.pure';
import { SESSION_COOKIE } from './cookie';
import { PAGE_KEY } from './page-key';

let client: SupabaseClient | undefined;

/** This window's client of the authentication service. It keeps the session in cookies and renews it. */
export function authClient(): SupabaseClient {
  client ??= createBrowserClient(location.origin, PAGE_KEY, { cookieOptions: { name: SESSION_COOKIE } });
  return client;
}

/** A long session is cut into numbered cookies. */
function hasStoredSession(): boolean {
  return new RegExp(`(?:^|; )${SESSION_COOKIE}(?:\\.0)?=`).test(document.cookie);
}

/** The stored session, renewed if it ran out; null when there is none or the service ended it. */
export async function restoreSession(): Promise<Session | null> {
  const { data } = await authClient().auth.getSession();
  if (data.session || !hasStoredSession()) return data.session;
  const outcome = await refreshSessionWithRetry(() => authClient().auth.refreshSession());
  if (!outcome.session) {
    const { visibilityState } = document;
    console.warn(
      formatSessionRefreshFailureAlert({ outcome, session: null, visibilityState, online: navigator.onLine }),
    );
  }
  return outcome.session;
}

/** The user's access token; null when nobody is signed in. */
export async function getAccessToken(): Promise<string | null> {
  const { data } = await authClient().auth.getSession();
  return data.session?.access_token ?? null;
}

/** Takes over a session that was opened elsewhere: by a form of this page or in the system browser. */
export async function adoptSession(tokens: { accessToken: string; refreshToken: string }): Promise<Session> {
  const { data, error } = await authClient().auth.setSession({
    access_token: tokens.accessToken,
    refresh_token: tokens.refreshToken,
  });
  if (error || !data.session) throw new Error(error?.message || 'Failed to establish session');
  return data.session;
}

/** Signs this computer out. The session goes from here also when the service can't be told. */
export async function forgetSession(): Promise<void> {
  const { error } = await authClient().auth.signOut({ scope: 'local' });
  if (!error) return;
  for (const cookie of document.cookie.split('; ')) {
    const name = cookie.split('=')[0] ?? '';
    // biome-ignore lint/suspicious/noDocumentCookie: the client kept them, and there is no other way out
    if (name.startsWith(SESSION_COOKIE)) document.cookie = `${name}=; path=/; max-age=0`;
  }
  location.assign('/');
}
