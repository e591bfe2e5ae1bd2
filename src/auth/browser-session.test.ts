// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { adoptSession, restoreSession } from './browser-session';

test.each([
  'Ada Lovelace',
  'Zoë '.repeat(2_000), // Too long for one cookie.
])('reads the session of %.12s as the client left it, without asking the service', async (full_name) => {
  const fetch = vi.fn(async () => Response.json({ id: 'u1', user_metadata: { full_name } }));
  vi.stubGlobal('fetch', fetch);
  const part = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
  const exp = Math.floor(Date.now() / 1000) + 3_600;
  const accessToken = `${part({ alg: 'HS256', typ: 'JWT' })}.${part({ exp })}.c2lnbmVk`;
  const session = await adoptSession({ accessToken, refreshToken: 'r1' });
  expect(session.user.user_metadata.full_name).toBe(full_name);

  fetch.mockClear();
  expect(await restoreSession()).toEqual(session);
  expect(fetch).not.toHaveBeenCalled();
});
