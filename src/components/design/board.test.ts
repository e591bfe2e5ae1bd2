/*
 * Checks the pure logic of the design board by calling it directly with small literal records,
 * without rendering anything. Three builders supply boxes, pages and an inspected element, and
 * each test overrides just the fields it is about. The tests share no state that changes, so their
 * order does not matter. Some of them chain several functions, feeding the result of one into the
 * next, as with a change that is recorded, reversed and then looked up under new ids. User-facing
 * sentences are compared word for word, so a change of wording has to be made here too.
 */
import { expect, test } from 'vitest';
import { summariseAnnotations } from '@/common/design/annotations.pure';
import { linkGeometry } from '@/common/design/board-lines.pure';
import type { DesignPage, EditReport, PagesRead } from '@/common/design/design-records';
import type { InspectedNode, LayerNode } from '@/common/design/frame-messages';
import { promptWithBrand } from '@/src/components/common/image-generation.pure';
import { firstView, resized, toBoard, viewWith, visibleIn, zoomedAt } from './board-view.pure';
import { assign, suggested } from './brand-import.pure';
import { strokesAt, withMark, withMarksOf, withoutMarks } from './canvasAnnotations.pure';
import {
  addChange,
  addToHistory,
  changeBetween,
  findAgain,
  historyAt,
  NO_HISTORY,
  type UnsavedEdits,
} from './edit-history.pure';
import { pageForLink } from './flow-match.pure';
import { handedOverAgo } from './hand-over.pure';
import { readFrameNews } from './inspector.pure';
import { layerRows, withAncestors } from './layers.pure';
import { appsOfPages, saveStatus } from './save-status.pure';
import { describeSelection, meantValue, parseStyle, pictureOf, stylePatch } from './style-fields.pure';

/**
 * The size defaults to 100 by 100, so the expected numbers below often rest on a right or bottom
 * edge at 100.
 */
const box = (x: number, y: number, width = 100, height = 100) => ({ x, y, width, height });
/**
 * `more` is spread last and can therefore replace the place as well as the other fields. By
 * default a page belongs to no app: `home` is empty and `syncs` is false.
 */
const page = (file: string, more: Partial<DesignPage> = {}): DesignPage => ({
  id: file,
  title: file,
  file,
  home: '',
  syncs: false,
  path: `/p/${file}`,
  kind: 'page',
  ...box(0, 0),
  ...more,
});
/**
 * The double space in the class, the fourth class name and the fraction in the width are there for
 * the test of `describeSelection`, which expects all three to be tidied.
 */
const element: InspectedNode = {
  id: '1.0',
  tag: 'h1',
  text: 'Fresh cakes',
  editableText: true,
  rect: box(0, 0, 300.4, 40),
  attrs: { class: 'big  bold a b' },
  styles: { color: 'red' },
  inline: { color: 'red' },
  path: [
    { id: '1', tag: 'body', label: 'body' },
    { id: '1.0', tag: 'h1', label: 'Fresh cakes' },
  ],
};

// A link is matched by the end of its path: `/site/old/index.html` finds `old/index.html` although
// `site` is no folder here. A bare name works while one page has it. `/100%.html` is not a valid
// percent escape, on which plain decoding would throw, and must still find its page.
test.each([
  ['/shop/cart.html', 'shop/cart.html'],
  ['/cart.html', 'shop/cart.html'],
  ['/site/old/index.html', 'old/index.html'],
  ['/about%20us.html', 'shop/about us.html'],
  // Two pages have that name.
  ['/index.html', undefined],
  ['/100%.html', 'shop/100%.html'],
  ['/photo.png', undefined],
  ['/', undefined],
])('a link to %s leads to %s', (path, file) => {
  const files = ['cart.html', 'about us.html', 'index.html', '100%.html'].map((name) => `shop/${name}`);
  // `old/index.html` makes the bare name `index.html` ambiguous, and the picture shows that a file
  // which is no page is not led to.
  const pages = [...files.map((name) => page(name)), page('old/index.html')];
  expect(pageForLink(path, [...pages, page('photo.png', { kind: 'picture' })])?.file).toBe(file);
});

