import { expect, it } from 'vitest';
import { nextStepLabel, parseNextSteps } from './next-steps.pure';

it('takes the closing suggestions off a reply', () => {
  expect(parseNextSteps('Done.\nNEXT: in the middle\nMore.\n\nNEXT: One — do one\nNEXT: Two\n')).toEqual({
    body: 'Done.\nNEXT: in the middle\nMore.',
    steps: ['One — do one', 'Two'],
  });
  expect(parseNextSteps('Nothing more.\n')).toEqual({ body: 'Nothing more.\n', steps: [] });
});

it.each([
  ['Add a CSV export — so managers can download monthly totals', 'Add a CSV export', 'download'],
  [
    'Deploy the shop to production when the payment tests are green.',
    'Deploy the shop to production',
    'rocket',
  ],
  ['Supercalifragilistic considerations everywhere throughout', 'Supercalifragilistic…', undefined],
])('labels %j', (text, title, icon) => {
  expect(nextStepLabel(text)).toMatchObject({ title, ...(icon ? { icon } : {}) });
});
