/*
 * Drives the two scripts that go into previewed pages, in a real Chromium and within a sandboxed
 * frame, and checks what they post to the page around them. One temporary folder, one browser and
 * one preview origin are shared, so a test chooses its page by writing index.html before it calls
 * open. From then on hear takes messages out of a queue in the outer page and tell posts into the
 * frame. Tests wait for an answer before they look at its effect, since messages arrive in their
 * own time. How positions are found and scripts placed is also tested without a frame.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { build } from 'esbuild';
import { type DefaultTreeAdapterTypes, parse } from 'parse5';
import { type Browser, chromium } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { FromFrame, ToFrame } from '@/common/design/frame-messages';
import { ensureBrowser } from '@/scripts/tools/browser.mjs';
import { readHttp } from '@/system/http-read';
import { injectInspector } from './inspector-script';
import { previewOriginFor, stopAllPreviewRoots } from './preview-server';
import { findSource } from './source-position';

/** As many authors write: elements implied and unclosed, and form fields named like what every element has. */
const SHOP = `<!doctype html><title>Cake  shop</title><style>h1 { font-size: 32px }</style>
<!-- above --><h1 style="color:red">Fresh   cakes</h1>
<script>document.addEventListener('click', () => { document.title = 'clicked' }, true)</script>
<form><input name=children><input name=style><button disabled>Book</button></form>
<table><tr><td class=price>12 <b>euro</b><ul><li>each</ul></table>
<a id=two href="/two.html?a=1#b"><span>Two</span></a> <a id=down href="#down">Down</a>`;

const folder = mkdtempSync(join(tmpdir(), 'page-scripts-'));
let browser: Browser;
let origin: string;

beforeAll(async () => {
  writeFileSync(join(folder, 'two.html'), '<h1>Two</h1>');
  browser = await chromium.launch({ executablePath: await ensureBrowser(), args: ['--no-sandbox'] });
  origin = await previewOriginFor(folder);
});
// Some tests put a page of their own in index.html. This runs before their bodies, so theirs wins
// for that test and the shop is back for the next one.
beforeEach(() => writeFileSync(join(folder, 'index.html'), SHOP));
afterAll(async () => {
  await browser.close();
  stopAllPreviewRoots();
  rmSync(folder, { recursive: true, force: true });
});

type Type = FromFrame['type'];
/**
 * The condition makes Omit apply to each message type by itself. Omit on the whole union would
 * keep only the keys they share, and lose such as mode or nodeId.
 */
type Unaddressed<M> = M extends unknown ? Omit<M, 'nonce'> : never;

/** The page in a sandboxed frame, as the app shows it. */
async function open(script: 'bm-inspect' | 'bm-flow') {
  const page = await browser.newPage();
  // The listener stands before the iframe, so that the message a script posts on starting isn't
  // missed. The undeclared heard becomes a global, which is how hear finds it. Without
  // allow-same-origin the frame has an opaque origin, as the scripts have to cope with.
  await page.setContent(`<script>heard = []; onmessage = ({ data }) => heard.push(data)</script>
    <iframe sandbox="allow-scripts" width=800 height=600 src="${origin}/?${script}=n1"></iframe>`);
  // The first frame is the outer page itself.
  const frame = page.frames()[1]!;
  const hear = async <T extends Type>(type: T) => {
    // Polls until a message of that type is there and takes only that one out. Others stay queued,
    // so a test may hear types in another order than they were sent, and hearing one type twice
    // gives two messages.
    const next = await page.waitForFunction((wanted) => {
      const { heard } = globalThis as unknown as { heard: { type: string }[] };
      const place = heard.findIndex((message) => message.type === wanted);
      return place >= 0 && heard.splice(place, 1)[0];
    }, type);
    return (await next.jsonValue()) as unknown as Extract<FromFrame, { type: T }>;
  };
  // Posted from the outer page, so that the frame sees its parent as the source. Both that and the
  // nonce must fit, or the scripts ignore the message; another nonce can be given to show this.
  const tell = (message: Unaddressed<ToFrame>, nonce = 'n1') =>
    page.evaluate((sent) => frames[0]!.postMessage(sent, '*'), { ...message, nonce });
  return { page, frame, hear, tell };
}

