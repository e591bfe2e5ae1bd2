/*
 * Runs the preview server for real: pages are written to a temporary folder, roots are opened on
 * them, and raw HTTP requests check what comes back. The tests share that folder and the server's
 * table of open roots, and neither is reset between them, so their order matters. The second test
 * writes `app/package.json` and `secret.txt`, which later ones rely on, and the third closes the
 * roots of those before it.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { partOfFile } from './preview-files.pure';
import {
  previewAddressOf,
  previewOriginFor,
  previewRootFor,
  readLookTimes,
  shownChangedAt,
  stopAllPreviewRoots,
} from './preview-server';

const home = mkdtempSync(join(tmpdir(), 'preview-'));
afterAll(() => {
  stopAllPreviewRoots();
  rmSync(home, { recursive: true, force: true });
});

/**
 * By default a file holds its own path, so the text of an answer tells which file was served.
 */
const put = (path: string, text = path) => {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), text);
};

/** `fetch` would tidy the path before it leaves. */
const ask = (origin: string, path: string, method = 'GET', range?: string) =>
  new Promise<{ status?: number; type?: string; text: string }>((done, failed) => {
    const { host, port } = new URL(origin);
    const headers = { host, ...(range && { range }) };
    request({ hostname: '127.0.0.1', port, path, method, headers }, (answer) => {
      let text = '';
      answer.setEncoding('utf8').on('data', (part) => {
        text += part;
      });
      answer.on('end', () => done({ status: answer.statusCode, type: answer.headers['content-type'], text }));
    })
      .on('error', failed)
      .end();
  });

test('a page is old once it or anything that it uses was changed, and nothing else', async () => {
  // `notes.txt` is never requested, so its date must not count.
  for (const name of ['index.html', 'next.html', 'chart.html', 'look.css', 'notes.txt']) put(`site/${name}`);
  const folder = join(home, 'site');
  const { url } = await previewAddressOf(join(folder, 'index.html'));
  // Somebody went on to the next page and came back. The first one has a chart in a frame.
  for (const path of ['/index.html', '/next.html', '/index.html', '/chart.html', '/look.css', '/late.png'])
    await ask(url, path);
  // `utimesSync` takes seconds and the results are in milliseconds: 2_000 here comes back as
  // 2_000_000.
  const change = (name: string, day: number) => utimesSync(join(folder, name), day, day);
  change('index.html', 2_000);
  for (const name of ['next.html', 'notes.txt']) change(name, 9_000);
  change('chart.html', 1_000);
  change('look.css', 500);
  // The second request for `/index.html`, an opened page, dropped `next.html` from the served
  // files, so its 9_000 is ignored. Of what is left, `chart.html` with 1_000 is newer than
  // `look.css` with 500. `late.png` is remembered but doesn't exist yet, so it adds nothing until
  // it is written below.
  expect(await shownChangedAt(folder)).toEqual({ pages: 2_000_000, used: 1_000_000 });
  put('site/late.png');
  change('late.png', 3_000);
  expect(await shownChangedAt(folder)).toEqual({ pages: 2_000_000, used: 3_000_000 });
  // On a board, a picture that one page got loads no other anew.
  const lookAt = await readLookTimes();
  // Only stylesheets and scripts count here, so the 500 of `look.css` wins over the newer picture.
  // The page asked about needn't exist: lying below the root is enough. No root holds the second
  // path, hence 0.
  expect([lookAt(join(folder, 'deep/other.html')), lookAt(join(home, 'index.html'))]).toEqual([500_000, 0]);
});

