// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { ConversationMessage } from '@/common/records/conversation';
import { useSentMessages } from './use-sent-messages';

const stored = (content: string): ConversationMessage => ({
  id: content,
  role: 'user',
  sender: 'user',
  content,
  created_at: '2026-01-01T10:00:00Z',
});

test.each([
  ['Use rk_1 and rk_2, please', 'Use [redacted] and [redacted], please', 1],
  ['rk_1', '[redacted]', 1],
  ['Make it blue', 'Make it blue', 1],
  ['Make it blue', 'Make it red', 2],
  ['Use rk_1, please', 'Use [redacted]', 1],
  ['Use rk_1, please', 'Take [redacted]', 2],
  ['and and', 'and [redacted] and', 2],
])('“%s” stands once in its talk, which keeps it as “%s”', (written, kept, count) => {
  const { result, rerender } = renderHook(({ messages }) => useSentMessages(messages), {
    initialProps: { messages: [stored('before')] },
  });
  act(() => void result.current.show(written));
  expect(result.current.messages).toHaveLength(2);
  rerender({ messages: [stored('before'), stored(kept)] });
  expect(result.current.messages).toHaveLength(1 + count);
});
