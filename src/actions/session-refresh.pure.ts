/** The parts of a session that its renewal looks at. */
export interface SessionLike {
  access_token?: string;
  /** Seconds since the epoch. */
  expires_at?: number;
}

/**
 * A failed renewal can arrive in `error` as well as by rejection, and the retry loop handles both.
 */
interface RefreshAnswer<S> {
  data: { session: S | null };
  error: unknown;
}

/**
 * A success has a session and a null `error`; a failure has a null session and the last error
 * seen.
 */
export interface RefreshOutcome<S> {
  session: S | null;
  error: unknown;
  /** The service knows the token no longer: only signing in again helps. */
  invalidRefreshToken: boolean;
  /**
   * Calls made, the first included: success on the second try gives 2.
   */
  attempts: number;
}

const INVALID = ['invalid_refresh_token', 'refresh_token_not_found'];

/**
 * The error can be a thrown value of any type, so null is replaced by an empty object before its
 * fields are read. Status 400 counts as a refusal whatever the code; 503 without a listed code
 * does not.
 */
function isInvalid(error: unknown): boolean {
  const { status, code } = (error ?? {}) as { status?: unknown; code?: unknown };
  return status === 400 || INVALID.includes(String(code));
}

/** Renews the session, again after a pause when the service can't be reached, never when it refuses. */
export async function refreshSessionWithRetry<S extends SessionLike>(
  refresh: () => Promise<RefreshAnswer<S>>,
  {
    delays = [0, 1000, 3000],
    wait = (ms: number) => new Promise<void>((done) => setTimeout(done, ms)),
  }: { delays?: number[]; wait?: (ms: number) => Promise<void> } = {},
): Promise<RefreshOutcome<S>> {
  let error: unknown = null;
  for (const [index, delay] of delays.entries()) {
    // The pause comes before its attempt. By default the first call goes out at once, the second
    // after 1 second and the third after 3 more.
    if (delay > 0) await wait(delay);
    try {
      const answer = await refresh();
      // A session that comes together with an error doesn't count as renewed.
      if (answer.data.session && !answer.error) {
        return {
          session: answer.data.session,
          error: null,
          invalidRefreshToken: false,
          attempts: index + 1,
        };
      }
      // An answer with neither session nor error still needs a reason to report. This one has no
      // status or code, so the loop goes on.
      error = answer.error ?? new Error('Session refresh returned no session');
    } catch (thrown) {
      error = thrown;
    }
    // Stands after the catch so that returned and thrown refusals both end the loop, without the
    // remaining pauses.
    if (isInvalid(error)) return { session: null, error, invalidRefreshToken: true, attempts: index + 1 };
  }
  // With an empty `delays` nothing is called: the error stays null and `attempts` is 0.
  return { session: null, error, invalidRefreshToken: false, attempts: delays.length };
}

export function hasUnexpiredAccessSession(session: SessionLike | null, now = Date.now()): boolean {
  // Expiry is in seconds and `now` in milliseconds: 2000 becomes 2,000,000. A missing token or
  // expiry gives false, and so does an expiry equal to `now`.
  return Boolean(session?.access_token && session.expires_at && session.expires_at * 1000 > now);
}

/** What the log needs to tell a lost connection from a lost session; holds no token. */
export function formatSessionRefreshFailureAlert({
  outcome,
  session,
  visibilityState,
  online,
  now = Date.now(),
}: {
  outcome: Pick<RefreshOutcome<SessionLike>, 'error' | 'invalidRefreshToken' | 'attempts'>;
  session: SessionLike | null;
  visibilityState?: string;
  online?: boolean;
  now?: number;
}): string {
  const error = (outcome.error ?? {}) as Record<string, unknown>;
  // Objects and missing values become 'unknown', so nested data of the error stays out of the
  // text.
  const field = (name: string) => {
    const value = error[name];
    return typeof value === 'string' || typeof value === 'number' ? String(value) : 'unknown';
  };
  // Null makes both expiry lines print 'unknown'. The remaining seconds round up and turn negative
  // after expiry.
  const expires = session?.expires_at ? session.expires_at * 1000 : null;
  const valid = hasUnexpiredAccessSession(session, now);
  return [
    '[Auth diagnostic] Session refresh failed',
    '',
    `checkedAt: ${new Date(now).toISOString()}`,
    `attempts: ${outcome.attempts}`,
    `invalidRefreshToken: ${outcome.invalidRefreshToken}`,
    `errorStatus: ${field('status')}`,
    `errorCode: ${field('code')}`,
    `errorName: ${field('name')}`,
    `errorMessage: ${field('message')}`,
    `hasCurrentSession: ${session !== null}`,
    `accessSessionValid: ${valid}`,
    `accessExpiresAt: ${expires ? new Date(expires).toISOString() : 'unknown'}`,
    `accessRemainingSeconds: ${expires ? Math.ceil((expires - now) / 1000) : 'unknown'}`,
    `visibilityState: ${visibilityState ?? 'unknown'}`,
    `online: ${online ?? 'unknown'}`,
    '',
    valid
      ? 'The current access session is still valid. Authentication recovery and bootstrap will be attempted after this alert is closed.'
      : 'The current access session is expired or unavailable. The app will sign out after this alert is closed.',
  ].join('\n');
}
