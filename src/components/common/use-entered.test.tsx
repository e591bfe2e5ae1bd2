// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { keepDraft } from './drafts';
import { useEntered } from './use-entered';

test('what was entered is there again, and what nobody can read of it is as if it weren’t', () => {
  keepDraft('whole', '{"name":"Shop"}');
  keepDraft('half', '{"name":"Sh');
  const entered = (key: string) => renderHook(() => useEntered(key, { name: '' })).result.current[0];
  expect([entered('whole'), entered('half')]).toEqual([{ name: 'Shop' }, { name: '' }]);
});
