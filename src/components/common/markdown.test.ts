// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { addCodeHeaders } from './code-headers';
import { processMarkdown } from './markdown';
import { drawPictures } from './markdown-pictures';
import { isTangled, OWN_NAMES, pathOfLink } from './markdown-text.pure';

/**
 * Inside a template literal each of the three backticks would need a backslash of its own, so the
 * tests below insert them by name.
 */
const FENCE = '```';

// Each row holds a text and the whole HTML expected for it. In the row of days, 17, 3, 4 counts
// neither from 1 nor on from a list before, so it becomes `div`s with the numbers written out.
// Such a list hands on 1, so 20 is written out as well. The list of 1, 1 stays an `ol` and hands
// on 1 + 2 = 3, which is why the last list, beginning at 3, is a real one with `start="3"`.
test.each([
  ['One\r\n\r\n\r\nTwo', '<p>One</p>\n<p>Two</p>'],
  ['x\n# Head\nTitle', '<p>x</p>\n<h1>Head</h1>\n<p>Title</p>'],
  ['Ruth\n-- \nThe bakery\n\nTitle\n---\nx', '<p>Ruth<br>--<br>The bakery</p>\n<h2>Title</h2>\n<p>x</p>'],
  [
    'これは**「価格」**です。**注意：**必ず `a**(b)**c`',
    '<p>これは<strong>「価格」</strong>です。<strong>注意：</strong>必ず <code>a**(b)**c</code></p>',
  ],
  [
    '---\ntitle: May\ntags: a, b\n---\n# Head\nTitle\n---',
    '<hr>\n<p>title: May<br>tags: a, b</p>\n<hr>\n<h1>Head</h1>\n<h2>Title</h2>',
  ],
  ['---\nNote: ring Bob\n\nTitle\n---', '<hr>\n<p>Note: ring Bob</p>\n<h2>Title</h2>'],
  ['You need:\n- ', '<p>You need:<br>-</p>'],
  ['x\n- a\n- b\nNext', '<p>x</p>\n<ul>\n<li>a</li>\n<li>b</li>\n</ul>\n<p>Next</p>'],
  [
    '17. mai\n3. juni\n    - a\n4. juni\n\nx\n\n20. juni\n\nx\n1. c\n1. d\n\ny\n\n3. e',
    '<div class="written-numbers">\n<div>17. mai</div>\n<div>3. juni\n<ul>\n<li>a</li>\n</ul>\n</div>\n<div>4. juni</div>\n</div>\n<p>x</p>\n<div class="written-numbers">\n<div>20. juni</div>\n</div>\n<p>x</p>\n<ol>\n<li>c</li>\n<li>d</li>\n</ol>\n<p>y</p>\n<ol start="3">\n<li>e</li>\n</ol>',
  ],
  ['a <script>alert(1)</script><b onclick="x()">b</b>', '<p>a <b>b</b></p>'],
  ['[x](javascript:alert(1))', '<p><a>x</a></p>'],
  ['[x](javascript:alert(1)) [y](/a.md) (b c.md)', '<p><a>x</a> <a href="/a.md">y</a> (b c.md)</p>'],
  [
    'Put List<String> in a <script> tag.\n\nEnd',
    '<p>Put List&#x3C;String> in a &#x3C;script> tag.</p>\n<p>End</p>',
  ],
  ['<title> is wrong\n**now**', '<p>&#x3C;title> is wrong<br><strong>now</strong></p>'],
  ['[x](C:\\My report (1).md:12)', '<p><a href="/C:%5CMy%20report%20(1).md:12">x</a></p>'],
  [
    '**C:\\a\\.ssh** C:\\_b\\*.c, C:\\b\\*.c or \\\\nas\\x `C:\\.x`',
    '<p><strong>C:\\a\\.ssh</strong> C:\\_b\\*.c, C:\\b\\*.c or \\\\nas\\x <code>C:\\.x</code></p>',
  ],
  [
    'Partner*innen, 10~12, 14~16, ~~old~~, 12*20*3 *cm*, **2**x, 重*点*是 `a*b*c` [a*b*c](a*b*c) http://a.test/a*b*c\n- a\n    - 1*2*3',
    '<p>Partner*innen, 10~12, 14~16, <del>old</del>, 12*20*3 <em>cm</em>, <strong>2</strong>x, 重<em>点</em>是 <code>a*b*c</code> <a href="a*b*c">a*b*c</a> <a href="http://a.test/a*b*c">http://a.test/a*b*c</a></p>\n<ul>\n<li>a\n<ul>\n<li>1*2*3</li>\n</ul>\n</li>\n</ul>',
  ],
  [
    'Am __.__.2027 um __:__, ____.____.2027, Tel. ____/________, __,__ €, (__) ja (__) nein, \\_\\_.\\_\\_\n\n(*) nötig, (**) frei, **"a"** _.env_ __init__ ***b***, **–**/**✓** *.* Ort:____, am:____\n\n***',
    '<p>Am __.__.2027 um __:__, ____.____.2027, Tel. ____/________, __,__ €, (__) ja (__) nein, __.__</p>\n<p>(*) nötig, (**) frei, <strong>"a"</strong> <em>.env</em> <strong>init</strong> <em><strong>b</strong></em>, <strong>–</strong>/<strong>✓</strong> *.* Ort:____, am:____</p>\n<hr>',
  ],
  [
    '**Open: the key\n(see settings)**, *two\nmore*. 1)**Save** sub**string** x, (a)**(b)**.\n- **A** 35 €*, 18 €*, 10 %**, 5 %**, **8 €**, *(c)*\n- *(a)*/*(b)* _(a)_/_(b)_\n\n\\***Plus** VAT',
    '<p><strong>Open: the key<br>(see settings)</strong>, <em>two<br>more</em>. 1)<strong>Save</strong> sub<strong>string</strong> x, (a)<strong>(b)</strong>.</p>\n<ul>\n<li><strong>A</strong> 35 €*, 18 €*, 10 %**, 5 %**, <strong>8 €</strong>, <em>(c)</em></li>\n<li><em>(a)</em>/<em>(b)</em> <em>(a)</em>/<em>(b)</em></li>\n</ul>\n<p>*<strong>Plus</strong> VAT</p>',
  ],
  ['[x](file:///home/a.pdf) `[x](b c.md)`', '<p><a href="/home/a.pdf">x</a> <code>[x](b c.md)</code></p>'],
  [
    '**http://a.test:3000**，看 “http://a.test/b”。`http://a.test，`',
    '<p><strong><a href="http://a.test:3000">http://a.test:3000</a></strong>，看 “<a href="http://a.test/b">http://a.test/b</a>”。<code>http://a.test，</code></p>',
  ],
  [
    '[看 http://a.test:80，再见](http://b.test)',
    '<p><a href="http://b.test">看 http://a.test:80，再见</a></p>',
  ],
  [
    'http://a.test/größe http://a.test:80を',
    '<p><a href="http://a.test/gr%C3%B6%C3%9Fe">http://a.test/größe</a> <a href="http://a.test:80">http://a.test:80</a>を</p>',
  ],
  [
    '|http://a.test:80|は|\n|-|-|',
    '<table>\n<thead>\n<tr>\n<th><a href="http://a.test:80">http://a.test:80</a></th>\n<th>は</th>\n</tr>\n</thead>\n</table>',
  ],
  ['- قائمة\n\nنص', '<ul dir="auto">\n<li>قائمة</li>\n</ul>\n<p>نص</p>'],
  ['', ''],
])('%j becomes clean HTML', async (text, html) => {
  // Compared as one string, so the line breaks between blocks and the form of an escape such as
  // `&#x3C;` count too.
  expect(await processMarkdown(text)).toBe(html);
});

