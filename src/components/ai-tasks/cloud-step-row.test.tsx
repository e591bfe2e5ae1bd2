// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { test } from 'vitest';
import { TaskStep } from '@/common/records/ai-agent-task';
import { readAs } from '@/common/records/schema';
import { AiAgentTaskChatStep } from './cloud-step-row';

test('whoever opens a step can see what was run, also when that printed nothing', async () => {
  const command = 'brimlet db query "delete from parts where stock < 6"';
  // No results are given, so the command alone has to make the row one that can be unfolded.
  const step = readAs(TaskStep, {
    id: 's',
    ai_agent_task_id: 't',
    name: 'Run a database query',
    type: 'command',
    status: 'completed',
    metadata: { input: { command } },
  });
  // What readAs can't read comes back empty; the throw also narrows the type for the render below.
  if (!step) throw new Error('The step can’t be read.');
  render(<AiAgentTaskChatStep step={step} />);
  await userEvent.click(screen.getByRole('button', { name: /Run a database query/ }));
  // This button exists once the row is open, so the order of the two presses matters.
  await userEvent.click(screen.getByRole('button', { name: 'Command' }));
  screen.getByText(command);
});
