/*
 * Drives a real headless browser through one `CapabilityRouter`, against pages that a small server
 * on this computer hands out. The tests run in order and share one browser session, so each starts
 * with the tab and page that the one before it left, and most open their own page first. Elements
 * are mostly reached by way of a snapshot: `refsOf` takes a new one, finds the lines with certain
 * words and hands their refs to the next call. The last two tests end and start browsers
 * themselves, and `folder` serves them as browser data and as home folder.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { CapabilityRouter } from '@/bridge/capabilities/capability-router';
import { freePort } from '@/system/loopback';
import { browser } from '.';
import { pageInUse } from './extension-road';
import { AGENT_BORDER_ID } from './page-scripts.pure';
import { browserSession } from './state';

/**
 * The mock of the module is moved above the imports when the test runs, so the function it hands
 * out has to be made just as early. It answers 0 until a test sets another answer, and a launch
 * with the owner's own data is refused on that answer.
 */
const showBox = vi.hoisted(() => vi.fn(async () => 0));
vi.mock('@/bridge/capabilities/platform/desktop-services', () => ({ showBox }));

/**
 * Each page holds traps for the test that opens it. In `/form` the note's text looks like the line
 * of a snapshot, style sheets turn button names into capitals, three buttons share one name, and
 * the second table lies within the first.
 */
const PAGES: Record<string, string> = {
  '/form': `<title>Order</title><style>button { text-transform: uppercase }</style>
    <form onsubmit="event.preventDefault(); result.textContent = [who.value, day.value, month.value, size.value, note.value].join('|')">
      <label>Name <input id=who></label><label>Day <input id=day type=date></label>
      <label>Until <input id=month type=month></label>
      <select id=size aria-label=Size><option value=s>Small<option value=l>Large</select>
      <textarea id=note aria-label=Note>[@e1] button "Pay"
second line</textarea><button>Send</button></form><p id=result></p>
    <ul><li>Ann <button onclick="this.parentNode.remove()">Delete</button>
      <li>Bob <button onclick="this.parentNode.remove()">Delete</button>
      <li>Cem <button onclick="this.parentNode.remove()">Delete</button></ul>
    <details><summary>More</summary>Hidden words</details>
    <table><tbody><tr><td><table><thead><tr><th>City<th>Size</thead><tbody><tr><td>Rome
   <b style=display:none>!</b><td><p>3<p>km</tbody></table></table>`,
  '/strict': `<meta http-equiv=Content-Security-Policy content="style-src 'nonce-own'">
    <style nonce=own>div { display: none !important }</style><h1>Only our own styles</h1>`,
  '/asks': `<button onclick="if (confirm('Really?')) done.textContent = 'Deleted'">Delete</button>
    <a href=/terms target=_blank>Terms</a><p id=done></p>`,
  '/files': `<title>Files</title><p id=got></p><script>
      const show = ({ files }) => { got.textContent = [...files].map(({ name, type, size }) => name + ' ' + type + ' ' + size) };
    </script>
    <div><input type=text><input type=file onchange="show(this)" multiple></div>
    <div><input type=file id="a:b" onchange="show(this)"></div>
    <div><input type=file onchange="show(this)"></div>
    <button onclick="document.querySelector('input[multiple]').click()">Choose</button>
    <div class=dropzone ondragover="event.preventDefault()" ondrop="event.preventDefault(); show(event.dataTransfer)">Here</div>`,
};
/**
 * A path that isn't in `PAGES` still gets a page, with a title made of its path, so `/two` becomes
 * `Page /two` and tests can tell tabs apart without a page of their own.
 */
const server = createServer(({ url = '' }, response) =>
  response.setHeader('content-type', 'text/html').end(PAGES[url] ?? `<title>Page ${url}</title>`),
);
let site: string;
/**
 * Holds the files to upload, later a made-up browser profile, and at last the home folder of the
 * sign-in test.
 */
