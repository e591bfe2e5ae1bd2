// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { adoptSession, followSession, renewRefusedSession, restoreSession } from './browser-session';

/**
 * One stub stands for the service in both tests; each sets the answer it needs.
 */
const fetch = vi.fn<() => Promise<Response>>();
vi.stubGlobal('fetch', fetch);

/**
 * Adopts a session from a made-up token whose header and payload are base64url JSON, while the
 * stub answers with the user.
 */
function signIn(full_name: string) {
  fetch.mockImplementation(async () => Response.json({ id: 'u1', user_metadata: { full_name } }));
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
  // JWT expiry is in seconds; an hour ahead keeps the session from needing renewal during the
  // test.
  const exp = Math.floor(Date.now() / 1000) + 3_600;
  const accessToken = `${part({ alg: 'HS256', typ: 'JWT' })}.${part({ exp })}.c2lnbmVk`;
  return adoptSession({ accessToken, refreshToken: 'r1' });
}

test.each([
  'Ada Lovelace',
  'Zoë '.repeat(2_000), // Too long for one cookie.
])('reads the session of %.12s as the client left it, without asking the service', async (full_name) => {
  const session = await signIn(full_name);
  expect(session.user.user_metadata.full_name).toBe(full_name);

  // Forgets the calls made by signing in, so the count below is about restoring alone.
  fetch.mockClear();
  expect(await restoreSession()).toEqual(session);
  expect(fetch).not.toHaveBeenCalled();
});

test('the page hears that its session was ended, also before it has come to rest', async () => {
  // This stub never runs its callback, so the page's idle moment doesn't come.
  vi.stubGlobal('requestIdleCallback', () => 0);
  const tell = vi.fn();
  followSession(tell);
  await signIn('Ada');
  // Set after signing in, which needs the good answer.
  fetch.mockImplementation(async () => Response.json({}, { status: 401 }));
  expect(await renewRefusedSession()).toBe(false);
  // Looks at the last call alone, so news of the sign-in before it does no harm.
  expect(tell).toHaveBeenLastCalledWith(null);
});
