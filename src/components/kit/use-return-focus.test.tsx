// @vitest-environment jsdom

import { setTimeout as sleep } from 'node:timers/promises';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { Input } from './field';
import { Modal } from './modal';
import { giveFocusBack, isFocusFree, passFocusOn, placeOfKeyboard, returnKeyboard } from './use-return-focus';

// Takes the rendered page out of the document, so that the next test's queries don't find its
// buttons and fields.
afterEach(cleanup);

test('a dialog that closes gives the focus back, but not to take it from the next one', async () => {
  const page = (dialog: 'first' | 'second' | null) => (
    <>
      <button type="button">Open</button>
      {dialog ? (
        <Modal key={dialog} title={dialog} onClose={() => {}}>
          <input placeholder={dialog} />
        </Modal>
      ) : null}
    </>
  );
  const { rerender } = render(page(null));
  const opener = screen.getByRole('button');
  // The opener needs the focus before the dialog comes, because that is the place to return to.
  opener.focus();
  rerender(page('first'));
  rerender(page(null));
  // Nothing is awaited between these steps: the second dialog has to be there before the first
  // one's timer runs. The different keys make them two dialogs, not one with a new title.
  rerender(page('second'));
  // Radix UI gives the focus back in a timer.
  await sleep(10);
  expect(document.activeElement).toBe(screen.getByPlaceholderText('second'));
  rerender(page(null));
  // The second dialog came while the first was closing, and still finds the way back to the button
  // that opened the first.
  await waitFor(() => expect(document.activeElement).toBe(opener));

  // A first page comes together with its questions.
  cleanup();
  const field = <Input key="field" aria-label="Message" autoFocus />;
  // Field and dialog mount in one render, so the field's own focus comes too late to be seen while
  // the dialog first renders.
  const first = render([field, <Modal key="questions" title="Questions" onClose={() => {}} />]);
  await waitFor(() => expect(document.activeElement).not.toBe(document.querySelector('input')));
  // The field keeps its key and so its element; only the dialog goes.
  first.rerender([field]);
  await waitFor(() => expect(document.activeElement).toBe(screen.getByLabelText('Message')));
});

test('a button that was disabled while it worked has the focus again, unless the user went elsewhere', async () => {
  const stop = giveFocusBack();
  render(
    <>
      <button type="button">Save</button>
      <input />
    </>,
  );
  const button = screen.getByRole<HTMLButtonElement>('button');
  const work = async (meanwhile?: () => void) => {
    button.focus();
    button.disabled = true;
    button.blur(); // As browsers do.
    meanwhile?.();
    // Lets the observer of `giveFocusBack` handle the disabling by itself; without this pause both
    // changes would reach it together. The second pause lets it see the button enabled.
    await sleep(0);
    button.disabled = false;
    await sleep(0);
    return document.activeElement;
  };
  expect(await work()).toBe(button);
  const field = screen.getByRole('textbox');
  // The field has the focus when the button is enabled again, so the observer leaves it there.
  expect(await work(() => field.focus())).toBe(field);
  // Asked something meanwhile, they answer that and are back.
  const answer = () => {
    // Has to be asked before the field is focused, as that makes the field the latest place.
    // `returnKeyboard` then notes the button again; still disabled, it gets the focus only when it
    // is enabled.
    const place = placeOfKeyboard();
    field.focus();
    field.blur();
    returnKeyboard(place);
  };
  expect(await work(answer)).toBe(button);
  stop();
});

test('what goes with the focus leaves the keyboard at its place, and no control that nobody chose', async () => {
  const stop = passFocusOn();
  const page = (rows: string[], more = true) => (
    <main id="page" tabIndex={-1}>
      <ul>
        {rows.map((row) => (
          <li key={row}>
            <button type="button">{row}</button>
          </li>
        ))}
      </ul>
      {more ? (
        <section>
          <button type="button">Accept</button>
          <a href="#all">All</a>
        </section>
      ) : null}
    </main>
  );
  const { rerender } = render(page(['a', 'b', 'c']));
  const leave = async (name: string, next: ReturnType<typeof page>) => {
    screen.getByRole('button', { name }).focus();
    rerender(next);
    // The focus rests on the body until the timer of `passFocusOn` has run, 100 milliseconds after
    // the removal.
    await waitFor(() => expect(document.activeElement).not.toBe(document.body));
    // A row that stands in counts as free, as nobody chose it; the page itself doesn't.
    expect(isFocusFree()).toBe(document.activeElement?.id !== 'page');
    return document.activeElement;
  };
  // The row gets the focus, not its button, so that a second press of the key does nothing to it.
  expect(await leave('b', page(['a', 'c']))).toHaveProperty('textContent', 'c');
  // Nothing follows the last row, so the one before it takes over.
  expect(await leave('c', page(['a']))).toHaveProperty('textContent', 'a');
  // The page itself is what is left around a whole part of it.
  expect(await leave('Accept', page(['a'], false))).toHaveProperty('id', 'page');
  stop();
});

test('a row that is deleted while the question is open hands the keyboard to the next one', async () => {
  const stop = passFocusOn();
  // `asked` is title and key of the dialog, so another title makes another dialog; `busy` names
  // the row whose button is disabled. Without rows, a paragraph takes the list's place.
  const page = (rows: string, asked?: string, busy?: string) => (
    <main>
      <section>
        {rows ? (
          <ul>
            {[...rows].map((row) => (
              <li key={row}>
                {row}{' '}
                <button type="button" disabled={row === busy}>
                  Delete {row}
                </button>
              </li>
            ))}
          </ul>
        ) : (
          <p>Nothing here</p>
        )}
        {asked ? (
          <Modal key={asked} title={asked} onClose={() => {}}>
            <input />
          </Modal>
        ) : null}
      </section>
    </main>
  );
  const { rerender } = render(page('abcd'));
  // Renders the steps in turn and waits after each until something has the focus, so that a dialog
  // holds it before the next change comes.
  const remove = async (name: string, ...steps: Parameters<typeof page>[]) => {
    screen.getByRole('button', { name: `Delete ${name}` }).focus();
    for (const step of steps) {
      rerender(page(...step));
      await waitFor(() => expect(document.activeElement).not.toBe(document.body));
    }
    return document.activeElement?.textContent;
  };
  expect(await remove('b', ['abcd', 'Sure?'], ['acd', 'Sure?'], ['acd'])).toBe('c Delete c');
  // The question comes in the place of the dialog that shows the record.
  const shown = remove('c', ['acd', 'Record'], ['acd', 'Sure?'], ['ad', 'Sure?'], ['ad']);
  // The second dialog replaces the first in one render, yet the way back leads to the row of c,
  // and from there to d.
  expect(await shown).toBe('d Delete d');
  // The list is read again only as the question closes.
  expect(await remove('d', ['ad', 'Sure?'], ['a'])).toBe('a Delete a');
  // It takes a while after that.
  expect(await remove('a', ['ae', 'Sure?'], ['ae', '', 'a'], ['e'])).toBe('e Delete e');
  // The whole list is gone with the row, so the search climbs to the section and finds the
  // paragraph there.
  expect(await remove('e', ['e', 'Sure?'], [''])).toBe('Nothing here');
  stop();
});
