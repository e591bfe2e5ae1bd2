// @vitest-environment jsdom
import { createEvent, fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { DataGrid, GridRow } from './data-grid';

vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    disconnect() {}
  },
);

test('rows are copied as a spreadsheet takes them, a word as it is', () => {
  const flats = [
    ['Linden Road 4', '850'],
    ['Ring 12,\n2nd floor', '1200'],
  ];
  const columns = ['address', 'rent'].map((key) => ({ key, header: key }));
  const block = () => flats.map((cells, at) => <GridRow key={cells[0]} index={at} cells={cells} />);
  render(<DataGrid label="flats" columns={columns} total={2} block={block} />);
  const copied = (from: string, to: string | RegExp, end = 1) => {
    getSelection()?.setBaseAndExtent(screen.getByText(from), 0, screen.getByText(to), end);
    const grid = screen.getByRole('grid');
    const copied = new Map<string, string>();
    fireEvent(grid, createEvent.copy(grid, { clipboardData: { setData: copied.set.bind(copied) } }));
    return copied.get('text/plain');
  };
  expect(copied('Linden Road 4', '1200')).toBe('Linden Road 4\t850\nRing 12, 2nd floor\t1200');
  expect(copied('Linden Road 4', '850')).toBe('Linden Road 4\t850');
  expect(copied('850', '850')).toBeUndefined();
  // Three clicks mark a cell up to the beginning of the next one, also in the next row.
  expect(copied('Linden Road 4', '850', 0)).toBeUndefined();
  expect(copied('850', /^Ring/, 0)).toBeUndefined();
});
