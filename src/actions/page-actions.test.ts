import { expect, test, vi } from 'vitest';
import { pageActions } from './page-actions';

const renewRefusedSession = vi.hoisted(() => vi.fn(async () => true));
vi.mock('@/src/auth/browser-session', () => ({ renewRefusedSession }));

test('a request that is refused for its old session is made once more with a new one', async () => {
  const refused = { error: { message: 'Unauthorized', status: 401 } };
  const replies: object[] = [refused, { result: 'Shop' }, refused, refused];
  vi.stubGlobal('fetch', async () => Response.json(replies.shift()));
  const { getName } = pageActions<{ getName: () => Promise<string> }>('projects');
  expect(await getName()).toBe('Shop');
  await expect(getName()).rejects.toMatchObject({ message: 'Unauthorized', status: 401 });
  expect(replies).toEqual([]);
});

test('a failure is told to a person, whatever shows it', async () => {
  const error = { message: "Couldn't reach the service (ECONNREFUSED).", status: null };
  vi.stubGlobal('fetch', async () => Response.json({ error }));
  const { getName } = pageActions<{ getName: () => Promise<string> }>('projects');
  await expect(getName()).rejects.toThrow(/^Brimlet’s cloud can’t be reached/);
});
