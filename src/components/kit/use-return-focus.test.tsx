// @vitest-environment jsdom

import { setTimeout as sleep } from 'node:timers/promises';
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { Modal } from './modal';
import { giveFocusBack } from './use-return-focus';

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
  opener.focus();
  rerender(page('first'));
  rerender(page(null));
  rerender(page('second'));
  // Radix UI gives the focus back in a timer.
  await sleep(10);
  expect(document.activeElement).toBe(screen.getByPlaceholderText('second'));
  rerender(page(null));
  await waitFor(() => expect(document.activeElement).toBe(opener));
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
    await sleep(0);
    button.disabled = false;
    await sleep(0);
    return document.activeElement;
  };
  expect(await work()).toBe(button);
  expect(await work(() => screen.getByRole('textbox').focus())).toBe(screen.getByRole('textbox'));
  stop();
});
