// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { useAppAutonomy } from './app-autonomy-picker';

test('an agent that is held back in one app stays so, whatever its owner looks at meanwhile', () => {
  const first = renderHook(() => useAppAutonomy('shop'));
  act(() => first.result.current[1]('plan'));
  first.unmount();
  // A fresh hook is mounted for each look, so 'plan' has to come from what outlived the unmount
  // above; 'blog' was never set and falls back to 'auto'.
  const levelIn = (appId: string) => renderHook(() => useAppAutonomy(appId)).result.current[0];
  expect([levelIn('shop'), levelIn('blog')]).toEqual(['plan', 'auto']);
});
