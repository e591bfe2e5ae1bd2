// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { MarketingTab } from './marketing-content';

// Runs the real tab against a stubbed daemon, so the field checks, the hint and the body that is
// sent are tested together.
test('a discount of a fixed amount is whole cents, and says what they come to', async () => {
  const sent = vi.fn();
  window.quarnApi = {
    fetch: async ({ method, path, body }: { method?: string; path: string; body: unknown }) => {
      // Reads come without a method, so `sent` records writes alone.
      if (method) sent(body);
      // The config gives the currency that the new discount is expected to start with; each other
      // read is an empty list.
      const data = path.endsWith('business-config') ? { currency: 'eur' } : [];
      return { ok: true, status: 200, data: method ? {} : data };
    },
  } as never;
  render(<MarketingTab projectId="p" />);
  await userEvent.click(screen.getByRole('tab', { name: 'Discounts' }));
  await userEvent.click(await screen.findByRole('button', { name: 'Add discount' }));
  await userEvent.type(screen.getByLabelText('Code *'), 'MAY');
  // Moves from the code to the type and picks the first option that begins with F, the fixed
  // amount.
  await userEvent.keyboard('{Tab}F');
  await userEvent.type(screen.getByLabelText('Value'), '1.250,50');
  // This attempt must be held back by the check on the value.
  await userEvent.click(screen.getByRole('button', { name: 'Create' }));
  screen.getByText(/whole number of cents/);
  await userEvent.clear(screen.getByLabelText('Value'));
  await userEvent.type(screen.getByLabelText('Value'), '5000');
  screen.getByText('That is €50.00');
  await userEvent.click(screen.getByRole('button', { name: 'Create' }));
  // Exactly one call is expected, which also proves that the first Create sent nothing. The
  // currency was never typed: it comes from the config.
  expect(sent.mock.calls).toMatchObject([
    [{ code: 'MAY', type: 'fixed_amount', value: '5000', currency: 'eur' }],
  ]);
});
