/*
 * Checks both ways between markdown and the editor's blocks, and how an edited text finds its way
 * back into blocks that already exist. Plain reading is compared through a short notation, writing
 * is compared as exact markdown, and the two are chained to show that nothing is lost on a round
 * trip. The later tests share one path: build blocks by hand, write them as markdown, change a few
 * words of that string, and revise the old blocks with it. Whatever the edit didn't touch must
 * come back with its id, colours, links and nesting, even where markdown has no sign for them.
 */
import { expect, test } from 'vitest';
import { blocksToMarkdown } from '@/common/memory/blocks-markdown.pure';
import type { EditorBlock } from '@/common/memory/editor-blocks';
import { markdownToBlocks } from './markdown-blocks';
import { reviseBlocks } from './revise-blocks';

/** A block as a line: its type, its distinguishing property, its runs with their marks. */
function brief({ type, props, content }: EditorBlock): string {
  // Runs are joined by "~" and their style names follow after "/". A table's content is no list
  // but an object with rows, so each cell goes through the same function again: bars part the
  // cells, line breaks the rows. An empty cell gives an empty string, hence the bare bar in "w|".
  const runs = (cells: typeof content): string =>
    Array.isArray(cells)
      ? cells.map(({ text, styles }) => [text, ...Object.keys(styles)].join('/')).join('~')
      : cells.rows.map((row) => row.cells.map(runs).join('|')).join('\n');
  // Only undefined parts drop out. A paragraph has neither level nor language and shows just type
  // and words, while an empty quote keeps its empty words and reads "quote: ".
  return [type, props.level ?? props.language, runs(content)].filter((part) => part !== undefined).join(': ');
}

// The first string is the input, each further one a block, so the case with '' alone expects none.
// Among the dates, "17. mai: brev" and "3. juni: ring" each begin a paragraph of their own, and
// "og kort" joins the first; "1. Ring" is still an item. In the first table the header has two
// columns: the row with x, y and z loses z, and the row with w is filled up with an empty cell. A
// bar makes a table only when a separator line follows, so "pick `a|b` here" stays a paragraph.
test.each<[markdown: string, ...blocks: string[]]>([
  [''],
  ['A **word**, a `call()` and _more_', 'paragraph: A ~word/bold~, a ~call()/code~ and ~more/italic'],
  ['one\ntwo\r\nthree\n\nfour', 'paragraph: one two three', 'paragraph: four'],
  [
    '## Setup\n\n- run **this**\n  1) then',
    'heading: 2: Setup',
    'bulletListItem: run ~this/bold',
    'numberedListItem: then',
  ],
  [
    'Deadlines:\n17. mai: brev\nog kort\n3. juni: ring\n\n1. Ring',
    'paragraph: Deadlines:',
    'paragraph: 17. mai: brev og kort',
    'paragraph: 3. juni: ring',
    'numberedListItem: Ring',
  ],
  ['####### deep\n#tag', 'paragraph: ####### deep #tag'],
  ['> said\n>', 'quote: said', 'quote: '],
  ['> 17. mai\n> 3. juni', 'quote: 17. mai', 'quote: 3. juni'],
  ['```ts\n  a ** `b`\n```\nafter', 'codeBlock: ts:   a ** `b`', 'paragraph: after'],
  ['1. a\n   ```\n   x\n\n     y\n   ```', 'numberedListItem: a', 'codeBlock: text: x\n\n  y'],
  ['Yours,\\\nAnna', 'paragraph: Yours, Anna'],
  ['- ```js\n  x\n  ```\nafter', 'codeBlock: js: x', 'paragraph: after'],
  ['```\nnever closed', 'codeBlock: text: never closed'],
  ['``` c++\nx\n```\nafter', 'codeBlock: c++: x', 'paragraph: after'],
  ['````md\n```\nx\n```\n````\nafter', 'codeBlock: md: ```\nx\n```', 'paragraph: after'],
  ['```x``` y', 'paragraph: ``~x/code~`` y'],
  ['a | b\n--|:-:\n`x` | y | z\n| w\nend', 'table: a|b\nx/code|y\nw|', 'paragraph: end'],
  ['a | b\n--|--\ntext \\| null | `x\\|y` |', 'table: a|b\ntext | null|x|y/code'],
  ['pick `a|b` here', 'paragraph: pick ~a|b/code~ here'],
  ['12*20*3 cm for *all*, 重*点*是', 'paragraph: 12*20*3 cm for ~all/italic~, 重~点/italic~是'],
  ['**Kund*innen** and *5*6* **b**', 'paragraph: Kund*innen/bold~ and ~5*6/italic~ ~b/bold'],
  [
    'Am __.__.2027 um __:__, ____/____, __,__ €, [__] ja, (*) nötig, (**) __"frei"__, _.env_',
    'paragraph: Am __.__.2027 um __:__, ____/____, __,__ €, [__] ja, (*) nötig, (**) ~"frei"/bold~, ~.env/italic',
  ],
  ['MAX_UPLOAD_SIZE, 5 * 3 = 15 * 1', 'paragraph: MAX_UPLOAD_SIZE, 5 * 3 = 15 * 1'],
])('%j becomes blocks', (markdown, ...blocks) => {
  // Whole lists are compared, so a surplus or missing block fails as surely as a wrong one.
  expect(markdownToBlocks(markdown).map(brief)).toEqual(blocks);
});

