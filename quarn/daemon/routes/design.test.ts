import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { PNG } from 'pngjs';
import { beforeAll, expect, test, vi } from 'vitest';
import type { BoardRead } from '@/common/design/design-records';
import type { OpenPageWindow } from '@/quarn/daemon/server/types';
import { readHttp } from '@/system/http-read';
import { startComputer } from '@/test/computer';

/**
 * The first three bytes of the hash become the red, green and blue of a single pixel. The same
 * text gives the same picture, and a changed text almost surely another one, which is what the
 * publish test counts on.
 */
const picture = (content: string) => {
  const png = new PNG({ width: 1, height: 1 });
  createHash('sha256').update(content).digest().copy(png.data, 0, 0, 3);
  return PNG.sync.write(png);
};

/** How large the window was in which each text was shown last. */
const seen: Record<string, string> = {};

/** A window that shows each page as a picture of its text. */
const openPageWindow: OpenPageWindow = ({ width, height }) => {
  // Shared by load and capture: a capture shows what the last load left here, so load has to come
  // first. A page that couldn't be fetched is pictured by its error text.
  let shown = '';
  return {
    async load(url) {
      const page = await readHttp(url, { timeoutMs: 10_000 });
      shown = page.answered ? page.body : page.error;
      // The key is the text and not the address, so a page shown again with the same text
      // overwrites its earlier size.
      seen[shown] = `${width} × ${height}`;
    },
    loadFile: async () => {},
    title: () => '',
    capture: async () => picture(shown),
    close() {},
  };
};

const { home, account, daemon } = await startComputer({ desktop: { openPageWindow } });
const { project: projectId } = account;
const project = join(home, 'brimlet/org/shop');
const app = join(project, 'cakes');
let appId: string;

/**
 * Paths are relative to the project's folder. Missing parent folders are made, and a file that is
 * already there is overwritten.
 */