test('elements have the place that they have in the file, and are told when they are clicked', async () => {
  const { page, frame, hear, tell } = await open('bm-inspect');
  // The file has two blanks in the title; document.title gives them as one.
  expect(await hear('bm-inspect:ready')).toMatchObject({ title: 'Cake shop', truncated: false });

  const inFile: string[] = [];
  // Builds ids as the inspector does: places among elements only, joined by dots, with the empty
  // id for html. Text and comments don't count, so the h1 is 1.0 although a comment precedes it.
  const walk = ({ tagName, childNodes }: DefaultTreeAdapterTypes.Element, id: string) => {
    inFile.push(`${id} ${tagName}`);
    const elements = childNodes.filter((child) => 'tagName' in child);
    for (const [place, child] of elements.entries()) walk(child, id ? `${id}.${place}` : String(place));
  };
  walk(parse(SHOP).childNodes.find((child) => 'tagName' in child)!, '');
  // What the inspector adds carries the attribute and is left out here, as it is when places are
  // counted. Otherwise the ids would differ from those in the file.
  const inPage = await frame.evaluate(() => {
    const { idOf } = Reflect.get(window, '__bmInspector') as { idOf: (element: Element) => string };
    const own = [...document.querySelectorAll('*:not([data-bm-inspector])')];
    return own.map((element) => `${idOf(element)} ${element.localName}`);
  });
  expect(inPage).toEqual(inFile);

  await tell({ type: 'bm-inspect:mode', mode: 'inspect' });
  await frame.click('#two span');
  expect((await hear('bm-inspect:select')).node).toMatchObject({
    tag: 'span',
    text: 'Two',
    editableText: true,
  });
  // The link's id is unique in the page, so the way down starts there instead of at body.
  expect(await hear('bm-canvas:select')).toMatchObject({ selector: '#two > span', tag: 'span', text: 'Two' });
  await frame.click('b');
  expect(await hear('bm-canvas:select')).toMatchObject({
    selector: 'body > table > tbody > tr > td.price > b',
  });
  // The row has no text of its own and so no label. The cell's joins its own "12 " with the inline
  // "euro", and leaves out "each", which stands in a list.
  expect((await hear('bm-inspect:select')).node.path.slice(-3).map(({ label }) => label)).toEqual([
    '',
    '12 euro',
    'euro',
  ]);
  // A disabled button gets no click, so the inspector selects it on pointerup. Force is needed
  // because Playwright would otherwise wait for it to be enabled. The form on the way has a field
  // named children, which must not be taken for its child elements.
  await frame.click('button', { force: true });
  expect((await hear('bm-inspect:select')).node.path.map(({ tag }) => tag)).toEqual([
    'html',
    'body',
    'form',
    'button',
  ]);
  // The page's own click listener would have set the title, and the link would have led away. The
  // inspector listens on window, ahead of document, and stops the event there.
  expect([frame.url(), await frame.title()]).toEqual([`${origin}/?bm-inspect=n1`, 'Cake shop']);
  await tell({ type: 'bm-inspect:mode', mode: 'pan' });
  // It uses what lies beside it, and doesn't get to read it.
  expect(await frame.evaluate(() => fetch('/two.html').then(String, ({ name }) => name))).toBe('TypeError');
  // Outside inspect mode the click reaches the page again, and its listener runs.
  await frame.click('#down');
  expect(await frame.title()).toBe('clicked');
  await page.close();
});

test('changes are kept until they are saved or taken back, and one that was undone is none', async () => {
  const { page, frame, hear, tell } = await open('bm-inspect');
  const { tree } = await hear('bm-inspect:ready');
  // The tree leaves out head, so body is its first child. Ids still count what is left out: the h1
  // is 1.0, not 0.0.
  const nodeId = tree.children[0]!.children[0]!.id;
  const edits = async () => {
    await tell({ type: 'bm-inspect:collect' });
    return (await hear('bm-inspect:edits')).edits;
  };
  // Waits until the change is applied. A text left undefined leaves the element's text alone.
  const patch = async (styles: Record<string, string>, text?: string) => {
    await tell({ type: 'bm-inspect:patch', nodeId, styles, text });
    await hear('bm-inspect:patched');
  };

  // 32px is what the style sheet gives an h1, so the second patch removes the inline value instead
  // of writing it. The inline styles then equal those at the start, and no edit is left.
  await patch({ 'font-size': '48px' });
  await patch({ 'font-size': '32px' });
  expect(await edits()).toEqual([]);

  await tell({ type: 'bm-inspect:patch', nodeId, text: 'Another frame’s' }, 'n2');
  await patch({ 'font-size': '48px' }, '<i>Old</i>');
  // The original text is told with its blanks collapsed, and the new one is set as text, so its
  // tags are mere characters.
  const edit = { nodeId, tag: 'h1', originalText: 'Fresh cakes', text: '<i>Old</i>' };
  expect(await edits()).toEqual([{ ...edit, style: 'color: red; font-size: 48px;' }]);
  // Only the elements named are forgotten, so an empty list leaves the edit pending.
  await tell({ type: 'bm-inspect:saved', nodeIds: [] });
  expect(await edits()).toHaveLength(1);
  await tell({ type: 'bm-inspect:reset' });
  await hear('bm-inspect:reset-done');
  expect(await edits()).toEqual([]);
  // Compared to the letter: the style attribute has its first spelling again, not the browser's
  // "color: red;", and the three blanks are back.
  expect(await frame.locator('h1').evaluate((element) => element.outerHTML)).toBe(
    '<h1 style="color:red">Fresh   cakes</h1>',
  );

  await patch({}, 'New cakes');
  // Saving drops the remembered state but not the change: the page keeps the new text, which is no
  // longer an edit.
  await tell({ type: 'bm-inspect:saved', nodeIds: [nodeId] });
  expect(await edits()).toEqual([]);
  await page.close();
});