test('blocks carry exactly the properties that the editor knows', () => {
  // One block of each type, since a second of the same type would replace the first in this
  // object.
  const props = Object.fromEntries(
    markdownToBlocks('# a\n\nb\n- c\n> d\n|e|\n|-|').map((block) => [block.type, Object.keys(block.props)]),
  );
  const colors = ['textColor', 'backgroundColor'];
  // The names are compared as lists, so their order counts too, not just which ones are there.
  expect(props).toEqual({
    heading: [...colors, 'textAlignment', 'level'],
    paragraph: [...colors, 'textAlignment'],
    bulletListItem: [...colors, 'textAlignment'],
    quote: colors,
    table: ['textColor'],
  });
});

test('a document of the editor reads as markdown, and what agents wrote reads as they wrote it', () => {
  // Already in the exact form that the writer gives, or the round trip couldn't be equal: a longer
  // fence around code that holds a fence, a backslash before a bar within a cell, and an empty
  // cell.
  const written = `# Plan

See my_own_word and **this**:

- one
- two

1. first
2. second

> said

\`\`\`ts
a  b
\`\`\`

\`\`\`\`md
\`\`\`
a
\`\`\`
\`\`\`\`

| a | b |
| --- | --- |
| \`x\` |  |
| text \\| null | \`y\` |`;
  expect(blocksToMarkdown(markdownToBlocks(written))).toBe(written);

  const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
  const link = { type: 'link', href: 'https://x.test', content: [text('there')] };
  const children = [
    { type: 'checkListItem', props: { checked: true }, content: [text('done')], children: [] },
  ];
  // Cells can be objects with content of their own, unlike those read from markdown, which are
  // bare lists of runs. The writer must take both.
  const cell = { type: 'tableCell', props: {}, content: [text('in a cell')] };
  // A type that the writer doesn't know still gives its words, with their marks, and a table of
  // one row gets a separator line so that it reads as a table again. The empty paragraph leaves no
  // trace.
  expect(
    blocksToMarkdown([
      { type: 'bulletListItem', props: {}, content: [text('look '), link], children },
      { type: 'image', props: { url: 'a.png', caption: 'A cat' } },
      { type: 'table', props: {}, content: { type: 'tableContent', rows: [{ cells: [cell] }] } },
      { type: 'somethingNew', content: [text('kept', { bold: true })] },
      { type: 'paragraph', props: {}, content: [] },
    ]),
  ).toBe(
    '- look [there](https://x.test)\n  - [x] done\n\n![A cat](a.png)\n\n| in a cell |\n| --- |\n\n**kept**',
  );
});

