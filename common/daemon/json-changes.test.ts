/*
 * Pins down how withChanges joins two edits of one JSON value. It gets what there is now, what the
 * edit started from and what the edit made of it, and returns both changes in one value. The cases
 * go from fields to lists of words, rows with ids and rows without, because each shape is joined
 * by another rule. They build their own values, so they share no state and need no order.
 */
import { expect, test } from 'vitest';
import { isSameJson, withChanges } from './json-changes.pure';

test('what two people changed of one record is joined field by field', () => {
  const before = { name: 'Shop', voice: 'calm', colors: { primary: 'red', accent: 'blue' }, tags: ['a'] };
  // Voice is missing here and counts as taken away. That wins over the `loud` in `now`, so the
  // expected record has none.
  const mine = { name: 'Store', colors: { primary: 'red', accent: 'green' }, tags: ['a', 'b'] };
  const now = {
    ...before,
    voice: 'loud',
    colors: { primary: 'pink', accent: 'blue', text: 'grey' },
    tags: ['c'],
  };
  // For tags, `now` swapped a for c and `mine` added b, which leaves ['c', 'b']. The cast is
  // needed because `mine` lacks voice and colors.text.
  expect(withChanges(now, before, mine as typeof now)).toEqual({
    name: 'Store',
    colors: { primary: 'pink', accent: 'green', text: 'grey' },
    tags: ['c', 'b'],
  });
  expect(isSameJson({ a: 1, b: undefined }, { a: 1 })).toBe(true);
  expect(isSameJson({ a: null }, {})).toBe(false);
});

test('of a list of words both additions and removals count, but the arguments of a program stay as one wrote them', () => {
  const before = { labels: ['bug', 'web'], args: ['--port', '1'] };
  const mine = { labels: ['web', 'urgent'], args: ['--port', '2'] };
  // The -v is lost in the result: `mine` changed args, so its list replaces this one as a whole.
  const now = { labels: ['design', 'bug', 'web'], args: ['--port', '3', '-v'] };
  expect(withChanges(now, before, mine)).toEqual({
    labels: ['design', 'web', 'urgent'],
    args: ['--port', '2'],
  });
  // Without a list in `before` nothing counts as taken away, so the words of both stay.
  expect(withChanges<{ labels?: string[] }>({ labels: ['a'] }, {}, { labels: ['b'] })).toEqual({
    labels: ['a', 'b'],
  });
});

// Row qa goes because `mine` dropped it and `now` left it unchanged. Row old stays although `now`
// dropped it, because `mine` gave it another agent.
test('rows of a list are joined by their ids, and one that was changed here doesn’t go', () => {
  const row = (id: string, agent = 'claude') => ({ id, agent });
  const before = [row('pm'), row('web'), row('qa'), row('old')];
  const mine = [row('pm'), row('new'), row('web', 'codex'), row('old', 'cursor')];
  const now = [row('added'), row('qa'), row('web'), row('pm', 'opencode')];
  expect(withChanges(now, before, mine)).toEqual([
    row('added'),
    row('pm', 'opencode'),
    row('new'),
    row('web', 'codex'),
    row('old', 'cursor'),
  ]);
  // Where only the others moved rows, theirs is the order.
  expect(withChanges([row('b'), row('a')], [row('a'), row('b')], [row('a', 'codex'), row('b')])).toEqual([
    row('b'),
    row('a', 'codex'),
  ]);
});

// In the first row of the table, the second record takes field B from `now` and value 2 from
// `mine`: records at matching places are joined field by field.
test('of records without ids, what two people changed, added and took away is joined by their places', () => {
  const rule = (field: string, value = '') => ({ field, value });
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((field) => rule(field)) as [object, object, object, object];
  const changed = [a, { value: '', field: 'B' }, rule('c', '3')];
  const table = [
    {
      mine: [rule('a', '1'), rule('b', '2'), c],
      now: changed,
      all: [rule('a', '1'), rule('B', '2'), rule('c', '3')],
    },
    { mine: [a, rule('mine'), c], now: changed, all: [a, rule('mine'), rule('c', '3')] },
    { mine: [d, a, b, c], now: changed, all: [d, ...changed] },
    { mine: [b, c], now: changed, all: changed.slice(1) },
    { mine: [a, b, c, d], now: [a, rule('x'), b, c], all: [a, rule('x'), b, c, d] },
    // What somebody rewrote doesn't go.
    { mine: [rule('a', '1'), b, c], now: [b, c, d], all: [rule('a', '1'), b, c, d] },
    // What both have is there once.
    { mine: [a, b, c, d, rule('e')], now: [a, b, c, d], all: [a, b, c, d, rule('e')] },
  ];
  for (const { mine, now, all } of table)
    expect(withChanges<{ rules: object[] }>({ rules: now }, { rules: [a, b, c] }, { rules: mine })).toEqual({
      rules: all,
    });
  expect(withChanges<{ rules?: object[] }>({ rules: [a] }, {}, { rules: [b] })).toEqual({ rules: [a, b] });
});
