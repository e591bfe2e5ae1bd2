/*
 * Tries the desktop out against a real browser that is started once for all tests. `beforeAll`
 * sets the environment, imports the module, notes what fails too early, launches the app and lets
 * `serve` answer the http requests of the default session. Tests then get a window from `open` and
 * evaluate code in its page with `run`. Their order matters: the last one quits the app, and
 * nothing that needs the browser can run after it.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { NativeImage, WebContents } from 'electron';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ensureBrowser } from '@/scripts/tools/browser.mjs';

// A browser starts slowly where many do.

type Desktop = typeof import('./index');

/**
 * Serves as the home directory too, so what the app stores there is thrown away with the folder.
 */
const home = mkdtempSync(join(tmpdir(), 'desktop-'));
/**
 * No server has to listen on this port, because `serve` answers in the process before the network
 * is asked.
 */
const origin = 'http://localhost:4711';
/**
 * A real exit would take the test process with it. The recorded calls also tell `afterAll` and the
 * last test that the app has ended.
 */
const exit = vi.spyOn(process, 'exit').mockImplementation((() => {}) as never);
let desktop: Desktop;
/** What came of using it before it was ready. */
let early: unknown[];

/**
 * No line break follows the comment at its end, so code joined directly to this script would be
 * swallowed by it. Windows from `open` load it and depend on its `api`.
 */
const PRELOAD = `
const { contextBridge, ipcRenderer, webUtils } = require('electron');
contextBridge.exposeInMainWorld('api', {
  call: (...args) => ipcRenderer.invoke('call', ...args),
  pathOf: (file) => webUtils.getPathForFile(file),
  heard: () => new Promise((done) => ipcRenderer.once('news', (_event, news) => done(news))),
}); // Ends in a comment`;

/** What a request tells of who sent it. */
const heard = ({ headers, referrer }: Request) => ({
  referrer,
  headers: [...headers.keys()].filter((name) => /^(cookie|host|origin|referer|sec-fetch-.*)$/.test(name)),
});

/** The program's own pages, and nobody else's. */
async function serve(request: Request): Promise<Response> {
  const { pathname } = new URL(request.url);
  if (pathname === '/away')
    return new Response(null, { status: 302, headers: { location: 'http://elsewhere.example/' } });
  if (pathname === '/echo') {
    // Parsing the form here shows that a multipart body, file included, reaches the process whole.
    const form = await request.formData();
    return Response.json({
      name: form.get('name'),
      file: await (form.get('file') as File).text(),
      ...heard(request),
    });
  }
  if (pathname === '/form') return Response.json(heard(request));
  if (pathname === '/favicon.ico') return new Response(null, { status: 404 });
  // Each page tries to set a cookie, 'seen=start' for '/start'. A later test expects that the
  // browser does not keep it.
  const headers = { 'content-type': 'text/html', 'set-cookie': `seen=${pathname.slice(1)}; Path=/` };
  return new Response(`<title>${pathname}</title><p>Hello`, { headers });
}

beforeAll(async () => {
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', '');
  vi.stubEnv('DESKTOP_HEADLESS', '1');
  vi.stubEnv('DESKTOP_BROWSER', await ensureBrowser());
  writeFileSync(join(home, 'preload.cjs'), PRELOAD);
  // Imported only now, so that the stubbed variables are in place even for code that reads them
  // while loading.
  desktop = await import('./index');
  // Every use is tried before `launch`. The message of the error takes the place of the result, so
  // a call that succeeds too early leaves something other than a text and fails the test below.
  early = [
    () => desktop.screen.getPrimaryDisplay(),
    () => desktop.session.defaultSession,
    () => desktop.session.fromPartition('a'),
    () => desktop.globalShortcut.register('F1', () => {}),
    () => new desktop.BrowserWindow(),
  ].map((use) => {
    try {
      return use();
    } catch (error) {
      return (error as Error).message;
    }
  });
  desktop.app.launch();
  await desktop.app.whenReady();
  desktop.app.on('window-all-closed', () => {}); // Without it the program would quit.
  // Possible only once the app is ready. It covers every http host, which is why made-up ones such
  // as one.localhost load as well.
  desktop.session.defaultSession.protocol.handle('http', serve);
});

afterAll(async () => {
  // The last test normally ends the app. If it failed or was left out, the app is ended here, and
  // only then is the folder removed, with retries for files that are let go late.
  if (exit.mock.calls.length === 0) desktop.app.exit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalled());
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
});

/**
 * Comes back after the page has loaded, so `api` can be used at once. The caller closes the
 * window.
 */
async function open(path = '/start') {
  const window = new desktop.BrowserWindow({
    width: 640,
    height: 480,
    webPreferences: { preload: join(home, 'preload.cjs') },
  });
  await window.loadURL(origin + path);
  return window;
}
/**
 * If the code gives a promise, the result is what that promise settles to, so tests can pass whole
 * async functions.
 */