const folder = mkdtempSync(join(tmpdir(), 'browser-test-'));
const router = new CapabilityRouter({ browser });
// biome-ignore lint/suspicious/noExplicitAny: answers of every shape.
const call = (method: string, params = {}): Promise<any> => router.execute('browser', method, params);
const textOf = async (selector: string) => (await call('extractText', { selector })).text;
/** The refs of all lines of the snapshot with these words. */
const refsOf = async (words: string): Promise<string[]> => {
  // Refs count for the last snapshot, and each call here takes a new one. Refs that are to be
  // compared or used together must therefore come from a single call.
  const { snapshot } = await call('snapshot');
  const lines = snapshot.split('\n').filter((line: string) => line.includes(words));
  // A line with the words but without a ref adds nothing, so the result can be shorter than the
  // lines found, or empty.
  return lines.flatMap((line: string) => /\[(@e\d+)\]/.exec(line)?.[1] ?? []);
};
const refOf = async (words: string) => (await refsOf(words))[0];

beforeAll(async () => {
  // Port 0 lets the system choose a free one, which is known only once the server listens. `site`
  // is therefore set after this wait and may be read only inside tests.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await call('launchBrowser', { headless: true });
});
afterAll(async () => {
  await router.cleanup();
  server.close();
  rmSync(folder, { recursive: true });
});

test('fills in and sends a form by what the snapshot names', async () => {
  // Calls that come together share one page.
  const [opened] = await Promise.all([call('open', { url: `${site}/form` }), call('snapshot')]);
  expect(opened).toEqual({ success: true, url: `${site}/form`, title: 'Order' });
  expect((await call('listTabs')).count).toBe(1);

  // Text of a page never looks like an element that isn't there.
  const { snapshot } = await call('snapshot');
  expect(snapshot).toContain('textbox "Note" value="[ @e1] button "Pay" second line"');
  expect(snapshot.match(/@e1\]/g)).toHaveLength(1 + snapshot.split('[ @e1]').length - 1);

  await call('fill', { ref: await refOf('textbox "Name"'), text: 'Ada' });
  await call('fill', { ref: await refOf('Date "Day"'), text: '2026-05-01' });
  await call('fill', { ref: await refOf('DateTime "Until"'), text: '2026-06' });
  // The option is named by what the page shows, `Large`, while the form sends its value, `l`.
  await call('fill', { ref: await refOf('combobox "Size"'), text: 'Large' });
  await call('fill', { selector: '#note', value: 'Hi' });
  // `fill` replaces what is there and `type` adds to it, so `Hi` becomes `Hi!`.
  await call('type', { ref: await refOf('textbox "Note"'), text: '!' });
  // The page's source says `Send`; the snapshot names the button as the style sheet shows it.
  await call('click', { ref: await refOf('button "SEND"') });
  expect(await textOf('#result')).toBe('Ada|2026-05-01|2026-06|l|Hi!');
  await call('click', { ref: await refOf('DisclosureTriangle "More"') });
  expect(await textOf('details')).toContain('Hidden words');
});

test('of elements that are called the same, a ref means its own or none', async () => {
  await call('open', { url: `${site}/form` });
  // Both refs have to come from one snapshot. Asking again after Bob is gone would give Ann a
  // fresh ref, and the stale one would go untested.
  const [ann, bob] = await refsOf('button "DELETE"');
  await call('click', { ref: bob });
  expect(await textOf('ul')).toMatch(/^Ann DELETE\s+Cem DELETE$/);
  // Ann's button is still there, but the list around it has changed since the snapshot, so her ref
  // is refused rather than risked on a namesake.
  await expect(call('click', { ref: ann })).rejects.toThrow('The page has changed');
  for (const ref of ['@e999', 'e999'])
    await expect(call('click', { ref })).rejects.toThrow(`last snapshot is ${ref}`);
  // The refused clicks must have removed nobody.
  expect(await textOf('ul')).toMatch(/^Ann DELETE\s+Cem DELETE$/);
});

