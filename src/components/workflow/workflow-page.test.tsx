// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import { reads } from '@/src/quarn-client/reads';
import { useProjectStore } from '@/src/stores/project';
import { WorkflowPage } from './workflow-page';

// Takes each page out of the document, so that the queries of the next test can't find it.
afterEach(cleanup);

test('a workflow that last ran long ago has run, and its runs are found among the earlier ones', async () => {
  // A higher index is a millisecond older, so the list below is already ordered from newest to
  // oldest.
  const run = (workflow_id: string, index: number) => ({
    id: `${workflow_id}-${index}`,
    workflow_id,
    workflow_name: workflow_id,
    status: workflow_id === 'yearly' ? 'error' : 'success',
    started_at: new Date(1_700_000_000_000 - index).toISOString(),
  });
  // The page first reads 50 runs, and all of those are hourly ones. The yearly run is the 61st, so
  // its row must ask for that workflow's own runs to say how it went.
  const runs = [...Array.from({ length: 60 }, (_, index) => run('hourly', index)), run('yearly', 60)];
  window.quarnApi = {
    fetch: async ({ path, query }) => {
      // Undefined for the project's path, which then gets the runs of all workflows; 'yearly' for
      // that workflow's own path.
      const workflow = /workflows\/(\w+)\/executions/.exec(path)?.[1];
      const data = path.endsWith('executions')
        ? runs
            .filter(({ workflow_id }) => !workflow || workflow_id === workflow)
            .slice(0, Number(query?.limit))
        : ['hourly', 'yearly', 'unused'].map((id) => ({ id, name: id, status: 'ACTIVE' }));
      return { ok: true, status: 200, data };
    },
  } as Partial<QuarnApi> as QuarnApi;
  useProjectStore.setState({ id: 'p' });
  render(<WorkflowPage />);

  // Reads the row anew at each poll, because the link is there before the outcome of the last run
  // is.
  const row = async (name: string) => (await screen.findByRole('link', { name })).closest('li')?.textContent;
  await expect.poll(() => row('yearly')).toContain('Failed');
  await expect.poll(() => row('unused')).toContain('Never run');

  await userEvent.click(screen.getByRole('tab', { name: 'Executions' }));
  await userEvent.click(await screen.findByRole('radio', { name: 'Error' }));
  // Raises the limit from 50 to 100. All 61 runs then arrive, and as 61 is less than 100, the
  // button goes away.
  await userEvent.click(await screen.findByRole('button', { name: 'Show earlier ones' }));
  await screen.findByRole('button', { name: /^yearly/ });
  expect(screen.queryByRole('button', { name: 'Show earlier ones' })).toBeNull();
});

test('a workflow says when it starts now, whatever it was asked for with', async () => {
  // The two differ in the last field of cron, the weekday: 2 is Tuesday and 3 is Wednesday. The
  // Tuesday one is switched off and so must not be named.
  const schedule = (id: string, cron: string, enabled: boolean) => {
    return { id, type: 'schedule', enabled, configuration: { schedule: { cron } } };
  };
  const triggers = [schedule('old', '0 17 * * 2', false), schedule('new', '0 17 * * 3', true)];
  const workflow = { id: 'w', name: 'Write to the choir', status: 'ACTIVE', triggers };
  window.quarnApi = {
    fetch: async ({ path }) => ({ ok: true, status: 200, data: path === '/workflows' ? [workflow] : [] }),
  } as Partial<QuarnApi> as QuarnApi;
  useProjectStore.setState({ id: 'choir' });
  render(<WorkflowPage />);
  await screen.findByText('Every Wednesday at 17:00');
});

test('only who asks for the latest runs waits for them', async () => {
  // The fetch below looks at this variable at each call, so replacing the promise later holds back
  // only the requests made from then on.
  let answered: Promise<unknown> = Promise.resolve();
  window.quarnApi = {
    fetch: async () => answered.then(() => ({ ok: true, status: 200, data: [] })),
  } as Partial<QuarnApi> as QuarnApi;
  useProjectStore.setState({ id: 'bakery' });
  render(<WorkflowPage />);
  await userEvent.click(screen.getByRole('tab', { name: 'Executions' }));
  const button = await screen.findByRole<HTMLButtonElement>('button', { name: 'Refresh' });
  // Everything from the opening must be over, or the count below could belong to it.
  await expect.poll(() => reads.isFetching()).toBe(0);

  let answer = () => {};
  answered = new Promise<void>((done) => {
    answer = done;
  });
  // Not awaited, since it can't end before answer is called. It stands for a reading in the
  // background, which must leave the button usable; only the click disables it.
  void reads.refetchQueries();
  await expect.poll(() => reads.isFetching()).toBeGreaterThan(0);
  expect(button.disabled).toBe(false);
  await userEvent.click(button);
  expect(button.disabled).toBe(true);
  answer();
  await expect.poll(() => button.disabled).toBe(false);
});
