/*
 * Drives the design board through a real temporary project: files are put on disk, then read,
 * arranged, created, renamed and deleted. Places live in pages.json manifests, so the tests mostly
 * write, read again and compare, and look on the disk where the returned pages wouldn't show the
 * difference.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DesignPage } from '@/common/design/design-records';
import { createBlankPage, deletePage, readPages, renamePage, writePages } from './design-pages';
import { scanDesignFiles } from './design-walk';
import { shotPathFor, signShot } from './shot-signature';

let home: string;
let project: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'design-'));
  // The project is a folder inside home, so that a test can put files outside the project and
  // still have them removed.
  project = join(home, 'shop');
  mkdirSync(project);
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

/**
 * The modification time, in seconds, is fixed, so that order by age doesn't depend on when the
 * files are written.
 */
function put(path: string, text = path, modified = 1000) {
  const file = join(project, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  utimesSync(file, modified, modified);
}
const app = (name: string) => put(`${name}/.brimlet-app`, JSON.stringify({ appId: name }));
const manifest = (path: string, ...pages: object[]) =>
  put(`${path}design/pages.json`, JSON.stringify({ pages }));
const readJson = (path: string) => JSON.parse(readFileSync(join(project, path), 'utf8'));
const files = (pages: readonly DesignPage[]) => pages.map(({ file }) => file);

test('finds what is a design, near the top, numbered sets in their order', () => {
  for (const path of ['d/10-c.png', 'd/2-b.png', 'd/z.html', 'new/a.svg']) put(path);
  put('new/a.svg', '', 2000);
  const others = [
    'a/b/c/d/e/deep.png',
    'node_modules/a.png',
    '.x/a.png',
    'd/assets/a.png',
    'd/tokens.css',
    'd/.png',
  ];
  for (const path of others) put(path);
  symlinkSync(join(project, 'd/z.html'), join(project, 'd/linked.html'));
  const groups = scanDesignFiles(project);
  // The newer folder comes first. Inside d the page precedes the pictures, and 2 precedes 10
  // because numbers are compared as numbers.
  expect(groups.map((group) => [group.relative, ...group.files.map(({ name }) => name)])).toEqual([
    ['new', 'a.svg'],
    ['d', 'z.html', '2-b.png', '10-c.png'],
  ]);
  expect(scanDesignFiles(join(project, 'gone'))).toEqual([]);
});

test('stands pages in a column until somebody arranges them; later ones go below', () => {
  put('d/a.html');
  put('d/b.html');
  const first = readPages(project);
  expect([first.source, files(first.pages)]).toEqual(['folder', ['d/a.html', 'd/b.html']]);
  put('d/a.html', 'again', 3000);
  expect(readPages(project).pages.map(({ y }) => y)).toEqual(first.pages.map(({ y }) => y));

  const [a, b] = first.pages as [DesignPage, DesignPage];
  // A page is 900 high and the gap is 160, so a stands at 0 and b at 1060.
  expect(b.y).toBeGreaterThan(a.y + a.height);
  writePages(project, [
    { ...b, x: 1.4 },
    { ...a, y: 5000 },
  ]);
  // The whole entry: x is rounded from 1.4, while path, home and modification time are not stored,
  // as each read works them out anew.
  expect(readJson('design/pages.json').pages[0]).toEqual({
    id: 'd/b.html',
    title: 'B',
    file: 'd/b.html',
    kind: 'page',
    x: 1,
    y: b.y,
    width: b.width,
    height: b.height,
  });
  put('d/aa.html');
  const { source, pages } = readPages(project);
  expect([source, files(pages)]).toEqual(['manifest', ['d/b.html', 'd/a.html', 'd/aa.html']]);
  // By name it belongs between the two. The lowest edge is 5000 + 900, so with the gap it starts
  // at 6060.
  expect(pages[2]!.y).toBeGreaterThan(5000 + a.height);
});

test('keeps each app’s pages with the app, so that they arrive with it elsewhere', () => {
  for (const name of ['one', 'two']) {
    app(name);
    put(`${name}/design/home.html`);
  }
  put('loose.html');
  const { written } = writePages(project, readPages(project).pages);
  // One manifest for each app, then the project's own, which takes loose.html and doesn't sync.
  expect(written.map(({ count, syncs }) => [count, syncs])).toEqual([
    [1, true],
    [1, true],
    [1, false],
  ]);
  // Stored relative to the app's folder, so the entry still fits when that folder moves; readPages
  // makes it relative to the project again.
  expect(readJson('two/design/pages.json').pages[0].file).toBe('design/home.html');
  const page = readPages(project).pages.find(({ home }) => home === 'two');
  expect(page).toMatchObject({ file: 'two/design/home.html', syncs: true });
});

test('believes no manifest: what leads out of the project is no page, what is odd gets bounds', () => {
  put('../secret.html');
  symlinkSync(home, join(project, 'way-out'));
  put('d/a.html');
  // In order: a path above the project, an absolute one, one that only following the link shows to
  // be outside, the project folder itself, and a blank.
  const entries = ['../secret.html', '/etc/passwd', 'way-out/secret.html', '.', ' '].map((file) => ({
    file,
  }));
  manifest(
    '',
    ...entries,
    { file: 'd/a.html', id: 'x', width: 1e9, height: -1, x: 'left' },
    { file: 'gone.html', id: 'x' },
  );
  const { pages } = readPages(project);
  // A file that is gone keeps its entry, marked as missing, and the repeated id gets a number.
  expect(pages.map(({ file, id, missing }) => [file, id, missing])).toEqual([
    ['d/a.html', 'x', undefined],
    ['gone.html', 'x-2', true],
  ]);
  expect(pages[0]).toMatchObject({ width: 6000, height: 120, y: 0 });

  put('design/pages.json', '{ broken by hand');
  expect(readPages(project).source).toBe('folder');
  // Writing must not destroy what somebody typed by hand, so the old text is set aside under
  // another name.
  writePages(project, readPages(project).pages);
  const kept = readdirSync(join(project, 'design')).find((name) => name.includes('unreadable'));
  expect(readFileSync(join(project, 'design', kept!), 'utf8')).toBe('{ broken by hand');
});

test('adds, renames and deletes pages', () => {
  put('d/a.html');
  const { created, pages } = createBlankPage(project, ' Cart & <Pay> ');
  expect([created.file, created.title]).toEqual(['design/pages/cart-pay.html', 'Cart & <Pay>']);
  expect(pages.at(-1)).toEqual(created);
  expect(readFileSync(created.path, 'utf8')).toContain('<title>Cart &amp; &lt;Pay&gt;</title>');
  // Both titles give the slug cart-pay, so the second file gets a number instead of overwriting
  // the first.
  expect(createBlankPage(project, 'Cart, pay!').created.file).toBe('design/pages/cart-pay-2.html');

  const { renamed } = renamePage(project, created.id, '  Capture sheet  ');
  expect([renamed.title, renamed.file]).toEqual(['Capture sheet', created.file]);
  expect(readPages(project).pages).toContainEqual(renamed);

  writeFileSync(shotPathFor(created.path), signShot(Buffer.alloc(12)));
  deletePage(project, created.id);
  // Left are d/a.html and cart-pay-2.html. A picture left behind would be a third page, as it is
  // hidden only while its page exists.
  expect([existsSync(created.path), readPages(project).pages.length]).toEqual([false, 2]);
  expect(() => deletePage(project, created.id)).toThrow('That page is not on this canvas.');
  for (const { id } of readPages(project).pages) deletePage(project, id);
  expect([readPages(project).pages, existsSync(join(project, 'design/pages.json'))]).toEqual([[], false]);

  // A page is a design, whatever a manifest says.
  put('package.json');
  manifest('', { file: 'package.json', id: 'p' });
  // This takes the entry off the board but leaves the file, since only files of a design kind are
  // deleted.
  deletePage(project, 'p');
  expect(existsSync(join(project, 'package.json'))).toBe(true);
});