const run = (window: Awaited<ReturnType<typeof open>>, code: string) =>
  window.webContents.executeJavaScript(code);

test('a page and the process understand each other, whatever they say', async () => {
  const window = await open();
  let caller: unknown;
  desktop.ipcMain.handle('call', (event, kind: string, ...values: unknown[]) => {
    // Noted on each call, to compare later with the window that really asked.
    caller = [(event.sender as WebContents).id, event.senderFrame?.url];
    if (kind === 'fail') throw new Error('Not today.');
    return { values, count: values.length };
  });
  // Values that plain JSON would lose or change, down to NaN inside a map. The text ends in the
  // character that the codec uses as its tag, which must do no harm inside a string.
  const sent = 'new Date(5), undefined, new Uint8Array([1, 255]), new Map([["a", [NaN]]]), { text: "ü\\0" }';
  const same = `(async () => {
    const { values: [date, nothing, bytes, map, record], count } = await api.call('echo', ${sent});
    return [date.getTime(), nothing === undefined, [...bytes], Number.isNaN(map.get('a')[0]), record.text, count];
  })()`;
  // The count of 5 shows that undefined kept its place among the arguments.
  expect(await run(window, same)).toEqual([5, true, [1, 255], true, 'ü\0', 5]);
  expect(caller).toEqual([window.webContents.id, `${origin}/start`]);
  // The process puts its own words before the message of the error, so only a part is compared.
  expect(await run(window, `api.call('fail').catch((error) => error.message)`)).toContain('Not today.');

  const heard = run(window, 'api.heard().then(({ at }) => at.getTime())');
  // News sent before the page listens is lost, so it is sent again until it arrives. While `heard`
  // is pending the race gives undefined, which fails the expectation and leads to the next try.
  await vi.waitFor(async () => {
    window.webContents.send('news', { at: new Date(7) });
    expect(await Promise.race([heard, undefined])).toBe(7);
  });
  window.close();
});

test('much is refused before the runtime is ready', () => {
  expect(early).toEqual(Array(5).fill(expect.stringMatching(/ready/)));
});

test('requests reach the program as a page sends them, before the network adds who asks', async () => {
  const window = await open('/first');
  const { cookies } = desktop.session.defaultSession;
  await cookies.set({ url: origin, name: 'own', value: '1', httpOnly: true });
  const upload = `(async () => {
    const form = new FormData();
    form.set('name', 'Ada');
    form.set('file', new File(['content'], 'a.txt'));
    return (await fetch('/echo', { method: 'POST', body: form })).json();
  })()`;
  // A script's request shows its referrer but none of the fields that `heard` looks for, since the
  // network would add those later.
  const sentByScript = { referrer: `${origin}/first`, headers: [] };
  expect(await run(window, upload)).toEqual({ name: 'Ada', file: 'content', ...sentByScript });

  // A chosen file tells the page at once where it lies.
  const chosen = run(
    window,
    `new Promise((done) => {
      document.body.innerHTML = '<input type="file">';
      document.querySelector('input').onchange = (event) => done(api.pathOf(event.target.files[0]));
    })`,
  );
  // `chosen` settles only when the input changes, so the file is put in over the debugging
  // protocol before it is awaited. Awaiting it earlier would hang.
  const { session } = await window.webContents.target;
  const { root } = await session.send('DOM.getDocument');
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' });
  await session.send('DOM.setFileInputFiles', { nodeId, files: [join(home, 'preload.cjs')] });
  expect(await chosen).toBe(join(home, 'preload.cjs'));

  // A cookie of another host, to show that the filter by url leaves it out.
  await cookies.set({ url: 'http://elsewhere.example/', name: 'other', value: '1' });
  const names = async () => (await cookies.get({ url: origin })).map(({ name, value }) => `${name}=${value}`);
  // The one that the program's answer sets is ignored.
  expect(await names()).toEqual(['own=1']);
  await cookies.remove(origin, 'own');
  expect(await names()).toEqual([]);

  await run(
    window,
    `document.body.innerHTML = '<form method="post" action="/form">'; document.forms[0].submit()`,
  );
  // While the form's page replaces the old one, running code can fail. That counts as an empty
  // text, which `JSON.parse` rejects, so `waitFor` tries again.
  const shown = () => run(window, 'document.body.innerText').catch(() => '');
  await vi.waitFor(async () =>
    expect(JSON.parse(String(await shown()))).toEqual({ ...sentByScript, headers: ['origin'] }),
  );

  // A window with a session of its own shares neither cookies nor who answers.
  const apart = desktop.session.fromPartition('apart');
  // The same scheme gets a second handler without a clash, because it belongs to another session.
  // It echoes the cookie header, and a missing one reads as null.
  apart.protocol.handle('http', async (request) => new Response(`cookies: ${request.headers.get('cookie')}`));
  const alone = new desktop.BrowserWindow({ show: false, webPreferences: { partition: 'apart' } });
  await alone.loadURL(origin);
  expect(await run(alone, 'document.body.textContent')).toBe('cookies: null');
  alone.close();
  window.close();
});

