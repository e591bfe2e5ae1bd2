import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { previewOriginFor, previewRootFor, stopAllPreviewRoots } from './preview-server';

const home = mkdtempSync(join(tmpdir(), 'preview-'));
afterAll(() => {
  stopAllPreviewRoots();
  rmSync(home, { recursive: true, force: true });
});

const put = (path: string, text = path) => {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), text);
};

/** `fetch` would tidy the path before it leaves. */
const ask = (origin: string, path: string, method = 'GET') =>
  new Promise<{ status?: number; type?: string; text: string }>((done, failed) => {
    const { hostname, port } = new URL(origin);
    request({ hostname, port, path, method }, (answer) => {
      let text = '';
      answer.setEncoding('utf8').on('data', (part) => {
        text += part;
      });
      answer.on('end', () => done({ status: answer.statusCode, type: answer.headers['content-type'], text }));
    })
      .on('error', failed)
      .end();
  });

test('a page gets what lies beside it, and nothing that is hidden, a key, or elsewhere', async () => {
  for (const path of ['app/package.json', 'app/docs/index.html', 'app/a b.css', 'app/.env', 'app/x.pem'])
    put(path);
  put('secret.txt', 'secret');
  symlinkSync(join(home, 'secret.txt'), join(home, 'app/linked.txt'));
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
  const refused = [
    ...['/../secret.txt', '/%2e%2e/secret.txt', '/%zz', '/linked.txt'],
    ...['/.env', '/harmless.txt', '/x.pem', '/node_modules/a.js'],
  ];
  for (const path of refused) expect([path, (await ask(origin, path)).status]).toEqual([path, 403]);
  expect((await ask(origin, '/')).status).toBe(404);
  expect((await ask(origin, '/docs/', 'POST')).status).toBe(405);
});

test('a project is served as a whole, a home folder never, and few at a time', async () => {
  put('package.json');
  put('loose/page.html');
  expect(previewRootFor(join(home, 'app/docs/index.html'), home)).toBe(join(home, 'app'));
  expect(previewRootFor(join(home, 'loose/page.html'), home)).toBe(join(home, 'loose'));

  const first = await previewOriginFor(join(home, 'loose'));
  for (let count = 0; count < 8; count++) {
    put(`many/${count}/index.html`);
    await previewOriginFor(join(home, `many/${count}`));
  }
  await expect(ask(first, '/page.html')).rejects.toThrow();
  await expect(previewOriginFor(join(home, 'gone'))).rejects.toThrow('No folder to preview');
});
