/*
 * Checks link previews in three stages: which addresses are refused by their looks, what is read
 * from a page's HTML, and what happens over real connections. The last stage runs against a local
 * HTTP server that notes every request in `asked`, while a made-up network maps all host names to
 * loopback addresses. Those tests share the server, the list and the preview cache of the module,
 * so their order matters.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { cpuTime } from '@/test/cpu-time';
import { readUnfurl } from './link-card.pure';
import { previewLink, unfurlRefusal } from './link-fetch';

it.each([
  ['http://localhost:3000/', 'on this computer'],
  ['http://127.0.0.1/', 'on this network'],
  ['http://2130706433/', 'on this network'],
  ['http://169.254.169.254/latest', 'on this network'],
  ['http://100.64.0.1/', 'on this network'],
  ['http://[::1]/', 'on this network'],
  ['http://[::ffff:10.0.0.5]/', 'on this network'],
  ['http://[fd00::1]/', 'on this network'],
  ['http://printer/', 'on this network'],
  ['https://db.internal./', 'on this network'],
  ['https://jane:pw@example.com/', 'carries a sign-in'],
  ['file:///etc/passwd', 'Only web addresses'],
  ['example', 'not a web address'],
  ['http://172.32.0.1/', undefined],
  ['https://fcbarcelona.example/a?b=c', undefined],
  ['https://[2606:4700::1111]/', undefined],
])('judges %s: %s', (address, reason) => {
  const refusal = unfurlRefusal(address);
  if (reason) expect(refusal).toContain(reason);
  else expect(refusal).toBeUndefined();
});

describe('a page', () => {
  it('is read as it presents itself', () => {
    // Awkward on purpose: `content` stands before `property`, the name has capitals, a line break
    // falls inside the value, and an apostrophe sits within double quotes.
    const html = `<head><title>Old</title>
      <meta content="Tom &amp; Ann&#8217;s\n   shop, it's open" property="OG:title">
      <meta name='description' content='${'a '.repeat(200)}'/><meta property="og:image" content="/a.png">`;
    const card = readUnfurl(html, 'https://www.shop.example/x');
    expect(card).toMatchObject({
      title: "Tom & Ann’s shop, it's open",
      image: 'https://www.shop.example/a.png',
      site: 'shop.example',
    });
    // The text is 399 characters after trimming. Its first 239 end in an "a", so no space is
    // trimmed off, and the ellipsis makes 240.
    expect([card.description?.length, card.description?.at(-1)]).toEqual([240, '…']);
    expect(
      readUnfurl('<title>Only</title><meta property="og:image" content="file:///a">', 'https://a.example'),
    ).toEqual({
      url: 'https://a.example',
      title: 'Only',
      description: null,
      image: null,
      site: 'a.example',
    });
  });

  it('is read quickly, however it was made', () => {
    const took = cpuTime(() => {
      // Openings that never find their end, repeated to about the 512 KiB at which the fetching
      // side stops reading. A pattern that rescans the rest from each of them would overrun the
      // limit.
      for (const trap of ['<meta a="', '<meta ', '<title x', '&#', '<title></title '])
        readUnfurl(trap.repeat((512 * 1024) / trap.length), 'https://a.example');
    });
    expect(took).toBeLessThan(2_000);
  });
});

describe('over the network', () => {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    const { url = '', headers } = request;
    asked.push(`${headers.host?.split(':')[0]}${url}`);
    // `/hop3` leads over `/hop2` and `/hop1` to `/page`, which makes three redirects; `/hop4`
    // needs a fourth. Other paths give NaN and fall through.
    const hop = Number(/^\/hop(\d)/.exec(url)?.[1]);
    if (hop) response.writeHead(302, { location: hop > 1 ? `/hop${hop - 1}` : '/page' }).end();
    else if (url === '/away') response.writeHead(302, { location: 'http://inside.example/page' }).end();
    else if (url.startsWith('/with/'))
      response
        .writeHead(200, { 'content-type': 'text/html' })
        .end(`<title>x</title><meta property="og:image" content="${decodeURIComponent(url.slice(6))}">`);
    else if (url === '/pdf')
      response.writeHead(200, { 'content-type': 'application/pdf' }).end('<title>x</title>');
    else if (url === '/slow')
      response.writeHead(200, { 'content-type': 'text/html' }).write('<title>x</title>');
    else response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Page</title>');
  });
  /** Names stand for this server, "inside.example" for an address behind the owner's router. */
  const network = {
    resolve: async (host: string) => [
      { address: host === 'inside.example' ? '127.0.0.2' : '127.0.0.1', family: 4 },
    ],
    // The real rule refuses loopback, so here one loopback address counts as public, or the server
    // could not be reached. `inside.example` looks like a public name and is refused only once it
    // is resolved.
    isPublic: (address: string) => address === '127.0.0.1',
  };
  // The port is known only once the server listens, so it is read at each call. Only the first
  // slash is replaced, the one after the host.
  const at = (path: string) => `http://${path.replace('/', `:${(server.address() as AddressInfo).port}/`)}`;
  const cardOf = async (path: string, timeoutMs = 20_000) =>
    (await previewLink(at(path), { ...network, timeoutMs })).card;
  const preview = async (path: string, timeoutMs?: number) => (await cardOf(path, timeoutMs))?.title;
  beforeAll(() => new Promise<void>((done) => server.listen(0, '127.0.0.1', done)));
  afterAll(() => {
    // The answer to `/slow` is never ended, and `close` alone would wait for its connection.
    server.closeAllConnections();
    server.close();
  });

  it('follows three redirects, and never to where it may not go', async () => {
    expect(await preview('shop.example/hop3')).toBe('Page');
    expect(await preview('shop.example/hop4')).toBeUndefined();
    expect(await preview('shop.example/pdf')).toBeUndefined();
    asked.length = 0;
    expect(await preview('shop.example/away')).toBeUndefined();
    expect(await preview('inside.example/page')).toBeUndefined();
    // The redirect itself was asked for, but nothing reached `inside.example`, neither through it
    // nor directly.
    expect(asked).toEqual(['shop.example/away']);
  });

  it('has no picture that the window would fetch from the owner’s network', async () => {
    // In turn: a picture that answers, one that redirects inside, one whose name resolves inside,
    // and a private address that is refused before any lookup.
    const pictures = ['shop.example/a.png', 'shop.example/away', 'inside.example/a.png', '192.168.1.1/a.png'];
    const shown = [];
    for (const picture of pictures) {
      shown.push((await cardOf(`shop.example/with/${encodeURIComponent(at(picture))}`))?.image);
    }
    expect(shown).toEqual([at('shop.example/a.png'), null, null, null]);
  });

  it('gives up a page that never ends, and asks for none twice', async () => {
    expect(await preview('shop.example/slow', 200)).toBeUndefined();
    asked.length = 0;
    // Both come from the cache, the failure as well as the title. `/hop3` was fetched by the first
    // test of this block, which therefore has to run before this one.
    expect([await preview('shop.example/slow'), await preview('shop.example/hop3')]).toEqual([
      undefined,
      'Page',
    ]);
    expect(asked).toEqual([]);
  });
});