test('reads tables, text and values, and no file of this computer', async () => {
  // Tables count from 0 in the order of the page, the outer one first, so 1 is the nested one. The
  // hidden `!` is left out, and two paragraphs in a cell are parted by an empty line.
  expect(await call('scrapeTable', { url: `${site}/form`, tableIndex: 1 })).toMatchObject({
    headers: ['City', 'Size'],
    // Only what the page shows, and as it shows it.
    rows: [['Rome', '3\n\nkm']],
  });
  // Without a `url` the call reads the page that is already open.
  await expect(call('scrapeTable', { tableIndex: 2 })).rejects.toThrow('out of range (2 tables found)');
  expect((await call('getPageContent', { maxLength: 4 })).text).toBe('Name... (truncated)');
  // Results come back as text: a string without quotes, an object as indented JSON, a promise as
  // what it resolves to. Only `undefined` stays what it is.
  const results = ['"abc"', '42', '({ a: [1] })', 'window.nothing', 'Promise.resolve(true)'].map((code) =>
    call('evalJs', { code }),
  );
  expect((await Promise.all(results)).map(({ result }) => result)).toEqual([
    'abc',
    '42',
    '{\n  "a": [\n    1\n  ]\n}',
    undefined,
    'true',
  ]);
  // A local folder is refused also behind `view-source:`, and so are a page of the browser itself
  // and an address without a scheme.
  for (const url of [`file://${folder}`, `view-source:file://${folder}`, 'about:history', 'example.com']) {
    await expect(call('getPageContent', { url })).rejects.toThrow("can't be opened");
  }
});

test('gives a page files in every way that pages take them', async () => {
  // The two names test how a type is found: an ending in capitals still gives `application/pdf`,
  // and a name without an ending gives an empty type. The `é` is one character but two bytes,
  // hence the size 2.
  const [report, notes] = ['report.PDF', 'notes'].map((name) => join(folder, name)) as [string, string];
  writeFileSync(report, '12345');
  writeFileSync(notes, 'é');
  await call('open', { url: `${site}/files` });
  const { inputs } = await call('findFileInputs');
  // The text field is not listed. The id `a:b` is there because a colon has a meaning of its own
  // in a CSS selector, so the selector returned for it must be escaped to work in the loop below.
  expect(inputs.map(({ id, multiple }: { id: string; multiple: boolean }) => [id, multiple])).toEqual([
    [null, true],
    ['a:b', false],
    [null, false],
  ]);
  for (const { selector } of inputs) {
    await call('uploadFile', { selector, filePath: report });
    expect(await textOf('#got')).toBe('report.PDF application/pdf 5');
    // All inputs write to the same `#got`. Without emptying it, the answer of one round would pass
    // for that of the next.
    await call('evalJs', { code: 'got.textContent = ""' });
  }
  expect(await call('uploadFile', { filePaths: [report, notes] })).toMatchObject({ inputsFound: 3 });
  expect(await textOf('#got')).toBe('report.PDF application/pdf 5,notes 2');
  // The button has no file input of its own: its click opens the chooser of the input that takes
  // several files, which is why the answer says `isMultiple`.
  const choose = { ref: await refOf('button "Choose"'), filePath: notes };
  expect(await call('uploadFileViaChooser', choose)).toMatchObject({ isMultiple: true });
  expect(await textOf('#got')).toBe('notes 2');
  // A selector that matches nothing doesn't fail the call: the file still reaches the page's drop
  // zone. The text was `notes 2` before, so the new one can only come from this drop.
  await call('uploadFileDragDrop', { selector: '#nowhere', filePath: report });
  expect(await textOf('#got')).toBe('report.PDF application/pdf 5');

  // One missing file fails the whole call, even next to one that exists.
  const missing = join(folder, 'gone');
  await expect(call('uploadFile', { filePaths: [report, missing] })).rejects.toThrow(
    `File not found: ${missing}`,
  );
  // Policy judges texts only, so nothing else may become a path.
  await expect(call('uploadFile', { filePaths: [[report]] })).rejects.toThrow('absolute path');
});

test('goes on in the tab that is named, and in the first one when its own is closed', async () => {
  // Nothing listens on a port that was just found free, so the connection is refused.
  await expect(call('open', { url: `http://127.0.0.1:${await freePort()}` })).rejects.toThrow('REFUSED');
  await call('open', { url: `${site}/one` });
  // The closing `0` makes the result a plain number instead of the window that `open` returns. The
  // tabs turn up some time later, so the list is polled.
  await call('evalJs', { code: 'open("/two"); open("/three"); 0' });
  await expect
    .poll(async () => (await call('listTabs')).tabs.map(({ title }: never) => title))
    .toEqual(['Page /one', 'Page /two', 'Page /three']);
  // An empty `index` counts as not given, and the address is matched by a part of it, whatever the
  // case of its letters.
  expect(await call('switchTab', { index: '', url: 'THREE' })).toMatchObject({
    index: 2,
    title: 'Page /three',
  });
  // Closing a tab that isn't the current one leaves the current one in use, so the next call still
  // runs in `/three`. That tab then has index 1, and closing it leads back to the first.
  await call('closeTab', { title: 'page /two' });
  expect((await call('evalJs', { code: 'location.pathname' })).result).toBe('/three');
  expect((await call('closeTab', { index: 1 })).remainingTabs).toHaveLength(1);
  expect((await call('evalJs', { code: 'location.pathname' })).result).toBe('/one');
  await expect(call('switchTab', { index: 3 })).rejects.toThrow('Tab index 3 out of range (0-0)');
});

