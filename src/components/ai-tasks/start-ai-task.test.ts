/*
 * Runs startAiTask against an in-memory cloud whose answers can be lost and whose task list can be
 * made unreadable. The single test walks through these states in order, and each step relies on
 * the tasks left by the one before.
 */
import { expect, test, vi } from 'vitest';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { startAiTask } from './start-ai-task';

const cloud = vi.hoisted(() => ({ tasks: [] as Partial<AiAgentTask>[], loses: false, isRead: true }));
vi.mock('@/src/actions/ai-agent-tasks', () => ({
  createAiAgentTask: async ({ task }: { task: string }) => {
    const data = { id: `${cloud.tasks.length}`, task, created_at: new Date().toISOString() };
    cloud.tasks.unshift(data);
    // The task is stored before this choice, so a lost answer still leaves a record to be found.
    if (!cloud.loses) return { success: true, data };
    return { success: false, error: { message: 'The cloud can’t answer.', status: 502 } };
  },
  getAiAgentTasksByProjectId: async () => {
    if (cloud.isRead) return cloud.tasks;
    throw new Error('The cloud can’t answer.');
  },
}));

test('a request that the cloud took without saying so is there once, also when it is sent again', async () => {
  const day = 24 * 60 * 60_000;
  // Same words, but a day old: it must not be taken for the new request.
  cloud.tasks = [
    { id: 'old', task: 'Count the loaves', created_at: new Date(Date.now() - day).toISOString() },
  ];
  const ask = () => startAiTask({ projectId: 'p', prompt: 'Count the loaves' }).then(({ id }) => id);
  cloud.loses = true;
  expect(await ask()).toBe('1');
  cloud.isRead = false;
  await expect(ask()).rejects.toThrow('The cloud can’t answer.');
  cloud.isRead = true;
  // The rejected attempt had already stored '2', so this one finds it and the count stays at 3.
  expect([await ask(), cloud.tasks.length]).toEqual(['2', 3]);
  cloud.loses = false;
  expect([await ask(), cloud.tasks.length]).toEqual(['3', 4]);
});