// The sanitizer puts `OWN_NAMES` before each `id` but leaves the links as they are. The view
// therefore adds the prefix when it looks for the place, and this test does the same.
// `remarkRehype` gets an empty prefix of its own; otherwise the names would carry two.
test('a footnote and the way back are found under the names that their links give', async () => {
  const page = document.createElement('div');
  page.innerHTML = await processMarkdown('Sold out[^a].\n\n[^a]: Since May.');
  const links = [...page.querySelectorAll('a')].map((link) => link.getAttribute('href')!.slice(1));
  // One link leads to the note and one back. Without this count the next check would also pass for
  // a page that has no links.
  expect(links).toHaveLength(2);
  expect(links.map((name) => page.querySelector(`[id="${OWN_NAMES}${name}"]`))).not.toContain(null);
});

// The sample is made of things that mean something outside of code: indentation, double blank
// lines, a list mark, a heading mark. Each would change if the tidying or the parser took it for
// prose.
test('code is shown exactly as it was written', async () => {
  const code = '  indented:\n\n\n    - list\n    text\n# comment\nnext';
  const html = await processMarkdown(`Look:\n${FENCE}nolang\n\n${code}\n\n${FENCE}\nEnd`);
  const page = document.createElement('div');
  page.innerHTML = html;
  // The blank line beside each fence is expected to be gone, while the two inside the code stay.
  // The final line break is the one that ends the last line of a block.
  expect(page.querySelector('code')?.textContent).toBe(`${code}\n`);
  // Shows that the block was closed: otherwise `End` would have become part of the code.
  expect(page.lastElementChild?.textContent).toBe('End');
  // Code by indentation loses its four spaces and nothing else. The 3 before the 1 must not be
  // treated as a list with written numbers.
  page.innerHTML = await processMarkdown('Look:\n\n    a*b*c\n    3. x\n    1. y');
  expect(page.querySelector('code')?.textContent).toBe('a*b*c\n3. x\n1. y\n');
  // Double backticks let a single one stand in the code, and a line break within a code span
  // becomes a space. In the raw `pre`, `--` must not turn the line above it into a heading.
  page.innerHTML = await processMarkdown('``a`b*c`` `x\ny*z`\n\n<pre>1*2\n--\n3~4</pre>');
  expect(page.textContent).toBe('a`b*c x y*z\n1*2\n--\n3~4');
});