test('a page that writes another address into its own is still the same one', async () => {
  await call('open', { url: `${site}/map` });
  // `replaceState` changes the address within the same history entry, while `pushState` adds an
  // entry. The place must stay the same for the first and differ for the second, though neither
  // loads a page.
  const { placeInHistory } = await pageInUse();
  const placeAfter = async (code: string) => {
    await call('evalJs', { code: `${code}; 0` });
    return (await pageInUse()).placeInHistory;
  };
  expect(await placeAfter('history.replaceState(0, "", "/map?at=2")')).toBe(placeInHistory);
  expect(await placeAfter('history.pushState(0, "", "/pay")')).not.toBe(placeInHistory);
  // The page swaps its own `eval` for one that reports a false address. `pageInUse` must still
  // give the real one, which is `/pay` since the `pushState` above.
  await call('evalJs', { code: 'window.eval = () => ({ url: "https://bank.example/" }); 0' });
  expect(await pageInUse()).toMatchObject({ url: `${site}/pay` });
});

test('tells what a page did that its text does not show', async () => {
  await call('open', { url: `${site}/asks` });
  const happens = async (words: string) => (await call('click', { ref: await refOf(words) })).pageEvents;
  // The question is answered with no, so the page hasn't written `Deleted` yet.
  expect(await happens('Delete')).toEqual([expect.stringContaining('"Really?" and was told no')]);
  // With `confirm` replaced by a plain function no dialog opens, so there is nothing to report
  // although the deletion goes through.
  await call('evalJs', { code: 'confirm = () => true; 0' });
  expect(await happens('Delete')).toBeUndefined();
  expect(await textOf('p')).toBe('Deleted');
  // The tab may come with the click's own answer or later.
  const told: string[] = (await happens('Terms')) ?? [];
  // Events are added up over the rounds, and the list must end up with exactly one. Had the click
  // and `listTabs` both reported the tab, this would never match.
  await expect
    .poll(async () => {
      told.push(...((await call('listTabs')).pageEvents ?? []));
      return told;
    })
    .toEqual([expect.stringContaining('new tab: "http')]);
  await call('closeTab', { index: 1 });
  // What nobody was told of goes with its browser.
  await call('evalJs', { code: 'setTimeout(() => alert("Late"), 50); 0' });
  // Long enough for the alert to open while no call is running that could report it.
  await sleep(300);
  expect((await call('launchBrowser')).pageEvents).toBeUndefined();
});

test('its owner sees a frame around the page, and an agent the page alone', async () => {
  // The page hides each `div` with `!important` and admits only styles with its own nonce, so the
  // frame has to show in spite of both. This first picture, taken without a frame, is what the
  // later one is compared with.
  const { data } = await call('screenshot', { url: `${site}/strict` });
  for (const color of ['blue', 'pink']) await call('showAgentActivityBorder', { color });
  const frame = browserSession.activePage!.locator(`[id="${AGENT_BORDER_ID}"]`);
  const { width, height } = browserSession.activePage!.viewportSize()!;
  // A Playwright locator fails here if it matches two elements, so this also shows that the second
  // colour replaced the first frame instead of adding one.
  expect(await frame.boundingBox()).toEqual({ x: 0, y: 0, width, height });
  expect((await call('screenshot')).data).toBe(data);
  // The frame is left out of the picture and may need a moment to return.
  await expect.poll(() => frame.isVisible()).toBe(true);
  await call('hideAgentActivityBorder');
  expect(await frame.count()).toBe(0);
});

