/*
 * Checks how intercepted page requests are answered, without a desktop runtime or a real page
 * server. Each test passes a fake session to interceptPages, catches the handler that it registers
 * with protocol.handle, and calls it directly with requests. The body that comes back tells who
 * answered: the page handler, the network or a file on disk.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { PAGE_KEY_HEADER } from '@/common/session-cookie';
import type { Session } from '@/desktop/runtime';

// Vitest hoists this call, and the interceptor is imported dynamically after it, so its modules
// load with this bare object in place of the desktop runtime.
vi.mock('@/desktop/runtime', () => ({ net: {} }));
const { interceptPages, pageKey } = await import('./page-interceptor');

const origin = 'http://localhost:51733';
const url = `${origin}/`;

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
    // Every answer carries both cookies, so whether the jar is touched depends on the asker alone:
    // one cookie is to be kept, the other, with Max-Age=0, to be removed.
    const headers = new Headers([
      ['set-cookie', 'kept=1'],
      ['set-cookie', 'gone=; Max-Age=0'],
    ]);
    return new Response(`${request.headers.get('sec-fetch-site')} ${request.headers.get('cookie')}`, {
      headers,
    });
  };
  const stop = interceptPages(session as unknown as Session, origin, handle, {
    built: 'none',
    pictures: 'none',
  });

  // POST keeps these requests away from the file lookup, which takes only GET, so the folders
  // named 'none' are never read.
  const ask = async (headers: HeadersInit) =>
    (await answer(new Request(url, { method: 'POST', headers }))).text();
  // The runtime hands requests over before it says who asks, so silence proves nothing.
  const forged = { cookie: 'a=1', 'sec-fetch-site': 'same-origin', [PAGE_KEY_HEADER]: 'guessed' };
  const strangers: HeadersInit[] = [{}, { origin: 'http://app-1.localhost:5173' }, forged];
  for (const headers of strangers) {
    // Both headers are deleted before the page handler sees the request, so even the forged ones
    // arrive as null.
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

test('a page that the build has drawn needs no page server, nor do its files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pages-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const files = [
    '.next/server/app/index.html',
    '.next/server/app/home.html',
    '.next/static/a.js',
    'public/b.png',
  ];
  for (const file of files) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    // Each file holds its own path, so a body shows which file was served.
    writeFileSync(join(folder, file), file);
  }
  let answer!: (request: Request) => Promise<Response>;
  const protocol = {
    handle: (_scheme: string, handler: typeof answer) => {
      answer = handler;
    },
  };
  const folders = { built: join(folder, '.next'), pictures: join(folder, 'public') };
  interceptPages({ protocol } as unknown as Session, origin, async () => new Response('server'), folders);
  const ask = async (path: string, accept = '*/*') => {
    const response = await answer(new Request(origin + path, { headers: { accept } }));
    return [await response.text(), response.headers.get('content-type')];
  };

  const page = 'text/html,application/xhtml+xml';
  // The query is no part of the path, and "/" stands for "/index", so this reads
  // server/app/index.html in the build folder.
  expect(await ask('/?from=letter', page)).toEqual([files[0], 'text/html; charset=utf-8']);
  expect(await ask('/home', page)).toEqual([files[1], 'text/html; charset=utf-8']);
  expect(await ask('/_next/static/a.js')).toEqual([files[2], 'text/javascript; charset=utf-8']);
  expect(await ask('/b.png')).toEqual([files[3], 'image/png']);
  // The router asks for the same address and wants no page; others have no file.
  for (const path of ['/home', '/projects/1/home', '/api/actions/read']) {
    expect((await ask(path))[0]).toBe('server');
  }
  expect((await ask('/projects/1/home', page))[0]).toBe('server');
});
