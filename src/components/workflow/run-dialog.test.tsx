// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import { RunDialog } from './run-dialog';

test('a run whose answer got lost isn’t begun once more by trying again, and the next time it is', async () => {
  const runs: object[] = [];
  let isAway = true;
  window.quarnApi = {
    fetch: async ({ method }) => {
      const id = `run-${runs.length}`;
      // The run is recorded before `isAway` is looked at: it has begun, and only its answer is
      // lost.
      if (method === 'POST') runs.push({ id, mode: 'manual', started_at: new Date().toISOString() });
      if (isAway)
        return { ok: false, status: 502, error: { code: 'not_connected', message: 'Nobody answers.' } };
      // Anything but a POST gets the list of runs, in which the dialog looks for the one it began.
      return { ok: true, status: 200, data: method === 'POST' ? { id } : runs };
    },
  } as Partial<QuarnApi> as QuarnApi;
  const shown: (string | null)[] = [];
  const show = () => {
    const workflow = { id: 'w', name: 'Letters', workflow_type: null };
    return render(
      <RunDialog open onOpenChange={() => {}} workflow={workflow} onExecuted={({ id }) => shown.push(id)} />,
    );
  };
  const run = () => userEvent.click(screen.getByRole('button', { name: 'Run' }));

  const first = show();
  await run();
  await screen.findByRole('alert');
  isAway = false;
  // Same dialog and same input, so this counts as the same attempt: run-0 is found in the list and
  // no second one is posted.
  await run();
  await expect.poll(() => shown).toEqual(['run-0']);
  first.unmount();
  // A dialog mounted anew draws a new `occasion`, so the same input now begins run-1.
  show();
  await run();
  await expect.poll(() => shown).toEqual(['run-0', 'run-1']);
  expect(runs).toHaveLength(2);
});
