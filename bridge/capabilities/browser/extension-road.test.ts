/*
 * Drives the browser capability through the router, as one long session, against a local web page
 * and a browser whose extension connects to a bridge server. The setup has a strict order: page
 * server, bridge server, token endpoint, then the browser that needs them all. The tests share
 * that browser and run in order, since the second one expects the tabs that the first one left
 * behind.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { CapabilityRouter } from '@/bridge/capabilities/capability-router';
import { ExtensionBrowserProxy } from '@/bridge/extension-browser-proxy';
import { ExtensionBridgeServer } from '@/bridge/extension-server';
import { createTokenEndpoint } from '@/bridge/extension-token-origin';
import { freePort } from '@/system/loopback';
import { startOwnersBrowser } from '@/test/browser-extension/start';
import { browser } from '.';
import { setExtensionProxy } from './extension-road';

vi.mock('@/bridge/capabilities/platform/desktop-services', () => ({ showBox: async () => 0 }));

/**
 * The drop handler joins the file name and both field values without separators, so one text shows
 * that filling and dropping both worked. The first header cell is also the first text on the page,
 * which the cut to four characters relies on.
 */
const PAGE = `<title>Claims</title><input id=who><input id=city><p id=got></p>
  <table><thead><tr><th>City<tbody><tr><td>Rome</table><input type=file id=bill>
  <div class=dropzone ondrop="got.textContent = event.dataTransfer.files[0].name + who.value + city.value">Here</div>`;
const site = createServer((_, response) => response.setHeader('content-type', 'text/html').end(PAGE));
const home = mkdtempSync(join(tmpdir(), 'extension-road-'));
const filePath = join(home, 'bill.pdf');
const router = new CapabilityRouter({ browser });
// biome-ignore lint/suspicious/noExplicitAny: answers of every shape.
const call = (method: string, params = {}): Promise<any> => router.execute('browser', method, params);
/**
 * Goes to whichever browser is in use at that moment, so the addresses also tell which road a call
 * took.
 */
const openAddresses = async () => (await call('listTabs')).tabs.map((tab: { url: string }) => tab.url);
let url: string;
let server: ExtensionBridgeServer;
let owner: Awaited<ReturnType<typeof startOwnersBrowser>>;

beforeAll(async () => {
  vi.stubEnv('HOME', home);
  writeFileSync(filePath, '1');
  // Port 0 lets the system pick a free port, so the address can't be put together until the server
  // listens.
  await new Promise<void>((done) => site.listen(0, '127.0.0.1', done));
  url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  const ports = [await freePort(), await freePort()] as const;
  server = new ExtensionBridgeServer(ports[0]);
  await server.start();
  // The token is fetched through a function at request time, not copied when the endpoint is made.
  const endpoint = createTokenEndpoint(() => server.getAuthToken())
    .listen(ports[1], '127.0.0.1')
    .unref();
  setExtensionProxy(new ExtensionBrowserProxy(server));
  owner = await startOwnersBrowser(ports);
  // Until the extension is connected, calls would take the other road and start a separate
  // browser.
  await vi.waitUntil(() => server.isConnected());
  endpoint.close();
});
afterAll(async () => {
  await router.cleanup();
  server.stop();
  site.close();
  await owner.end();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('reads pages, fills in forms and hands over files in the owner’s browser', async () => {
  // An address is given, so this opens a tab for the agent and leaves the blank one alone. Four
  // characters keep "City" and add the mark for cut text.
  expect(await call('getPageContent', { url, maxLength: 4 })).toEqual({
    title: 'Claims',
    url,
    text: 'City... (truncated)',
  });
  expect(await call('scrapeTable')).toMatchObject({ headers: ['City'], rows: [['Rome']], url });
  // Indexes start at 0, so 1 is just past the page's one table.
  await expect(call('scrapeTable', { tableIndex: 1 })).rejects.toThrow('out of range (1 tables found)');
  // The leading spaces are kept and become the gaps in "bill.pdf Ada Rome" below.
  await call('fillForm', {
    fields: [
      { selector: '#who', value: ' Ada' },
      { selector: '#city', value: ' Rome' },
    ],
  });
  expect((await call('findFileInputs')).inputs).toMatchObject([{ selector: '#bill' }]);
  await call('uploadFileDragDrop', { selector: '.dropzone', filePath });
  expect(await call('extractText', { selector: '#got' })).toMatchObject({ text: 'bill.pdf Ada Rome' });
  await expect(call('uploadFile', { selector: '#bill', filePath })).rejects.toThrow('launchBrowser');
  // An empty list is refused before anything is sent to the extension.
  await expect(call('groupTabs', { tabIds: [] })).rejects.toThrow('tabIds array is required');
  await expect(call('closeTab', { index: 9 })).rejects.toThrow('Tab not found');
  // The tab that was there, and the one that was opened.
  expect(await openAddresses()).toEqual(['about:blank', url]);
});

test('an agent that has asked for a browser of its own stays in it until it is closed', async () => {
  // The launched browser is remembered as the chosen one, and while it stays connected the
  // extension is passed over.
  await call('launchBrowser', { headless: true });
  await call('open', { url: `${url}own` });
  // The same call was refused in the first test, so its success shows that the road has changed.
  expect(await call('uploadFile', { selector: '#bill', filePath })).toMatchObject({ success: true });
  expect(await openAddresses()).toEqual([`${url}own`]);
  await call('closeBrowser');
  // With the chosen browser gone, calls reach the extension again, and its tabs are as the first
  // test left them.
  expect(await openAddresses()).toEqual(['about:blank', url]);
});
