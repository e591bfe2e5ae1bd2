import { expect, test, vi } from 'vitest';
import type { Session } from './desktop';
import { interceptPages } from './page-interceptor';
import { readSetCookie } from './set-cookie.pure';

const url = 'http://localhost:51733/';

test.each([
  [
    'a=1=2; Path=/; HttpOnly; Secure; SameSite=None',
    { name: 'a', value: '1=2', path: '/', httpOnly: true, secure: true, sameSite: 'no_restriction' },
  ],
  ['a=; Max-Age=60; Expires=Thu, 01 Jan 1970 00:00:00 GMT', { name: 'a', value: '', expirationDate: 160 }],
  ['a=1; Expires=Thu, 01 Jan 2026 00:00:00 GMT', { name: 'a', value: '1', expirationDate: 1_767_225_600 }],
  ['=1', undefined],
])('reads the cookie line %j', (line, cookie) => {
  expect(readSetCookie(line, url, 100_000)).toEqual(cookie && { url, ...cookie });
});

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
  expect(session.cookies.set).toHaveBeenCalledExactlyOnceWith({ url, name: 'kept', value: '1' });
  expect(session.cookies.remove).toHaveBeenCalledExactlyOnceWith(url, 'gone');
  expect(await (await answer(new Request('http://localhost:5173/'))).text()).toBe('network');
  stop();
  expect(session.protocol.unhandle).toHaveBeenCalledWith('http');
});
