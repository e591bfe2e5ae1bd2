/*
 * Checks how suggestions are taken off a reply, shortened for a chip and turned into the message
 * to send.
 */
import { expect, it } from 'vitest';
import { nextStepLabel, nextStepMessage, parseNextSteps } from './next-steps.pure';

it('takes the closing suggestions off a reply', () => {
  // Reading goes upwards and stops at "More.", so the earlier NEXT line stays in the body.
  expect(parseNextSteps('Done.\nNEXT: in the middle\nMore.\n\nNEXT: One — do one\nNEXT: Two\n')).toEqual({
    body: 'Done.\nNEXT: in the middle\nMore.',
    steps: ['One — do one', 'Two'],
  });
  expect(parseNextSteps('Nothing more.\n')).toEqual({ body: 'Nothing more.\n', steps: [] });
});

// The deploy title ends before " when ", the longest cut within 34 characters.
// "Supercalifragilistic considerations" would need 35, so one word remains.
it.each([
  ['Add a CSV export — so managers can download monthly totals', 'Add a CSV export', 'download'],
  [
    'Deploy the shop to production when the payment tests are green.',
    'Deploy the shop to production',
    'rocket',
  ],
  ['Add a prefix to invoices', 'Add a prefix to invoices', 'plus'],
  ['Supercalifragilistic considerations everywhere throughout', 'Supercalifragilistic…', undefined],
])('labels %j', (text, title, icon) => {
  expect(nextStepLabel(text)).toMatchObject({ title, ...(icon ? { icon } : {}) });
});

it('sends a wish once, without the label that stood on its chip', () => {
  const wish = 'Send each customer a reminder the day before';
  // The capital S marks the second half as a wish of its own.
  expect(nextStepMessage(`Add reminders — ${wish}`)).toBe(wish);
  for (const whole of ['Add a CSV export — so managers can download it', 'Publish it'])
    expect(nextStepMessage(whole)).toBe(whole);
});
