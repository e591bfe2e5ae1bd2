// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { BusinessOverview } from './business-overview';

test('a brand that can’t be read isn’t called empty', async () => {
  let away = true;
  window.quarnApi = {
    fetch: async ({ path }: { path: string }) => {
      if (path.endsWith('business-config')) return { ok: true, status: 200, data: { display_name: 'Cups' } };
      if (away) return { ok: false, status: 502, error: { code: 'upstream', message: 'No connection.' } };
      return { ok: true, status: 200, data: { tagline: 'Cups for life' } };
    },
  } as never;
  render(<BusinessOverview projectId="p" />);
  await screen.findByText('No connection.');
  screen.getByText('Cups');
  expect(screen.queryByText('No brand colours set')).toBeNull();
  away = false;
  await userEvent.click(screen.getByRole('button', { name: 'Retry' }));
  await screen.findByText('Cups for life');
});
