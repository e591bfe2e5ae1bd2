// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { expect, test } from 'vitest';
import { CanvasSelectionProvider, useCanvasSelection } from './canvas-selection';

const rect = { x: 0, y: 0, width: 10, height: 10 };
const title = { selector: 'body > h1', tag: 'h1', text: 'Fractions', rect };

test('what was pointed at is there again for who comes back, until it is sent or put away', () => {
  // Each visit mounts its own provider with no state from the one before, so a selection found
  // later can only come from what was kept for that `place`.
  const visit = (place: string) =>
    renderHook(useCanvasSelection, {
      wrapper: ({ children }: { children: ReactNode }) => (
        <CanvasSelectionProvider place={place}>{children}</CanvasSelectionProvider>
      ),
    });
  const first = visit('videos:a');
  act(() => first.result.current.select(title));
  first.unmount();
  // Another place reads under another key, so the title chosen in `videos:a` must not show up
  // here.
  expect(visit('videos:b').result.current.selection).toBeNull();
  const again = visit('videos:a');
  expect(again.result.current.selection).toMatchObject(title);
  act(() => again.result.current.clear());
  again.unmount();
  expect(visit('videos:a').result.current.selection).toBeNull();
});