test('a word that is written anew stays apart from its neighbours', async () => {
  const words = '<p>A <b>\n  small </b>cake for <i>10&nbsp;euro</i></p>';
  writeFileSync(join(folder, 'index.html'), words);
  const { page, frame, hear, tell } = await open('bm-inspect');
  await hear('bm-inspect:ready');
  const write = async (nodeId: string, text: string) => {
    await tell({ type: 'bm-inspect:patch', nodeId, text });
    const { before, node } = await hear('bm-inspect:patched');
    return [before.text, node.text];
  };
  // The blanks and line break within the bold element aren't told, but are put around the new word
  // again. Without them the sentence would read "largecake". The no-break space below isn't such a
  // blank and is told as it is.
  expect(await write('1.0.0', 'large')).toEqual(['small', 'large']);
  expect(await write('1.0.1', '12\u00a0euro')).toEqual(['10\u00a0euro', '12\u00a0euro']);
  expect(await frame.locator('p').innerText()).toBe('A large cake for 12\u00a0euro');
  // Writing the word as it was first read restores the exact first text, blanks included, so only
  // the other element still counts as changed.
  await write('1.0.0', 'small');
  await tell({ type: 'bm-inspect:collect' });
  expect((await hear('bm-inspect:edits')).edits).toMatchObject([{ nodeId: '1.0.1' }]);
  await page.close();
});

test('the frame around a picture takes the size of another one that is put there', async () => {
  const drawn = (height: number) =>
    `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='100' height='${height}'/>`;
  writeFileSync(join(folder, 'index.html'), `<!doctype html><img src="${drawn(80)}">`);
  const { frame, hear, tell } = await open('bm-inspect');
  await hear('bm-inspect:ready');
  await tell({ type: 'bm-inspect:pick', nodeId: '1.0' });
  await hear('bm-inspect:select');
  // Waits instead of checking once, because a picture has its size only when it has loaded, and
  // the outline is drawn anew then.
  const outlined = (height: string) =>
    frame.waitForFunction(
      (wanted) =>
        [...document.querySelectorAll<HTMLElement>('[data-bm-inspector]')].some(
          ({ style }) => style.display === 'block' && style.height === wanted,
        ),
      height,
    );
  await outlined('80px');
  await tell({ type: 'bm-inspect:patch', nodeId: '1.0', attrs: { src: drawn(30) } });
  await outlined('30px');
});

test('a page in use tells of links beside it, and follows them itself when nobody else does', async () => {
  const { page, frame, hear, tell } = await open('bm-flow');
  expect(await hear('bm-flow:ready')).toMatchObject({ path: '/' });
  // A link within the page is left to the browser and not posted.
  await frame.click('#down');
  expect(frame.url()).toContain('#down');
  await frame.click('#two span');
  expect(await hear('bm-flow:navigate')).toMatchObject({ path: '/two.html', search: '?a=1', hash: '#b' });
  // Ignored, as it doesn't start with a slash. The next one does, and is appended to the page's
  // origin.
  await tell({ type: 'bm-flow:unhandled', href: 'javascript:document.title="run"' });
  await tell({ type: 'bm-flow:unhandled', href: '/two.html?a=1#b' });
  await frame.waitForURL(`${origin}/two.html?a=1#b`);
  await page.close();
});