// Each row gives what opens the block, what stands before every line of code, and what closes it.
// Blank lines get the indent as well, so for the quote they are written as `> `. In the second row
// the fence opens on the line of the list mark itself.
test.each([
  ['1. Run:\n\n    ```\n', '    ', '    ```\n2. Go on'],
  ['x\n1. ```sh\n', '   ', '   ```\n2. Go on'],
  ['> ```\n', '> ', '> ```\n\nGo on'],
])('so is code inside lists and quotes: %j', async (before, indent, after) => {
  const code = ['a', '', '', '- b', 'c'];
  const page = document.createElement('div');
  page.innerHTML = await processMarkdown(before + code.map((line) => `${indent}${line}\n`).join('') + after);
  expect(page.querySelector('code')?.textContent).toBe(`${code.join('\n')}\n`);
  // If the list or quote ended early, at the blank lines or at `- b`, the closing fence would open
  // a second block.
  expect(page.querySelectorAll('code')).toHaveLength(1);
});

// The same code stands there twice, once named `ts` and once without a name. Both have to be
// coloured, but the language guessed for the second must not show: its label is `code`.
test('a block gets its colours, its language and one header', async () => {
  const page = document.createElement('div');
  const code = 'const a = 1;\nfunction b() { return a }';
  page.innerHTML = await processMarkdown(`${FENCE}ts\n${code}\n${FENCE}\n\n${FENCE}\n${code}\n${FENCE}`);
  expect(
    [...page.querySelectorAll('code')].map((block) => block.querySelector('.hljs-keyword')),
  ).not.toContain(null);
  // Called twice on purpose. The view calls it again when only its `path` changes, with the same
  // elements still in place; a second header for each block would make four labels here.
  addCodeHeaders(page);
  addCodeHeaders(page);
  expect([...page.querySelectorAll('.code-lang-label')].map((label) => label.textContent)).toEqual([
    'ts',
    'code',
  ]);
});

