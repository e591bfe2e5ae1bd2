/*
 * Raw rows go through the board's own schema before the attention, count and handover functions
 * see them, so spellings such as `approval_state` and `approvalState`, or a count written as '4',
 * are tested along with the rules. The first test pins what waits for the owner and in which
 * words, the second that figures and lists agree, the third which deliveries count as recent. No
 * state is shared but the constant incident row.
 */
import { expect, it } from 'vitest';
import { ProjectTask } from '@/common/records/project-task';
import { listOf, readAs } from '@/common/records/schema';
import {
  consoleActiveTasks,
  consoleHandovers,
  consoleTaskAttention,
  consoleWorkCounts,
} from './console-attention';

const row = (id: string, status: string, more: object = {}) => ({ id, title: `Task ${id}`, status, ...more });
/** The board as it is read. */
const board = (...rows: object[]) => readAs(listOf(ProjectTask), rows)!;
/**
 * Its status says that the team is at work, yet an open incident made by the system waits for the
 * owner.
 */
const incident = row('i', 'working', { category: 'incident', created_by_kind: 'system' });

it('tells the owner what waits for them, and why', () => {
  const shop = { kind: 'app', appName: 'Shop' };
  // 'Shop' stands twice among the targets and null once, and two names come out. T1 wins over T0
  // because the date of an item is that of the last update.
  const plan = row('p', 'todo', {
    approval_state: 'awaiting',
    subtaskTotal: '4',
    subtask_done: 1,
    updated_at: 'T1',
    created_at: 'T0',
    targets: [shop, { kind: 'infra', ref: 'Database' }, shop, null],
  });
  expect(consoleTaskAttention(board(plan))).toEqual([
    {
      id: 'task_approval:p',
      taskId: 'p',
      kind: 'task_approval',
      proposal: 'proposed',
      title: 'Task p',
      message: '4-step plan is ready. Nothing starts until you approve.',
      subtaskTotal: 4,
      subtaskDone: 1,
      canApprove: true,
      createdAt: 'T1',
      targets: ['Shop', 'Database'],
    },
  ]);
  // Without a step the worker is on the plan itself, so a task that has one isn't the owner's turn
  // yet, even with two steps already planned.
  const worker = { stepId: null, role: null, agentType: 'codex', here: true };
  const awaiting = (id: string, work: object, subtaskTotal?: number) =>
    row(id, 'todo', { approvalState: 'awaiting', subtaskTotal, work: { workers: [], ...work } });
  const waiting = consoleTaskAttention(
    board(
      awaiting('a', { workers: [worker] }),
      awaiting('half', { workers: [worker] }, 2),
      // It was approved a moment ago.
      awaiting('begun', { workers: [{ ...worker, stepId: 's' }] }, 2),
      awaiting('asks', { questions: [null] }),
      // Its agent is asked about itself.
      awaiting('waits', { workers: [worker], questions: [null] }),
      awaiting('broken', { brokenOff: true }),
      row('b', 'failed'),
      row('c', 'ready', { approval_state: 'approved' }),
      incident,
      row('d', 'working'),
      // Accepted without ever having had a plan.
      row('e', 'accepted', { approval_state: 'awaiting' }),
      // Done at once, without one.
      row('f', 'ready', { approval_state: 'awaiting' }),
      row('', 'ready'),
    ),
  );
  // Six of the thirteen rows remain, in the order of the board. Cutting at the first period or
  // comma compares only how each message begins.
  expect(waiting.map(({ id, message, dismissible }) => [id, message.split(/[.,]/)[0], dismissible])).toEqual([
    ['task_approval:asks', 'Waiting for your answer', undefined],
    ['task_approval:broken', 'Stopped before there was a plan', undefined],
    ['task_failure:b', 'Work stopped after a problem', undefined],
    ['task_review:c', 'The work is ready for your review', undefined],
    ['task_failure:i', 'An automatic app incident needs review', true],
    ['task_review:f', 'The work is ready for your review', undefined],
  ]);
  // Two of them are of the approval kind, but a question or a broken-off start offers no plan to
  // approve.
  expect(waiting.some(({ canApprove }) => canApprove)).toBe(false);
  // Its manager was stopped on the way.
  const stopped = { ...awaiting('half', { brokenOff: true }, 1), summary: 'A page that sells cakes' };
  // The summary gives way to the message, since a card shows only one of them and the owner must
  // read that the plan is half there.
  expect(consoleTaskAttention(board(stopped))).toMatchObject([
    { summary: undefined, message: '1 step is planned so far. Nothing starts until you approve.' },
  ]);
});

it('counts by the rules that also list', () => {
  const tasks = board(
    row('1', 'todo', { approval_state: 'awaiting' }),
    row('2', 'ready'),
    row('3', 'failed'),
    row('4', 'todo'),
    row('5', 'working'),
    row('6', 'checking'),
    row('7', 'accepted', { approval_state: 'awaiting' }),
    row('8', 'archived', { approval_state: 'awaiting' }),
    row('9', 'todo', { approval_state: 'declined' }),
    // Just filed: the manager makes its plan.
    row('10', 'todo', { approval_state: 'awaiting', work: { workers: [{ stepId: null, role: 'pm' }] } }),
  );
  // The figures overlap: 1, 2 and 3 wait, 4, 5, 6 and 10 are with the team, and 2, 6 and 7 are
  // handed over. The archived 8 and the declined 9 count nowhere.
  expect(consoleWorkCounts(tasks)).toEqual({ waiting: 3, working: 4, handedOver: 3 });
  expect(consoleActiveTasks(tasks).map(({ taskId }) => taskId)).toEqual(['4', '5', '6', '10']);
  expect(consoleWorkCounts(board(incident))).toEqual({ waiting: 1, working: 0, handedOver: 0 });
  expect(consoleActiveTasks(board(incident))).toEqual([]);
});

it('shows what was delivered in the last day, the latest first', () => {
  const now = Date.parse('2030-01-02T12:00:00Z');
  const accepted = (id: string, at: object) => row(id, 'accepted', at);
  const items = consoleHandovers(
    board(
      accepted('early', { accepted_at: '2030-01-02T04:00:00Z' }),
      accepted('late', { updated_at: '2030-01-02T11:30:00Z' }),
      accepted('edge', { acceptedAt: '2030-01-01T12:00:00Z', updated_at: '2030-01-02T11:00:00Z' }),
      accepted('old', { accepted_at: '2030-01-01T11:59:59Z' }),
      accepted('undated', { accepted_at: 'soon' }),
      row('open', 'ready', { updated_at: '2030-01-02T11:00:00Z' }),
    ),
    now,
  );
  // 'edge' lies exactly 24 hours back and still counts, while 'old' is a second too early. 'edge'
  // comes last because its acceptance outranks its later update; 'late' has only an update to go
  // by.
  expect(items.map(({ taskId }) => taskId)).toEqual(['late', 'early', 'edge']);
});
