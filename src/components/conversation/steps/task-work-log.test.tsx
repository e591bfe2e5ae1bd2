// @vitest-environment jsdom

import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test } from 'vitest';
import type { ConversationStep } from '@/common/records/conversation';
import { TaskWorkLog } from './task-work-log';

afterEach(cleanup);

const step = (id: string, more: object) =>
  ({
    id,
    title: id,
    status: 'completed',
    created_at: '2027-01-01T08:00:00Z',
    ...more,
  }) as ConversationStep;

test('what its owner answered an agent at work stands there while the work is folded away', async () => {
  const steps = [
    step('Read the menu', { type: 'command' }),
    step('When do you open?', { ref_type: 'local_ask' }),
    step('Which paper?', { ref_type: 'local_ask', status: 'cancelled' }),
  ];
  // Every step would load the same answer, so a single At 8 on the page shows that only the
  // answered question was drawn.
  const load = async (listed: ConversationStep) => ({ ...listed, output: { output: 'At 8' } });
  render(<TaskWorkLog steps={steps} onLoadStepDetail={load} />);
  // The detail arrives asynchronously, so the test has to wait for it before it looks at the rest.
  await screen.findByText('At 8');
  screen.getByText('When do you open?');
  expect(screen.queryByText(/Read the menu|Which paper/)).toBeNull();
  await userEvent.click(screen.getByRole('button', { expanded: false, name: /^Ran 1 command/ }));
  // The folded log shows the answered question below its heading, and the open log shows it among
  // the steps. One must replace the other, or the answer would stand there twice.
  expect(screen.getAllByText('At 8')).toHaveLength(1);
});

test('nobody takes for done what was denied or stopped, nor for the answerer’s work what a cloud agent did', () => {
  const steps = [
    step('Delete bill.pdf', { type: 'tool_call', ref_type: 'bridge', status: 'cancelled' }),
    step('Read bill.pdf', { type: 'tool_call', ref_type: 'bridge' }),
    step('Run the tests', { type: 'command', status: 'cancelled' }),
    step('Read the menu', { type: 'command' }),
  ];
  const { container } = render(<TaskWorkLog steps={steps} running />);
  // The backslash escapes the slash in the class name for the selector. textContent joins
  // neighbouring elements without a space, hence DeniedCloud in the expected lines.
  const lines = [...container.querySelectorAll('.group\\/step')].map(({ textContent }) => textContent);
  expect(lines).toEqual([
    'Delete bill.pdfDeniedCloud agent',
    'Read bill.pdfCloud agent',
    'Run the testsStopped',
    'Read the menu',
  ]);
});