test('the process reaches a frame of another site as soon as its page can use it, wherever that goes', async () => {
  const window = await open();
  // Asked anew each time, because the list changes whenever the frame or its page goes elsewhere.
  const frames = () => window.webContents.mainFrame.frames;
  // Only the first call adds an iframe; later ones send the same frame on. The load handler is set
  // before the address, so no load is missed.
  const frameTo = (url: string) =>
    run(
      window,
      `new Promise((done) => {
        const frame = document.querySelector('iframe') ?? document.createElement('iframe');
        frame.onload = () => done();
        frame.src = '${url}';
        if (!frame.isConnected) document.body.append(frame);
      })`,
    );
  // From one foreign site to another, back to the page's own and out again, because a browser may
  // move a frame to a different process whenever its site changes.
  for (const url of [
    'http://one.localhost/a',
    'http://two.localhost/b',
    `${origin}/c`,
    'http://one.localhost/d',
  ]) {
    await frameTo(url);
    // Checked without a retry: once the page hears that the frame has loaded, the process must
    // know it under its new address.
    expect(frames().map((frame) => frame.url)).toEqual([url]);
    expect(await frames()[0]!.executeJavaScript('location.href')).toBe(url);
  }
  // What it opens is asked for as well, in its own name.
  const asked: string[] = [];
  window.webContents.setWindowOpenHandler(({ url, referrer }) => {
    asked.push(`${referrer.url} ${url}`);
    return { action: 'deny' };
  });
  // The `true` counts as an action of the user, without which the browser could block the window
  // as a pop-up. '/help' is resolved against the frame, not the page around it.
  await frames()[0]!.executeJavaScript(`void open('/help')`, true);
  await vi.waitFor(() => expect(asked).toEqual(['http://one.localhost/d http://one.localhost/help']));
  // Another page has none of them.
  await window.loadURL(`${origin}/next`);
  expect(frames()).toEqual([]);
  window.close();
});

test('a page goes nowhere without leave, and opens no window', async () => {
  const window = await open();
  const asked: string[] = [];
  // Serves two events in turn. It notes the address before it forbids the step, so a test can see
  // that it was asked.
  const refuse = (event: { url: string; preventDefault(): void }) => {
    asked.push(event.url);
    event.preventDefault();
  };
  window.webContents.on('will-navigate', refuse);
  window.webContents.setWindowOpenHandler(({ url, features }) => {
    asked.push(`${url} ${features}`);
    return url.includes('pay')
      ? { action: 'allow', overrideBrowserWindowOptions: { width: 300 } }
      : { action: 'deny' };
  });
  await run(window, `location.href = 'http://elsewhere.example/'`);
  await vi.waitFor(() => expect(asked).toEqual(['http://elsewhere.example/']));
  // With this listener still on, the way to '/away' would be refused at its start and the redirect
  // would not be reached.
  window.webContents.off('will-navigate', refuse);
  window.webContents.on('will-redirect', refuse);
  await run(window, `location.href = '/away'`);
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  // After both refusals the window still shows its first page.
  expect(window.webContents.getURL()).toBe(`${origin}/start`);

  const before = desktop.BrowserWindow.getAllWindows().length;
  await run(window, `void open('/ad', 'ad', 'width=200,height=100')`);
  await vi.waitFor(() => expect(asked[2]).toMatch(/\/ad width=200,height=100/));
  expect(desktop.BrowserWindow.getAllWindows()).toHaveLength(before);
  await run(window, `void open('/pay', 'pay', 'width=200,height=100')`);
  await vi.waitFor(() => expect(desktop.BrowserWindow.getAllWindows()).toHaveLength(before + 1));
  // Closing the opener also closes the window it was allowed to open: with one window before, the
  // count goes from 2 to 0.
  window.close();
  await vi.waitFor(() => expect(desktop.BrowserWindow.getAllWindows()).toHaveLength(before - 1));
});

