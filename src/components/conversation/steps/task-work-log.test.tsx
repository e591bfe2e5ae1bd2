// @vitest-environment jsdom

import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test } from 'vitest';
import type { ConversationStep } from '@/common/records/conversation';
import { TaskWorkLog } from './task-work-log';

afterEach(cleanup);

test('what its owner answered an agent at work stands there while the work is folded away', async () => {
  const step = (id: string, more: object) =>
    ({
      id,
      title: id,
      status: 'completed',
      created_at: '2027-01-01T08:00:00Z',
      ...more,
    }) as ConversationStep;
  const steps = [
    step('Read the menu', { type: 'command' }),
    step('When do you open?', { ref_type: 'local_ask' }),
    step('Which paper?', { ref_type: 'local_ask', status: 'cancelled' }),
  ];
  const load = async (listed: ConversationStep) => ({ ...listed, output: { output: 'At 8' } });
  render(<TaskWorkLog steps={steps} onLoadStepDetail={load} />);
  await screen.findByText('At 8');
  screen.getByText('When do you open?');
  expect(screen.queryByText(/Read the menu|Which paper/)).toBeNull();
  await userEvent.click(screen.getByRole('button', { expanded: false, name: /^Ran 1 command/ }));
  expect(screen.getAllByText('At 8')).toHaveLength(1);
});
