/*
 * Checks how requests from previewed apps are forwarded to servers on this computer: which origin
 * and cookies the server gets to see, and what of its answer comes back. The first tests feed
 * `set-cookie` lines to a pure function; the others send real requests through
 * `forwardExternalHttp` to small HTTP servers on 127.0.0.1. One of these is shared and mostly
 * echoes what it was sent, so the assertions read the outgoing request from the answer's body. It
 * has to listen before `serverUrl` can name its port. Sessions are plain objects with just the
 * cookie methods that a test needs.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { Session } from '@/desktop/runtime';
import { cookieMutationsFor } from './cookies.pure';

// The forwarder uses `net` only for hosts that aren't loopback, so an empty object will do here.
// The modules under test are imported dynamically below, after the mock is in place.
vi.mock('@/desktop/runtime', () => ({ net: {} }));
const { forwardExternalHttp } = await import('./preview-http-forward');
const { clearQuarnPreviewUrls, registerQuarnPreviewUrl } = await import('./preview-headers');

const desktop = 'http://localhost:51733';

const url = 'http://app-1.localhost:3000/sign-in';

// The clock is passed as 100_000 milliseconds while expiry dates are in seconds: 100 + 604_800
// gives 604_900. In the second row `Max-Age=60` wins over `Expires`, hence 160. An undefined
// cookie means that the line is dropped.
test.each([
  [
    's=a=b; Path=/; Secure; HttpOnly; SameSite=None; Partitioned; Max-Age=604800',
    {
      name: 's',
      value: 'a=b',
      path: '/',
      secure: true,
      httpOnly: true,
      sameSite: 'no_restriction',
      expirationDate: 604_900,
    },
  ],
  ['a=; Max-Age=60; Expires=Thu, 01 Jan 2099 00:00:00 GMT', { value: '', expirationDate: 160 }],
  ['a=1; Expires=Thu, 01 Jan 2026 00:00:00 GMT', { expirationDate: 1_767_225_600 }],
  [' a b = 1 ;Domain=.app-1.localhost', { name: 'a b', value: '1', domain: 'app-1.localhost' }],
  ['a=1; Domain=localhost.example', undefined],
  ['=orphan', undefined],
  ['word; Path=/', undefined],
])('the answer %j sets a cookie', (line, cookie) => {
  const { set, remove } = cookieMutationsFor([line], url, 100_000);
  expect(remove).toEqual([]);
  expect(set).toEqual(cookie ? [expect.objectContaining({ url, ...cookie })] : []);
});

test('an answer can take a cookie away, and clear one that it then sets anew', () => {
  const never = 'Expires=Thu, 01 Jan 1970 00:00:00 GMT';
  // Order counts within one answer. `b` is cleared and then set, so it ends up in both lists; `c`
  // is set and then cleared, so only its removal is left.
  const lines = [`a=; ${never}`, `b=; ${never}`, 'b=new', 'c=old', 'c=; Max-Age=0'];
  const { set, remove } = cookieMutationsFor(lines, url, 100_000);
  expect(set.map(({ name, value }) => [name, value])).toEqual([['b', 'new']]);
  expect(remove.map(({ name }) => name)).toEqual(['a', 'b', 'c']);
});

const OTHER = 'http://localhost:4000';
const server = createServer(async (request, response) => {
  let body = '';
  for await (const part of request) body += part;
  response.setHeader('set-cookie', [
    'session=new; Secure; SameSite=None; Expires=Thu, 01 Jan 2099 00:00:00 GMT',
    'old=; Max-Age=0',
    'brimlet-session=stolen',
  ]);
  if (request.url === '/picture') {
    response.setHeader('vary', 'Accept, Origin');
    if (request.headers.origin === OTHER) response.setHeader('access-control-allow-origin', OTHER);
  }
  // Sets only the status and location. The echo below still becomes the body, which lets a test
  // read what the redirecting request had carried.
  if (request.url === '/sign-in') response.writeHead(303, { location: '/me' });
  if (request.url === '/asker') {
    const { referer, origin, 'accept-encoding': packing } = request.headers;
    response.setHeader('x-frame-options', 'DENY');
    return response.end(JSON.stringify({ referer, origin, packing }));
  }
  response.end(`${request.method} ${body} as ${request.headers.cookie}`);
});
beforeAll(() => new Promise<void>((done) => server.listen(0, '127.0.0.1', done)));
afterAll(() => server.close());

/**
 * A function because port 0 lets the system choose, and the number is known only once the server
 * listens.
 */
const serverUrl = () => `http://app-1.localhost:${(server.address() as AddressInfo).port}`;

test('an app in a preview hears who asks, and may be framed once its page has been registered', async () => {
  const session = {
    cookies: { get: async () => [], set: async () => {}, remove: async () => {} },
  } as unknown as Session;
  const ask = (init: RequestInit) =>
    forwardExternalHttp(new Request(`${serverUrl()}/asker`, init), session, desktop);
  const referrer = `${serverUrl()}/form`;
  const read = await ask({ referrer });
  expect(await read.json()).toEqual({ referer: referrer, packing: 'identity' });
  expect(read.headers.get('x-frame-options')).toBe('DENY');

  registerQuarnPreviewUrl(1, serverUrl());
  // A POST without an origin header or `initiatorOrigin` falls back on the referrer's origin,
  // while the GET above names none.
  const sent = await ask({ referrer, method: 'POST' });
  expect(await sent.json()).toEqual({ referer: referrer, origin: serverUrl(), packing: 'identity' });
  expect(sent.headers.get('x-frame-options')).toBe(null);
  clearQuarnPreviewUrls(1);
});

