import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { PNG } from 'pngjs';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ensureBrowser } from '@/scripts/tools/browser.mjs';
import { freePort } from '@/system/loopback';
import { captureRoutes, checkPage, describeIssues, summarizePage } from './page-check';

vi.mock('electron', () => import('@/stand-ins/desktop'));

const home = mkdtempSync(join(tmpdir(), 'page-check-'));
/**
 * Turns `process.exit` into a recorded no-op, so that a call neither ends the test run nor goes
 * unnoticed by the teardown.
 */
const exit = vi.spyOn(process, 'exit').mockImplementation((() => {}) as never);

const page = (text: string) => ({ type: 'text/html', body: `<title>Cakes</title>${text}` });
const served: Record<string, { type?: string; status?: number; body: string }> = {
  '/': page('<h1>Cakes</h1><script>console.warn("A key is missing")</script>'),
  '/broken': page('<script src="/shop.js"></script>'),
  '/shop.js': {
    type: 'text/javascript',
    body: `fetch('/api/cakes'); setTimeout(() => { throw new Error('No cakes') }, 300); console.error('Sold out');
           alert('Nobody reads this')`,
  },
  '/api/cakes': { status: 500, body: '' },
  '/sign-in': page('<script>location.replace("/")</script><img src="/slow">'),
};
const server = createServer((request, response) => {
  const { type = 'text/plain', status = 200, body } = served[request.url ?? ''] ?? { status: 404, body: '' };
  // A request for `/slow` is accepted but never answered, which keeps its load pending until a
  // timeout or an abort ends it.
  if (request.url !== '/slow') response.writeHead(status, { 'content-type': type }).end(body);
});
let base: string;
let desktop: typeof import('@/stand-ins/desktop');

beforeAll(async () => {
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', '');
  vi.stubEnv('DESKTOP_HEADLESS', '1');
  vi.stubEnv('DESKTOP_BROWSER', await ensureBrowser());
  desktop = await import('@/stand-ins/desktop');
  desktop.app.launch();
  await desktop.app.whenReady();
  // Electron quits by default when the last window closes, and each check closes its own.
  desktop.app.on('window-all-closed', () => {});
  await new Promise<void>((done) => server.listen(0, 'localhost', done));
  base = `http://localhost:${(server.address() as AddressInfo).port}`;
});

afterAll(async () => {
  desktop.app.exit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalled());
  server.close();
  // Requests for `/slow` are still unanswered, and `close` alone doesn't end such connections.
  server.closeAllConnections();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

test('finds what a developer would see, and photographs the page', async () => {
  expect(summarizePage(await checkPage({}, base))).toBe("Couldn't open the app to check it.");
  const { pageWindows } = await import('@/main/page-windows');
  const shell = { openPageWindow: pageWindows() };

  const closed = `http://localhost:${await freePort()}/`;
  const look = (path: string, timeoutMs?: number) =>
    checkPage(shell, base + path, { screenshotDir: home, timeoutMs });
  const [fine, broken, led, slow, refused] = await Promise.all([
    checkPage(shell, `${base}/`),
    look('/broken'),
    look('/sign-in'),
    look('/slow', 1_000),
    checkPage(shell, closed),
  ]);
  expect(fine).toMatchObject({ ok: true, issues: [], title: 'Cakes' });
  expect(PNG.sync.read(readFileSync(fine.screenshotPath!))).toMatchObject({ width: 1280, height: 900 });
  // No folder was given for `fine`, so its picture lies in a temporary one outside `home`.
  rmSync(dirname(fine.screenshotPath!), { recursive: true });

  // Requests and console messages may arrive in either order, hence the sorting. The error thrown
  // after 300 ms still falls within the 1,500 ms that `checkPage` waits after loading.
  expect([...broken.issues].sort((a, b) => a.text.localeCompare(b.text))).toEqual([
    { kind: 'request', text: `500 ${base}/api/cakes` },
    { kind: 'console', text: 'Sold out (shop.js:1)' },
    { kind: 'console', text: 'Uncaught Error: No cakes (shop.js:1)' },
  ]);
  expect(broken).toMatchObject({ ok: false, screenshotPath: expect.any(String) });
  expect(summarizePage(broken)).toBe('Opened, but 2 errors on the page and 1 thing failed to load.');
  // Six issues with three different texts give three lines.
  expect(
    describeIssues({ ...broken, issues: [...broken.issues, ...broken.issues] }).split('\n- '),
  ).toHaveLength(3);

  expect(led).toMatchObject({ ok: true, issues: [] });
  expect(slow.issues).toEqual([{ kind: 'load', text: 'The page did not load within 1s.' }]);
  expect(refused.issues).toEqual([{ kind: 'load', text: `ERR_CONNECTION_REFUSED (-102) at ${closed}` }]);
  expect(summarizePage(refused)).toBe("The app didn't open.");

  const stop = new AbortController();
  // `checkPage` is already waiting for the load when the abort comes, so the wait rejects and the
  // result is `unavailable`, not a load issue.
  const stopped = checkPage(shell, `${base}/slow`, { signal: stop.signal });
  stop.abort();
  expect(await stopped).toMatchObject({ ok: false, issues: [], unavailable: expect.any(String) });

  const [shot] = await captureRoutes(shell, `${base}/`, ['broken']);
  const picture = shot && 'dataUri' in shot ? shot.dataUri.split(',')[1] : '';
  // A width of 640 halves the 1280 by 900 window, which makes the height 450.
  expect(PNG.sync.read(Buffer.from(picture!, 'base64'))).toMatchObject({ width: 640, height: 450 });
  expect(await captureRoutes(shell, closed, ['/'])).toEqual([
    { route: '/', error: 'The page did not open.' },
  ]);
  expect(desktop.BrowserWindow.getAllWindows()).toEqual([]);
});