test('a revised document keeps the pictures, links and levels of what stayed', () => {
  const text = (words: string) => ({ type: 'text', text: words, styles: {} });
  const item = (words: string, children: object[] = []) => ({
    id: words,
    type: 'bulletListItem',
    props: {},
    content: [text(words)],
    children,
  });
  const link = { type: 'link', href: 'https://x.test', content: [text('there')] };
  const linked = { id: 'l', type: 'paragraph', props: {}, content: [text('See '), link], children: [] };
  const image = { id: 'i', type: 'image', props: { url: 'a.png', caption: 'A cat' }, children: [] };
  const list = item('one', [item('two')]);
  // The same picture stands here twice, so each must find its own place again and neither may be
  // dropped as a duplicate.
  const before = [linked, image, list, item('old'), image];

  // Changes the words of one item; its id is also "old", which shows below that the new words took
  // over the old block's identity.
  const markdown = blocksToMarkdown(before).replace('old', 'new');
  const [newItem] = markdownToBlocks('- new');
  expect(reviseBlocks(before, `# Title\n\n${markdown}`)).toEqual([
    ...markdownToBlocks('# Title'),
    linked,
    image,
    list,
    { ...newItem, id: 'old' },
    image,
  ]);
  // The picture was there once and is now written twice. Only the first may take the id, as two
  // blocks with one id couldn't be told apart.
  const twice = reviseBlocks([image], '![A cat](a.png)\n\n![A cat](a.png)') as { id?: string }[];
  expect(twice.map(({ id }) => id)).toEqual(['i', undefined]);
});

test('a list begins with the number that was written, and dates stay what they are', () => {
  // The list starts at 4, is broken by code and goes on at 6, so a reader that began each list at
  // 1 would write other numbers. The two dates must stay paragraphs though they look like
  // neighbouring items.
  const text = '4. **Pack**\n   - maps\n5. Send\n\n```\ncode\n```\n\n6. Ring\n7. Write\n\n17. mai\n\n18. mai';
  const blocks = reviseBlocks([], text);
  expect(blocksToMarkdown(blocks)).toBe(text);
  expect(reviseBlocks(blocks, text)).toEqual(blocks);
  // Paragraphs whose words begin like numbered items. Their red colour shows whether they were
  // kept or made anew.
  const typed = ['1. juni', '3. juni', '4. juni'].map((words, at) => ({
    id: String(at),
    type: 'paragraph',
    props: { textColor: 'red' },
    content: [{ type: 'text', text: words, styles: {} }],
    children: [],
  }));
  expect(reviseBlocks(typed, blocksToMarkdown(typed))).toEqual(typed);
  // Whoever takes an item out leaves the numbers of the others.
  const items = typed.map((block) => ({ ...block, type: 'numberedListItem' }));
  const [first, , last] = items;
  // The same words stand here as items and as paragraphs, so words alone don't tell which block is
  // meant. In the list the second item is gone and the third is still written with 3; it must come
  // back as it was, not as an item with a start number of its own.
  expect(reviseBlocks([...items, ...typed], `1. 1. juni\n3. 4. juni\n\n${blocksToMarkdown(typed)}`)).toEqual([
    first,
    last,
    ...typed,
  ]);
});

test.each([
  ['***Note:*** 2\\. May, **only *now* \\$5\\***', '**_Note:_** 2. May, **only** **_now_** **$5***'],
  ['| \\*a\\* |\n| --- |\n| `\\.` C:\\_a\\*.c |', '| *a* |\n| --- |\n| `\\.` C:\\_a\\*.c |'],
  [
    '**[Menu](https://x.test/a_b)** and [_that_](https://x.test)',
    '[**Menu**](https://x.test/a_b) and [_that_](https://x.test)',
  ],
])('%j stands in a document as its writer meant it', (text, read) => {
  // Signs behind a backslash become plain characters, but within code the backslash stays, as in
  // `\.`. Bold around a link moves into the link's words, and three stars are written back as bold
  // with italic inside.
  expect(blocksToMarkdown(reviseBlocks([], text))).toBe(read);
});

