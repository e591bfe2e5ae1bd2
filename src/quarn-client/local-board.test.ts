// @vitest-environment jsdom

import { beforeEach, expect, test, vi } from 'vitest';
import type { WorkItemRow } from '@/common/records/work-item';
import {
  localWorkItemRequest,
  resetLocalBoard,
  setLocalBoardMode,
  shouldUseLocalWorkItems,
} from './local-board';

/**
 * The escaped space shows that paths are decoded: requests to p%201 and the reset of “p 1” have to
 * meet in the same board.
 */
const ROOT = '/projects/p%201/work-items';
/**
 * Goes past shouldUseLocalWorkItems, so the board answers here whether or not the mode is on.
 */
const send = (method: string, path = '', body?: unknown) =>
  localWorkItemRequest({ path: ROOT + path, method, body });
const list = () => send('GET').data as WorkItemRow[];

// Clears the board but not the mode. The first request of a test then seeds the samples again.
beforeEach(() => resetLocalBoard('p 1'));

test('only a project in demo mode is answered here', () => {
  expect(shouldUseLocalWorkItems(ROOT)).toBe(false);
  setLocalBoardMode('p 1', true);
  expect([ROOT, `${ROOT}/x`, '/projects/other/work-items', '/apps'].map(shouldUseLocalWorkItems)).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test('items are made, changed and deleted by the rules of the real board', () => {
  expect(list().map(({ status }) => status)).toEqual(['backlog', 'in-progress', 'in-review', 'done']);
  // “archived” is no status, so the item keeps backlog. The samples hold LOCAL-1 to LOCAL-4, which
  // makes this one LOCAL-5.
  const made = send('POST', '', { title: ' Menu ', status: 'archived', priority: 'urgent' })
    .data as WorkItemRow;
  expect(made).toMatchObject({ title: 'Menu', key: 'LOCAL-5', status: 'backlog', priority: 'urgent' });
  expect(list()[0]?.id).toBe(made.id);
  expect(send('PATCH', `/${made.id}`, { title: ' ' }).status).toBe(400);
  expect(send('POST', `/${made.id}/dispatch`).data).toMatchObject({ started: false });
  expect(send('GET', `/${made.id}`).data).toMatchObject({ status: 'in-progress' });
  expect(send('DELETE', `/${made.id}`).data).toEqual({ deleted: true, id: made.id });
  expect(send('GET', `/${made.id}`).error?.message).toBe(`No local work item with id "${made.id}".`);
});

// Four characters stand for three bytes, and each = takes one away. The blank is dropped before
// counting, so “AA ==” gives 4 × 3 / 4 − 2 = 1.
test.each([
  ['AAAA', 3],
  ['AA ==', 1],
  ['AAA=', 2],
])('an attachment of %s is %i bytes', (dataBase64, sizeBytes) => {
  const id = list()[0]!.id;
  const body = { fileName: 'a.txt', dataBase64 };
  expect(send('POST', `/${id}/attachments`, body).data).toMatchObject({ sizeBytes, storagePath: '' });
});

test('without room in the browser the board says so', () => {
  // After the reset even a GET has to store the samples first, and that write fails here.
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('QuotaExceededError');
  });
  expect(send('GET')).toMatchObject({ ok: false, status: 0, error: { code: 'local_storage_unavailable' } });
  full.mockRestore();
  expect(send('GET').ok).toBe(true);
});
