// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useRef } from 'react';
import { expect, test, vi } from 'vitest';
import type { KeyedBoard } from './board-keys';
import { useBoardKeys } from './use-board-keys';

const [undo, move] = [vi.fn(), vi.fn()];
const view = { current: () => ({ x: 0, y: 0, zoom: 1 }), set: move };
const BOARD = { mode: 'draw', view, edits: { undo }, step: () => false } as unknown as KeyedBoard;
const hears = { onHold: () => {}, onSave: () => {} };

function Board() {
  const frame = useRef<HTMLElement>(null);
  return (
    <section ref={frame} {...useBoardKeys(frame, BOARD, hears)}>
      <input type="radio" aria-label="Red" />
      <input aria-label="Name" />
    </section>
  );
}

test('who has chosen a colour goes on with the keys of the board, but for those that choose the next one', async () => {
  render(<Board />);
  await userEvent.click(screen.getByRole('radio'));
  await userEvent.keyboard('{ArrowRight}{Control>}z{/Control}');
  await userEvent.click(screen.getByRole('textbox'));
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(undo).toHaveBeenCalledOnce();
  expect(move).not.toHaveBeenCalled();
});
