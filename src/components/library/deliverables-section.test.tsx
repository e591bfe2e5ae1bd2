// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { expect, test } from 'vitest';
import type { DeliverableGroup } from './deliverables.pure';
import { DeliverablesSection } from './deliverables-section';

/**
 * `map` hands over the index as `at`, and each step back is one minute, so `ALL` runs from the
 * newest task to the oldest. The cast lets a file do without the fields that these tests don't
 * need.
 */
const madeBy = (name: string, at: number) =>
  ({
    taskId: name,
    title: `Task of ${name}`,
    createdAt: new Date(1_700_000_000_000 - at * 60_000).toISOString(),
    artifacts: [{ id: name, name, type: 'document', url: `https://example.com/${name}` }],
  }) as unknown as DeliverableGroup;
const ALL = ['quote.md', 'photos.zip', 'plan.md', 'letter.md', 'letter-2.md'].map(madeBy);

/**
 * Plays the part of the hook that reads tasks: `pages` says how many of the five groups are known.
 * At five, `readEarlier` becomes undefined, which tells the section that nothing lies further
 * back.
 */
function Library() {
  const [pages, setPages] = useState(1);
  const [loading, setLoading] = useState(false);
  const readEarlier = () => {
    setLoading(true);
    // The answer comes in a later turn, so the section renders once with `loading` set and once
    // with it cleared, and that change moves its search on.
    setTimeout(() => {
      setPages((known) => known + 1);
      setLoading(false);
    });
  };
  return (
    <DeliverablesSection
      groups={ALL.slice(0, pages)}
      loading={loading}
      failed={false}
      partial={false}
      readEarlier={pages < ALL.length ? readEarlier : undefined}
    />
  );
}

test('whoever looks for a file in earlier tasks is led to the next one that is so called', async () => {
  render(<Library />);
  fireEvent.change(screen.getByRole('searchbox'), { target: { value: 'letter' } });
  fireEvent.click(screen.getByRole('radio', { name: 'List' }));
  // One click has to read three times: the second and third tasks hold no "letter", the fourth
  // does, and there the search stops, before `letter-2.md`.
  fireEvent.click(screen.getByRole('button', { name: 'Look through earlier tasks' }));
  expect(await screen.findByText('letter.md')).toBeTruthy();
  expect(screen.queryByText('letter-2.md')).toBeNull();
  fireEvent.click(await screen.findByRole('button', { name: 'Look through earlier tasks' }));
  expect(await screen.findByText('letter-2.md')).toBeTruthy();
  expect(screen.queryByRole('button', { name: /earlier|Loading/ })).toBeNull();
});

test('nothing is said to be there only once every task has been looked at', () => {
  const nothing = { groups: [], loading: false, failed: false, partial: false };
  // With `readEarlier` given, an empty list may speak of the latest tasks only.
  const { rerender } = render(<DeliverablesSection {...nothing} readEarlier={() => {}} />);
  expect(screen.getByRole('status').textContent).toBe('The latest tasks made no files.');
  rerender(<DeliverablesSection {...nothing} />);
  expect(screen.getByRole('status').textContent).toBe('Nothing produced yet.');
});
