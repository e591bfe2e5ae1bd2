// @vitest-environment jsdom

import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { TaskDetail } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { describeHeld } from '@/src/components/composer/dispatch-outcome.pure';
import { useAppWorkspaces } from '@/src/components/task-page/use-app-workspaces';
import { useTaskDispatch } from './use-task-dispatch';

type Request = { path: string; method?: string };

let requests: string[] = [];
beforeEach(() => {
  requests = [];
  // Says yes to everything and notes method and path, so a test can check both what was asked and
  // in which order.
  window.quarnApi = {
    fetch: async ({ path, method = 'GET' }: Request) => {
      requests.push(`${method} ${path}`);
      return { ok: true, status: 200, data: { started: ['b'] } };
    },
  } as never;
});
afterEach(() => {
  delete window.quarnApi;
});

const plan = (...statuses: string[]) =>
  readAs(TaskDetail, {
    id: 't',
    approvalState: 'approved',
    subtasks: statuses.map((status, index) => ({ id: `s${index}`, title: `Step ${index}`, status })),
    work: {
      workers: statuses.flatMap((status, index) => (status === 'working' ? { stepId: `s${index}` } : [])),
    },
  })!;
const options = { projectId: 'p', conversationId: 'c', cwd: '/work' };
/**
 * Each `rerender` hands the hook a newer reading of the same task. The tests turn on the change
 * between two readings, not on one alone.
 */
const show = (task: TaskDetail) =>
  renderHook((now: TaskDetail) => useTaskDispatch(now, options), { initialProps: task });

test('opening a task starts nothing; from then on the plan goes on by itself', async () => {
  const { result, rerender } = show(plan('accepted', 'todo'));
  await waitFor(() => expect(result.current.pending).toBe(1));
  // Checked once `pending` has settled, so the hook has already seen the waiting step and still
  // asked for nothing.
  expect(requests).toEqual([]);

  rerender(plan('accepted', 'accepted', 'todo'));
  await waitFor(() => expect(requests).toEqual(['POST /project-tasks/t/dispatch']));
  await waitFor(() => expect(result.current.starting).toBe(true));
});

test('a failed step waits for the owner, who has it done again with all that is ready', async () => {
  const { result, rerender } = show(plan('working', 'todo'));
  // The first reading has `s0` at work, so the failure happens before the hook's eyes. Unlike an
  // accepted step, it must not lead to a dispatch.
  rerender(plan('failed', 'todo'));
  await waitFor(() => expect(result.current.retrying).toBe(1));
  expect(requests).toEqual([]);

  await act(() => result.current.continueNow());
  // The order counts: the failed step is put back first, then the plan is dispatched.
  expect(requests).toEqual(['POST /project-tasks/s0/retry', 'POST /project-tasks/t/dispatch']);
});

test('a step whose agent was missing waits for its owner once it has one', async () => {
  const lacking = plan('accepted', 'todo');
  // A step without its agent is reported through `withoutAgent` and left out of `pending`, which
  // is why that count is 0 here and 1 after the next reading.
  lacking.subtasks[1]!.plannedRunner = { agentType: 'copilot', model: '', effort: '', isMissing: true };
  const { result, rerender } = show(lacking);
  await waitFor(() => expect(result.current.withoutAgent?.id).toBe('s1'));
  expect(result.current.pending).toBe(0);

  rerender(plan('accepted', 'todo'));
  await waitFor(() => expect(result.current.pending).toBe(1));
  expect(requests).toEqual([]);
});

test('a step that is added to a plan which was through waits for its owner', async () => {
  const { result, rerender } = show(plan('ready'));
  // The only step was already `ready`, so the new one doesn't follow from progress and is merely
  // counted as pending.
  rerender(plan('ready', 'todo'));
  await waitFor(() => expect(result.current.pending).toBe(1));
  rerender({ ...plan('ready', 'todo'), status: 'accepted' });
  await waitFor(() => expect(result.current.pending).toBe(0));
  expect(requests).toEqual([]);
});

test('a plan that an earlier phase of its goal holds up can be started from its page later', async () => {
  const held = [
    { id: 't', title: 'Pages', kind: 'goal', reason: 'waiting for the “Service” phase to finish' },
  ];
  // Replaces the fake from `beforeEach` with one that starts nothing and names the task itself as
  // held. Both steps must then stay pending, or the page would have nothing left to start.
  window.quarnApi = { fetch: async () => ({ ok: true, status: 200, data: { started: [], held } }) } as never;
  const { result, rerender } = show({ ...plan('todo', 'todo'), approvalState: 'awaiting' });
  rerender(plan('todo', 'todo'));
  await waitFor(() => expect(result.current.pending).toBe(2));
});

test('a plan that was approved while its app’s folder is being made starts in that folder', async () => {
  // The promise's executor runs at once and swaps in the real resolver, so calling `seeded()`
  // later lets the held request go.
  let seeded = () => {};
  const seeding = new Promise<void>((done) => {
    seeded = done;
  });
  window.quarnApi = {
    fetch: async ({ path }: Request) => {
      requests.push(path);
      if (path === '/app-folders/seed') await seeding;
      // One answer serves all paths: `localPath` is for preparing the folder, `started` for the
      // dispatch.
      return { ok: true, status: 200, data: { localPath: '/work/shop', started: ['s0'] } };
    },
  } as never;
  // Created outside the render callback, so every render passes the same array.
  const apps = [{ appId: 'a', appName: 'Shop' }];
  const { rerender } = renderHook(
    (task: TaskDetail) => {
      const { settled } = useAppWorkspaces('p', apps);
      return useTaskDispatch(task, { ...options, folders: settled });
    },
    { initialProps: { ...plan('todo'), approvalState: 'awaiting' } as TaskDetail },
  );
  rerender(plan('todo'));
  // Waiting for the seed request first gives the next check its meaning: the folder is under way
  // by then, and the dispatch is still being held back.
  await waitFor(() => expect(requests).toContain('/app-folders/seed'));
  expect(requests).not.toContain('/project-tasks/t/dispatch');
  seeded();
  await waitFor(() => expect(requests.at(-1)).toBe('/project-tasks/t/dispatch'));
});

const build = { id: 's1', title: 'Build', kind: 'dependency' as const };
// The last case lists the dependent step first, yet the sentence must lead with the one that was
// stopped, “Plan”, and only count the other as “1 more step”. In the second, the reason is taken
// over word for word after “is”.
test.each([
  [[], /didn't say why/],
  [[{ ...build, reason: 'waiting for “Plan”' }], /^Nothing started — "Build" is waiting for “Plan”\.$/],
  [
    [
      { ...build, reason: 'behind' },
      { id: 's0', title: 'Plan', reason: 'stopped by you', kind: 'stopped' as const },
    ],
    /"Plan" is stopped by you; 1 more step is behind it\.$/,
  ],
])('what was held back is told in one sentence (%#)', (held, sentence) => {
  expect(describeHeld(held)).toMatch(sentence);
});
