// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { RecordTagFilter } from './record-list';
import {
  appendPage,
  countLabel,
  emptyPaging,
  isUnfiltered,
  pageParams,
  removeRow,
} from './record-paging.pure';

// Without this the buttons of one test would still be there when the next one looks for its own.
afterEach(cleanup);

const rows = (...ids: number[]) => ids.map((id) => ({ id: String(id) }));
/**
 * The total is 5 throughout, so these short pages never count as the last one.
 */
const page = (offset: number, ...ids: number[]) => ({ items: rows(...ids), total: 5, limit: 2, offset });

test('asks for what is set, page by page', () => {
  // Blanks count as no filter, and an offset of 0 is left out.
  expect(pageParams({ q: '  ' }, 0)).toEqual({ limit: '50', withTotal: '1' });
  expect(pageParams({ q: ' cart ', infra: 'database' }, 50)).toEqual({
    limit: '50',
    withTotal: '1',
    offset: '50',
    q: 'cart',
    infra: 'database',
  });
  expect(isUnfiltered({ q: '  ' })).toBe(true);
});

test('pages follow each other without doubles, and late answers of another filter are dropped', () => {
  const first = appendPage(emptyPaging('a'), 'a', page(0, 1, 2));
  // Row 2 comes again at the head of this page. It is found among the rows, and the page is put in
  // from there.
  const second = appendPage(first, 'a', page(2, 2, 3));
  expect(second.rows).toEqual(rows(1, 2, 3));
  // toBe asks for the very same object, so that a late answer causes no change of state.
  expect(appendPage(second, 'b', page(0, 9))).toBe(second);
  // Row 4 was not shown before, so nothing tells what follows it and the old rows go.
  expect(appendPage(second, 'a', page(0, 4)).rows).toEqual(rows(4));
  // The page ends with row 2, so row 3 behind it stays, while row 1 is no longer in the page's
  // range and goes.
  expect(appendPage(second, 'a', page(0, 0, 2)).rows).toEqual(rows(0, 2, 3));
  expect([emptyPaging('a'), second].map(countLabel)).toEqual(['', '3 of 5']);
  expect(removeRow(second, 'x')).toBe(second);
  expect(countLabel(removeRow(second, '1'))).toBe('2 of 4');
});

// Columns: name, ids shown, the page's offset and total, its ids, and the ids expected afterwards.
test.each([
  ['the last of all', [1, 2, 3], { offset: 0, total: 2 }, [1, 2], [1, 2]],
  ['all', [1, 2], { offset: 0, total: 0 }, [], []],
  ['one further down', [1, 2, 3, 4, 5], { offset: 2, total: 5 }, [3, 5, 6], [1, 2, 3, 5, 6]],
  ['the last page', [1, 2, 3], { offset: 2, total: 2 }, [], [1, 2]],
  [
    'none: one from further down came to the top',
    [1, 2, 3, 4],
    { offset: 0, total: 4 },
    [4, 1],
    [4, 1, 2, 3],
  ],
])('a page that is read again no longer has what was deleted: %s', (_, shown, at, items, left) => {
  const known = { key: 'a', rows: rows(...shown), total: shown.length, loaded: true };
  expect(appendPage(known, 'a', { ...at, limit: 2, items: rows(...items) }).rows).toEqual(rows(...left));
});

test('of many tags the first are offered, and always the picked one', async () => {
  const tags = Array.from({ length: 11 }, (_, at) => ({ name: `tag ${at}`, color: 'red' }));
  const onPick = vi.fn();
  render(<RecordTagFilter tags={tags} value="TAG 9" onPick={onPick} />);
  const names = () => screen.getAllByRole('button').map(({ textContent }) => textContent);
  // The picked tag and the first seven others make eight.
  expect(names()).toEqual(['All', 'tag 9', ...[0, 1, 2, 3, 4, 5, 6].map((at) => `tag ${at}`), '+3 more']);
  await userEvent.click(screen.getByText('+3 more'));
  // "All", eleven tags and the button that folds them again.
  expect(names()).toHaveLength(13);
  await userEvent.click(screen.getByText('tag 9'));
  await userEvent.click(screen.getByText('tag 3'));
  // The value stays "TAG 9" between the clicks, as the mock changes nothing.
  expect(onPick.mock.calls).toEqual([[undefined], ['tag 3']]);
});
