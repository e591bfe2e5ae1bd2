/*
 * Pins down how steps become timeline items and which viewer a file gets. Steps go through `item`,
 * which fills in the required fields, so each case names only what matters to it. The file cases
 * at the end call viewerOf directly and share nothing with the steps.
 */
import { expect, test } from 'vitest';
import { viewerOf } from './file-preview-drawer';
import { stepToTimelineItem } from './task-timeline.pure';

/**
 * The spread comes last, so a case can override the defaults, as the failed ones do with `status`.
 */
const item = (step: object) =>
  stepToTimelineItem({ id: '1', status: 'completed', created_at: '2026-01-02T10:00:00Z', ...step });

// The first two rows show that failure outranks what the type says. The blank name in the first
// must also give way to a title made from the type.
test.each([
  [{ type: 'bridge:clickOnRef', name: ' ', status: 'failed' }, 'error', 'Click On Ref'],
  [{ type: 'human-in-the-loop', name: 'Ask', status: 'failed' }, 'error', 'Ask'],
  [{ type: 'human-in-the-loop' }, 'decision', 'Human in the loop'],
  [{ type: 'web-search' }, 'browser', 'Web search'],
  [{ type: 'e2b-run' }, 'file', 'E2b run'],
  [{ type: 'bridge:takeScreenshot' }, 'desktop', 'Take Screenshot'],
  [{ type: 'bridge:' }, 'desktop', 'Working'],
  [{}, 'status', 'Working'],
])('the step %j is of the kind %s and titled "%s"', (step, kind, title) => {
  expect(item(step)).toMatchObject({ kind, title });
});

test('a failed step says why, wherever the reason stands', () => {
  const failed = { type: 'x', status: 'failed' };
  expect(item(failed).detail).toEqual({ kind: 'error', message: 'Step failed' });
  // The spaces around the reason are trimmed off.
  expect(item({ ...failed, errors: { message: ' Gone ' } }).detail).toMatchObject({ message: 'Gone' });
  expect(item({ ...failed, error_message: 'Late' }).detail).toMatchObject({ message: 'Late' });
});

test('other addresses of a page count only while "url" is absent', () => {
  const visit = (metadata: object) => item({ type: 'browser', metadata }).detail;
  expect(visit({ page_url: 'https://a.example' })).toMatchObject({ url: 'https://a.example' });
  // A number is still a present `url`, so `page_url` isn't tried, and the number is then dropped
  // for not being text.
  expect(visit({ url: 7, page_url: 'https://a.example' })).toMatchObject({ url: undefined });
});

test('what waits for a person is pending, what lists tools is technical', () => {
  expect(item({ status: 'waiting_human' }).status).toBe('pending');
  expect(item({ type: 'list-toolkits' }).technical).toBe(true);
  expect(item({ type: 'file-write' }).technical).toBe(false);
});

// Where hints disagree, a name ending in .md outranks the type 'image', but the kind 'link'
// outranks such a name.
test.each([
  [{ name: 'late.csv', url: 'https://files.example/1', type: 'other' }, 'table'],
  [{ name: 'Letter', url: 'https://example.com/', kind: 'url' }, 'link'],
  [{ name: 'Plan', url: 'file:///home/a/plan%201.md', type: 'document' }, 'text'],
  [{ name: 'chart.md', url: 'https://files.example/2', type: 'image' }, 'text'],
  [{ name: 'README.md', url: 'https://example.com/readme.md', kind: 'link' }, 'link'],
  [{ name: 'Invoices', url: 'file:///home/a/invoices', kind: 'folder' }, 'file'],
])('%j is shown as a %s', (file, viewer) => {
  expect(viewerOf({ id: '1', ...file })).toBe(viewer);
});
