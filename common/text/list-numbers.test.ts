/*
 * Checks which numbers at the beginning of a line plainNumbers escapes as words and which it
 * leaves to count items.
 */
import { expect, it } from 'vitest';
import { plainNumbers } from './list-numbers.pure';

// The second value is how many lines at the top stay items: 3 and 4 count up, but 10 doesn't go on
// from 4.
it.each([
  ['17. mai: brev\n3. juni: ring\n24. juni: trykk'],
  ['1. mai: fri\n   - tog\n17. mai: fest'],
  ['15. mai\n15. juni\n\nVi ses\n17. mai'],
  ['3. a\n4. b\n\n10. c\n11. d', 2],
  ['> 3) mai\n> 1) juni'],
  ['1986. A good year'],
])('the numbers of %j are words', (text, items = 0) => {
  const written = plainNumbers(text).split('\n');
  const plain = text
    .split('\n')
    .map((line, at) => (at < items ? line : line.replace(/(\d)([.)])/, '$1\\$2')));
  expect(written).toEqual(plain);
});

// Numbers in fences or indented by four are code, and a list may go on behind them.
it.each([
  '1. Buy bread',
  '1. a\n1. b\n1. c',
  '4. a\n5. b',
  '9. a\n   more\n\n   and more\n\n10. b\n11. c',
  '1. a\n   1. x\n   2. y\n2. b\n   - z\n\n     1. deep\n3. c',
  '1. Run\n```\n7. x\n3. y\n```\n2. Then\n\nNow:\n\n3. ```sh\n   x\n   ```\n4. End',
  'Log:\n\n    17. x\n    3. y',
])('those of %j count items, or are code', (text) => {
  expect(plainNumbers(text)).toBe(text);
});