test('what a framed page sends is taken within limits, and only in its own shape', () => {
  // Builds `depth + 1` levels. Beside each nested child stand one with a numeric id and a null, to
  // see that malformed children do no harm.
  const nest = (depth: number): object => ({
    id: '1',
    tag: 'div',
    leaf: false,
    children: depth > 0 ? [nest(depth - 1), { id: 5, tag: 'p' }, null] : [],
  });
  // Would throw on a null layer or one without a `children` array, so it also proves that none of
  // these came through.
  const depthOf = (layer: LayerNode): number => 1 + Math.max(0, ...layer.children.map(depthOf));
  const ready = readFrameNews({ type: 'bm-inspect:ready', nonce: 'n', tree: nest(30), truncated: 'yes' });
  if (ready?.type !== 'ready') throw new Error('not ready');
  // 31 levels go in and 25 come out. The word 'yes' is not the boolean true, so `truncated` reads
  // as false.
  expect([depthOf(ready.tree!), ready.truncated]).toEqual([25, false]);

  // The path entry without tag and label is dropped, and a rect without usable numbers becomes all
  // zeros, while the selection itself is still accepted.
  const node = { ...element, text: 'x'.repeat(9000), rect: { x: 'a' }, path: [{ id: '1' }, element.path[0]] };
  const selected = readFrameNews({ type: 'bm-inspect:select', nonce: 'n', node });
  expect(selected).toMatchObject({
    type: 'select',
    node: { path: [element.path[0]], rect: box(0, 0, 0, 0) },
  });
  const edit = { nodeId: '1.0', tag: 'P', originalText: 'x' };
  // One good edit, one with a malformed node id and one that changes nothing. The oversized style
  // added below is the third to be left out, which gives `left: 3`.
  const edits = [{ ...edit, text: 'y' }, { ...edit, nodeId: '1.x', text: 'y' }, edit];
  const told = readFrameNews({
    type: 'bm-inspect:edits',
    nonce: 'n',
    edits: [...edits, { ...edit, style: 'x'.repeat(30_000) }],
  });
  expect(told).toMatchObject({ edits: [{ tag: 'p', text: 'y' }], left: 3 });
  // A message is refused as a whole when it is no object, has no nonce, names a node with an empty
  // id, or navigates to a full address instead of a path.
  for (const wrong of [
    null,
    { type: 'bm-inspect:ready' },
    { type: 'bm-inspect:select', nonce: 'n', node: { id: '' } },
    { type: 'bm-flow:navigate', nonce: 'n', path: 'https://x.test' },
  ])
    expect(readFrameNews(wrong)).toBeUndefined();
});

test('a change that is taken back is none, and others are found again in a page that was written meanwhile', () => {
  // `styles` stays red here and just `inline` loses its colour, so the colour in the expected
  // change can come from nowhere but the inline styles.
  const blue = { ...element, inline: { 'font-size': '9px' }, text: 'Old cakes', attrs: { title: 'x' } };
  const change = changeBetween('shop', element, blue)!;
  // What one side lacks is recorded as an empty string: the element had no inline font size and no
  // title before.
  expect(change.before).toEqual({
    styles: { color: 'red', 'font-size': '' },
    attrs: { class: element.attrs.class, title: '' },
    text: 'Fresh cakes',
  });
  const name = { tag: 'h1', label: 'Fresh cakes' };
  const changed = addChange({}, change, name);
  expect(changed.shop!['1.0']!.after.text).toBe('Old cakes');
  // The reverse change cancels the first one, and the entry of the page goes with it, so no empty
  // `shop` record remains to look like unsaved work.
  expect(addChange(changed, changeBetween('shop', blue, element)!, name)).toEqual({});

  // The map leads from an old element id to its new one. With `1.0` to `1.1` the edit is found
  // under `1.1`; with the pair turned round, `1.0` has no new place and the edit is reported as
  // lost under its label.
  const again = (places: [string, string][]) => findAgain((changed as UnsavedEdits).shop!, new Map(places));
  expect(Object.keys(again([['1.0', '1.1']]).found)).toEqual(['1.1']);
  expect(again([['1.1', '1.0']])).toMatchObject({ found: {}, lost: [{ label: 'Fresh cakes' }] });
  const history = addToHistory(addToHistory(NO_HISTORY, { ...change, madeAt: 1 }), {
    ...change,
    madeAt: 2,
    nodeId: '1.5',
  });
  // Of the two entries just the one of `1.5` has a new id, so it alone is left, and index 1 stands
  // right behind it.
  expect(historyAt(history, 'shop', new Map([['1.5', '1.6']]))).toMatchObject({
    entries: [{ nodeId: '1.6' }],
    index: 1,
  });
});

