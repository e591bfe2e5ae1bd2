// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { belongTo } from '@/src/quarn-client/remembered-person';
import { saveHeld } from '@/src/quarn-client/unsaved';
import { keepDraft } from './drafts';
import { useDialogChanges } from './use-changes';
import { forgetEdits, useEntered, useUnsavedEdits } from './use-entered';

test('what was entered is there again, and what nobody can read of it is as if it weren’t', () => {
  // Written past the hook, as if left by an earlier run: the window state has no such key yet, so
  // `useEntered` turns to the draft.
  keepDraft('whole', '{"name":"Shop"}');
  // JSON that breaks off in the middle must leave the initial value in place, not throw.
  keepDraft('half', '{"name":"Sh');
  const entered = (key: string) => renderHook(() => useEntered(key, { name: '' })).result.current[0];
  expect([entered('whole'), entered('half')]).toEqual([{ name: 'Shop' }, { name: '' }]);
});

test('who signs in next in the same window finds nothing of what somebody typed', () => {
  belongTo('ada');
  // Each call mounts the hook anew, so the later checks see what a freshly opened page would, not
  // what an old one still holds.
  const message = () => renderHook(() => useEntered('support message', '')).result;
  const name = () => renderHook(() => useUnsavedEdits<string | null>('typed', 'account name', null)).result;
  const [ownMessage, ownName] = [message(), name()];
  act(() => {
    // This one is also written as a draft, while the name below lives in the window state alone.
    ownMessage.current[1]('Words of Ada');
    ownName.current[1]('Ada L.');
  });
  act(() => {
    belongTo(null);
    belongTo('bob');
  });
  expect([message().current[0], name().current[0]]).toEqual(['', null]);
  // Only the message is expected back: its draft outlasts the emptied window state.
  act(() => belongTo('ada'));
  expect(message().current[0]).toBe('Words of Ada');
});

test('what arrives for a new record after it was saved or cancelled doesn’t begin the next one', () => {
  const dialog = () => renderHook(() => useDialogChanges('new cup', { name: '', picture: '' })).result;
  const cup = dialog();
  act(() => cup.current.set({ name: 'Mug' }));
  // A second dialog with the same draft key finds the name the first one entered.
  expect(dialog().current.shown.name).toBe('Mug');
  act(() => cup.current.clear?.());
  // Comes through the dialog that was already cleared, whose `answered` flag drops it. Otherwise
  // the next new cup would open with this picture.
  act(() => cup.current.set({ picture: 'mug.png' }));
  expect(dialog().current.shown).toEqual({ name: '', picture: '' });
});

test('nobody is asked about what was typed for a record that is deleted', async () => {
  const [gone, stays] = ['sub-agent a1', 'project b2'].map(
    (key) => renderHook(() => useUnsavedEdits('typed', key, '')).result,
  );
  act(() => {
    gone?.current[1]('Half');
    stays?.current[1]('Shop');
  });
  // Keys are split at blanks and compared word by word, so `a1` matches `sub-agent a1` and leaves
  // `project b2` alone.
  act(() => forgetEdits('a1'));
  expect([gone?.current[0], stays?.current[0], await saveHeld()]).toEqual(['', 'Shop', ['typed']]);
  act(() => forgetEdits('b2'));
  // With the second record forgotten, too, no holder is left, so the `typed` above came from it
  // alone.
  expect(await saveHeld()).toEqual([]);
});
