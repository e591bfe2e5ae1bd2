// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useRef } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { actionOf, type KeyedBoard } from './board-keys';
import { useBoardKeys } from './use-board-keys';

const [undo, move] = [vi.fn(), vi.fn()];
/**
 * Arrow keys that reach the board call `set`, so a call of `move` shows that the board has
 * scrolled.
 */
const view = { current: () => ({ x: 0, y: 0, zoom: 1 }), set: move };
const BOARD = {
  mode: 'draw',
  view,
  edits: { undo, timeOfStep: () => 1 },
  // No move to take back, which leaves the edit with time 1 as the one candidate for Ctrl+Z.
  timeOfStep: () => undefined,
} as unknown as KeyedBoard;
const hears = { onHold: () => {}, onSave: () => {} };

// The mocks are shared by the whole file, and their calls have to be forgotten or the counts would
// add up across tests.
afterEach(() => {
  cleanup();
  vi.clearAllMocks();
});

function Board() {
  const frame = useRef<HTMLElement>(null);
  return (
    <section ref={frame} tabIndex={-1} {...useBoardKeys(frame, BOARD, hears)}>
      <input type="radio" aria-label="Red" />
      <input aria-label="Name" />
      <select aria-label="Weight" />
    </section>
  );
}

test('keys are for the board also once its last control is gone, but Tab leads to what comes next', async () => {
  render(<button type="button">Home</button>);
  render(<Board />);
  // Blurring leaves the focus on no control, much as if the control had been removed.
  const away = async () => {
    await userEvent.click(screen.getByRole('radio'));
    screen.getByRole('radio').blur();
  };
  await away();
  await userEvent.tab();
  expect(document.activeElement?.textContent).toBe('Home');
  // Tab has moved the focus to Home, so the board has to be entered again.
  await away();
  await userEvent.keyboard('{Control>}z{/Control}');
  expect(undo).toHaveBeenCalledOnce();
});

test('who has chosen a colour goes on with the keys of the board, but for those that choose the next one', async () => {
  render(<Board />);
  await userEvent.click(screen.getByRole('radio'));
  await userEvent.keyboard('{ArrowRight}{Control>}z{/Control}');
  await userEvent.click(screen.getByRole('textbox'));
  await userEvent.keyboard('{Control>}z{/Control}');
  // Still once: in the text field, Ctrl+Z belongs to the typed text.
  expect(undo).toHaveBeenCalledOnce();
  // Where nothing is typed, there is nothing else to take back.
  await userEvent.click(screen.getByRole('combobox'));
  await userEvent.keyboard('{ArrowRight}{Control>}z{/Control}');
  expect(undo).toHaveBeenCalledTimes(2);
  // Covers both arrow presses, on the radio button and on the list: each chooses there and doesn't
  // scroll the board.
  expect(move).not.toHaveBeenCalled();
});

// The columns are key, mode, time of the edit, time of the move, who is meant, and the time of a
// newer move that could still be taken back. In the row with 1 and 2 and no one meant, the edit is
// older than that move, so redo does nothing.
test.each([
  ['z', 'pan', 2, 1, 'page'],
  ['z', 'pan', 1, 2, 'board'],
  ['z', 'pan', undefined, 2, 'board'],
  ['z', 'inspect', 1, 2, 'page'],
  // What was taken back last was made first.
  ['y', 'pan', 2, 1, 'board'],
  ['y', 'pan', 1, 2, 'page'],
  ['y', 'pan', 1, undefined, undefined, 2],
  ['y', 'pan', 1, 3, 'board', 2],
])(
  'Ctrl+%s in mode %s, with an edit at %s and a move at %s, is for the %s',
  (key, mode, edited, moved, meant, movedSince?: number) => {
    const done: string[] = [];
    const edit = () => done.push('page');
    const way = key === 'z' ? -1 : 1;
    // Undo and redo both note 'page': the test asks whose step is taken, not in which direction.
    const board = {
      mode,
      edits: { undo: edit, redo: edit, timeOfStep: (by: number) => (by === way ? edited : undefined) },
      step: () => done.push('board'),
      timeOfStep: (by: number) => (by === way ? moved : movedSince),
    } as unknown as KeyedBoard;
    actionOf(new KeyboardEvent('keydown', { key, ctrlKey: true }), board, true)?.();
    expect(done).toEqual(meant ? [meant] : []);
  },
);