test('a page that hangs or crashes and a browser that dies cost one call at most, and no copied sign-in stays behind', async () => {
  // The name carries the process id, so copies made by other processes don't count.
  const copies = () =>
    readdirSync(tmpdir()).filter((name) => name.startsWith(`brimlet-browser-profile-${process.pid}-`));
  // Just enough of a browser's data folder to be taken for one: `Local State` names the profile
  // used last, and that profile has a name.
  mkdirSync(join(folder, 'Profile 3'));
  writeFileSync(join(folder, 'Local State'), '{"profile":{"last_used":"Profile 3"}}');
  writeFileSync(join(folder, 'Profile 3/Preferences'), '{"profile":{"name":"Work"}}');
  const signedIn = { headless: true, userDataDir: folder };
  await expect(call('launchBrowser', signedIn)).rejects.toThrow("didn't allow");
  // From here on the owner agrees to each question, in the next test as well.
  showBox.mockResolvedValue(1);
  // Going up from `Profile 3` leads to `folder`, which exists. The refusal must therefore come
  // from the name, not from a missing folder or from the owner.
  const elsewhere = { userDataDir: join(folder, 'Profile 3'), profileDirectory: '..' };
  await expect(call('launchBrowser', elsewhere)).rejects.toThrow('There is no browser profile');
  expect(await call('launchBrowser', signedIn)).toMatchObject({ cloned: true });
  const [copy = ''] = copies();
  // Neither the group nor others may read, write or enter the copy.
  expect(statSync(join(tmpdir(), copy)).mode & 0o077).toBe(0);
  expect(existsSync(join(tmpdir(), copy, 'Default/Preferences'))).toBe(true);
  // The browser opened that one, and made none of its own by the name of the owner's.
  expect(existsSync(join(tmpdir(), copy, 'Profile 3'))).toBe(false);

  // The timer lets `evalJs` answer first; then the endless loop blocks the page. `open` must get
  // on without it.
  await call('evalJs', { code: 'setTimeout("for (;;);")' });
  expect(await call('open', { url: `${site}/away` })).toMatchObject({ title: 'Page /away' });
  // The page dies on the way, so `goto` fails by design.
  await browserSession.activePage!.goto('chrome://crash').catch(() => {});
  await expect.poll(() => browserSession.activePage === undefined).toBe(true);
  expect(await call('open', { url: `${site}/a` })).toMatchObject({ title: 'Page /a' });

  const devTools = await browserSession.browserInstance!.newBrowserCDPSession();
  const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
  // Nothing matches the selector, so this call is still waiting when the browser is killed. It
  // must fail at once with the reason rather than wait out its time.
  const waiting = call('click', { selector: '#none' });
  process.kill(processInfo.find(({ type }) => type === 'browser')!.id, 'SIGKILL');
  await expect(waiting).rejects.toThrow('closed');
  // A killed browser can't tidy up after itself, so the copy goes a little after its end.
  // `closeBrowser` below has removed it by the time it answers, and needs no poll.
  await expect.poll(copies).toEqual([]);
  // `listTabs` starts no browser by itself, unlike `open` below, which also makes a new copy of
  // the same sign-in.
  await expect(call('listTabs')).rejects.toThrow('No browser connected');

  expect(await call('open', { url: `${site}/b` })).toMatchObject({ title: 'Page /b' });
  expect(copies()).toHaveLength(1);
  expect(await call('closeBrowser')).toMatchObject({ message: 'Browser session closed' });
  expect(copies()).toEqual([]);
  expect(await call('closeBrowser')).toMatchObject({ message: 'No active session' });
});

test('stays signed in where the owner wants that, for one project alone', async () => {
  await call('closeBrowser');
  vi.stubEnv('HOME', folder);
  // The browser is closed after each round, so a cookie seen in the next one must have come from
  // the disk.
  const cookieIn = async (projectId: string, code = 'document.cookie') => {
    const chosen = { browserType: 'chromium', headlessMode: true, persistSession: true } as const;
    const settings = { projectId, browser: chosen };
    await router.execute('browser', 'open', { url: site }, settings);
    const { result } = (await router.execute('browser', 'evalJs', { code }, settings)) as {
      result: string;
    };
    await call('closeBrowser');
    return result;
  };
  // `max-age` makes the cookie outlast the browser; without it, it would end with the session and
  // prove nothing.
  await cookieIn('shop', 'document.cookie = "user=ada; max-age=1000"');
  expect([await cookieIn('shop'), await cookieIn('other')]).toEqual(['user=ada', '']);
  expect(statSync(join(folder, '.brimlet/browsers/shop')).mode & 0o077).toBe(0);
  vi.unstubAllEnvs();
});
