// @vitest-environment jsdom

import { renderHook } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import type { TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import { useAiRequestNotifications, useTaskNotifications } from './use-task-notifications';

const rung: string[] = [];
// The ids already told are kept in localStorage, so without this reset an id from one test would
// stay silent in the next.
beforeEach(() => {
  rung.length = 0;
  localStorage.clear();
  window.desktopApi = {
    sendNotification: async (title: string, body: string) => void rung.push(`${title}: ${body}`),
    playNotificationSound: async () => {},
    showAiRequestDialog: async (title: string) => {
      rung.push(`dialog ${title}`);
      // Any answer other than "open" ends the matter, so no test here reaches the hook's onOpen.
      return { action: 'dismiss' };
    },
  } as never;
});

/**
 * The message has 101 characters, one more than the banner allows, so the expected text is cut to
 * 100 and ends in "...".
 */
const request = (id: string, priority = 'normal') =>
  ({ id, priority, status: 'pending', title: id, message: 'x'.repeat(101) }) as AiRequest;

test('of new requests the most urgent one rings, and none rings again in another window', () => {
  const requests = [request('a'), request('b', 'urgent'), request('c')];
  renderHook(() => useAiRequestNotifications(requests));
  // The second hook stands for another window. It shares localStorage with the first, so a, b and
  // c are old to it, and d still rings because its own quiet period hasn't started.
  const other = renderHook((list: AiRequest[]) => useAiRequestNotifications(list), {
    initialProps: requests,
  });
  other.rerender([...requests, request('d')]);
  const text = `${'x'.repeat(100)}...`;
  expect(rung).toEqual([`AI Request: b: ${text}`, 'dialog b', `AI Request: d: ${text}`]);
});

test('a step calls once, unless its question is announced elsewhere', () => {
  const step = (id: string, status: string, ref_type?: string) =>
    ({
      id,
      status,
      name: id,
      type: 'bridge:requestHumanInput',
      metadata: { ref_type },
    }) as unknown as TaskStep;
  const { rerender } = renderHook((steps: TaskStep[]) => useTaskNotifications('t', steps), {
    initialProps: [step('a', 'in_progress'), step('b', 'in_progress', 'local_ask')],
  });
  // Completed steps count as well, so only the remembered ids keep a second dialog from opening
  // for a.
  rerender([step('a', 'completed'), step('b', 'completed', 'local_ask')]);
  expect(rung).toEqual(['dialog Your Input Needed']);
});
