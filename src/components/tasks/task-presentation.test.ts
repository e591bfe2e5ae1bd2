/*
 * Checks which headline a task gets, first from a hand-made input and then from a whole task
 * record. The table feeds deriveProjectTaskPresentation directly and so pins the precedence among
 * its branches. The last test goes through presentTask, which works out that input from workers,
 * questions, plan and approval state, and may then replace the headline. All cases are pure calls
 * without shared mutable state, so their order doesn't matter.
 */
import { expect, test } from 'vitest';
import type { ProjectTask } from '@/common/records/project-task';
import { NO_WORK, type TaskWork } from '@/common/records/task-work';
import {
  deriveProjectTaskPresentation,
  presentTask,
  type TaskPresentationInput,
} from './task-presentation.pure';

/**
 * The step in progress is second on purpose: it must be named ahead of the others wherever it
 * stands in the list. The spaces around its title must be gone from the headline.
 */
const steps = [
  { status: 'ready', title: 'Store orders' },
  { status: 'working', title: ' Show the cart ' },
  { status: 'todo', title: 'Try it out' },
];

// Several rows set two conditions at once to show which wins: a closed task stays completed
// despite an open question, yet counts as running while an agent works on it, and questions come
// before plan approval.
test.each<[TaskPresentationInput, string, string]>([
  [{ status: 'accepted', questionCount: 1 }, 'completed', 'Completed'],
  [{ status: 'accepted', steps, executionActive: true }, 'running', 'Working on “Show the cart”'],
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

// Both ends are clamped. With three steps, 9 completed becomes min(3, 9) = 3; a total of -2
// becomes 0 first, and then -1 completed becomes 0 as well.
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

test('a task says that somebody works, or that a plan waits, only while that is so', () => {
  const worker = { stepId: null, role: null, agentType: 'codex', here: true };
  const onStep = (stepId: string) => ({ workers: [{ ...worker, stepId }] });
  // Both steps are in progress, so the first would be named by default. Only narrowing the list to
  // the worker's step yields “Show the cart” for secondStepRuns, while nobodyLeft has no worker
  // and falls back to “Store orders”.
  const plan = [
    { id: 'a', status: 'working', title: 'Store orders' },
    { id: 'b', status: 'working', title: 'Show the cart' },
  ] as ProjectTask[];
  // The extra fields are merged into the task itself, not passed as the second argument of
  // presentTask, which would override the derived input.
  const said = (status: string, work: Partial<TaskWork>, subtasks: ProjectTask[] = [], more: object = {}) => {
    const task = {
      status,
      work: { ...NO_WORK, ...work },
      subtasks,
      subtaskTotal: subtasks.length,
      subtaskDone: 0,
    };
    return presentTask({ ...task, ...more }).statusText;
  };
  const awaiting = { approvalState: 'awaiting' };
  const incident = { category: 'incident', createdByKind: 'system' };
  expect({
    planning: said('todo', { workers: [worker] }, [], awaiting),
    writingThePlan: said('todo', { workers: [worker] }, plan, awaiting),
    planned: said('todo', {}, plan, awaiting),
    managerAsks: said('todo', { questions: [null] }, [], awaiting),
    planningFailed: said('todo', { brokenOff: true }, [], awaiting),
    neverPlanned: said('todo', {}, [], awaiting),
    putOff: said('todo', {}, plan, { approvalState: 'declined' }),
    secondStepRuns: said('working', onStep('b'), plan),
    managerTalks: said('working', { workers: [worker] }, plan),
    askedAfterwards: said('accepted', { workers: [worker] }, plan, awaiting),
    nobodyLeft: said('working', {}, plan),
    appIsDown: said('working', {}, [], incident),
    appIsMended: said('working', onStep('a'), plan, incident),
  }).toEqual({
    planning: 'Planning the work',
    writingThePlan: 'Planning the work',
    planned: 'Review the plan to start the work',
    managerAsks: 'Waiting for your answer',
    planningFailed: 'Stopped',
    neverPlanned: 'It has no plan yet',
    putOff: 'Parked',
    secondStepRuns: 'Working on “Show the cart”',
    managerTalks: 'Working',
    askedAfterwards: 'Working',
    nobodyLeft: 'Stopped at “Store orders”',
    appIsDown: 'Open problem · nobody is on it',
    appIsMended: 'Working on “Store orders”',
  });
});