test('asks nobody for a picture', async () => {
  const html = await processMarkdown(
    '![Chart](out/chart.png) <img src="/auth/v1/logout" width="90"> <picture><source srcset="/x"></picture> ![Far](https://a.example/b.png)',
  );
  // `data-picture` carries the width, 90 or empty, for whoever draws the picture later. The second
  // picture has no `alt`, so its address serves as the words, and `source` loses its `srcset`.
  expect(html).toBe(
    '<p><a href="out/chart.png" data-picture="">Chart</a> <a href="/auth/v1/logout" data-picture="90">/auth/v1/logout</a> <picture><source></picture> <a href="https://a.example/b.png" data-picture="">Far</a></p>',
  );
});

// The first three names are places on this computer, resolved against the folder of `may.md`:
// `../c.png` leads from `/docs/letters` to `/docs/c.png`. The other three name a host, one of them
// through encoded backslashes, and must not reach `read`.
test('a text draws the pictures of this computer, and asks no other for one', async () => {
  const page = document.createElement('div');
  const names = ['a%20b.png', '../c.png', '/d.png', '//host/e.png', '%5C%5Chost/f.png', 'https://host/g.png'];
  page.innerHTML = await processMarkdown(names.map((name) => `![x](${name})`).join('\n'));
  const read = vi.fn(async () => 'data:,');
  window.desktopApi = { collabReadFileAsDataUrl: read } as never;
  drawPictures(page, '/docs/letters/may.md');
  // Nothing is awaited before this line, so the reads have to begin within `drawPictures` itself.
  // `flat` would also reveal a second argument.
  expect(read.mock.calls.flat()).toEqual(['/docs/letters/a b.png', '/docs/c.png', '/d.png']);
});

test('what would hold up its window for seconds is not read as markdown', () => {
  for (const piece of ['A_=', '*a', '[a](', '> ', '- ', 'a_b=_c\n'])
    expect(isTangled(piece.repeat(20_000))).toBe(true);
  // These are not tangled, although they use the same marks: `- ` counts as tangled 20,000 times
  // in a row, but not 40 times. Pieces with a line break are repeated to 2,000 times their length,
  // the others stand alone.
  const ordinary = [
    '- **One** and *two*: [three](#)\n',
    '| **a** | _b_ |\n',
    '**a** [b](#)\n\n',
    '- '.repeat(40),
    '-'.repeat(99),
  ];
  for (const piece of ordinary) expect(isTangled(piece.repeat(piece.includes('\n') ? 2_000 : 1))).toBe(false);
  // Inside a fence the marks are only characters, so even 60,000 of them in one line have to pass.
  expect(isTangled(`${FENCE}\n${'*a_'.repeat(20_000)}\n${FENCE}`)).toBe(false);
});

// A line number, a query and a place are cut off, and `%20` is decoded. The `#` in `a%20#2.md:7`
// belongs to the name, though, unlike the one in `README#use`. `/C:/` loses the slash that
// `linkFiles` puts before a drive.
test('a link names a file, also with a line or a place in it', () => {
  const names = [
    'a%20b.ts:12',
    'a%20b.ts#L12',
    'a%20b.ts?x=c.md',
    '/C:/a%20b.ts',
    'a%20#2.md:7',
    'README#use',
  ];
  expect(names.map(pathOfLink)).toEqual(['a b.ts', 'a b.ts', 'a b.ts', 'C:/a b.ts', 'a #2.md', 'README']);
});
