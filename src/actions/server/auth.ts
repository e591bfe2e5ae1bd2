import { createClient, type Session } from '@supabase/supabase-js';
import { CloudError } from '@/src/actions/cloud-error';
import { askAuthService, authServiceKey, authServiceUrl } from '@/src/auth/service';

/** Keeps nothing: the page that asked takes the session over and stores it. */
function service() {
  const options = {
    auth: { persistSession: false, autoRefreshToken: false },
    global: { fetch: askAuthService },
  };
  return createClient(authServiceUrl(), authServiceKey(), options).auth;
}

function refuse(error: { message: string; status?: number; code?: string } | null): void {
  if (!error) return;
  // An error of the connection names no reason that would help.
  const unreachable = !error.status || error.status >= 500;
  throw new CloudError(
    unreachable
      ? 'Brimlet can’t reach its sign-in service. Check your connection and try again.'
      : error.message,
    error.status ?? null,
    error.code,
  );
}

const tokensOf = (session: Session | null) =>
  session && { accessToken: session.access_token, refreshToken: session.refresh_token };

export async function signIn(email: string, password: string) {
  const { data, error } = await service().signInWithPassword({ email, password });
  refuse(error);
  return { session: tokensOf(data.session) };
}

export async function signUp(email: string, password: string, fullName?: string) {
  const { data, error } = await service().signUp({
    email,
    password,
    options: { data: fullName ? { full_name: fullName } : {} },
  });
  refuse(error);
  // The service answers for a taken address too, so that nobody can find out who has an account; only
  // the missing identity tells.
  return { taken: !data.user || data.user.identities?.length === 0 };
}

export async function requestPasswordReset(email: string): Promise<void> {
  const { error } = await service().resetPasswordForEmail(email);
  refuse(error);
}
