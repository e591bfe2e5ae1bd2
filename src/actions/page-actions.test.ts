/*
 * Checks how a page action treats a refused session and a failed connection. Both tests replace
 * the global fetch with prepared JSON replies, so the real path through call runs without a
 * server.
 */
import { expect, test, vi } from 'vitest';
import { pageActions } from './page-actions';

/**
 * vi.mock is lifted above the imports, so the function it hands out has to be hoisted too.
 */
const renewRefusedSession = vi.hoisted(() => vi.fn(async () => true));
vi.mock('@/src/auth/browser-session', () => ({ renewRefusedSession }));

test('a request that is refused for its old session is made once more with a new one', async () => {
  const refused = { error: { message: 'Unauthorized', status: 401 } };
  // The first call uses up two replies and returns Shop; the second uses up the other two and
  // rejects, since a call renews only once.
  const replies: object[] = [refused, { result: 'Shop' }, refused, refused];
  vi.stubGlobal('fetch', async () => Response.json(replies.shift()));
  const getProject = pageActions('projects').looks('getProject');
  expect(await getProject('p1')).toBe('Shop');
  await expect(getProject('p1')).rejects.toMatchObject({ message: 'Unauthorized', status: 401 });
  expect(replies).toEqual([]);
});

test('a failure is told to a person, whatever shows it', async () => {
  const error = { message: "Couldn't reach the service (ECONNREFUSED).", status: null };
  vi.stubGlobal('fetch', async () => Response.json({ error }));
  const getProject = pageActions('projects').looks('getProject');
  await expect(getProject('p1')).rejects.toThrow(/^Brimlet’s cloud can’t be reached/);
});
