/*
 * Opens and renews sign-in sessions. Both paths end in `sessionAnswer`, which signs an access
 * token and issues a refresh token owned by the session. A refresh token is traded once, and the
 * answer is remembered briefly in memory for windows that send the same one again.
 */
import { signingKey } from './caller';
import type { Cloud } from './cloud';
import { Failure } from './failure';
import type { UserRow } from './rows';
import { digest, signJwt } from './tokens';

const LIFE_SECONDS = 3600;
/** Several windows refresh at once: for this long a used refresh token still answers what it was traded for. */
const REFRESH_OVERLAP_MS = 10_000;

/** The person as the sign-in client knows them. */
export function authUser(user: UserRow) {
  const { id, email, full_name, provider, created_at, updated_at, last_sign_in_at } = user;
  return {
    id,
    aud: 'authenticated',
    role: 'authenticated',
    email,
    email_confirmed_at: created_at,
    phone: '',
    last_sign_in_at,
    app_metadata: { provider, providers: [provider] },
    user_metadata: { ...(full_name && { full_name }), email },
    created_at,
    updated_at,
    identities: [
      {
        identity_id: id,
        id,
        user_id: id,
        provider,
        identity_data: { sub: id, email },
        created_at,
        updated_at,
        last_sign_in_at,
      },
    ],
    is_anonymous: false,
  };
}

function sessionAnswer(cloud: Cloud, user: UserRow, session: string, method: string) {
  const { store, url } = cloud;
  // Token times are in whole seconds, not milliseconds: issued at 1000, a token expires at 4600.
  const iat = Math.floor(Date.now() / 1000);
  const exp = iat + LIFE_SECONDS;
  const person = authUser(user);
  const claims = {
    sub: user.id,
    aud: person.aud,
    role: person.role,
    email: user.email,
    iss: `${url}/auth/v1`,
    iat,
    exp,
    session_id: session,
    aal: 'aal1',
    amr: [{ method, timestamp: iat }],
    app_metadata: person.app_metadata,
    user_metadata: person.user_metadata,
  };
  return {
    access_token: signJwt(claims, signingKey(store)),
    token_type: 'bearer',
    expires_in: LIFE_SECONDS,
    expires_at: exp,
    refresh_token: store.issue('refresh', session),
    user: person,
  };
}

export type SessionAnswer = ReturnType<typeof sessionAnswer>;

export function openSession(cloud: Cloud, user: UserRow, method: string): SessionAnswer {
  const { store } = cloud;
  // The session is stored below the user, which is how `refreshSession` finds the person again,
  // and removing the user removes it too.
  const session = store.insert('session', user.id, { method });
  // `change` returns the updated row, so the answer already carries the new sign-in time.
  const signedIn = store.change('user', user.id, { last_sign_in_at: store.now() });
  return sessionAnswer(cloud, signedIn, session.id, method);
}

/**
 * Keyed by the digest of the used token. It lives in memory only, so a restart forgets it.
 */
const traded = new Map<string, SessionAnswer & { session: string }>();

export function refreshSession(cloud: Cloud, token: string): SessionAnswer {
  const { store } = cloud;
  const gone = new Failure(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found');
  const hash = digest(token);
  const repeated = traded.get(hash);
  // A session that has been removed gets no repeated answer, even within the overlap.
  if (repeated && store.get('session', repeated.session)) {
    const { session: _, ...answer } = repeated;
    return answer;
  }
  // The way goes from token to session to the user above it; a gap anywhere ends in the same
  // refusal.
  const owner = store.recognise('refresh', token)?.owner;
  const session = owner && store.get('session', owner);
  const user = session && store.get('user', store.place(session.id)!.parent);
  if (!user) throw gone;
  // Nothing is awaited between the lookup and `traded.set`, so two requests in this process can't
  // both trade one token.
  store.revoke('refresh', token);
  const answer = sessionAnswer(cloud, user, session.id, session.method);
  traded.set(hash, { ...answer, session: session.id });
  // `unref` keeps this timer from holding the process open.
  setTimeout(() => traded.delete(hash), REFRESH_OVERLAP_MS).unref();
  return answer;
}
