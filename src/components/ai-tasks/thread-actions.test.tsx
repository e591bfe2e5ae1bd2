// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { cancelAiAgentTask } from '@/src/actions/ai-agent-tasks';
import { useThreadActions } from './use-thread-actions';

// Automocked, so cancelAiAgentTask does nothing but record its calls.
vi.mock('@/src/actions/ai-agent-tasks');

test('who stops a thread ends the agent at work, not only what waits for it', async () => {
  // Only the working task reports that a run was stopped; the waiting one is answered with
  // `stopped: false`.
  const fetch = vi.fn(async ({ path }: { path: string }) => ({
    ok: true,
    status: 200,
    data: { stopped: path.includes('/working/') },
  }));
  window.quarnApi = { fetch } as never;
  const entries = Object.entries({ done: 'completed', working: 'in_progress', waiting: 'pending' }).map(
    ([id, status]) => ({ task: { id, status, provider: 'local' } as AiAgentTask }),
  );
  const { result, rerender } = renderHook((shown) => useThreadActions(() => {}, shown), {
    initialProps: entries,
  });
  await act(() => result.current.stop(entries));
  // The completed task isn't asked to stop.
  expect(fetch.mock.calls.map(([{ path }]) => path)).toEqual([
    '/tasks/working/run/stop',
    '/tasks/waiting/run/stop',
  ]);
  // Only the task that had no run to stop is cancelled in the cloud.
  expect(vi.mocked(cancelAiAgentTask).mock.calls).toEqual([['waiting']]);
  // It was told to end, and needs a moment for that.
  expect(result.current.stopping).toBe(true);
  // Just the completed task is left, so the stop is over. Showing the others again must not bring
  // the flag back.
  rerender(entries.slice(0, 1));
  expect(result.current.stopping).toBe(false);
  rerender(entries);
  expect(result.current.stopping).toBe(false);
});
