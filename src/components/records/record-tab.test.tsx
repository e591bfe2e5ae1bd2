// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { id, openRecord } from '@/common/records/schema';
import { clearSharedReads } from '@/src/quarn-client/reads';
import { withJsonBody } from './record-body.pure';
import { type BusinessRecordKind, RecordTab } from './record-tab';

interface Request {
  path: string;
  method?: string;
  body?: unknown;
}

/**
 * Has neither toForm nor toSend, so that the form's values go out as they are. Its pictures come
 * first and have an empty label: the buttons of a row must pass over them for its name.
 */
const CUPS: BusinessRecordKind = {
  reads: openRecord({ id: id() }),
  path: 'products',
  title: 'Cups',
  columns: [{ key: 'picture', label: '' }, { key: 'name' }],
  addLabel: 'Add cup',
  fields: [{ key: 'name' }],
  deleteQuestion: ({ name }) => `Delete "${name}"?`,
  emptyText: 'No cups yet.',
};

/**
 * What a read finds. The fake doesn't carry out any write, so a test changes this by hand before
 * the press whose reload should show it.
 */
let cups: { id: string; name: string; picture?: string }[];
/** What the daemon answers to anything but a plain read. */
let reply: object;
/**
 * Sees writes only, so that tests can compare all its calls however often the list is read.
 */
const sent = vi.fn();

beforeEach(() => {
  // One more than the 25 of a page, so that `Cup 25` stands alone on the second.
  cups = Array.from({ length: 26 }, (_, at) => ({
    id: `${at}`,
    name: `Cup ${at}`,
    picture: `cups/${at}.png`,
  }));
  reply = { ok: true, status: 200, data: {} };
  window.quarnApi = {
    fetch: async ({ method = 'GET', ...request }: Request) => {
      // A copy, as `cups.pop()` would otherwise reach into the rows the page already holds.
      if (method === 'GET') return { ok: true, status: 200, data: [...cups] };
      sent({ method, ...request });
      return reply;
    },
  } as never;
});

// The tests read the same path, so what one has read must not be left for the next.
afterEach(() => {
  cleanup();
  clearSharedReads();
  sent.mockClear();
});

/**
 * A string has to match the whole name: `Delete` doesn't find `Delete Cup 25`.
 */
const press = (name: string) => userEvent.click(screen.getByRole('button', { name }));

test('when the last record of a page is deleted, the page before it shows', async () => {
  render(<RecordTab projectId="p" kind={CUPS} />);
  await screen.findByText('Showing 1–25 of 26');
  await press('Next');
  screen.getByText('Showing 26–26 of 26');

  // A refused delete leaves the dialog open with the reason, so the same one is pressed again
  // below.
  reply = { ok: false, status: 500, error: { code: 'internal', message: 'It is on sale.' } };
  await press('Delete Cup 25');
  const dialog = within(screen.getByRole('dialog'));
  dialog.getByText('Delete "Cup 25"?');
  await userEvent.click(dialog.getByRole('button', { name: 'Delete' }));
  await dialog.findByText('It is on sale.');

  reply = { ok: true, status: 200, data: {} };
  // Before the press, as the list is read again right after the reply. Offset 25 then lies behind
  // the 25 rows that are left, and the page goes back to 0.
  cups.pop();
  await userEvent.click(dialog.getByRole('button', { name: 'Delete' }));
  await screen.findByText('Showing 1–25 of 25');
  expect(sent).toHaveBeenLastCalledWith({ method: 'DELETE', path: '/projects/p/products/25' });
});

test('a form that was left half done is there again as a whole, until it is cancelled or saved', async () => {
  cups = [];
  const size = { key: 'size', type: 'select', options: [{ value: 'l', label: 'Large' }] } as const;
  render(<RecordTab projectId="p" kind={{ ...CUPS, fields: [{ key: 'name' }, size] }} />);
  await screen.findByText('No cups yet.');
  const shown = () => [
    (screen.getByLabelText('Name') as HTMLInputElement).value,
    screen.getByLabelText('Size').textContent,
  ];
  await press('Add cup');
  await userEvent.type(screen.getByLabelText('Name'), 'Mug');
  // Tab goes on to the size, L picks Large by its first letter, and Escape closes the dialog but
  // keeps the draft, which Cancel drops.
  await userEvent.keyboard('{Tab}L{Escape}');
  await press('Add cup');
  expect(shown()).toEqual(['Mug', 'Large']);
  await press('Cancel');
  await press('Add cup');
  expect(shown()).toEqual(['', '—']);
});

test('what waits for approval stays typed, and can be sent again', async () => {
  cups = [];
  render(<RecordTab projectId="p" kind={CUPS} />);
  await screen.findByText('No cups yet.');
  await press('Add cup');
  // The message is empty, so the note that shows can't come from the reply.
  reply = { ok: false, status: 423, error: { code: 'awaiting_approval', message: '' } };
  // The first Enter comes before anything is written, and sends nothing.
  await userEvent.type(screen.getByLabelText('Name'), '{Enter}Mug{Enter}');
  await screen.findByText(/^Approval requested/);
  // Nor does a stray click beside the dialog lose it.
  fireEvent.pointerDown(document.body);
  fireEvent.click(document.body);
  reply = { ok: true, status: 201, data: {} };
  cups = [{ id: '1', name: 'Mug' }];
  await press('Create');
  await screen.findByRole('cell', { name: 'Mug' });
  expect(sent.mock.calls).toEqual(
    Array(2).fill([{ method: 'POST', path: '/projects/p/products', body: { name: 'Mug' } }]),
  );
});