test('a rewritten block keeps its kind, its depth and its links', () => {
  const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
  const link = (words: string, href = 'https://x.test') => ({ type: 'link', href, content: [text(words)] });
  // Every block is red, which markdown can't say, so a block made anew instead of kept would show.
  const block = (id: string, type: string, content: object[], more = {}) => ({
    id,
    type,
    props: { textColor: 'red' },
    content,
    children: [],
    ...more,
  });
  const task = (id: string, checked: boolean, words = id) =>
    block(id, 'checkListItem', [text(words)], { props: { textColor: 'red', checked } });
  const before = [
    task('Bake', false),
    block('list', 'toggleListItem', [text('Buy')], { children: [task('Flour', false), task('Eggs', false)] }),
    block('see', 'paragraph', [text('See '), link('the shop')]),
    block('gap', 'paragraph', []),
    block('end', 'paragraph', [text('End')]),
  ];
  // Milk is moved in as far as the eggs were, so it belongs beside them under the same parent. An
  // address that begins with "javascript:" must not become a link and stays as the characters it
  // is.
  const markdown = blocksToMarkdown(before)
    .replace('[ ] Bake', '[x] Bake')
    .replace('[ ] Eggs', '[x] Six eggs\n  - [ ] Milk')
    .replace('[the shop](https://x.test)', '[their shop](https://x.test) or [that](javascript:x)');
  // Matches loosely because Milk is new and may have more properties than are named here. The
  // empty paragraph has no words in the markdown and must still keep its place.
  expect(reviseBlocks(before, markdown)).toMatchObject([
    task('Bake', true),
    {
      ...before[1],
      children: [
        task('Flour', false),
        task('Eggs', true, 'Six eggs'),
        { type: 'checkListItem', props: { checked: false }, content: [text('Milk')] },
      ],
    },
    block('see', 'paragraph', [text('See '), link('their shop'), text(' or [that](javascript:x)')]),
    before[3],
    before[4],
  ]);
});

test('of a rewritten block, what stands around the change stays as it was', () => {
  const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
  const link = { type: 'link', href: 'https://x.test/a_(b)?c=1', content: [text('there')] };
  const paragraph = (...content: object[]) => ({ type: 'paragraph', props: {}, content, children: [] });
  // Replaces the first place where the words occur. They have to stand in the markdown just as
  // given, or nothing changes and the comparison fails.
  const revise = (before: object, from: string, to: string) =>
    reviseBlocks([before], blocksToMarkdown([before]).replace(from, to));

  // Words that look like markup: a year like an item's number, a plus like a bullet, stars,
  // underscores and a bracket pair. After a small change each must still be one plain run, with
  // its line break or trailing space.
  for (const [words, from, to] of [
    ['1986. A good year', 'good', 'great'],
    ['+ 3 degrees', '3', '4'],
    ['one line\nanother line', 'another', 'a second'],
    ['Use a*b*c, __init__ and [x](y) ', 'Use', 'Try'],
    ['MAX SIZE', ' SIZE', '_FILE_SIZE'],
  ] as const)
    expect(revise(paragraph(text(words)), from, to)).toMatchObject([
      paragraph(text(words.replace(from, to))),
    ]);

  const rich = [
    text('old', { strike: true }),
    text(' and '),
    text('Note: ', { bold: true, textColor: 'red' }),
  ];
  const last = text(' for more');
  // Only "See" is replaced, and its new words bring a bold run. The red of "Note: " has no sign in
  // markdown, so it survives only if runs outside the change are taken from the old block.
  expect(revise(paragraph(text('See '), ...rich, link, last), 'See', 'Read **all** of')).toMatchObject([
    paragraph(text('Read '), text('all', { bold: true }), text(' of '), ...rich, link, last),
  ]);
  expect(revise(paragraph(text('See '), link), 'there', 'this')).toMatchObject([
    paragraph(text('See '), { ...link, content: [text('this')] }),
  ]);
  const note = { ...link, content: [text('[1]')] };
  const written = blocksToMarkdown([paragraph(note)]);
  // Changes words on both sides of a link whose own words are "[1]". The link between the two
  // changes must stay whole, with its brackets.
  expect(
    revise(paragraph(text('Old'), note, text(' end')), `Old${written} end`, `New${written} start`),
  ).toMatchObject([paragraph(text('New'), note, text(' start'))]);
});

