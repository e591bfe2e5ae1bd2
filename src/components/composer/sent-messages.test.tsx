// @vitest-environment jsdom
import { act, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { contextBlock } from '@/common/mentions/context-block.pure';
import type { ConversationMessage } from '@/common/records/conversation';
import { useBrimletUserStore } from '@/src/stores/user';
import { WaitingMessages } from './composer-notices';
import { useSentMessages } from './use-sent-messages';

/**
 * The content doubles as the id, so a message is the same one across renders exactly when its text
 * is.
 */
const stored = (content: string): ConversationMessage => ({
  id: content,
  role: 'user',
  sender: 'user',
  content,
  created_at: '2026-01-01T10:00:00Z',
});

// Columns are the text as written, the text as stored, and how many messages the two make
// together. One means the stored text was recognised as the sent one. `Use [redacted]` may have
// swallowed the `, please` behind the key, but `Take` differs from `Use` outside the mask, so both
// stay.
test.each([
  ['Use rk_1 and rk_2, please', 'Use [redacted] and [redacted], please', 1],
  ['rk_1', '[redacted]', 1],
  ['Make it blue', 'Make it blue', 1],
  ['Make it blue', 'Make it red', 2],
  ['Use rk_1, please', 'Use [redacted]', 1],
  ['Use rk_1, please', 'Take [redacted]', 2],
  ['and and', 'and [redacted] and', 2],
])('“%s” stands once in its talk, which keeps it as “%s”', (written, kept, count) => {
  // Sent messages outlive the hook, so each row gets a talk of its own and sees nothing of the
  // others.
  const talk = `${written} ${kept}`;
  const { result, rerender } = renderHook(({ messages }) => useSentMessages(talk, messages), {
    initialProps: { messages: [stored('before')] },
  });
  act(() => void result.current.show(written));
  expect(result.current.messages).toHaveLength(2);
  rerender({ messages: [stored('before'), stored(kept)] });
  // The 1 is `before`. A recognised message gives 2 in all, an unrelated one 3.
  expect(result.current.messages).toHaveLength(1 + count);
});

test('what is on its way stands in its talk also for those who left that and come back, until it has arrived', () => {
  // Mounts the hook afresh, as coming back to the talk does, and reads what its first render
  // shows.
  const open = (talk: string, ...contents: string[]) => {
    const { result, unmount } = renderHook(() => useSentMessages(talk, contents.map(stored)));
    const shown = result.current.messages.map(({ content }) => content);
    return { shown, show: result.current.show, unmount };
  };
  useBrimletUserStore.setState({ id: 'ada' });
  const first = open('shop', 'before');
  act(() => void first.show('Make it blue'));
  first.unmount();

  expect(open('bakery', 'before').shown).toEqual(['before']);
  expect(open('shop').shown, 'while it is read again').toEqual([]);
  // Hooks opened above are still mounted and follow the store, hence `act`.
  act(() => useBrimletUserStore.setState({ id: 'bob' }));
  expect(open('shop', 'before').shown, 'for a colleague who signs in').toEqual(['before']);
  act(() => useBrimletUserStore.setState({ id: 'ada' }));
  expect(open('shop', 'before').shown).toEqual(['before', 'Make it blue']);
  expect(open('shop', 'before', 'Make it blue').shown).toEqual(['before', 'Make it blue']);
  // Depends on the line before: seeing the stored copy once drops the pending one for good, even
  // when a later list lacks it.
  expect(open('shop', 'before').shown, 'once it had arrived').toEqual(['before']);
});

test('a message that is taken back still points at what it did', () => {
  const skill = { type: 'skill', label: 'Brand', value: '/skills/brand' } as const;
  const folder = { type: 'folder', label: 'shop', value: '/shop' };
  const content = `${contextBlock([skill])}Sell tarts`;
  const message = { to: 'channel' as const, projectId: 'p', channelId: 'c', content, mentions: [folder] };
  const onTakeBack = vi.fn();
  render(<WaitingMessages messages={[{ id: 'w', message }]} onTakeBack={onTakeBack} />);
  fireEvent.click(screen.getByRole('button', { name: 'Take this message back' }));
  // The skill stood only in the context block and the folder only in `mentions`. Both return as
  // tokens behind the words, so that sending again keeps them.
  expect(onTakeBack).toHaveBeenCalledWith('Sell tarts @[folder:shop](/shop) @[skill:Brand](/skills/brand)');
});
