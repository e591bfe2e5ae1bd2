import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { findBrowser } from '@/scripts/tools/browser.mjs';
import { killTree } from '@/system/child-registry';
import { takeHandsOff } from '@/system/hands-off';
import { desktopMissing, startVirtualDesktop } from '@/test/virtual-desktop';
import { closeBrowser, joinBrowser } from './browser/session';
import { CapabilityRouter } from './capability-router';
import { inputControl } from './input-control';
import { readPicture } from './platform/image-tools';
import { atomOf, connectX11 } from './platform/x11-connection';
import { screenCapture } from './screen-capture';
import { windowContext } from './window-context';

/** Each look at the screen starts a program. */
const unhurried = { interval: 100 };
const SCREEN = { x: 0, y: 0, width: 1000, height: 700 };
vi.mock('@/desktop/runtime', async () => ({
  nativeImage: (await import('@/stand-ins/desktop/native-image')).NativeImage,
}));
vi.mock('./platform/desktop-services', () => ({
  displayFacts: () => ({ primaryId: 7, displays: [{ id: 7, bounds: SCREEN, size: SCREEN }] }),
  pointerArea: () => SCREEN,
}));

const router = new CapabilityRouter({
  'input-control': inputControl,
  'window-context': windowContext,
  'screen-capture': screenCapture,
});
// biome-ignore lint/suspicious/noExplicitAny: answers of every shape.
const call = (name: string, params = {}): Promise<any> => {
  const [capability = '', method = ''] = name.split('.');
  return router.execute(capability, method, params);
};

test('says what is missing on a computer without a desktop', async () => {
  vi.stubEnv('DISPLAY', '');
  for (const [name, params] of Object.entries({
    'input-control.mouseClick': { x: 1, y: 1 },
    'input-control.keyboardType': { text: 'a' },
    'window-context.listWindows': {},
    'screen-capture.takeScreenshot': {},
  })) {
    await expect(call(name, params), name).rejects.toThrow('Brimlet runs without a desktop here');
  }
  vi.unstubAllEnvs();
});

test('types nothing into a dialog but the path of what is there', async () => {
  for (const [name, params, refusal] of [
    ['handleNativeFileDialog', { filePath: '/no/such' }, 'File not found: /no/such'],
    ['handleNativeFolderDialog', { folderPath: process.execPath }, 'Path is not a directory: '],
    ['handleNativeFolderDialog', { folderPath: '/tmp\nreboot\n' }, 'control characters'],
  ] as const) {
    await expect(call(`input-control.${name}`, params)).rejects.toThrow(refusal);
  }
});

/** Its title tells what has happened to it, as a person would see it. */
const PAGE = `<title>Order</title><style>body { margin: 0 } * { box-sizing: border-box; width: 100%; height: 50vh; border: 0 }</style>
  <button style="background: #e02010; display: block" onclick="document.title = 'Pressed'"></button>
  <input oninput="document.title = 'Has ' + value" onkeydown="if (event.key === 'F8') file.click(); if (event.key === 'F4') folder.click(); if (event.key === 'F9') document.title = 'F9 is down'"
    onkeyup="if (event.key === 'F9') document.title = 'F9 is up'">
  <input id="file" type="file" hidden onchange="document.title = 'Chose ' + files[0].name">
  <input id="folder" type="file" webkitdirectory hidden onchange="document.title = files[0] ? 'Chose ' + files[0].webkitRelativePath : 'Got nothing'">`;

const noBrowser = findBrowser() ? undefined : 'skipped: needs a browser';
const missing = desktopMissing ?? noBrowser;