test('an element of a React app is told with its component and its line, unless names were cut short', async () => {
  const contents = `import { createRoot } from 'react-dom/client';
    const Frame = ({ children }) => <main>{children}</main>;
    const Offer = () => <Frame><h1>Lemon drizzle</h1></Frame>;
    createRoot(document.body.appendChild(document.createElement('div'))).render(<Offer />);`;
  // The mode decides which build of React is bundled and whether elements carry their positions.
  // The inline source map leads from app.js back to shop.jsx.
  const drawnBy = async (mode: string) => {
    const { outputFiles } = await build({
      stdin: { contents, loader: 'jsx', resolveDir: import.meta.dirname, sourcefile: 'shop.jsx' },
      bundle: true,
      write: false,
      jsx: 'automatic',
      jsxDev: mode === 'development',
      sourcemap: 'inline',
      define: { 'process.env.NODE_ENV': JSON.stringify(mode) },
    });
    writeFileSync(join(folder, 'app.js'), outputFiles![0]!.text);
    writeFileSync(join(folder, 'index.html'), '<body><script type="module" src="app.js"></script></body>');
    const { page, frame, hear, tell } = await open('bm-inspect');
    await hear('bm-inspect:ready');
    await tell({ type: 'bm-inspect:mode', mode: 'inspect' });
    await frame.click('h1');
    const { component, built } = await hear('bm-canvas:select');
    await page.close();
    return { component, built };
  };
  const { component, built } = await drawnBy('development');
  expect(component).toBe('Offer');
  // Whoever points at something doesn't wait long for its line, so a busy computer may need another try.
  await expect.poll(() => findSource(origin, built!)).toMatch(/shop\.jsx:3:32$/);
  // React's production build keeps no owner on its fibers, so the inspector gives up with nulls
  // instead of telling a shortened name.
  expect(await drawnBy('production')).toEqual({ component: null, built: null });
});

test('what Next drew on its server is asked for there, and a page can send nobody elsewhere', async () => {
  const asked: unknown[] = [];
  // Stands in for Next's development server: records what it is asked and always answers with the
  // same place.
  const next = createServer(async (request, response) => {
    asked.push([request.url, ...(JSON.parse(await text(request)) as { frames: unknown[] }).frames]);
    const originalStackFrame = { file: 'app/page.jsx', line1: 5, column1: 7, ignored: false };
    response.end(JSON.stringify([{ status: 'fulfilled', value: { originalStackFrame } }]));
  }).listen(0, '127.0.0.1');
  await once(next, 'listening');
  const { port } = next.address() as AddressInfo;
  const file = 'about://React/Server/webpack-internal:///(rsc)/./app/page.jsx?3';
  // The last two numbers are line and column. What precedes them is the file, sent whole although
  // it has colons and a query itself.
  expect(await findSource(`http://localhost:${port}/cakes`, `${file}:33:270`)).toBe('app/page.jsx:5:7');
  const frame = expect.objectContaining({ file, line1: 33, column1: 270 });
  expect(asked).toEqual([['/__nextjs_original-stack-frames', frame]]);
  expect(await findSource('http://shop.example/', `${file}:33:270`)).toBeNull();
  next.close();
});

test('a script comes only with a page, and only for a nonce that is one', async () => {
  writeFileSync(join(folder, 'a.css'), 'h1 {}');
  const length = async (path: string) => {
    const answer = await readHttp(`${origin}/${path}`, { timeoutMs: 5_000 });
    return answer.answered && answer.body.length;
  };
  // A quoted value and an empty one are no nonces, so the page goes out unchanged.
  expect(await length('?bm-inspect=%22n%22&bm-flow=')).toBe(SHOP.length);
  expect(await length('a.css?bm-inspect=n1')).toBe(5);
  // With both asked for, the answer is as long as with the inspector alone.
  expect(await length('?bm-flow=n2&bm-inspect=n1')).toBe(await length('?bm-inspect=n1'));
  // "$&" would be replaced if the page were used as a replacement pattern, and the closing tag is
  // in capitals. The nonce holds an end tag, which must not end the script early.
  const hostile = injectInspector('<p>$&</BODY></html>', '"</script>');
  expect(hostile).toMatch(/^<p>\$&<script [\s\S]+<\/script><\/BODY><\/html>$/);
  expect(hostile.match(/<\/script>/g)).toHaveLength(1);
});
