import { expect, test, vi } from 'vitest';
import { PAGE_KEY_HEADER } from '@/common/session-cookie';
import type { Session } from './desktop';

vi.mock('./desktop', () => ({ net: {} }));
const { interceptPages, pageKey } = await import('./page-interceptor');

const url = 'http://localhost:51733/';

test('only what shows the key asks as the signed-in user, and foreign requests go to the network', async () => {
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
    return new Response(`${request.headers.get('sec-fetch-site')} ${request.headers.get('cookie')}`, {
      headers,
    });
  };
  const stop = interceptPages(session as unknown as Session, 'http://localhost:51733', handle, 'static');

  const ask = async (headers: HeadersInit) =>
    (await answer(new Request(url, { method: 'POST', headers }))).text();
  // The runtime hands requests over before it says who asks, so silence proves nothing.
  const forged = { cookie: 'a=1', 'sec-fetch-site': 'same-origin', [PAGE_KEY_HEADER]: 'guessed' };
  const strangers: HeadersInit[] = [{}, { origin: 'http://app-1.localhost:5173' }, forged];
  for (const headers of strangers) {
    expect(await ask(headers)).toBe('null null');
  }
  expect(session.cookies.set).not.toHaveBeenCalled();
  expect(await ask({ [PAGE_KEY_HEADER]: pageKey })).toBe('same-origin a=1; b=2');
  expect(session.cookies.set).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ url, name: 'kept' }));
  expect(session.cookies.remove).toHaveBeenCalledExactlyOnceWith(url, 'gone');
  expect(await (await answer(new Request('http://localhost:5173/'))).text()).toBe('network');
  stop();
  expect(session.protocol.unhandle).toHaveBeenCalledWith('http');
});
