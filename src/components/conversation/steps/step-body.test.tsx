// @vitest-environment jsdom

import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { ConversationStep } from '@/common/records/conversation';
import { StepBody } from './step-body';

// The rows share one document, so what an earlier row rendered would be counted again.
afterEach(cleanup);

test.each([
  ['tool_call', { brimlet_tool: 'Read', file_path: '/menu.md' }],
  ['file_edit', { file_path: '/menu.md', old_string: 'Leek', new_string: 'Pea' }],
])('a step that failed on its file says why: %s', (type, input) => {
  const step = { id: '1', type, input, status: 'failed', output: { output: 'No such file.' } };
  render(<StepBody step={step as unknown as ConversationStep} />);
  // Fails both ways: getAllByText throws when the reason is missing, and a second copy breaks the
  // length.
  expect(screen.getAllByText('No such file.')).toHaveLength(1);
});
