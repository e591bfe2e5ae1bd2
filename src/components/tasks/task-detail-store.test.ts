// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTaskDetailStore } from './task-detail-store';

interface Task {
  id: string;
  status: string;
  subtasks?: { id: string }[];
}

/**
 * Makes a new reply around the data, in the shape that the store expects from its fetcher.
 */
const ok = (data: Task) => ({ ok: true, status: 200, data });
/**
 * Moves the fake clock and lets pending promises finish on the way. The synchronous variant would
 * not wait for the answers of the async fetcher.
 */
const settle = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('surfaces share one read, which comes more often while the task is worked on and ends with its last reader', async () => {
  let status = 'checking';
  const fetcher = vi.fn(async (id: string) => ok({ id, status, subtasks: [{ id: 'step' }] }));
  const store = createTaskDetailStore<Task>(fetcher);
  const closeFirst = store.subscribe('task', () => {});
  const closeSecond = store.subscribe('task', () => {});
  // Two subscriptions to the same id lead to one call and one entry.
  await settle(30);
  expect([fetcher.mock.calls.length, store.size]).toEqual([1, 1]);
  // Kept to compare by identity: the next answer is a new object with equal content, and the
  // snapshot must still hold this one, so that readers do not render again for nothing.
  const { data } = store.getSnapshot('task');
  closeFirst();
  await settle(3000);
  expect(fetcher).toHaveBeenCalledTimes(2);
  expect(store.getSnapshot('task').data).toBe(data);

  // The store learns of the new status with the third read, within 3 seconds. After that the pace
  // slows: 19 seconds bring no call, and one more second brings the fourth.
  status = 'accepted';
  await settle(3000);
  await settle(19_000);
  expect(fetcher).toHaveBeenCalledTimes(3);
  // Others may have changed it.
  await settle(1000);
  expect(fetcher).toHaveBeenCalledTimes(4);
  store.reload('another');
  // "step" is the id of a subtask, and its reload reads the task that contains it. "another"
  // belongs to nothing that is open, so the two reloads together add one call.
  store.reload('step');
  await settle(30);
  expect(fetcher).toHaveBeenCalledTimes(5);
  closeSecond();
  // With the last reader gone the entry is dropped, and asking for it then gives a snapshot that
  // says loading.
  expect([store.size, store.getSnapshot('task').loading]).toEqual([0, true]);
});

test('a read that is asked for during another one follows it, and a late answer never reaches a new entry', async () => {
  // Holds the resolvers, so that the test decides when each read is answered.
  const answers: ((task: Task) => void)[] = [];
  const store = createTaskDetailStore<Task>(
    () => new Promise((done) => answers.push((task) => done(ok(task)))),
  );
  const close = store.subscribe('task', () => {});
  await settle(30);
  store.reload();
  await settle(30);
  // The reload does not start a second read beside the first; it is remembered and sent once the
  // first has been answered.
  expect(answers).toHaveLength(1);
  answers[0]!({ id: 'task', status: 'todo' });
  await settle(30);
  expect(answers).toHaveLength(2);

  close();
  store.subscribe('task', () => {});
  // This answers the read of the closed entry. The new entry has the same id but must not take it,
  // so its data stays null.
  answers[1]!({ id: 'task', status: 'old' });
  await settle(0);
  expect(store.getSnapshot('task').data).toBeNull();
});

test('what is shown outlives a wait for approval and a failure', async () => {
  const replies = [
    ok({ id: 'task', status: 'todo' }),
    { ok: false, status: 423, error: { code: 'awaiting_approval' as const, message: 'Asked you.' } },
  ];
  const store = createTaskDetailStore<Task>(async () => {
    const reply = replies.shift();
    // With both replies used up the fetcher throws, which covers a failure that brings no reply at
    // all. Its message has to end up in `error` like that of a refused read.
    if (!reply) throw new Error('gone');
    return reply;
  });
  store.subscribe('task', () => {});
  await settle(30);
  store.reload();
  await settle(30);
  expect(store.getSnapshot('task')).toMatchObject({
    data: { status: 'todo' },
    error: { message: 'Asked you.' },
    awaitingApproval: true,
  });
  store.reload();
  await settle(30);
  expect(store.getSnapshot('task')).toMatchObject({ data: { status: 'todo' }, error: { message: 'gone' } });
});

test('a task that was opened before the sign-in shows once that is there', async () => {
  const early = { ok: false, status: 401, error: { message: 'Not signed in.' } };
  // The refusal is given to the first call alone; later ones fall through to the function that
  // succeeds.
  const fetcher = vi
    .fn(async () => ok({ id: 'task', status: 'ready' }))
    .mockResolvedValueOnce(early as never);
  const store = createTaskDetailStore<Task>(fetcher);
  const close = store.subscribe('task', () => {});
  await settle(30);
  expect(store.getSnapshot('task').data).toBeNull();
  // No reload is asked for: the store tries again by itself within 3 seconds, and the success also
  // clears the error.
  await settle(3000);
  expect(store.getSnapshot('task')).toMatchObject({ data: { id: 'task' }, error: null });
  close();
});