test('a page gets what lies beside it, and nothing that is hidden, a key, or elsewhere', async () => {
  for (const path of ['app/package.json', 'app/docs/index.html', 'app/a b.css', 'app/.env', 'app/x.pem'])
    put(path);
  put('secret.txt', 'secret');
  symlinkSync(join(home, 'secret.txt'), join(home, 'app/linked.txt'));
  // This link stays inside the root, so only the check of the resolved path can refuse it;
  // `linked.txt` already fails for leading outside.
  symlinkSync(join(home, 'app/.env'), join(home, 'app/harmless.txt'));
  const origin = await previewOriginFor(join(home, 'app'));
  expect(await previewOriginFor(join(home, 'app'))).toBe(origin);

  expect(await ask(origin, '/a%20b.css?v=1')).toEqual({
    status: 200,
    type: 'text/css; charset=utf-8',
    text: 'app/a b.css',
  });
  expect(await ask(origin, '/docs/')).toMatchObject({ status: 200, text: 'app/docs/index.html' });
  expect(await ask(origin, '/docs/', 'HEAD')).toMatchObject({ status: 200, text: '' });
  // `/%zz` can't be decoded, and `/node_modules/a.js` doesn't exist: refusal comes before the
  // search for the file, so it gets 403 and not 404.
  const refused = [
    '/../secret.txt',
    '/%2e%2e/secret.txt',
    '/%zz',
    '/linked.txt',
    '/.env',
    '/harmless.txt',
    '/x.pem',
    '/node_modules/a.js',
  ];
  for (const path of refused) expect([path, (await ask(origin, path)).status]).toEqual([path, 403]);
  expect((await ask(origin, '/')).status).toBe(404);
  expect((await ask(origin, '/docs/', 'POST')).status).toBe(405);
  // Who only finds the port gets nothing, under whatever name.
  const { port } = new URL(origin);
  for (const name of ['127.0.0.1', 'localhost', 'rebound.test', `x.${new URL(origin).hostname}`]) {
    expect((await ask(`http://${name}:${port}`, '/docs/')).status).toBe(403);
  }
});

test('a project is served as a whole, a home folder never, and few at a time', async () => {
  // A marker in `home` itself: the climb from `loose` has to stop there without looking at it, and
  // fall back to the page's own folder.
  put('package.json');
  put('loose/page.html');
  expect(previewRootFor(join(home, 'app/docs/index.html'), home)).toBe(join(home, 'app'));
  expect(previewRootFor(join(home, 'loose/page.html'), home)).toBe(join(home, 'loose'));

  const first = await previewOriginFor(join(home, 'loose'));
  // With `site`, `app` and `loose` open, the first five fill the limit of 8. The next three push
  // out the oldest in turn, `loose` last, so its port no longer answers.
  for (let count = 0; count < 8; count++) {
    put(`many/${count}/index.html`);
    await previewOriginFor(join(home, `many/${count}`));
  }
  await expect(ask(first, '/page.html')).rejects.toThrow();
  await expect(previewOriginFor(join(home, 'gone'))).rejects.toThrow('No folder to preview');
});

test('a page in a folder that is served alone finds its files there, those of the project first', async () => {
  const site = ['index.html', 'blog/post.html', 'look.css', 'both.css', '.env'].map(
    (name) => `public/${name}`,
  );
  for (const path of ['package.json', 'both.css', ...site]) put(`shop/${path}`);
  symlinkSync(join(home, 'secret.txt'), join(home, 'shop/public/linked.txt'));
  // Opening the page, and not just its root, is what adds folders to the search: `shop` first,
  // then `public`, then `public/blog`.
  const { url } = await previewAddressOf(join(home, 'shop/public/blog/post.html'));
  const answers = {
    '/look.css': 'shop/public/look.css',
    '/both.css': 'shop/both.css',
    '/': 'shop/public/index.html',
    '/none.css': 'No such file.',
    '/../look.css': 'Outside this preview.',
    '/linked.txt': 'Outside this preview.',
    '/public/.env': 'A preview does not serve this kind of file.',
  };
  // Texts are compared because two different refusals share the status 403. `/` finds no index in
  // `shop` and moves on to `public`, while a path that leads outside ends the search at once.
  for (const [path, text] of Object.entries(answers)) expect((await ask(url, path)).text).toBe(text);
});

test('a recording is handed over in the parts that a player asks for', async () => {
  put('films/a.mp4', '0123456789');
  put('films/empty.mp4', '');
  const origin = await previewOriginFor(join(home, 'films'));
  // Of 10 bytes, `7-` and `-3` both mean 7 to 9, and `8-99` is cut to 8 to 9. `10-` starts behind
  // the last byte, and several parts at once get the whole file.
  const parts = ['bytes=2-4', 'bytes=7-', 'bytes=-3', 'bytes=8-99', 'bytes=10-', 'bytes=0-1,3-4'];
  const answers = await Promise.all(parts.map((part) => ask(origin, '/a.mp4', 'GET', part)));
  expect(answers.map(({ status, text }) => [status, text])).toEqual([
    [206, '234'],
    [206, '789'],
    [206, '789'],
    [206, '89'],
    [416, 'The file is shorter.'],
    [200, '0123456789'],
  ]);
  // With size 0 the last byte would be -1, so the server has to answer before it opens a stream.
  expect(await ask(origin, '/empty.mp4')).toMatchObject({ status: 200, text: '' });
  // However long it is, no more than a few seconds of it lie in memory.
  expect(partOfFile('bytes=5-', 9e9, 100)).toEqual({ start: 5, end: 104 });
});
