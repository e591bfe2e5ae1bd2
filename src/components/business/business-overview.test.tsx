// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test } from 'vitest';
import { BusinessOverview } from './business-overview';

// Takes each rendered tree off the page. It leaves window.quarnApi alone, so each test sets its
// own.
afterEach(cleanup);

test('a brand that can’t be read isn’t called empty', async () => {
  // While true, requests other than the one for business-config fail with a 502.
  let away = true;
  window.quarnApi = {
    fetch: async ({ path }: { path: string }) => {
      if (path.endsWith('business-config')) return { ok: true, status: 200, data: { display_name: 'Cups' } };
      if (away) return { ok: false, status: 502, error: { code: 'upstream', message: 'No connection.' } };
      return { ok: true, status: 200, data: { tagline: 'Cups for life' } };
    },
  } as never;
  render(<BusinessOverview projectId="p" />);
  // Waiting for the error first makes the check for the missing empty text meaningful: by then the
  // brand request has failed.
  await screen.findByText('No connection.');
  screen.getByText('Cups');
  expect(screen.queryByText('No brand colours set')).toBeNull();
  // Has to flip before the click, so that the request made by Retry succeeds.
  away = false;
  await userEvent.click(screen.getByRole('button', { name: 'Retry' }));
  await screen.findByText('Cups for life');
});

test('a first profile that was left half done is there again with its pictures', async () => {
  window.quarnApi = { fetch: async () => ({ ok: true, status: 200, data: null }) } as never;
  render(<BusinessOverview projectId="half done" />);
  // Waits for the button, as it is needed after the first load and again after each closing.
  const open = async () =>
    userEvent.click(await screen.findByRole('button', { name: 'Edit Brand & contact' }));
  await open();
  await userEvent.click(screen.getAllByRole('button', { name: 'Use a URL instead' })[0]!);
  await userEvent.type(screen.getByLabelText('Logo address'), 'https://example.com/logo.png');
  // Escape closes but keeps the draft, so the logo is offered for replacement next time; Cancel
  // further down drops it, and the upload button is back.
  await userEvent.keyboard('{Escape}');
  await open();
  await screen.findByRole('button', { name: 'Logo: Replace image' });
  await userEvent.click(screen.getByRole('button', { name: 'Cancel' }));
  await open();
  await screen.findByRole('button', { name: 'Logo: Upload image' });
});
