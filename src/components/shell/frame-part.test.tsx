// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { FramePart } from './frame-part';

afterEach(cleanup);

/**
 * Undefined at first, so the `!` in `Sidebar` lets a read through that throws on the first render;
 * setting it before the click is what lets the retry succeed.
 */
let project: { name: string } | undefined;
const Sidebar = () => <nav>{project!.name}</nav>;

test('a part of the frame that fails takes nothing with it, and can be tried again', async () => {
  // React reports render errors through `console.error`, which would otherwise fill the test's
  // output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  render(
    <>
      <FramePart name="The sidebar">
        <Sidebar />
      </FramePart>
      <main>The page</main>
    </>,
  );
  screen.getByText('The page');
  expect(screen.getByRole('alert').textContent).toContain('The sidebar has stopped working.');
  project = { name: 'Shop' };
  await userEvent.click(screen.getByRole('button', { name: 'Retry' }));
  screen.getByText('Shop');
  expect(screen.queryByRole('alert')).toBeNull();
});