// The last column is the origin header that the server receives. For a GET the accept header
// decides: the browser's long list for page loads, or one starting with `image/`, counts as merely
// showing and names nobody. A bare `text/html` doesn't match that list, so it counts as reading.
test.each([
  ['another page that posts to it', 'POST', '*/*', OTHER, OTHER],
  ['a page without an address that posts to it', 'POST', '*/*', 'null', 'null'],
  ['another page that reads from it', 'GET', '*/*', OTHER, OTHER],
  ['another page that shows its picture', 'GET', 'image/avif,*/*', OTHER, undefined],
  ['another page that frames it', 'GET', 'text/html,application/xhtml+xml,*/*;q=0.8', OTHER, undefined],
  ['another page that reads one of its pages', 'GET', 'text/html', OTHER, OTHER],
  ['its own page', 'GET', '*/*', 'itself', undefined],
  ['nobody', 'GET', '*/*', undefined, undefined],
])('an app is told of %s', async (_who, method, accept, initiator, told) => {
  const session = {
    cookies: { get: async () => [], set: async () => {}, remove: async () => {} },
  } as unknown as Session;
  const request = new Request(`${serverUrl()}/asker`, { method, headers: { accept } });
  const initiatorOrigin = initiator === 'itself' ? serverUrl() : initiator;
  const answer = await forwardExternalHttp(Object.assign(request, { initiatorOrigin }), session, desktop);
  expect((await answer.json()).origin).toBe(told);
});

test('a page waits for an app that begins anew, and nothing is sent to it twice', async () => {
  const session = { cookies: { get: async () => [] } } as unknown as Session;
  const seen: string[] = [];
  const old = createServer(({ method, socket }) => {
    seen.push(`${method}`);
    socket.destroy();
  });
  await new Promise<void>((done) => old.listen(0, '127.0.0.1', done));
  const { port } = old.address() as AddressInfo;
  const ask = (method: string) => {
    const headers = { accept: 'text/html,application/xhtml+xml,*/*;q=0.8' };
    const request = new Request(`http://localhost:${port}`, { method, headers });
    return forwardExternalHttp(request, session, desktop);
  };
  // The socket closes without an answer, which can't tell whether the server acted on the request.
  // Only a GET for a page is tried again, so the POST fails after one attempt despite its accept
  // header.
  await expect(ask('POST')).rejects.toThrow();
  expect(seen).toEqual(['POST']);

  old.close();
  const page = ask('GET');
  // Leaves time for the first attempt to fail while nobody listens on the port. The new server
  // must take the same port, since the retry goes to the same address.
  await sleep(300);
  const anew = createServer((_, response) => response.end('Here again'));
  anew.listen(port, '127.0.0.1');
  onTestFinished(() => void anew.close());
  expect(await (await page).text()).toBe('Here again');
});

test('a page that the app knows may draw on its pictures', async () => {
  const session = {
    cookies: { get: async () => [], set: async () => {}, remove: async () => {} },
  } as unknown as Session;
  const seenBy = async (initiatorOrigin: string) => {
    const request = new Request(`${serverUrl()}/picture`, { headers: { accept: 'image/avif,*/*;q=0.8' } });
    const asked = Object.assign(request, { initiatorOrigin });
    const { status, headers } = await forwardExternalHttp(asked, session, desktop);
    return [status, headers.get('access-control-allow-origin')];
  };
  // Each call reaches the server twice: first without an origin, then, as `vary` lists Origin,
  // again with it. A page that the server doesn't know still gets the picture with status 200, but
  // no permission to read it.
  expect(await seenBy(OTHER)).toEqual([200, OTHER]);
  expect(await seenBy('http://localhost:5000')).toEqual([200, null]);
});

test("an app in a preview signs its user in, and never touches the user's session with Brimlet", async () => {
  const jar = new Map([
    ['old', 'x'],
    ['brimlet-session.0', 'mine'],
  ]);
  const written: unknown[] = [];
  const cookies = {
    get: async () => [...jar].map(([name, value]) => ({ name, value })),
    set: async (cookie: { name: string; value: string; secure: boolean; sameSite: string }) => {
      // Stands for a store that refuses secure cookies over plain HTTP. The server sends `Secure;
      // SameSite=None`, so the cookie must arrive here without the flag, and as `lax`.
      if (cookie.secure) throw new Error('Not for a host without a certificate.');
      written.push([cookie.name, cookie.sameSite]);
      jar.set(cookie.name, cookie.value);
    },
    remove: async (_: string, name: string) => void jar.delete(name),
  };
  const ask = (path: string, init?: RequestInit, jarOfSession: object = cookies) => {
    const session = { cookies: jarOfSession } as unknown as Session;
    return forwardExternalHttp(new Request(serverUrl() + path, init), session, desktop);
  };

  const answer = await ask('/sign-in', { method: 'POST', body: 'hello', redirect: 'manual' });
  expect([answer.status, answer.headers.get('location')]).toEqual([303, '/me']);
  // The echo shows the jar as it was before this answer: `old` goes along, the user's own session
  // is held back. The next request sends `session=new` alone, because the answer's cookies are
  // stored before the response is handed out.
  expect(await answer.text()).toBe('POST hello as old=x');
  expect(written).toEqual([['session', 'lax']]);
  expect(await (await ask('/me')).text()).toBe('GET  as session=new');

  // Every cookie method rejects, yet the page is still answered, just without cookies.
  const broken = () => Promise.reject(new Error('The jar is closed.'));
  const signedOut = await ask('/me', {}, { get: broken, set: broken, remove: broken });
  expect(await signedOut.text()).toBe('GET  as undefined');
});
