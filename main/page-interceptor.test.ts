import { expect, test, vi } from 'vitest';
import type { Session } from './desktop';

vi.mock('./desktop', () => ({ net: {} }));
const { interceptPages } = await import('./page-interceptor');

const url = 'http://localhost:51733/';

test("pages get the session's cookies, keep theirs in it, and foreign requests go to the network", async () => {
  let answer!: (request: Request) => Promise<Response>;
  const session = {
    protocol: {
      handle: (_scheme: string, handler: typeof answer) => {
        answer = handler;
      },
      unhandle: vi.fn(),
    },
    cookies: {
      get: async () => [
        { name: 'a', value: '1' },
        { name: 'b', value: '2' },
      ],
      set: vi.fn(async () => {}),
      remove: vi.fn(async () => {}),
    },
    fetch: vi.fn(async () => new Response('network')),
  };
  const handle = async (request: Request) => {
    const headers = new Headers([
      ['set-cookie', 'kept=1'],
      ['set-cookie', 'gone=; Max-Age=0'],
    ]);
    return new Response(request.headers.get('cookie'), { headers });
  };
  const stop = interceptPages(session as unknown as Session, 'http://localhost:51733', handle, 'static');

  expect(await (await answer(new Request(url))).text()).toBe('a=1; b=2');
  expect(session.cookies.set).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ url, name: 'kept' }));
  expect(session.cookies.remove).toHaveBeenCalledExactlyOnceWith(url, 'gone');
  const framed = new Request(url, { method: 'POST', headers: { origin: 'http://app-1.localhost:5173' } });
  expect(await (await answer(framed)).text()).toBe('');
  expect(await (await answer(new Request('http://localhost:5173/'))).text()).toBe('network');
  stop();
  expect(session.protocol.unhandle).toHaveBeenCalledWith('http');
});