// The total is applied plus refused: 2 applied and 2 refused give "2 of 4", with equal reasons
// counted separately. No reports at all and a report without any change are told in different
// words.
test.each<[Partial<EditReport>[], string, string]>([
  [[], 'warn', 'There was nothing to save.'],
  [[{ applied: 1, changed: true }], 'ok', 'Saved 1 change to 1 file.'],
  [[{ applied: 2, changed: true }, { refused: ['a', 'a'] as never }], 'warn', 'Saved 2 of 4 changes.'],
  [[{ refused: ['a'] as never }], 'error', 'That change could not be saved.'],
  [[{ refused: ['a', 'b'] as never }], 'error', 'None of those 2 changes could be saved.'],
  [[{}], 'warn', 'Nothing had changed.'],
])('%j is told as %s: %s', (reports, tone, message) => {
  // `refused` comes after the spread, so the short reasons of the table are replaced by full
  // records.
  const whole = reports.map((report) => ({
    file: 'a.html',
    applied: 0,
    changed: false,
    ...report,
    refused: (report.refused ?? []).map((reason) => ({ nodeId: '1', reason: String(reason) })),
  }));
  expect(saveStatus(whole)).toMatchObject({ tone, message });
});

test('only pages of apps are sent on after a save', () => {
  const home = { manifestPath: '', home: 'shop', appId: 'a', syncs: true };
  // Both homes sync and have the same app id. `plan.html` has the empty home, which is listed too,
  // and is still not sent on, because the page itself does not sync.
  const read: PagesRead = { root: '/p', pages: [], source: 'folder', homes: [{ ...home, home: '' }, home] };
  const own = page('shop/cart.html', { home: 'shop', syncs: true });
  expect(appsOfPages(read, [own, page('plan.html')])).toEqual([{ webAppId: 'a', cwd: '/p/shop' }]);
});