describe.skipIf(missing)(`on a desktop of its own ${missing ?? ''}`, () => {
  const folder = mkdtempSync(join(tmpdir(), 'desktop-test-'));
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end(PAGE));
  const children: ChildProcess[] = [];
  let desktop: Awaited<ReturnType<typeof startVirtualDesktop>>;
  const openWindow = (name: string, place: string) => {
    const options = [
      `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}/${name}`,
      `--user-data-dir=${join(folder, name)}`,
      `--window-position=${place}`,
      '--remote-debugging-port=0',
      ...'--window-size=400,300 --no-first-run --disable-gpu --disable-background-networking --disable-sync --test-type'.split(
        ' ',
      ),
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ];
    children.push(spawn(findBrowser()!, options, { stdio: 'ignore', detached: true }));
  };
  const titles = async (): Promise<string[]> =>
    (await call('window-context.listWindows')).windows.map(({ title }: { title: string }) => title);
  const seen = (title: string) => vi.waitFor(async () => expect(await titles()).toContain(title), unhurried);

  beforeAll(async () => {
    desktop = await startVirtualDesktop(SCREEN.width, SCREEN.height);
    // Buttons have other letters there than in English.
    const env = { ...desktop.env, LANGUAGE: 'de', LC_ALL: 'C.UTF-8' };
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
    await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
    openWindow('first', '0,0');
    await seen('Order');
  });
  afterAll(async () => {
    await Promise.all(children.map((child) => killTree(child)));
    await desktop.stop();
    server.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });

  const colourAt = async (x: number, y: number) => {
    const { r, g, b } = (await call('screen-capture.getPixelColor', { x, y })).color;
    return [r, g, b];
  };
  const BUTTON = { x: 200, y: 100 };
  const FIELD = { x: 200, y: 250 };

  test('sees a button, clicks it, and types into a field whatever the keyboard has', async () => {
    await vi.waitFor(async () => expect(await colourAt(200, 100)).toEqual([0xe0, 0x20, 0x10]), unhurried);
    await call('input-control.mouseClick', BUTTON);
    await seen('Pressed');

    await call('input-control.mouseClick', FIELD);
    await call('input-control.keyboardType', { text: 'A (b) Größe, Ждать 漢🙂' });
    await seen('Has A (b) Größe, Ждать 漢🙂');
    await call('input-control.keyboardPress', { keys: ['Ctrl', 'A'] });
    await call('input-control.keyboardPress', { keys: ['?'] });
    await seen('Has ?');

    await call('input-control.keyboardPress', { keys: ['capslock'] });
    await call('input-control.keyboardType', { text: 'aBäßÉ' });
    await call('input-control.keyboardPress', { keys: ['c'] });
    await call('input-control.keyboardPress', { keys: ['capslock'] });
    execFileSync('setxkbmap', ['-layout', 'us,ru', '-option', 'grp:alt_shift_toggle']);
    await call('input-control.keyboardPress', { keys: ['alt', 'shift'] });
    await call('input-control.keyboardType', { text: ' in Омск.' });
    await seen('Has ?aBäßÉC in Омск.');

    expect(await call('input-control.getCursorInfo')).toEqual({
      ...FIELD,
      screenWidth: 1000,
      screenHeight: 700,
    });
    await expect(call('input-control.mouseClick', { x: 5 })).rejects.toThrow('"y" must be a number');
    await expect(call('input-control.keyboardPress', { keys: ['ctrl', 'nokey'] })).rejects.toThrow(
      'Unknown key: "nokey"',
    );
  });

  test('types a path into a file dialog, and into nothing else', async () => {
    const filePath = join(folder, 'my cakes.txt');
    writeFileSync(filePath, '');
    const choose = () => call('input-control.handleNativeFileDialog', { filePath });
    await call('input-control.mouseClick', FIELD);
    await call('input-control.keyboardPress', { keys: ['ctrl', 'a'] });
    await call('input-control.keyboardType', { text: 'A chat' });
    await seen('Has A chat');
    await expect(choose()).rejects.toThrow('No file dialog is in front');
    expect(await titles()).toContain('Has A chat');

    await call('input-control.keyboardPress', { keys: ['f8'] });
    expect(await choose()).toMatchObject({ success: true });
    await seen('Chose my cakes.txt');
  });

  test('gives a page a whole folder, and says so only when the page has it', async () => {
    const folderPath = join(folder, 'cakes');
    mkdirSync(folderPath);
    writeFileSync(join(folderPath, 'plum.txt'), '');
    const choose = async () => {
      await call('input-control.mouseClick', FIELD);
      await call('input-control.keyboardPress', { keys: ['f4'] });
      return call('input-control.handleNativeFolderDialog', { folderPath });
    };
    await expect(choose()).rejects.toThrow('the browser may still ask');
    await call('input-control.keyboardPress', { keys: ['escape'] });
    await seen('Got nothing');

    const [port] = readFileSync(join(folder, 'first', 'DevToolsActivePort'), 'utf8').split('\n');
    await joinBrowser(`http://127.0.0.1:${port}`, 'Gone');
    onTestFinished(closeBrowser);
    expect(await choose()).toMatchObject({ success: true });
    await seen('Chose cakes/plum.txt');
  });

  test('lets go of held keys as soon as the owner is asked something', async () => {
    await call('input-control.mouseClick', FIELD);
    const hold = call('input-control.keyboardHold', { keys: ['f9'], durationMs: 600_000 });
    const refused = expect(hold).rejects.toThrow('the owner is being asked');
    await seen('F9 is down');
    takeHandsOff();
    await refused;
    await seen('F9 is up');
  });

  test('finds, arranges and pictures windows', async () => {
    openWindow('second', '300,200');
    await vi.waitFor(async () => expect(await titles()).toHaveLength(2), unhurried);
    await seen('Order');
    await call('window-context.focusWindow', { title: '^f9' });
    expect((await call('window-context.getActiveWindow')).title).toBe('F9 is up');

    await call('window-context.moveWindow', { title: 'order', x: 500, y: 300 });
    await call('window-context.resizeWindow', { title: 'order', width: 600, height: 350 });
    const region = { x: 500, y: 300, width: 600, height: 350 };
    await vi.waitFor(async () => {
      const shot = await call('window-context.focusAndCaptureWindow', { title: 'ORDER' });
      expect(shot.region).toEqual(region);
      // What hangs over the edge of the screen can't be pictured.
      expect(readPicture(Buffer.from(shot.data, 'base64')).getSize()).toEqual({ width: 500, height: 350 });
    }, unhurried);
    await expect(call('screen-capture.captureRegion', { ...region, x: 1000 })).rejects.toThrow(
      'outside the screen',
    );

    // A picture of a minimized window would show what lies at its place.
    const x = await connectX11();
    const { windows } = await call('window-context.listWindows');
    const { windowId } = windows.find(({ title }: { title: string }) => title === 'Order');
    const hidden = Buffer.from(Uint32Array.of(await atomOf(x, '_NET_WM_STATE_HIDDEN')).buffer);
    const [state, type] = [await atomOf(x, '_NET_WM_STATE'), await atomOf(x, 'ATOM')];
    await x.ask('ChangeProperty', 0, windowId, state, type, 32, hidden);
    const shot = call('window-context.captureWindowScreenshot', { title: 'Order' });
    await expect(shot).rejects.toThrow('"Order" is minimized');
  });
});
