'use client';

import type { Session } from '@supabase/supabase-js';
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import { resetAnalytics, trackUserSignedOut } from '@/src/analytics/analytics';
import { desktopApi, quarnApi } from '@/src/quarn-client/desktop-api';
import { useBootstrapStore } from '@/src/stores/bootstrap';
import { followSession, forgetSession, restoreSession } from './browser-session';

/**
 * 'checking' holds until the first answer about the session, be it null.
 */
type AuthStatus = 'checking' | 'authenticated' | 'signed-out';

interface Auth {
  status: AuthStatus;
  session: Session | null;
}

/**
 * The default is what `useAuth` sees outside a provider: a status that stays 'checking'.
 */
const AuthContext = createContext<Auth>({ status: 'checking', session: null });

export function AuthProvider({ children }: { children: ReactNode }) {
  const [auth, setAuth] = useState<Auth>({ status: 'checking', session: null });

  useEffect(() => {
    // A restore can finish after the provider is unmounted; `gone` then keeps `apply` from setting
    // state.
    let gone = false;
    const apply = (session: Session | null) =>
      gone || setAuth({ status: session ? 'authenticated' : 'signed-out', session });
    // A restore that fails counts as signed out, so the pages don't hang in 'checking'.
    restoreSession().then(apply, () => apply(null));
    const stop = followSession(apply);
    return () => {
      gone = true;
      stop();
    };
  }, []);

  return <AuthContext value={auth}>{children}</AuthContext>;
}

export function useAuth() {
  const auth = useContext(AuthContext);
  // Keeps the same object until `auth` changes, so effects that depend on it don't run anew with
  // each render.
  return useMemo(() => ({ ...auth, user: auth.session?.user ?? null, signOut }), [auth]);
}

/** Ends the session here: in the pages, on this computer's connection to the cloud, and in the daemon. */
export async function signOut(): Promise<void> {
  // Comes before the first await, so the store knows of the logout while the slower steps run.
  useBootstrapStore.getState().beginLogout();
  // `allSettled` goes on when either call rejects: the session here is forgotten all the same.
  // Where an API is absent, its entry is undefined and settles at once.
  await Promise.allSettled([desktopApi()?.bridgeLogout(), quarnApi()?.setActiveProject({})]);
  await forgetSession();
  // Must come before the reset, or the event would no longer carry the id of the user who leaves.
  trackUserSignedOut();
  resetAnalytics();
  useBootstrapStore.getState().reset();
}
