// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { expect, test } from 'vitest';
import { NeedsYou } from './composer-notices';

/** A long talk: it draws its end a moment after that was asked for. */
function Talk() {
  // Starts false and turns true 30 ms after the press, so the answer field doesn't exist yet when
  // `goToAnswer` first looks for it.
  const [isAtEnd, setIsAtEnd] = useState(false);
  return (
    <>
      <div role="log">
        {isAtEnd ? (
          <fieldset>
            <input data-answer aria-label="Answer" />
          </fieldset>
        ) : null}
      </div>
      <NeedsYou
        questions={[{ id: 'a', kind: 'question', title: 'Which size?', multiple: false }]}
        onOpen={() => setTimeout(setIsAtEnd, 30, true)}
      />
      <input aria-label="Message" />
    </>
  );
}

test('whoever opens a question further down answers it at once, unless they went elsewhere on the way', async () => {
  const { unmount } = render(<Talk />);
  const open = () => {
    const button = screen.getByRole('button', { name: /Which size/ });
    // `fireEvent.click` doesn't move the focus as a real press would, and `goToAnswer` takes
    // whatever has the focus at the start as the place to wait from.
    button.focus();
    fireEvent.click(button);
  };
  open();
  const answer = await screen.findByLabelText('Answer');
  await expect.poll(() => document.activeElement).toBe(answer);
  unmount();

  render(<Talk />);
  open();
  // Comes before the 30 ms are over, so the focus has left the button by the time there is an
  // answer to go to.
  screen.getByLabelText('Message').focus();
  await screen.findByLabelText('Answer');
  // Leaves a frame for a loop that was still running to take the focus, which it must not.
  await new Promise(requestAnimationFrame);
  expect(document.activeElement).toBe(screen.getByLabelText('Message'));
});
