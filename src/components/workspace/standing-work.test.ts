// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import type { WorkspaceGoal } from '@/common/records/workspace-agent';
import { newGoal } from './standing-work';

/**
 * Hoisted because vi.mock is lifted above the imports, and its factory needs this object to exist
 * by then.
 */
const cloud = vi.hoisted(() => ({ createAiAgentTask: vi.fn(), cancelAiAgentTask: vi.fn(async () => {}) }));
vi.mock('@/src/actions/ai-agent-tasks', () => cloud);

test('a goal that couldn’t be kept is tried again without starting its work a second time', async () => {
  const kept: WorkspaceGoal[] = [];
  const workspaceSaveGoal = vi.fn(async (_: string, goal: WorkspaceGoal) => void kept.push(goal));
  Object.assign(window, {
    desktopApi: { workspaceSaveGoal, workspaceScheduleGoal: async () => ({ success: true }) },
  });
  // Two answers are queued, so a needless second start on the retry would use up task-2 and show
  // in the call count.
  for (const id of ['task-1', 'task-2'])
    cloud.createAiAgentTask.mockResolvedValueOnce({ success: true, data: { id } });
  const draft = {
    name: 'Readers',
    description: '',
    successCriteria: '',
    agentMessage: 'Write to them.',
    heartbeatIntervalMinutes: 10,
  };
  const create = newGoal('p');

  // Only the first save fails. By then task-1 has begun, which the second attempt has to reuse.
  // The draft's 10 minutes are raised to the shortest heartbeat, 30.
  workspaceSaveGoal.mockRejectedValueOnce(new Error('disk full'));
  await expect(create(draft)).rejects.toThrow('disk full');
  await create(draft);
  expect(cloud.createAiAgentTask).toHaveBeenCalledTimes(1);
  expect(kept).toMatchObject([{ primaryTaskId: 'task-1', heartbeatIntervalMinutes: 30 }]);

  // Other words are other work: what was begun with the old ones ends.
  await create({ ...draft, agentMessage: 'Call them.' });
  expect(cloud.cancelAiAgentTask).toHaveBeenCalledWith('task-1');
  // The id is made once per newGoal call, so the changed goal is saved under the same id with its
  // new task.
  expect(kept[1]).toMatchObject({ id: kept[0]!.id, primaryTaskId: 'task-2' });
});
