// @vitest-environment jsdom
import { createEvent, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { StoredValue } from './cell-text';
import { DataGrid, GridRow } from './data-grid';

// Copies selections across real grid rows and reads what the grid puts on the clipboard. Undefined
// means that the grid stepped aside and left the copying to the browser.
test('rows are copied as a spreadsheet takes them, a word as it is', () => {
  // The line break in the second address would split a spreadsheet row; the copied text must have
  // a space there instead.
  const flats = [
    ['Linden Road 4', '850'],
    ['Ring 12,\n2nd floor', '1200'],
  ];
  const columns = ['address', 'rent'].map((key) => ({ key, header: key }));
  const block = () => flats.map((cells, at) => <GridRow key={cells[0]} index={at} cells={cells} />);
  render(<DataGrid label="flats" columns={columns} total={2} block={block} />);
  // `end` is an offset into the last cell: 1 lies behind its only text node, so the cell is
  // included, and 0 lies before it, so nothing of it is.
  const copied = (from: string, to: string | RegExp, end = 1, form = 'text/plain') => {
    getSelection()?.setBaseAndExtent(screen.getByText(from), 0, screen.getByText(to), end);
    const grid = screen.getByRole('grid');
    const copied = new Map<string, string>();
    fireEvent(grid, createEvent.copy(grid, { clipboardData: { setData: copied.set.bind(copied) } }));
    return copied.get(form);
  };
  expect(copied('Linden Road 4', '1200')).toBe('Linden Road 4\t850\nRing 12, 2nd floor\t1200');
  expect(copied('Linden Road 4', '850')).toBe('Linden Road 4\t850');
  expect(copied('Linden Road 4', '850', 1, 'text/html')).toContain('<td>Linden Road 4</td><td>850</td>');
  // A single cell that shows its whole value needs no help from the grid.
  expect(copied('850', '850')).toBeUndefined();
  // Three clicks mark a cell up to the beginning of the next one, also in the next row.
  expect(copied('Linden Road 4', '850', 0)).toBeUndefined();
  // The second row is touched by the selection, but no text of it is inside, so it must not count
  // as a second row.
  expect(copied('850', /^Ring/, 0)).toBeUndefined();
});

test('a long value, of which the table shows the beginning, is copied as a whole', () => {
  const address = 'Linden Road 4, care of the bicycle workshop in the second yard, ring twice';
  // The tooltips are what the test finds the cells by: the flag is shown as a tick and has 'true'
  // as its title.
  const cells = [address, true].map((value) => (
    <StoredValue key={String(value)} value={value} mode="simple" />
  ));
  const columns = ['address', 'ready'].map((key) => ({ key, header: key }));
  const block = () => <GridRow index={0} cells={cells} />;
  render(<DataGrid label="houses" columns={columns} total={1} block={block} />);
  const grid = screen.getByRole('grid', { name: 'houses' });
  const copied = (to: string) => {
    getSelection()?.setBaseAndExtent(screen.getByTitle(address), 0, screen.getByTitle(to), 1);
    const setData = vi.fn();
    fireEvent(grid, createEvent.copy(grid, { clipboardData: { setData } }));
    // Plain text is written first, so the first call's second argument is that text.
    return setData.mock.calls[0]?.[1];
  };
  expect(copied('true')).toBe(`${address}\t✓`);
  // Unlike a short single cell, a shortened one is taken over by the grid even when it is copied
  // alone.
  expect(copied(address)).toBe(address);
});

// Sorting must scroll back to the top and forget the current row, whose number would now mean
// another record.
test('another order is seen from its first row', () => {
  const onSort = vi.fn();
  const columns = [{ key: 'rent', header: 'Rent', onSort }];
  render(<DataGrid label="rents" columns={columns} total={900} block={() => null} />);
  const grid = screen.getByRole('grid', { name: 'rents' });
  // Goes to row 899, whose top is at 899 × 33 = 29667, so the grid has to scroll. The rows
  // themselves aren't needed, hence the empty block.
  fireEvent.keyDown(grid, { key: 'End' });
  expect(grid.scrollTop).toBeGreaterThan(0);
  fireEvent.click(screen.getByRole('button', { name: 'Rent' }));
  expect(onSort).toHaveBeenCalledOnce();
  // A null attribute shows that no row is marked as current any more.
  expect([grid.scrollTop, grid.getAttribute('aria-activedescendant')]).toEqual([0, null]);
});
