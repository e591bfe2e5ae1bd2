// @vitest-environment jsdom
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getAiAgentTasksByProjectId, getTaskHeads, type TaskHead } from '@/src/actions/ai-agent-tasks';
import { RecentWorkProvider, useRecentWork } from '@/src/components/common/recent-work';
import { useOpenTask } from '@/src/components/console/use-open-task';
import { useProjectStore } from '@/src/stores/project';
import { useProjectWork } from './use-project-work';

// Without a factory, the module's exported functions become mocks that return undefined until a
// test gives them an answer.
vi.mock('@/src/actions/ai-agent-tasks');
vi.mock('@/src/actions/project-channels');
/**
 * Vitest moves `vi.mock` above the imports, so the factory below runs before this constant is set.
 * That works because `push` is read only when `useRouter` is called, during a render.
 */
const push = vi.fn();
vi.mock('next/navigation', () => ({ useRouter: () => ({ push }), usePathname: () => '/home' }));

/**
 * Within this module the name hides the global `fetch`. It takes one request object, which is why
 * the tests look for `path` and `method` in the first argument.
 */
const fetch = vi.fn<(request: { path: string; method?: string }) => Promise<unknown>>();
// Set anew before each test, because two of the tests below delete it. `subscribe` hands back an
// unsubscribe function that does nothing, so a hook can call it on unmount.
beforeEach(() => {
  window.quarnApi = { fetch, console: { subscribe: () => () => {} } } as never;
});
// Unmounts the hooks that a test rendered, so that their effects and timers don't run on into the
// next one.
afterEach(cleanup);

test('the palette knows every task of a project, each once', async () => {
  fetch.mockResolvedValue({ ok: true, status: 200, data: [] });
  const tasks = Array.from({ length: 1200 }, (_, id) => ({ id: `${id}`, task: 'x', status: 'completed' }));
  // With a limit of 500, for example, the offsets 0, 500 and 1000 give the tasks 0–499, 499–998
  // and 999–1199. That is 1201 rows for 1200 tasks, since 499 comes twice. A length of exactly
  // 1200 therefore shows that nothing is lost and nothing doubled.
  vi.mocked(getTaskHeads).mockImplementation(async (_, { limit, offset }) =>
    // While the pages are read, a new task pushes the last of the first page onto the second.
    tasks.slice(Math.max(0, offset - 1), offset + limit - (offset ? 1 : 0)).map((task) => task as TaskHead),
  );
  const { result } = renderHook(() => useProjectWork('p'));
  await waitFor(() => expect(result.current.work).toHaveLength(1200));
});

test('a task that was done long ago is found by its number', async () => {
  vi.mocked(getTaskHeads).mockResolvedValue([]);
  const old = { id: 't', key: 'SHO-9', title: 'Bake bread', status: 'accepted' };
  // The board doesn't list the task, so its key can come only from the request for SHO-9. Other
  // paths get an empty list, so the lower-case search has to be turned into the upper-case key
  // before it is asked for.
  const answers: Record<string, unknown> = {
    '/conversations': [{ id: 'c', title: 'Bake bread', project_task_id: 't' }],
    '/projects/p/task-board': { tasks: [], acceptedTotal: 600 },
    '/project-tasks/SHO-9': old,
  };
  fetch.mockImplementation(async ({ path }) => ({ ok: true, status: 200, data: answers[path] ?? [] }));
  const { result } = renderHook(() => useProjectWork('p', 'sho-9'));
  // The list may still be empty on the first tries, hence the optional access; `waitFor` repeats
  // the check until the reads have arrived.
  await waitFor(() => expect(result.current.work[0]?.texts).toContain('sho-9'));
});

