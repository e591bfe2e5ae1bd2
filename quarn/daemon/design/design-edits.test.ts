/*
 * Applies edits to one small, untidy page and compares the whole resulting text, so that a stray
 * change anywhere fails. An edit names its element by position; applyEdits finds it in the source,
 * checks the edit against it, and writes it or hands it back with a reason.
 */
import { expect, test } from 'vitest';
import type { DesignEdit } from '@/common/design/frame-messages';
import { applyEdits, isSafeUrl } from './design-edits.pure';

const PAGE = `<!doctype html>
<html lang=en>
  <head><meta charset="utf-8" /><script>let a = 1;</script></head>
  <body>
    <!-- The week -->
    <header>
      <h1 style="font-size: 32px">Weekly   report</h1>
      <p class="sub">12–18 August · 14 creators</p>
    </header>
    <main>
      <table><tr><td>1</td></tr></table>
      <a href=shop/>Shop</a>
      <img
        src="a.png"
        alt="" class="hero"><br />
      <b>one<i>two</b>three</i>
      <p>open
    </main>
  </body>
</html>
`;
const edit = (nodeId: string, tag: string, change: Partial<DesignEdit>): DesignEdit => ({
  nodeId,
  tag,
  originalText: null,
  ...change,
});

/** What the page has in place of what, and nothing else. */
const replaced = (...pairs: [string, string][]) =>
  pairs.reduce((html, [from, to]) => {
    // A pair that isn't in the page would replace nothing and go unnoticed, so it fails here.
    expect(html).toContain(from);
    // A function as replacement keeps dollar signs in the new text literal.
    return html.replace(from, () => to);
  }, PAGE);

const H1 = '1.0.0';
// Each row gives the edits and the only text they may change. The first originalText has one space
// where the file has three, so texts are compared with whitespace collapsed.
test.each<[string, DesignEdit[], [string, string][]]>([
  [
    'a style, and a text beside it',
    [
      edit(H1, 'h1', { originalText: 'Weekly report', style: 'font-size: 40px' }),
      edit('1.0.1', 'p', { text: '<b>bold</b> & more' }),
    ],
    [
      ['"font-size: 32px"', '"font-size: 40px"'],
      ['12–18 August · 14 creators', '&lt;b&gt;bold&lt;/b&gt; &amp; more'],
    ],
  ],
  ['no style', [edit(H1, 'h1', { style: '' })], [['<h1 style="font-size: 32px">', '<h1 >']]],
  [
    'a first style, which can’t leave its quotes',
    [edit('1.0.1', 'p', { style: '"><script>&' })],
    [['<p class="sub">', '<p class="sub" style="&quot;>&lt;script>&amp;">']],
  ],
  [
    'a tag whose last value ends in a slash',
    [edit('1.1.1', 'a', { style: 'color: red' })],
    [['<a href=shop/>', '<a href=shop/ style="color: red">']],
  ],
  ['a tag that closes itself', [edit('1.1.3', 'br', { style: 'x' })], [['<br />', '<br style="x" />']]],
  [
    'a picture',
    [edit('1.1.2', 'img', { attrs: { src: 'assets/hero.png', alt: 'Team' } })],
    [
      ['"a.png"', '"assets/hero.png"'],
      ['alt=""', 'alt="Team"'],
    ],
  ],
  [
    'attributes away, without the lines',
    [edit('1.1.2', 'img', { attrs: { src: '', alt: '' } })],
    [
      ['src="a.png"', ''],
      ['alt=""', ''],
    ],
  ],
])('writes %s and leaves every other character', (_, edits, pairs) => {
  const result = applyEdits(PAGE, edits);
  expect(result).toEqual({ html: replaced(...pairs), applied: edits.length, refused: [], changed: true });
});

test('counts elements as a browser does in a file that an editor began with a byte order mark', () => {
  // Parsed as text, the mark would open the body before the head's tags and shift the ids. It also
  // has to come back as the first character.
  const { html, applied } = applyEdits(`\uFEFF${PAGE}`, [edit(H1, 'h1', { style: '' })]);
  expect([html, applied]).toEqual([`\uFEFF${replaced(['<h1 style="font-size: 32px">', '<h1 >'])}`, 1]);
});

// Two rows add a style to a text that can't be written: an edit is refused whole, and none of its
// parts reach the page.
test.each<[string, DesignEdit, RegExp]>([
  ['another element', edit(H1, 'button', { style: 'x' }), /expected <button>, found <h1>/],
  ['another text', edit(H1, 'h1', { originalText: 'Old', style: 'x' }), /says something else/],
  ['no element', edit('1.9.9', 'p', { text: 'x' }), /not in the file any more/],
  ['an element that the browser added', edit('1.1.0.0', 'tbody', { style: 'x' }), /implied by the markup/],
  ['one that the browser repeated', edit('1.1.5', 'i', { style: 'x' }), /implied by the markup/],
  ['one that was never closed', edit('1.1.6', 'p', { text: 'x', style: 'x' }), /no closing tag/],
  ['one that holds others', edit('1.0', 'header', { text: 'x', style: 'x' }), /holds other elements/],
  ['a script', edit('0.1', 'script', { text: 'steal()' }), /is code/],
  ['an event', edit(H1, 'h1', { attrs: { onclick: 'x' } }), /does not change the "onclick"/],
  ['a running address', edit('1.1.1', 'a', { attrs: { href: 'java\nscript:x' } }), /not one a page may/],
])('refuses %s', (_, refused, reason) => {
  const good = edit('1.0.1', 'p', { text: 'Good' });
  const result = applyEdits(PAGE, [refused, good]);
  expect(result.html).toBe(replaced(['12–18 August · 14 creators', 'Good']));
  expect([result.applied, result.refused]).toEqual([
    1,
    [{ nodeId: refused.nodeId, reason: expect.stringMatching(reason) }],
  ]);
});

test('ends lines as the file does, and keeps those that a browser would pass over', () => {
  const page = '<html>\r\n<body><p>\r\n  Hi\r\n</p><pre>a</pre></body></html>\r\n';
  // A browser drops one line break directly after a pre tag, so a text that begins with one is
  // written with two.
  const edits = [edit('1.0', 'p', { text: '\n  Ho\n' }), edit('1.1', 'pre', { text: '\nb' })];
  expect(applyEdits(page, edits).html).toBe(
    '<html>\r\n<body><p>\r\n  Ho\r\n</p><pre>\r\n\r\nb</pre></body></html>\r\n',
  );
});

test('writes neither of two changes to the same place, and calls neither saved', () => {
  const twice = [edit(H1, 'h1', { text: 'One' }), edit(H1, 'h1', { text: 'Two' })];
  const result = applyEdits(PAGE, twice);
  // Neither wins by coming first: with both refused, the page comes back as it was.
  expect(result).toMatchObject({ html: PAGE, applied: 0, changed: false });
  expect(result.refused.map(({ nodeId }) => nodeId)).toEqual([H1, H1]);
});

test('knows addresses that run something', () => {
  const safe = [
    '',
    'assets/a:b.png',
    '../x.svg',
    'HTTPS://x.test',
    'mailto:a@b.c',
    'data:image/png;base64,A',
  ];
  // Browsers ignore letter case in a scheme and strip leading spaces and control characters, so
  // the first two would still run.
  const unsafe = [
    'JavaScript:x',
    ' \u0001javascript:x',
    'vbscript:x',
    'data:text/html;base64,A',
    'file:///etc',
  ];
  expect([safe.filter((url) => !isSafeUrl(url)), unsafe.filter(isSafeUrl)]).toEqual([[], []]);
});
