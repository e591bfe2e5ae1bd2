// @vitest-environment jsdom
import { act, renderHook, waitFor } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import type { Change } from '@/common/daemon/kinds';
import { giveLocks } from '@/test/window-locks';

let active: boolean;
let tell: (change: Change) => void;
const sent: string[] = [];
/** A window of its own, to which the process tells what changes. */
async function open() {
  // Makes the imports below load fresh modules, so state held at module level doesn't pass from
  // one test's window to the next.
  vi.resetModules();
  giveLocks();
  const never = () => () => {};
  window.quarnApi = {
    onChanged: (listener: typeof tell) => {
      tell = listener;
    },
    onTasksChanged: never,
    onDeployProgress: never,
    fetch: async ({ method, body }: { method?: string; body?: { prompt: string } }) => {
      // A POST without a body is noted as "stop", so an unexpected stop would show up in the list
      // too.
      if (method === 'POST') sent.push(body?.prompt ?? 'stop');
      return { ok: true, status: 200, data: { active, activeSubtaskIds: [], started: true } };
    },
  } as never;
  // Imported only after window.quarnApi stands, so that modules which look for it while loading
  // find this one.
  const [{ useTurnWatch }, { queueMessage }] = await Promise.all([
    import('./use-turn-watch'),
    import('@/src/components/composer/message-queue'),
  ]);
  return { useTurnWatch, queueMessage };
}
beforeEach(() => {
  active = false;
  sent.length = 0;
  localStorage.clear();
});
/**
 * The flag has to change before the listener is told, because a read that follows the news is
 * answered with its current value.
 */
const news = (isActive: boolean) => {
  active = isActive;
  act(() => tell({ kind: 'runs', of: { conversationId: 'c' } }));
};

test('a turn shows as soon as it begins anywhere, and until its answer stands there', async () => {
  const { useTurnWatch } = await open();
  let answer = () => {};
  // The promise stays open until answer() is called, which lets the test look at the time between
  // the end of a turn and its answer being on screen.
  const onChange = vi.fn(() => new Promise<void>((done) => (answer = done)));
  const { result } = renderHook(() => useTurnWatch({ conversationId: 'c' }, onChange));
  await waitFor(() => expect(result.current.activeSubtaskIds).toEqual([]));
  expect([result.current.running, onChange.mock.calls]).toEqual([false, []]);

  news(true);
  await waitFor(() => expect(result.current.running).toBe(true));
  news(false);
  await waitFor(() => expect(onChange).toHaveBeenCalled());
  // The turn is over, but the line stays while onChange is still pending.
  expect(result.current.running).toBe(true);
  await act(async () => answer());
  expect(result.current.running).toBe(false);

  // What is asked for here shows at once, also when it is over before anybody looks.
  await act(() => result.current.begin(async () => ({ ok: true })));
  // The process never reported a turn here: active is still false. Running comes from begin alone,
  // which returns once the start is answered and leaves the second onChange call pending behind
  // it.
  expect([result.current.running, onChange.mock.calls.length]).toEqual([true, 2]);
  await act(async () => answer());
  await waitFor(() => expect(result.current.running).toBe(false));
});

test('a message that waits goes out in the moment in which the turn before it ends', async () => {
  active = true;
  const { queueMessage } = await open();
  const options = { projectId: 'p', cwd: '/work', agentType: 'codex' };
  queueMessage({ to: 'conversation', conversationId: 'c', prompt: 'It waited', options });
  // Gives the queue time to send too early, since an empty list checked at once would prove
  // nothing.
  await new Promise((done) => setTimeout(done, 100));
  expect(sent).toEqual([]);
  news(false);
  await waitFor(() => expect(sent).toEqual(['It waited']));
  // A message that went out must leave nothing in storage, where it could be found again.
  expect(localStorage).toHaveLength(0);
});
