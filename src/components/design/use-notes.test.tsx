// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useRef, useState } from 'react';
import { afterEach, expect, test } from 'vitest';
import type { CanvasAnnotations } from '@/common/design/annotations.pure';
import { StickyNote } from './annotation-layers';
import type { Board } from './use-board';
import type { BoardView } from './use-board-view';
import { useNotes } from './use-notes';
import type { Pulling } from './use-pull';

afterEach(cleanup);

/**
 * One object for the whole run: the view stays at zoom 1 and doesn't move.
 */
const still = { x: 0, y: 0, zoom: 1 };
const view = {
  current: () => still,
  size: () => ({ width: 800, height: 600 }),
  fly() {},
} as unknown as BoardView;

/**
 * Stands in for the board with its marks in React state. The setter takes a function from old
 * marks to new ones, just as Board's mark does. "Go" takes the notes off the page and puts them
 * back, and Pulling can be empty because nothing is dragged here.
 */
function Notes() {
  const [marks, mark] = useState<CanvasAnnotations>({ links: [], notes: [], ink: [] });
  const [away, setAway] = useState(false);
  const frame = useRef<HTMLElement>(null);
  const notes = useNotes({ marks, mark } as Board, view, {} as Pulling, frame);
  return (
    // As on the board, whose press leaves the focus where it is.
    <section ref={frame} aria-label="Board" onMouseDown={(event) => event.preventDefault()}>
      <button type="button" onClick={() => notes.add({ x: 0, y: 0 })}>
        Add
      </button>
      <button type="button" onClick={() => setAway(!away)}>
        Go
      </button>
      {(away ? [] : notes.all).map((note) => (
        <StickyNote
          key={note.id}
          note={note}
          editing={note.id === notes.writing}
          draggable={false}
          onStartMove={notes.move}
          onEdit={notes.write}
          onDone={notes.finish}
          onDelete={notes.remove}
        />
      ))}
    </section>
  );
}

test('who writes one note after the other keeps the words of each', async () => {
  render(<Notes />);
  const add = screen.getByRole('button', { name: 'Add' });
  await userEvent.click(add);
  await userEvent.keyboard('Larger sum');
  // The press on "Add" doesn't move the focus, so the first field isn't left by itself. Its words
  // are kept because write blurs it before the next note takes over.
  await userEvent.click(add);
  await userEvent.keyboard('Fewer colours');
  await userEvent.dblClick(screen.getByRole('textbox'));
  await userEvent.click(add);
  // getByRole throws unless exactly one element fits, so these two lines are checks in themselves.
  screen.getByRole('button', { name: 'Note: Larger sum' });
  screen.getByRole('button', { name: 'Note: Fewer colours' });
  // The one field left belongs to the third note, in which nothing has been written yet.
  expect(screen.getAllByRole('textbox')).toHaveLength(1);
  // Nothing is left of one in which nobody wrote, nor of one that was emptied.
  await userEvent.tab();
  await userEvent.dblClick(screen.getByRole('button', { name: 'Note: Larger sum' }));
  await userEvent.clear(screen.getByRole('textbox'));
  await userEvent.tab();
  // The blank third note and the emptied "Larger sum" are gone, which leaves "Fewer colours".
  expect(screen.getAllByRole('button', { name: /^Note/ })).toHaveLength(1);
});

test('a note that goes while somebody writes in it keeps the words, unless it is removed', async () => {
  render(<Notes />);
  const add = screen.getByRole('button', { name: 'Add' });
  const go = screen.getByRole('button', { name: 'Go' });
  await userEvent.click(add);
  await userEvent.keyboard('Larger sum');
  // The field vanishes while it has the focus, and the second press brings the notes back. The
  // words have to be handed over as the field goes.
  await userEvent.click(go);
  await userEvent.click(go);
  await userEvent.dblClick(screen.getByRole('button', { name: 'Note: Larger sum' }));
  await userEvent.keyboard(', please');
  await userEvent.click(go);
  await userEvent.click(go);
  await userEvent.dblClick(screen.getByRole('button', { name: 'Note: Larger sum, please' }));
  await userEvent.keyboard('!');
  // Here the field goes as well, with "!" not yet handed over. Those words must not bring the
  // removed note back.
  await userEvent.click(screen.getByRole('button', { name: 'Remove this note' }));
  expect(screen.queryByRole('button', { name: /^Note/ })).toBeNull();
});
