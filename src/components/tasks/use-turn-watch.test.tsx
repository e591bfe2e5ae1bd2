// @vitest-environment jsdom
import { renderHook, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { queueMessage } from '@/src/components/composer/message-queue';
import { useTurnWatch } from './use-turn-watch';

test('what was said is read again, also when the turn was over before anybody looked', async () => {
  const sent: string[] = [];
  const locks = { request: (_: string, __: object, run: (lock: object) => unknown) => run({}) };
  Object.defineProperty(navigator, 'locks', { configurable: true, value: locks });
  window.quarnApi = {
    console: { subscribe: () => () => {} },
    fetch: async ({ method, body }: { method?: string; body?: { prompt: string } }) => {
      if (method === 'POST') sent.push(body!.prompt);
      return { ok: true, status: 200, data: { active: false, activeSubtaskIds: [], started: true } };
    },
  } as never;
  const onChange = vi.fn(async () => {});
  const { result } = renderHook(() => useTurnWatch({ conversationId: 'c' }, onChange));
  await waitFor(() => expect(result.current.activeSubtaskIds).toEqual([]));
  expect(onChange).not.toHaveBeenCalled();

  const options = { projectId: 'p', cwd: '/work', agentType: 'codex' };
  queueMessage({ to: 'conversation', conversationId: 'c', prompt: 'It waited', options });
  await waitFor(() => expect(onChange).toHaveBeenCalled());
  expect(sent).toEqual(['It waited']);
  await waitFor(() => expect(result.current.running).toBe(false));

  onChange.mockClear();
  document.dispatchEvent(new Event('visibilitychange'));
  expect(onChange).toHaveBeenCalled();
  delete window.quarnApi;
});