test('only a whole e-mail address is saved', async () => {
  cups = [];
  render(<RecordTab projectId="p" kind={{ ...CUPS, fields: [{ key: 'email', type: 'email' }] }} />);
  await screen.findByText('No cups yet.');
  await press('Add cup');
  await userEvent.type(screen.getByLabelText('Email'), 'ada@shop{Enter}');
  screen.getByText('Please enter a valid email address');
  // Nor later, when the form is there again.
  await userEvent.keyboard('{Escape}');
  await press('Add cup');
  await press('Create');
  screen.getByText('Please enter a valid email address');
  // Types wherever the focus is, so this holds only if the refused Create has put it at the end of
  // the address.
  await userEvent.keyboard('.test{Enter}');
  expect(sent.mock.calls).toMatchObject([[{ body: { email: 'ada@shop.test' } }]]);
});

test('a record keeps an address that was stored half, until somebody changes it', async () => {
  cups = [{ id: '1', name: 'Ada', email: 'ada@home' } as never];
  const kind: BusinessRecordKind = { ...CUPS, fields: [{ key: 'name' }, { key: 'email', type: 'email' }] };
  render(<RecordTab projectId="p" kind={kind} />);
  await userEvent.click(await screen.findByRole('cell', { name: 'Ada' }));
  await userEvent.type(screen.getByLabelText('Email'), 'x');
  await press('Save changes');
  screen.getByText('Please enter a valid email address');
  // Takes `ada@homex` back to the stored `ada@home`, which passes again as unchanged and is left
  // out of the body.
  await userEvent.type(screen.getByLabelText('Email'), '{Backspace}');
  await userEvent.type(screen.getByLabelText('Name'), ' B.');
  await press('Save changes');
  expect(sent.mock.calls).toMatchObject([[{ body: { name: 'Ada B.' } }]]);
});

test('what was wrong with a form is said until somebody changes it', async () => {
  cups = [];
  const fields = [
    { key: 'email', type: 'email' },
    { key: 'size', type: 'number' },
  ] as const;
  render(<RecordTab projectId="p" kind={{ ...CUPS, fields }} />);
  await screen.findByText('No cups yet.');
  await press('Add cup');
  await userEvent.type(screen.getByLabelText('Size'), '1,250');
  await userEvent.type(screen.getByLabelText('Email'), 'ada@shop');
  for (const [wrong, field, mended] of [
    [/valid email/, 'Email', '.test'],
    [/is no number/, 'Size', '.5'],
  ] as const) {
    // The address is complained about first; once it is mended, the next press gets to the size.
    // `1,250` is refused, while `1,250.5` goes out as `1250.5`.
    await press('Create');
    screen.getByText(wrong);
    await userEvent.type(screen.getByLabelText(field), mended);
    expect(screen.queryByText(wrong)).toBeNull();
  }
  await press('Create');
  expect(sent.mock.calls).toMatchObject([[{ body: { email: 'ada@shop.test', size: '1250.5' } }]]);
});

test('what an agent adds to the content of a page while somebody edits it stays', async () => {
  cups = [{ id: '1', name: 'About', body: { text: 'Tea', pictures: 1 } } as never];
  const kind: BusinessRecordKind = {
    ...CUPS,
    fields: [{ key: 'body', type: 'textarea' }],
    toForm: (row) => ({ ...row, body: JSON.stringify(row.body) }),
    toSend: withJsonBody,
  };
  render(<RecordTab projectId="p" kind={kind} />);
  // Sets the text at once: userEvent.type would read its braces as names of keys.
  const change = (body: object) =>
    fireEvent.change(screen.getByLabelText('Body'), { target: { value: JSON.stringify(body) } });
  // The open dialog hides the list from queries by role, hence `hidden`. The name changes along
  // with the content to give the test something to wait for.
  const changedMeanwhile = async (name: string, body: object) => {
    cups = [{ ...cups[0]!, name, body } as never];
    fireEvent.click(screen.getByRole('button', { name: 'Refresh', hidden: true }));
    await screen.findByRole('cell', { name, hidden: true });
  };
  await userEvent.click(await screen.findByRole('button', { name: /^Edit/ }));
  change({ text: 'Rye', pictures: 1 });
  await changedMeanwhile('About us', { text: 'Tea', pictures: 2, map: true });
  // What was changed is measured against the content at the first change, with 1 picture. Only the
  // text differs from that, so the 2 pictures and the map of the others stay.
  change({ text: 'Rye bread', pictures: 1 });
  await press('Save changes');
  await userEvent.click(await screen.findByRole('button', { name: /^Edit/ }));
  // Comes before anything is typed, so the untouched form takes over map and menu, and leaving
  // them out below counts as taking them out.
  await changedMeanwhile('Us', { text: 'Tea', pictures: 2, map: true, menu: true });
  // What was there to be seen can be taken out.
  change({ text: 'Tea', pictures: 2 });
  await press('Save changes');
  expect(sent.mock.calls.map(([{ body }]) => body.body)).toEqual([
    { text: 'Rye bread', pictures: 2, map: true },
    { text: 'Tea', pictures: 2 },
  ]);
});
