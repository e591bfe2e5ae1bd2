/*
 * Drives the queue with fake timers and a scripted sender: `sent` records the payloads, `answers`
 * holds the replies to come, and both are renewed with the queue before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { CanvasSave } from '@/common/records/workflow';
import { type CanvasOperation, CanvasSaveQueue } from './canvas-save-queue';

// Keeps the real action from loading, since the queue imports it as its default sender.
vi.mock('@/src/actions/workflow-service', () => ({ updateWorkflowCanvas: vi.fn() }));

const move = (node_id: string, position_x: number): CanvasOperation => ({
  type: 'UPDATE_NODE',
  node_id,
  position_x,
  position_y: 0,
});
const gone = (node_id: string): CanvasOperation => ({ type: 'DELETE_NODE', node_id });

let sent: { client_version: string; operations: CanvasOperation[] }[];
let answers: (CanvasSave | Promise<CanvasSave>)[];
let queue: CanvasSaveQueue;

beforeEach(() => {
  vi.useFakeTimers();
  sent = [];
  answers = [];
  queue = new CanvasSaveQueue('w1', 'v1', async ({ payload }) => {
    sent.push(payload);
    // Without a scripted answer the version counts up: the first batch gets v2.
    return answers.length > 0 ? answers.shift()! : { version: `v${sent.length + 1}` };
  });
  // Vitest runs a function returned from `beforeEach` as cleanup after the test.
  return () => vi.useRealTimers();
});

test('edits leave together after a pause, each move once and in its first place', async () => {
  // Edits 1.5 seconds apart keep restarting the two-second pause, so nothing has left after 4.5
  // seconds; another half second completes it.
  for (const operation of [move('a', 1), move('b', 2), move('a', 3)]) {
    queue.queue(operation);
    await vi.advanceTimersByTimeAsync(1_500);
  }
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(500);
  queue.queue(gone('a'));
  await queue.flush();
  expect(sent).toEqual([
    { client_version: 'v1', operations: [move('a', 3), move('b', 2)] },
    { client_version: 'v2', operations: [gone('a')] },
  ]);
  expect(await queue.flush()).toBe(null);
});

test('a batch that failed goes first when it is tried again, without any new edit', async () => {
  const told: string[] = [];
  queue.onSaveError = () => told.push('error');
  queue.onIdReconciled = (...ids) => told.push(ids.join(' '));
  queue.onSaveComplete = () => told.push('saved');
  answers = [
    Promise.reject(new Error('offline')),
    { version: 'v2', created_connections: { c: '3' }, created_nodes: { n: '1' } },
  ];
  queue.queue(move('a', 1));
  await queue.flush();
  queue.queue(gone('b'));
  queue.queue(move('a', 2));
  await vi.advanceTimersByTimeAsync(5_000);
  // The newer move takes the place of the failed one at the front. The version is still v1, as the
  // failed send brought no new one.
  expect(sent.at(-1)).toEqual({ client_version: 'v1', operations: [move('a', 2), gone('b')] });
  // Nodes are reconciled before connections, although the reply lists them the other way round.
  expect(told).toEqual(['error', 'n 1 node', 'c 3 connection', 'saved']);
});

test('whoever asks for everything to be saved also waits for what was added on the way', async () => {
  let answer = (_: CanvasSave) => {};
  answers = [
    new Promise((done) => {
      answer = done;
    }),
  ];
  queue.queue(move('a', 1));
  void queue.flush();
  queue.queue(move('a', 2));
  const all = queue.flush();
  // The second flush waits for the open reply instead of sending alongside it.
  expect(sent).toHaveLength(1);
  answer({ version: 'v2' });
  await all;
  expect([sent.length, queue.hasPendingOps]).toEqual([2, false]);
});
