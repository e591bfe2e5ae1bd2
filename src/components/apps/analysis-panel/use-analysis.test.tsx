// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { keepDraft } from '@/src/components/common/drafts';
import { useAnalysis } from './use-analysis';

// Each stored text sits under the name that the hook builds, "analysis " plus the app id. The
// older one lacks steps and values and still reads as a draft with empty lists.
test('an unfinished analysis is there again, also one from before that lacks something', () => {
  const step = { id: 'a', name: 'Clean', script: 'clean.py', args: [], outputName: 'a' };
  const draft = { name: 'Sales', description: '', inputs: [], steps: [step] };
  keepDraft('analysis whole', JSON.stringify({ draft, kept: draft, savedId: 's', values: { month: 'May' } }));
  keepDraft('analysis older', JSON.stringify({ draft: { name: 'Sales' }, kept: {} }));
  // Cut off in the middle, this can't be parsed, so the hook begins with its blank draft.
  keepDraft('analysis half', '{"draft":{"na');
  const draftOf = (appId: string) => renderHook(() => useAnalysis(appId)).result.current.draft;
  expect(draftOf('whole')).toEqual(draft);
  expect(draftOf('older')).toEqual({ ...draft, steps: [] });
  expect(draftOf('half')).toMatchObject({ name: '', steps: [] });
});

test('another workflow takes the place of an unsaved one only when its owner lets go of it', () => {
  const { result } = renderHook(() => useAnalysis('shop'));
  const step = { id: 'a', name: 'Clean', script: 'clean.py', args: [], outputName: 'a' };
  const saved = { id: 's', version: 1, name: 'Sales', description: '', inputs: [], steps: [step] };
  // The one step makes this count as work. A draft without steps or inputs would be replaced
  // without asking.
  act(() => result.current.change({ name: 'New', description: '', inputs: [], steps: [step] }));
  act(() => result.current.open({ ...saved, createdAt: '', updatedAt: '' }));
  expect([result.current.draft.name, result.current.isLeaving]).toEqual(['New', true]);
  act(() => result.current.leave());
  // leave opens the waiting workflow but keeps it noted as waiting; stay clears that, so isLeaving
  // is false after both.
  act(() => result.current.stay());
  expect([result.current.draft.name, result.current.isLeaving]).toEqual(['Sales', false]);
  // Nothing has changed since Sales was opened, so the blank one comes at once.
  act(() => result.current.startBlank());
  expect(result.current.draft.name).toBe('');
});
