import { expect, test } from 'vitest';
import { deriveProjectTaskPresentation, type TaskPresentationInput } from './task-presentation.pure';

const steps = [
  { status: 'ready', title: 'Store orders' },
  { status: 'working', title: ' Show the cart ' },
  { status: 'todo', title: 'Try it out' },
];

test.each<[TaskPresentationInput, string, string]>([
  [{ status: 'accepted', questionCount: 1 }, 'completed', 'Completed'],
  [{ questionCount: 2, planApprovalRequired: true }, 'needs_attention', '2 questions need your answer'],
  [{ planApprovalRequired: true }, 'needs_attention', 'Review the plan to start the work'],
  [{ status: 'working', steps, executionActive: true }, 'running', 'Working on “Show the cart”'],
  [{ status: 'working', steps }, 'stopped', 'Stopped at “Show the cart”'],
  [{ status: 'todo', stoppedAt: '2026-01-01' }, 'stopped', 'Stopped'],
  [{ verification: { passed: 1, total: 2, running: true } }, 'verifying', 'Checking the result'],
  [
    { status: 'ready', verification: { passed: 1, total: 2, failed: 1 } },
    'ready_to_review',
    'Ready to review · some checks failed',
  ],
  [{ status: 'todo', approvalState: 'awaiting' }, 'queued', 'Planning the work'],
  [{ status: 'todo' }, 'queued', 'Ready to start'],
])('%j is %s', (input, state, statusText) => {
  expect(deriveProjectTaskPresentation(input)).toMatchObject({ state, statusText });
});

test('counts stay within the plan', () => {
  expect(deriveProjectTaskPresentation({ steps, completedSteps: 9 })).toMatchObject({
    completedSteps: 3,
    totalSteps: 3,
  });
  expect(deriveProjectTaskPresentation({ completedSteps: -1, totalSteps: -2 })).toMatchObject({
    completedSteps: 0,
    totalSteps: 0,
  });
});