test('a task is opened in its own channel, which stays its channel', async () => {
  fetch.mockResolvedValue({ ok: true, status: 200, data: { id: 't', title: 'Shop', channel_id: 'c' } });
  const { result } = renderHook(() => useOpenTask('p'));
  await act(() => result.current.openTask({ taskId: 't' }));
  expect(push).toHaveBeenCalledWith('/projects/p/channel/c?task=t');
  // Opening only reads the task. A PATCH would mean that it had been moved to another channel.
  expect(fetch.mock.calls.filter(([{ method }]) => method === 'PATCH')).toEqual([]);

  // What an agent does on this computer is on no board.
  fetch.mockResolvedValue({ ok: false, status: 404, error: { code: 'not_found', message: '' } });
  await act(() => result.current.openTask({ taskId: 'own' }));
  // `push` still holds the call from the first half of the test, so the last call is the one to
  // check.
  expect(push).toHaveBeenLastCalledWith('/dashboard?taskId=own');
});

test('an AI task that an agent works on is opened on its own page', async () => {
  // This 404 has no `code`, unlike the one in the test above, yet it has to lead to the same page.
  fetch.mockResolvedValue({ ok: false, status: 404, error: { message: 'There is no such task.' } });
  const { result } = renderHook(() => useOpenTask('p'));
  await act(() => result.current.openTask({ taskId: 'ai' }));
  expect(push).toHaveBeenCalledWith('/dashboard?taskId=ai');
});

test('after a weekend of scheduled runs the latest of them stands beside what somebody asked for', async () => {
  delete window.quarnApi;
  useProjectStore.setState({ id: 'weekend' });
  // The sixty runs share one `cron_job_id`, so they count as one job, and the first in the list,
  // run-0, stands for them all.
  const run = (id: number) => ({ id: `run-${id}`, name: 'News', metadata: { cron_job_id: 'news' } });
  // The letter is the 61st entry. A read that stopped at sixty would return nothing but runs and
  // never reach it.
  const all = [...Array.from({ length: 60 }, (_, id) => run(id)), { id: 'own', name: 'Write a letter' }];
  vi.mocked(getAiAgentTasksByProjectId).mockImplementation(
    async (_, __, { limit } = {}) =>
      all
        .slice(0, limit)
        .map((task) => ({ task: '', status: 'completed', created_at: '', ...task })) as never,
  );
  const { result } = renderHook(useRecentWork, { wrapper: RecentWorkProvider });
  await waitFor(() => expect(result.current.items.map(({ taskId }) => taskId)).toEqual(['run-0', 'own']));
  // run-0 comes first in the list, but a schedule started it, so the link passes over it.
  expect(result.current.latestAskedHref).toBe('/dashboard?taskId=own');
});

test('a queued task is seen to begin, to end and to grow old, though nobody tells of it', async () => {
  delete window.quarnApi;
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('visible');
  useProjectStore.setState({ id: 'p' });
  let status = 'pending';
  // Has to come before `created_at`, so that the task's age is measured on the same fake clock
  // that is moved on below.
  vi.useFakeTimers();
  const created_at = new Date().toISOString();
  // Reads `status` at each call, so a changed value is seen only once the hook asks again.
  vi.mocked(getAiAgentTasksByProjectId).mockImplementation(
    async () => [{ id: 't', task: '', status, created_at }] as never,
  );
  try {
    const { result } = renderHook(useRecentWork, { wrapper: RecentWorkProvider });
    const wait = () => act(() => vi.advanceTimersByTimeAsync(10_000));
    await wait();
    for (const [next, shown] of [
      ['in_progress', 'working'],
      ['completed', 'success'],
    ] as const) {
      // No event is sent after this change. The hook has to read again within the ten seconds that
      // follow, or the old status is still shown.
      status = next;
      await wait();
      expect(result.current.items[0]?.status).toBe(shown);
    }
    // Three waits of 10 seconds and these 120 make 150 seconds since the task was created, which
    // is shown as two whole minutes.
    await act(() => vi.advanceTimersByTimeAsync(120_000));
    expect(result.current.items[0]?.detail).toBe('2m ago');
  } finally {
    // Runs even if an expectation throws, so that the fake clock doesn't outlast the test.
    vi.useRealTimers();
  }
});