test('what is added to a list stands in it, before the empty line at the end', () => {
  const item = (text: string) => ({
    type: 'checkListItem',
    props: { checked: false },
    content: [{ type: 'text', text, styles: {} }],
    children: [],
  });
  const empty = { type: 'paragraph', props: {}, content: [], children: [] };
  const before = [item('Buy tea'), empty];
  const markdown = blocksToMarkdown(before);
  expect(reviseBlocks(before, markdown)).toEqual(before);
  // The coffee line comes last in the text, yet belongs before the empty paragraph, which the text
  // doesn't show; otherwise a gap would split the list.
  expect(reviseBlocks(before, `${markdown}\n${markdown.replace('tea', 'coffee')}`)).toMatchObject([
    item('Buy tea'),
    { content: [{ text: 'Buy coffee' }] },
    empty,
  ]);
});

test('a table with wide and high cells keeps its columns as markdown', () => {
  const cell = (words: string, props = {}) => ({
    type: 'tableCell',
    props,
    content: [{ type: 'text', text: words, styles: {} }],
  });
  // "a" covers two rows and "b" two columns, which makes three columns. In the second row the
  // first place is taken by "a", so "c" and "d" move to the second and third, and covered places
  // are written empty.
  const rows = [
    { cells: [cell('a', { rowspan: 2 }), cell('b', { colspan: 2 })] },
    { cells: [cell('c'), cell('d')] },
  ];
  expect(blocksToMarkdown([{ type: 'table', props: {}, content: { type: 'tableContent', rows } }])).toBe(
    '| a | b |  |\n| --- | --- | --- |\n|  | c | d |',
  );
});

test('an item that is moved in stays itself, a table keeps its look, and struck words their line', () => {
  const text = (words: string, styles = {}) => ({ type: 'text', text: words, styles });
  const block = (id: string, type: string, content: unknown, children: object[] = []) => ({
    id,
    type,
    props: { textColor: 'red', backgroundColor: 'default', textAlignment: 'left' },
    content,
    children,
  });
  const struck = (words: string) =>
    block('p', 'paragraph', [
      text('Not '),
      text(words, { strike: true }),
      text(' but '),
      text('this', { bold: true, italic: true }),
    ]);
  const table = (price: string) =>
    block('t', 'table', {
      type: 'tableContent',
      columnWidths: [200, null],
      rows: [{ cells: [[text('Tea')], [text(price)]] }],
    });
  const [one, two, three] = ['one', 'two', 'three'].map((id) => block(id, 'bulletListItem', [text(id)]));
  const before = [{ ...one!, children: [two!] }, three!, struck('5 euros'), table('3')];
  // Takes "two" out of "one" and puts "three" below "two". The four spaces before "three" still
  // mean a single level.
  const markdown = blocksToMarkdown(before)
    .replace('  - two\n- three', '- two\n    - three')
    .replace('Not ~~5 euros~~ but **_this_**', 'Not ~~6 euros~~ but **_this_**')
    .replace('| 3 |', '| 4 |');
  // Both moved items keep their ids, "one" has no children left, and the table keeps its column
  // width of 200 although a price in it changed.
  expect(reviseBlocks(before, markdown)).toEqual([
    one,
    { ...two!, children: [three] },
    struck('6 euros'),
    table('4'),
  ]);
});
