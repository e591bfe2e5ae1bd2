/*
 * Feeds the annotation reader malformed, repeated and oversized marks and compares the whole
 * result, then checks which brand role a layer name yields. Most of the first test passes a set of
 * page ids, which decides whether a link's ends exist; one call leaves it out.
 */
import { expect, test } from 'vitest';
import { readAnnotationsFrom } from './annotations.pure';
import { roleFromName } from './brand.pure';

const PAGES = new Set(['home', 'checkout']);

test('marks on the board are read one by one, within their limits', () => {
  const link = { id: 'l1', from: 'home', to: 'checkout', label: 'Buy' };
  const back = { from: ' checkout ', to: 'home', label: '  ' };
  // 1e308 is finite until rounding multiplies it by ten, so that stroke is dropped only because
  // the check comes after the rounding.
  const read = readAnnotationsFrom(
    {
      links: [
        null,
        link,
        { ...link, id: 'again' },
        { from: 'home', to: 'home' },
        { from: 'home', to: 'x' },
        back,
      ],
      notes: [{ width: 50, height: 5000, x: 1.6, text: ' Why? ' }, 'no note', {}, { id: 'note-2' }],
      ink: [
        { points: [0, 0, 1] },
        { points: [0, 0, Number.POSITIVE_INFINITY, 1] },
        { points: [0, 0, 1e308, 1] },
        { points: [0, 0, '2', 2] },
        { points: [0, 0, 1.25, -1.25], color: ' #E5484D ' },
        { points: [0, 0, 2, 2], color: '"><script>' },
      ],
    },
    PAGES,
  );
  // A dropped link uses up no id, so the way back becomes link-2. The empty note becomes note-2,
  // which pushes the one that asked for that id to note-2-2. `Math.round` takes halves upwards:
  // 1.25 becomes 1.3, but -1.25 becomes -1.2.
  expect(read).toEqual({
    links: [link, { id: 'link-2', from: 'checkout', to: 'home' }],
    notes: [
      { id: 'note-1', x: 2, y: 0, width: 120, height: 1200, text: ' Why? ' },
      { id: 'note-2', x: 0, y: 0, width: 260, height: 160, text: '' },
      { id: 'note-2-2', x: 0, y: 0, width: 260, height: 160, text: '' },
    ],
    ink: [
      { id: 'ink-1', color: '#e5484d', points: [0, 0, 1.3, -1.2] },
      { id: 'ink-2', color: '#111113', points: [0, 0, 2, 2] },
    ],
  });
  // Without page ids, ends that name unknown pages are kept.
  expect(readAnnotationsFrom({ links: [{ from: 'a', to: 'b' }] }).links).toHaveLength(1);
  expect(readAnnotationsFrom(null, PAGES)).toEqual({ links: [], notes: [], ink: [] });
});

test.each([
  ['Primary / Button', 'primary'],
  ['Accent', 'secondary'],
  ['Page background', 'background'],
  ['Body text', 'text'],
  ['Rectangle 47', null],
  ['primarily decorative', null],
])('a layer called "%s" is for %s', (name, role) => expect(roleFromName(name)).toBe(role));
