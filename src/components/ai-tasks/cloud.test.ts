/*
 * Checks the rules behind AI tasks on plain records, without rendering anything. The first tests
 * follow a request as it becomes a cloud record or a local run, and back to the model it was
 * started with. The later ones take threads and steps: how follow-ups decide the status of a
 * whole, which requests can be tried again, and how steps are grouped, parted by answers and
 * counted. Most records carry just the fields that the tested function needs and are cast to the
 * full type.
 */
import { expect, test } from 'vitest';
import type { AiAgentTask, TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import { aiTaskRecord, localTaskRun } from '@/common/tasks/ai-task-record.pure';
import { countDone } from '@/common/tasks/ai-task-talk.pure';
import { asThreads } from '@/common/tasks/thread-status.pure';
import { closingWords, groupByAgent, partedByAnswers } from './ai-task-steps';
import { sizeLabel } from './cloud-artifact-tile';
import { modelOfTask, promptOf } from './start-ai-task';
import { unansweredIn } from './task-talk';

/**
 * The shared base of the request tests; each spreads it and adds what it is about, so a field
 * added here reaches all of their expectations.
 */
const request = { projectId: 'p', prompt: 'Clean up', metadata: { source: 'composer' } };

test('a task for a local agent is only written down in the cloud', () => {
  // The model text holds agent, model and effort, parted by "#". A device is named on purpose, to
  // show below that a local task leaves it out.
  const record = aiTaskRecord({ ...request, model: 'local:codex#gpt-5#high', deviceId: 'd' });
  expect(record).toMatchObject({
    provider: 'local',
    model: 'codex',
    skip_agent_call: true,
    is_primary: true,
  });
  // toEqual compares the whole object, so a further key with a value in the metadata would fail
  // here, unlike with toMatchObject above.
  expect(record.metadata).toEqual({
    source: 'composer',
    local_agent: true,
    local_agent_type: 'codex',
    local_agent_model: 'gpt-5',
    local_agent_effort: 'high',
  });
  expect(record).not.toHaveProperty('device_id');
});

test('an agent of this computer gets a file from its folder, the cloud from its own store', () => {
  const stored = { url: 'https://cloud/rye.txt', description: 'The recipe' };
  // The same file twice, once with a path on this computer and once without: the local prompt
  // takes the path where there is one and the address otherwise, while the cloud record loses the
  // path.
  const files = [{ ...stored, path: '/home/ada/rye.txt' }, stored];
  const run = localTaskRun({ ...request, files, model: 'local:codex##' }, '/work');
  const lines = '- /home/ada/rye.txt — The recipe\n- https://cloud/rye.txt — The recipe';
  expect(run).toMatchObject({ prompt: expect.stringContaining(lines) });
  expect(aiTaskRecord({ ...request, files }).files).toEqual([stored, stored]);
});

test('a folder that was pointed at is where the agent works, too', () => {
  // The folder pointed at is handed on beside the working directory and doesn't replace it: cwd
  // stays "/work".
  const { metadata } = promptOf('Tidy up', [{ type: 'folder', label: 'invoicer', value: '/code/invoicer' }]);
  const run = localTaskRun({ ...request, metadata, model: 'local:codex##' }, '/work');
  expect(run).toMatchObject({ cwd: '/work', folders: ['/code/invoicer'] });
});

test('what follows on a task is offered what the task ran on, also after it failed once', () => {
  const model = 'local:codex#gpt-5#high';
  // aiTaskRecord splits the model text into several fields, and modelOfTask has to join them to
  // the very same text again.
  const task = { ...aiTaskRecord({ ...request, model }), status: 'completed' } as unknown as AiAgentTask;
  expect(modelOfTask(task)).toBe(model);
  expect(modelOfTask({ ...task, status: 'failed' })).toBe(model);
});

test('a follow-up for a cloud model names its thread, its model and this computer', () => {
  const record = aiTaskRecord({ ...request, model: 'openai/gpt-4o', primaryTaskId: 't', deviceId: 'd' });
  // The whole record is compared, so this also shows that a cloud model gets no skip_agent_call
  // and no local agent metadata.
  expect(record).toEqual({
    project_id: 'p',
    task: 'Clean up',
    is_primary: false,
    primary_task_id: 't',
    category: 'computer',
    device_id: 'd',
    provider: 'openrouter',
    model: 'openai/gpt-4o',
    metadata: { source: 'composer' },
  });
  expect(aiTaskRecord({ projectId: 'p', prompt: 'x' })).not.toHaveProperty('provider');
});

test('what is asked beside the files is found there again, without a folder, too', () => {
  const beside = { ...request, isCollab: true };
  expect(aiTaskRecord(beside)).toMatchObject({ is_collab: true });
  expect(aiTaskRecord({ ...request, directory: '/shop' })).toMatchObject({
    is_collab: true,
    directory: '/shop',
  });
  // A follow-up leaves the flag out even though it was asked for.
  expect(aiTaskRecord({ ...beside, primaryTaskId: 't' })).not.toHaveProperty('is_collab');
});

// Each row has the task's own status, its follow-ups from oldest to newest, and the status of the
// whole. A cancelled follow-up is passed over, a waiting one wins over a later one in progress,
// and otherwise the newest decides.
test.each([
  ['cancelled', [], 'cancelled'],
  ['completed', ['in_progress'], 'in_progress'],
  ['completed', ['waiting_human', 'in_progress'], 'waiting_human'],
  ['failed', ['in_progress'], 'in_progress'],
  ['failed', ['completed'], 'completed'],
  ['failed', ['cancelled'], 'failed'],
  ['completed', ['cancelled'], 'completed'],
  ['completed', ['completed', 'failed'], 'failed'],
  ['completed', ['failed', 'completed'], 'completed'],
] as const)('a %s task with follow-ups %j is %s as a whole, in lists too', (status, followUps, whole) => {
  const task = { id: 't', status } as AiAgentTask;
  const thread = followUps.map((own) => ({ status: own, primary_task_id: 't' }) as AiAgentTask);
  // The follow-ups are handed over newest first. They carry no times, so their position alone
  // tells which came last.
  expect(asThreads([task], thread.toReversed())).toEqual([{ ...task, status: whole }]);
});

test('every request that broke off can be tried again, until one goes on after it', () => {
  // This calls a helper declared below it, which works because the first call comes after both
  // declarations.
  const asked = (id: string, status: string, from: number, to: number) =>
    ({
      id,
      status,
      provider: 'local',
      created_at: at(from),
      updated_at: at(to),
      ended_at: at(to),
    }) as AiAgentTask;
  const at = (minute: number) => new Date(minute * 60_000).toISOString();
  // "a" ended at minute 3 and "b" began at 4, so "a" was gone on from. "c" began at 5, before "b"
  // broke off at 9, and so doesn't settle "b"; a request that begins at 10 settles all of them.
  const thread = [asked('a', 'failed', 1, 3), asked('b', 'failed', 4, 9), asked('c', 'completed', 5, 9)];
  expect(unansweredIn([...thread, asked('d', 'failed', 6, 9)])).toEqual(['b', 'd']);
  expect(unansweredIn([...thread, asked('d', 'pending', 10, 10)])).toEqual([]);
});

test('steps stand with their agent, in the order in which the agents took turns', () => {
  // The second turn of "a" must not join its first, or the order of work would be lost.
  const steps = ['a', 'a', 'b', 'a'].map((agent_id, id) => ({ id: String(id), agent_id }) as TaskStep);
  expect(groupByAgent(steps).map(({ agent, steps: own }) => [agent, own.length])).toEqual([
    ['a', 2],
    ['b', 1],
    ['a', 1],
  ]);
});

test('what an agent did with an answer stands below the question', () => {
  const at = (minute: number) => ({
    id: String(minute),
    created_at: new Date(minute * 60_000).toISOString(),
  });
  // Steps and requests share the minute as their id, so the merged list of ids reads as a
  // timeline.
  const asked = (minute: number, status: string) => ({ ...at(minute), status }) as AiRequest;
  const steps = [1, 3, 5].map((minute) => at(minute) as TaskStep);
  const parted = (...requests: AiRequest[]) => {
    const { parts, rest } = partedByAnswers(steps, requests);
    return [...parts.flatMap(({ before, request }) => [...before, request]), ...rest].map(({ id }) => id);
  };
  // The requests come in the wrong order to show that they are sorted: the one at 2 takes step 1,
  // the one at 4 takes step 3, and step 5 is the rest.
  expect(parted(asked(4, 'responded'), asked(2, 'responded'))).toEqual(['1', '2', '3', '4', '5']);
  // These stand below all steps.
  expect(parted(asked(2, 'pending'), asked(6, 'responded'))).toEqual(['1', '3', '5']);
});

test('what a finished task left open counts as done, and what was stopped does not', () => {
  const steps = ['completed', 'in_progress', 'cancelled', 'failed'].map((status) => ({ status }) as TaskStep);
  // The same four steps are counted under three task statuses, so the differences come from the
  // task alone.
  const done = (['in_progress', 'completed', 'cancelled'] as const).map((status) =>
    countDone(steps, { status }),
  );
  expect(done).toEqual([1, 3, 1]);
});

test('the closing words stand apart, also when notes of the app follow on them', () => {
  const step = (id: string, type: string, more: object = {}) =>
    ({ id, type, description: id, status: 'completed', metadata: {}, ...more }) as TaskStep;
  // The number of changed files decides whether a completed summary is listed at all.
  const summary = (files: number) =>
    step('n', 'tool-call', { metadata: { ref_type: 'change_summary' }, results: { diff: { files } } });
  const note = summary(1);
  const read = (...steps: TaskStep[]) => {
    const { done, closing } = closingWords(steps);
    return [done.map(({ id }) => id).join(''), closing?.id];
  };
  // The note is set aside first, so "c" is still the last word, and is then added behind the other
  // steps.
  expect(read(step('a', 'ai-message'), step('b', 'tool-call'), step('c', 'ai-message'), note)).toEqual([
    'abn',
    'c',
  ]);
  // The last step is a tool call, so nothing closes and the earlier message stays in its place.
  expect(read(step('a', 'ai-message'), step('b', 'tool-call'))).toEqual(['ab', undefined]);
  expect(read(step('a', 'tool-call'), step('b', 'ai-message'), summary(0))).toEqual(['a', 'b']);
  // A failed note stays among the steps, yet it is passed over in the search for the last words.
  expect(read(step('a', 'ai-message'), { ...note, status: 'failed' })).toEqual(['n', 'a']);
});

// 1,310,720 is 1.25 times 1024 times 1024; sizes that can't be give an empty label.
test.each([
  [512, '512 B'],
  [1_310_720, '1.25 MB'],
  [-1, ''],
  [null, ''],
])('%s bytes are "%s"', (bytes, label) => {
  expect(sizeLabel(bytes)).toBe(label);
});
