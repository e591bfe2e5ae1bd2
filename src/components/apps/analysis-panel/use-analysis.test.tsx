// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { keepDraft } from '@/src/components/common/drafts';
import { useAnalysis } from './use-analysis';

test('an unfinished analysis is there again, also one from before that lacks something', () => {
  const step = { id: 'a', name: 'Clean', script: 'clean.py', args: [], outputName: 'a' };
  const draft = { name: 'Sales', description: '', inputs: [], steps: [step] };
  keepDraft('analysis whole', JSON.stringify({ draft, kept: draft, savedId: 's', values: { month: 'May' } }));
  keepDraft('analysis older', JSON.stringify({ draft: { name: 'Sales' }, kept: {} }));
  keepDraft('analysis half', '{"draft":{"na');
  const draftOf = (appId: string) => renderHook(() => useAnalysis(appId)).result.current.draft;
  expect(draftOf('whole')).toEqual(draft);
  expect(draftOf('older')).toEqual({ ...draft, steps: [] });
  expect(draftOf('half')).toMatchObject({ name: '', steps: [] });
});