test('the process hears the raw header fields of the network only, and no cookies of a redirect', async () => {
  // A real server, because these requests bypass the handlers of the session. It answers 304 as
  // soon as a request names an etag, and 200 otherwise.
  const server = createServer(({ url, headers }, response) => {
    response.setHeader('set-cookie', ['a=1', 'b=2']);
    response.setHeader('etag', '"1"');
    if (url === '/away') response.writeHead(302, { location: '/file' });
    else if (headers['if-none-match']) response.writeHead(304);
    else response.writeHead(200, { 'content-type': 'text/css', 'cache-control': 'no-cache' });
    response.end();
  });
  // Port 0 lets the system choose a free one, which the next line reads.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Settles with whatever comes first: the whole response, only the fields of a redirect, or a
  // failure.
  const ask = (path: string, headers = {}) =>
    new Promise<{ rawHeaders?: string[]; headers?: Record<string, unknown> }>((done, fail) => {
      const options = {
        url: address + path,
        headers,
        redirect: 'manual',
        bypassCustomProtocolHandlers: true,
      };
      desktop.net
        .request(options as never)
        .on('response', done)
        .on('redirect', (_status, _method, _url, headers) => done({ headers }))
        .on('error', fail)
        .end();
    });
  // The same file is asked for twice. 'no-cache' lets the browser store the first answer but makes
  // it check again, and the 304 it then gets has no content type. So the raw fields lack it the
  // second time, while `headers` still has it from the stored answer.
  for (const type of [['content-type', 'text/css'], []]) {
    const answer = await ask('/file');
    // Raw fields are one flat list in which each name is followed by its value. A missing name
    // gives -1, which `slice` would count from the end, so that case is caught first.
    const at = answer.rawHeaders!.indexOf('content-type');
    expect(at < 0 ? [] : answer.rawHeaders!.slice(at, at + 2)).toEqual(type);
    expect(answer.headers).toMatchObject({ 'content-type': 'text/css' });
  }
  expect(Object.keys((await ask('/away')).headers!)).not.toContain('set-cookie');
  await expect(ask('/file', { host: 'elsewhere' })).rejects.toThrow('ERR_INVALID_ARGUMENT');
  server.close();
});

test('a window that was never shown has no picture, unless it is drawn without a screen', async () => {
  const hidden = new desktop.BrowserWindow({ show: false });
  await hidden.loadURL(origin);
  await expect(hidden.capturePage()).rejects.toThrow();
  hidden.close();

  const webPreferences = { offscreen: true };
  const drawn = new desktop.BrowserWindow({ width: 320, height: 200, show: false, webPreferences });
  let last: NativeImage | undefined;
  drawn.webContents.on('paint', (_event: unknown, _dirty: unknown, image: NativeImage) => {
    last = image;
  });
  // '%23' is an escaped '#'; a bare one would begin the fragment and cut the colour off.
  await drawn.loadURL(`data:text/html,<body style="background:%23f00">`);
  // Blue, green, red.
  await vi.waitFor(() => expect([...last!.toBitmap().subarray(0, 3)]).toEqual([0, 0, 255]));
  expect(last!.getSize()).toEqual({ width: 320, height: 200 });
  drawn.close();
});

test('windows keep their size, and quitting asks everyone in order', async () => {
  const window = await open();
  const inside = () => run(window, '[innerWidth, innerHeight].join()');
  expect(await inside()).toBe('640,480');
  window.setMinimumSize(500, 100);
  window.setBounds({ width: 400, height: 300 });
  // The width of 400 is below the minimum and becomes 500; the height of 300 is above its minimum
  // of 100 and stays.
  await vi.waitFor(async () => expect(await inside()).toBe('500,300'));
  expect((await window.capturePage()).getSize()).toEqual({ width: 500, height: 300 });

  const { app } = desktop;
  const order: string[] = [];
  // 'window-all-closed' is listened to only to show that it stays out of the order when the app is
  // quitting.
  for (const name of ['before-quit', 'will-quit', 'quit', 'window-all-closed'])
    app.on(name, () => order.push(name));
  window.on('close', () => order.push('close'));
  window.on('closed', () => {
    expect(() => window.webContents).toThrow('Object has been destroyed');
    order.push('closed');
  });
  // Holds for one quit only. The expectation follows without waiting, so 'before-quit' must be
  // emitted within `quit` itself.
  app.once('before-quit', (event) => event.preventDefault());
  app.quit();
  expect(order.splice(0)).toEqual(['before-quit']);

  // A page that somebody used can hold up the whole application, unless the process has it go.
  const hold = "addEventListener('beforeunload', (event) => event.preventDefault())";
  // Browsers heed 'beforeunload' only on a page that a user has touched, hence the `true`.
  await window.webContents.executeJavaScript(hold, true);
  // This listener doesn't prevent the event, so the page has its way: the window stays, and the
  // quit ends after 'stays' without 'closed'.
  window.webContents.once('will-prevent-unload', () => order.push('stays'));
  app.quit();
  await vi.waitFor(() => expect(order).toEqual(['before-quit', 'close', 'stays']));
  order.length = 0;
  // Preventing this event overrules the page, so this time the window closes and the quit runs to
  // its end.
  window.webContents.once('will-prevent-unload', (event) => event.preventDefault());
  app.quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0));
  expect(order).toEqual(['before-quit', 'close', 'closed', 'will-quit', 'quit']);
});