test.each([
  ['60', '60px'],
  ['1.5em', '1.5em'],
  ['10 -4.5 2em', '10px -4.5px 2em'],
  ['ffcc88', '#ffcc88'],
  ['60 !important', '60px !important'],
  ['', ''],
  ['large-ish', undefined],
])('a style written as %j means %j', (typed, meant) => {
  // Stands in for the browser's own check of a value. It rejects `60`, so the unit has to be
  // added, and it rejects `!important` and the empty string, so both must be dealt with apart from
  // it.
  const isValid = (_: string, value: string) => /^(?:(?:-?[\d.]+(?:px|em) ?)+|#[\da-f]{6})$/.test(value);
  expect(meantValue('any', typed, isValid)).toBe(meant);
});

test('a line height may be a factor or a size', () => {
  // Accepts a plain number and a size alike, so `30` would pass as it is: turning it into `30px`
  // while leaving `1.5` a factor is the work of `meantValue`.
  const isValid = (_: string, value: string) => /^[\d.]+(?:px)?$/.test(value);
  expect(['0', '1.5', '30'].map((typed) => meantValue('line-height', typed, isValid))).toEqual([
    '0',
    '1.5',
    '30px',
  ]);
});

test('the style as text: only what it says differently is changed', () => {
  // Names are put in lower case, the closing semicolon is optional, blank lines are skipped, and
  // just the first colon of a line separates, so the one inside `url(a:b)` survives.
  const parsed = parseStyle('COLOR: blue ;\n\n--gap: 2px\nbackground: url(a:b)');
  expect(parsed).toEqual({ ok: true, styles: { color: 'blue', '--gap': '2px', background: 'url(a:b)' } });
  // `top` is gone from the new styles and is cleared with an empty string; `left` is equal on both
  // sides and is left out.
  expect(stylePatch({ color: 'red', top: '0px', left: '1px' }, { color: 'blue', left: '1px' })).toEqual({
    color: 'blue',
    top: '',
  });
  expect(['a: b\nred', '1x: y', 'top:', ':x'].map((text) => parseStyle(text))).toMatchObject([
    { error: 'Line 2 is not "property: value".' },
    { error: 'Line 1: "1x" is not a CSS property.' },
    { error: 'Line 1: "top" has no value.' },
    { error: 'Line 1 is not "property: value".' },
  ]);
  const behind = (image: string) => pictureOf({ ...element, inline: { 'background-image': image } });
  expect(['url("a b.png")', "url('a.png')", 'url(a.png)', 'none'].map(behind)).toEqual([
    'a b.png',
    'a.png',
    'a.png',
    '',
  ]);
  // Classes are cut to three, 300.4 is rounded to 300, and the path names the parents without the
  // element itself.
  expect(describeSelection(element)).toBe(
    '<h1 class="big bold a">, whose text is "Fresh cakes", inside body, at element path 1.0, currently 300x40',
  );
});

test('the board: the view keeps the point under the pointer, pages their opposite side, arrows face their page', () => {
  const view = { x: 30, y: -20, zoom: 0.5 };
  const at = { x: 200, y: 100 };
  // Before the zoom the pointer is over ((200 - 30) / 0.5, (100 + 20) / 0.5) = (340, 240). At zoom
  // 3 the offset becomes (-820, -620), which gives (340, 240) again.
  expect(toBoard(zoomedAt(view, at, 3), at)).toEqual(toBoard(view, at));
  expect(zoomedAt(view, at, 99).zoom).toBe(4);
  const column = Array.from({ length: 40 }, (_, i) => ({ id: `${i}`, ...box(0, i * 1060, 1440, 900) }));
  const window = { width: 1200, height: 800 };
  const first = firstView(column, window);
  // All 40 pages would need a zoom near 0.015. The first alone fits at 632 / 900, about 0.70, and
  // two together at 632 / 1960, about 0.32, which is too small to read, so the view stops at one
  // page.
  expect(first.zoom).toBeGreaterThan(0.5);
  expect(visibleIn(column, first, window, 0)).toContain('0');
  expect(visibleIn(column, first, window, 0)).not.toContain('20');

  // What grows over the edge comes into sight, and nothing else moves.
  expect(viewWith(view, box(1100, 200, 260, 160), window)).toEqual({ ...view, x: view.x - 208 });
  // This box ends at 560 across and 460 down, well inside the margins, so the way is 0 on both
  // axes.
  expect(viewWith(view, box(300, 300, 260, 160), window)).toEqual(view);

  // The width would be 300 - 250 = 50 and is held at 120. The right edge stays at 300, so x
  // becomes 180; the height grows to 350 and y goes to -50.
  expect(resized(box(0, 0, 300, 300), 'nw', 250, -50)).toEqual({ x: 180, y: -50, width: 120, height: 350 });
  const near = linkGeometry(box(0, 0), box(110, 20));
  expect(near).toMatchObject({ start: { x: 100, y: 50 }, end: { x: 110, y: 70 } });
  // The control points lie 60 beyond each end although the gap is 10, so the curve still leaves
  // and enters sideways.
  expect(near.path).toBe('M 100 50 C 160 50, 50 70, 110 70');
  expect(linkGeometry(box(0, 0), box(0, -900))).toMatchObject({ start: { x: 50, y: 0 }, end: { y: -800 } });
  const ink = [{ id: 'a', color: '#111113', points: [0, 0, 100, 0] }];
  // Distance is measured to the line between recorded points: (50, 5) is 5 away from it and within
  // 6, whereas (110, 0) is 10 past the end.
  expect([strokesAt(ink, { x: 50, y: 5 }, 6).length, strokesAt(ink, { x: 110, y: 0 }, 6).length]).toEqual([
    1, 0,
  ]);
});

test('a change of marks is taken back without what others marked since', () => {
  const note = (id: string, text: string) => ({ id, text, ...box(0, 0) });
  const before = { links: [], notes: [note('a', 'Red'), note('b', 'Blue')], ink: [] };
  const changes = [
    withMark('notes', note('a', 'Green')),
    withoutMarks('notes', ['b']),
    withMark('notes', note('c', 'New')),
  ];
  const others = withMark('notes', note('d', 'By an agent'));
  for (const change of changes) {
    const after = change(before);
    // Undoes the step from `before` to `after` on marks that have meanwhile gained `d`. The
    // changed note gets its old text, the removed one returns, the added one goes, and `d` stays.
    const { notes } = withMarksOf(before, after)(others(after));
    // Keyed by id, so the comparison does not depend on where a restored note lands in the list.
    const texts = Object.fromEntries(notes.map(({ id, text }) => [id, text]));
    expect(texts).toEqual({ a: 'Red', b: 'Blue', d: 'By an agent' });
  }
});

test('marks are told in words', () => {
  const pages = [page('home', { title: 'Home' }), page('cart', { title: 'Cart', x: 500 })];
  const note = (text: string, x: number) => ({ id: text, text, ...box(x, 0, 20, 20) });
  const ink = (x: number) => ({ id: `${x}`, color: '#111113', points: [x, 10, x + 20, 30] });
  const links = [{ id: 'l', from: 'home', to: 'cart', label: 'Buy' }];
  // Cart spans 500 to 600, so the note at 510 is on it and the one at 900 on no page. The blank
  // note is left out, and strokes are counted together for each page.
  const marks = {
    links,
    notes: [note(' Why? ', 510), note(' ', 0), note('Hm', 900)],
    ink: [ink(0), ink(5), ink(800)],
  };
  expect(summariseAnnotations(marks, pages)).toEqual([
    'Home -> Cart (Buy)',
    'Note on Cart: Why?',
    'Note: Hm',
    '2 hand-drawn marks on Home',
    '1 hand-drawn mark on the canvas itself',
  ]);
});

test('layers open down to the selected element, and a large page stops', () => {
  const leaf = (id: string): LayerNode => ({ id, tag: 'p', label: id, leaf: true, children: [] });
  const many = Array.from({ length: 700 }, (_, i) => leaf(`1.${i}`));
  const tree = { ...leaf(''), children: [{ ...leaf('1'), children: many }] };
  expect(layerRows(tree, new Set(['']))).toHaveLength(2);
  // Starting from an empty set, both the root and `1` must be opened to reach `1.3`. That would
  // make 702 rows, and the list ends at 600.
  expect(layerRows(tree, withAncestors(new Set(), '1.3'))).toHaveLength(600);
});

test('a brand: the most used colour of a role wins, a colour has one role, and pictures are asked for in it', () => {
  const color = (hex: string, role: 'primary' | null) => ({ hex, role, uses: 1, name: hex });
  expect(suggested([color('#1', 'primary'), color('#2', 'primary'), color('#3', null)])).toEqual({
    primary: '#1',
  });
  // `#2` gives up `text` as it takes `primary`, and `#1` loses its place, so one entry remains.
  expect(assign({ primary: '#1', text: '#2' }, '#2', 'primary')).toEqual({ primary: '#2' });
  expect(assign({ primary: '#1' }, '#1', '')).toEqual({});
  const brand = { colors: [{ role: 'primary', value: '#1' }], style: 'calm' };
  expect(promptWithBrand(' A cake ', brand)).toBe(
    'A cake. Match the brand — use this brand palette: primary #1; visual style: calm.',
  );
  // Without colours and style the prompt comes back untouched, outer spaces included; with a brand
  // it is trimmed.
  expect(promptWithBrand(' A cake ', { colors: [], style: '' })).toBe(' A cake ');
});

// Values are rounded to the nearest unit: 90 minutes are 1.5 hours and read as 2, while 61 seconds
// read as 1 minute.
test.each([
  [59, 'just now'],
  [61, '1 minute ago'],
  [90 * 60, '2 hours ago'],
  [3 * 86_400, '3 days ago'],
])('handed over %i seconds ago reads "%s"', (seconds, words) => {
  expect(handedOverAgo(new Date(0).toISOString(), seconds * 1000)).toBe(`Handed over ${words}`);
});
