// @vitest-environment jsdom
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ContactPage } from './contact-page';

/**
 * Runs the whole contact page in jsdom with the sending action replaced, and checks the notices
 * and the exact arguments of each letter. `vi.mock` is moved above the imports, so the mock it
 * refers to has to be made with `vi.hoisted` to exist by then.
 */
const contactSales = vi.hoisted(() => vi.fn());
vi.mock('@/src/actions/contact', () => ({ contactSales }));
const said = vi.spyOn(toast, 'error');

beforeEach(() => {
  // After the reset the mock returns undefined, which the forms take as success. `said` isn't
  // reset, hence the checks of its last call.
  contactSales.mockReset();
  render(<ContactPage />);
});
afterEach(cleanup);

test('sends a message as it was typed, and keeps it when that fails', async () => {
  const [email, message] = [screen.getByLabelText('Email address'), screen.getByLabelText('Message')];
  const send = screen.getByRole('button', { name: 'Send message' });
  // Both fields need text before the button can be pressed; "ada" is enough for that but fails the
  // address check.
  await userEvent.type(message, ' Hello ');
  await userEvent.type(email, 'ada');
  await userEvent.click(send);
  expect(said).toHaveBeenLastCalledWith('Please enter a valid email address');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  contactSales.mockRejectedValueOnce(new Error('down'));
  await userEvent.type(email, '@acme.com{Enter}');
  await waitFor(() => expect(said).toHaveBeenLastCalledWith('Failed to send message. Please try again.'));
  await userEvent.click(send);
  await waitFor(() => expect(message).toHaveProperty('value', ''));
  // Two equal calls show that the failure cleared neither field and that the spaces around the
  // message weren't trimmed.
  expect(contactSales.mock.calls).toEqual([
    ['ada@acme.com', ' Hello '],
    ['ada@acme.com', ' Hello '],
  ]);
});

test('turns an inquiry into one letter', async () => {
  // The panel has to be shown first: `getByRole` passes over hidden elements, so "Submit" can't be
  // found before.
  await userEvent.click(screen.getByRole('button', { name: 'Training for teams' }));
  const submit = screen.getByRole('button', { name: 'Submit' });
  await userEvent.click(submit);
  expect(said).toHaveBeenLastCalledWith('Please enter your name');
  const answers = { 'Full name': 'Ada', 'Work email': 'ada@acme.com', Company: 'Acme', 'Team size': '10' };
  for (const [label, text] of Object.entries(answers))
    await userEvent.type(screen.getByLabelText(label), text);
  await userEvent.click(submit);
  await screen.findByText('Someone from our team will follow up at ada@acme.com.');
  // No details were typed, so the letter ends in the empty last line.
  expect(contactSales).toHaveBeenCalledWith(
    'ada@acme.com',
    'Name: Ada\nCompany: Acme\nTeam size: 10\n\nInquiry: Corporate Training (from Brimlet Desktop)\n',
  );
});