function put(path: string, content: string | Buffer = '<p>x</p>') {
  const file = join(project, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}
const text = (path: string) => readFileSync(join(project, path), 'utf8');

const board = async (): Promise<BoardRead> =>
  (await daemon.get(`/v1/design-pages?projectId=${projectId}`)).body.data;
const post = (door: string, body: object) => daemon.post(`/v1/design-pages/${door}`, { projectId, ...body });

// The two marker files carry the ids of the project and the app, and the last call records the
// app's folder for this computer. The app has to be created first, because its id goes into both.
beforeAll(async () => {
  vi.spyOn(console, 'log').mockReturnValue();
  appId = (await account.computer('POST /quarn/apps', { projectId, type: 'web', name: 'Cakes' })).id;
  put('.brimlet-project', JSON.stringify({ projectId }));
  put('cakes/.brimlet-app', JSON.stringify({ appId, projectId }));
  await account.computer('PUT /quarn/app-folders', { projectId, webAppId: appId, localPath: app });
});

test('a board: pages are made, marked and changed, and nothing else is touched', async () => {
  expect((await daemon.get('/v1/design-files')).body.error.message).toBe('Which project?');
  const { created } = (await post('blank', { title: 'Cart' })).body.data;
  expect(created.file).toBe('cakes/design/pages/cart.html');
  // The doctype and the Windows line endings are there to be compared after the edit, which may
  // change nothing but the heading's text.
  put('cakes/design/pay.html', '<!doctype html>\r\n<h1>Pay</h1>\r\n');
  const [cart, pay] = (await board()).pages.map(({ id }) => id);

  const marks = { links: [{ from: cart, to: pay }], notes: [{ text: 'Why?' }], ink: [] };
  await daemon.put('/v1/design-pages/canvas', { projectId, ...marks });
  // A canvas without any marks is refused, and the read that follows shows that the earlier marks
  // are still in place.
  expect((await daemon.put('/v1/design-pages/canvas', { projectId })).status).toBe(400);
  expect((await board()).annotations).toMatchObject({ links: [{ id: 'link-1' }], notes: [{ text: 'Why?' }] });

  // What is drawn later stands right below them, so that notes stay on their pages.
  const placed = (await board()).pages;
  put('cakes/design/aisle.html');
  // The lowest edge of all pages, not the edge of the last one. If it lay at 900, the new page
  // would be expected at 900 + 160 = 1060.
  const below = Math.max(...placed.map(({ y, height }) => y + height));
  expect((await board()).pages).toMatchObject([
    ...placed.map(({ id, y }) => ({ id, y })),
    { title: 'Aisle', y: below + 160 },
  ]);
  rmSync(join(app, 'design/aisle.html'));

  // In Latin-1 the é is the single byte E9, which isn't valid UTF-8 at this place. The edit of
  // this page is expected among the refused.
  put('old.html', Buffer.from('<p>caf\xe9</p>', 'latin1'));
  writeFileSync(join(home, 'secret.html'), '<p>x</p>');
  // The name lies inside the project, but the link leads out of it, so checking the path's text
  // alone wouldn't be enough.
  symlinkSync(join(home, 'secret.html'), join(project, 'linked.html'));
  const edit = { nodeId: '1.0', tag: 'P', originalText: null, text: 'New' };
  // Of the five entries for the first page only the first is well formed. The others have a bad
  // node id, a number as text, a tag with a space, or are null; they count neither as applied nor
  // as refused, hence 1 and 0 below. Each other file has one valid edit but is itself not open to
  // editing, hence 0 and 1.
  const changes = {
    'cakes/design/pay.html': [
      { ...edit, tag: 'h1', originalText: 'Pay' },
      { ...edit, nodeId: 'x' },
      { ...edit, text: 5 },
      { ...edit, tag: 'a b' },
      null,
    ],
    'old.html': [edit],
    'linked.html': [edit],
    '../../../secret.html': [edit],
    'cakes/.brimlet-app': [edit],
  };
  const files = Object.entries(changes).map(([file, edits]) => ({ file, edits }));
  const { reports } = (await post('edit', { files })).body.data;
  expect(
    reports.map((report: Record<string, unknown[]>) => [report.file, report.applied, report.refused!.length]),
  ).toEqual([
    ['cakes/design/pay.html', 1, 0],
    ...Object.keys(changes)
      .slice(1)
      .map((file) => [file, 0, 1]),
  ]);
  expect(text('cakes/design/pay.html')).toBe('<!doctype html>\r\n<h1>New</h1>\r\n');
  // The file outside was named twice, through the link and through the climbing path, and has to
  // be unchanged after both.
  expect(readFileSync(join(home, 'secret.html'), 'utf8')).toBe('<p>x</p>');
});

test('a picture is put beside its page, up to 12 MB', async () => {
  const add = async (name: string, bytes: number, file = 'cakes/design/pay.html') =>
    (await post('asset', { file, name, dataBase64: `data:x,${Buffer.alloc(bytes, 1).toString('base64')}` }))
      .body;
  // The Windows folder is cut from the name, capitals become small and the space becomes a hyphen.
  // The next name comes to the same result, so it gets a 2 instead of replacing the first picture.
  expect((await add('C:\\My Hero.PNG', 6 * 1024 * 1024)).data.file).toBe('cakes/design/assets/my-hero.png');
  expect((await add('my hero.png', 1)).data).toMatchObject({ href: 'assets/my-hero-2.png', bytes: 1 });
  // One byte more than 12 × 1024 × 1024 = 12,582,912. The limit concerns the picture itself, not
  // its base64 text, which is about a third longer.
  expect((await add('a.png', 12 * 1024 * 1024 + 1)).error.message).toContain('12MB is the limit');
  expect((await add('run.sh', 1)).error.message).toBe('A design can hold a picture, not a .sh.');
  // The picture is harmless here; it is the page it should stand beside that lies outside the
  // project.
  expect((await add('a.png', 1, '../../../secret.html')).error.code).toBe('bad_request');
});

test('pages are photographed, but no file from elsewhere, and nobody’s own picture is lost', async () => {
  put('cakes/design/a #1/own.html');
  // This file wasn't made by a capture, so photographing own.html must report an error rather than
  // replace it.
  put('cakes/design/a #1/own.png', 'drawn by hand');
  // The width of 9 is raised to the minimum of 200, and the height that isn't sent becomes 900.
  // Both show up in each expected shot.
  const shoot = (...files: unknown[]) => daemon.post('/v1/design-shot', { projectId, files, width: 9 });
  const inside = ['cakes/design/pay.html', 'cakes/design/a #1/own.html', 'cakes/gone.html'];
  // The missing page counts as a shot with an error, because its path is inside the project. The
  // last two names are refused, and the 7 appears in neither list because it isn't text.
  const { shots, refused } = (await shoot(...inside, '../../../secret.html', 'linked.html', 7)).body.data;
  expect(shots).toEqual([
    { file: inside[0], out: 'cakes/design/pay.png', width: 200, height: 900 },
    { file: inside[1], error: expect.stringContaining('own.png stands beside'), width: 200, height: 900 },
    { file: inside[2], error: 'No such file.', width: 200, height: 900 },
  ]);
  expect(refused).toEqual(['../../../secret.html', 'linked.html']);
  const first = readFileSync(join(app, 'design/pay.png'));
  // The decoded pixels are compared, not the bytes of the files, so only the image has to agree.
  expect(PNG.sync.read(first).data).toEqual(PNG.sync.read(picture(text('cakes/design/pay.html'))).data);
  expect((await board()).pages.map(({ file }) => file)).not.toContain('cakes/design/pay.png');
  // Its own picture is taken anew.
  expect((await shoot(inside[0])).body.data.shots[0].out).toBe('cakes/design/pay.png');
  expect((await shoot('notes.txt')).status).toBe(400);
});

test('a board is shared as pictures; only what changed is sent again', async () => {
  // Clears away what earlier tests left behind, so that the board holds only pages meant to be
  // published.
  for (const path of ['linked.html', 'old.html', 'cakes/design/a #1'])
    rmSync(join(project, path), { recursive: true });
  // Both pages have the same file name but different text, so their pictures must not be taken for
  // one another.
  for (const path of ['one/same.html', 'two/same.html']) put(path, path);
  // One size is smaller and one larger than usual. The height of 120 is kept as it is, while
  // 12,000 is expected to be cut to 8000.
  const sizes: Record<string, object> = {
    'one/same.html': { width: 728, height: 120 },
    'two/same.html': { width: 1440, height: 12_000 },
  };
  // A page without an entry in sizes spreads undefined, which adds nothing, so it keeps its own
  // size.
  const placed = (await board()).pages.map((page) => ({ ...page, ...sizes[page.file] }));
  await daemon.put('/v1/design-pages', { projectId, pages: placed });
  // Publishing takes pictures too, but unlike a photograph it must leave no file in the project.
  // The names are compared before and after.
  const before = readdirSync(project, { recursive: true }).sort();
  const publish = async () => (await post('publish', {})).body.data;
  const boards = (await board()).pages.length;
  expect(await publish()).toMatchObject({ boards, links: 1, notes: 1, marks: 0, skipped: [], reused: 0 });
  expect(readdirSync(project, { recursive: true }).sort()).toEqual(before);
  put('two/same.html', 'changed');
  // Only one page has changed since the last time, so one upload is expected although the number
  // of boards is the same.
  expect(await publish()).toMatchObject({ boards, uploaded: 1 });
  // Each as it stands on the board, within what can be drawn.
  expect(seen).toMatchObject({
    'one/same.html': '728 × 120',
    changed: '1440 × 8000',
    [text('cakes/design/pay.html')]: '1440 × 900',
  });

  const published = `/v1/design-pages/publish?projectId=${projectId}`;
  const { pages } = (await daemon.get(published)).body.data;
  const shots = pages.map(({ shot }: { shot: string }) => shot);
  // A set drops duplicates, so this holds only if each page has a shot of its own.
  expect(new Set(shots).size).toBe(boards);
  expect((await daemon.remove(published)).body.data).toEqual({ removed: true });
  expect((await daemon.get(published)).body.data.publishedAt).toBeNull();
});

test('the options of an app are read from its code, and the choice is written there', async () => {
  const path = `/v1/apps/${appId}/design-options`;
  const read = async () => (await daemon.get(path)).body.data;
  expect(await read()).toMatchObject({ declared: false, options: [], notes: [], folder: app });
  expect((await daemon.post(`${path}/capture`)).status).toBe(400);

  // The first option shows the defaults: its id serves as name, the route gains a slash, double
  // spaces shrink and the "./" goes. Routes that lead to another address are dropped, as are null
  // and the second "warm". The last option stays, but loses a source that points out of the app's
  // folder.
  const options = [
    { id: 'warm', route: 'warm', description: 'Bigger  type.', file: './hero.fig' },
    ...['https://x.test', '//x.test', 'javascript:x'].map((route, i) => ({ id: `bad${i}`, route })),
    null,
    { id: 'warm', route: '/again' },
    { id: 'cold', name: 'Cold', route: '/', source: '../../etc' },
  ];
  put('cakes/design/options.json', JSON.stringify({ brief: 'Calm', options, chosen: 'gone' }));
  expect(await read()).toMatchObject({
    options: [
      { id: 'warm', name: 'warm', route: '/warm', note: 'Bigger type.', source: 'hero.fig' },
      { id: 'cold', name: 'Cold', route: '/', note: null, source: null },
    ],
    chosen: null,
    notes: [expect.stringContaining('"gone" was chosen, but no option has that name')],
  });
  expect((await daemon.post(`${path}/capture`)).status).toBe(409);
  // An option that was dropped while reading can't be chosen either.
  expect((await daemon.page.put(`${path}/choice`, { id: 'bad0' })).status).toBe(400);
  expect((await daemon.page.put(`${path}/choice`, { id: 'cold' })).body.data).toMatchObject({
    chosen: 'cold',
    notes: [],
  });
  // Writing the choice must keep the other fields of the file, here the brief.
  expect(JSON.parse(text('cakes/design/options.json'))).toMatchObject({ brief: 'Calm', chosen: 'cold' });
  put('cakes/design/options.json', '{ broken');
  expect((await read()).notes).toEqual([expect.stringContaining('is not valid JSON')]);
});

test('the brand reaches the folder of each app, once, and nothing beyond it', async () => {
  const sync = async () => (await daemon.post(`/v1/projects/${projectId}/design/sync`)).body.data;
  // Nothing has been saved for this project yet. This has to run before the settings are sent
  // below.
  expect(await sync()).toEqual({ projectId, folders: [], skipped: 'no-settings' });
  // The quotes in the name check that it is escaped in the head of DESIGN.md.
  const settings = {
    business_name: 'Cakes "r" us',
    brand_colors: { primary: '#1E7F4C' },
    brand_voice: 'direct',
  };
  await account.computer(`PUT /quarn/projects/${projectId}/business-settings`, settings);
  put('cakes/design/house-rules.md', '\nButtons are round.\n');
  const files = ['design/tokens.json', 'design/tokens.css', 'design/DESIGN.md'];
  expect((await sync()).folders).toEqual([{ folder: app, written: files, unchanged: [], refused: [] }]);
  const rules = text('cakes/design/DESIGN.md');
  expect(rules).toMatch(/^---\nname: "Cakes \\"r\\" us"\ncolors:\n {2}primary: "#1E7F4C"\ntypography:\n/);
  expect(rules).toContain('| `primary` | `#1E7F4C` | `var(--bm-color-primary)` |');
  expect(rules).toMatch(/## House rules\n\n.*verbatim\.\n\nButtons are round\.\n$/);

  const { mtimeMs } = statSync(join(app, 'design/tokens.css'));
  // A second run with the same brand lists the files as unchanged. The modification time proves
  // that they weren't simply written again with the same content.
  expect((await sync()).folders).toEqual([{ folder: app, written: [], unchanged: files, refused: [] }]);
  expect(statSync(join(app, 'design/tokens.css')).mtimeMs).toBe(mtimeMs);

  // A folder that only looks like the app's own.
  rmSync(join(app, 'design'), { recursive: true });
  mkdirSync(join(home, 'elsewhere'));
  // The app's design folder now leads out of the app. All three files must be refused, and the
  // folder it leads to must stay empty.
  symlinkSync(join(home, 'elsewhere'), join(app, 'design'));
  expect((await sync()).folders).toEqual([{ folder: app, written: [], unchanged: [], refused: files }]);
  expect([readdirSync(join(home, 'elsewhere')), existsSync(join(app, 'design/tokens.css'))]).toEqual([
    [],
    false,
  ]);
});

test('only a design file that is there is looked at for its colours', async () => {
  put('brand.fig', 'no design');
  const read = (filePath: string) => daemon.post(`/v1/projects/${projectId}/design/import`, { filePath });
  // In order: a relative path, a file of another kind, a design file that isn't there, and one
  // that is there but can't be read. The capitals in .FIG are accepted, since that answer is 404
  // and not 400. The unreadable file is no error: it gives no colours and a detail that says why.
  const answers = [
    await read('brand.fig'),
    await read(join(project, 'old.png')),
    await read(join(project, 'gone.FIG')),
    await read(join(project, 'brand.fig')),
  ];
  expect(answers.map(({ status }) => status)).toEqual([400, 400, 404, 200]);
  expect(answers[3]!.body.data).toMatchObject({
    colors: [],
    detail: expect.stringContaining('could not read'),
  });
});
