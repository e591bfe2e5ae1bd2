// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import type { WorkspaceSubAgent } from '@/common/records/workspace-agent';
import { createSubAgent, deleteWorkspaceAgent, saveWorkspaceAgent } from './sub-agents';

/**
 * `vi.mock` is lifted above the imports, so the object its factory returns has to be lifted too; a
 * plain `const` would not be set yet.
 */
const cloud = vi.hoisted(() => ({
  createCoreApiSubAgent: vi.fn(),
  updateCoreApiSubAgent: vi.fn(),
  deleteCoreApiSubAgent: vi.fn(),
}));
vi.mock('@/src/actions/agents', () => cloud);

/**
 * Stands in for the records on disk. It is keyed by agent id alone, so the fake bridge ignores the
 * project.
 */
const stored = new Map<string, WorkspaceSubAgent>();
const draft = { name: ' Scout', domain: 'coding', description: '', systemPrompt: '', model: 'm' };
const create = async () => (await createSubAgent('p', draft, null)).agent;

beforeEach(() => {
  stored.clear();
  // Resetting also drops the implementations, so the answers for updating and deleting are set
  // again after it. Creating gets none here: each test decides how that call ends.
  vi.resetAllMocks();
  cloud.updateCoreApiSubAgent.mockResolvedValue({ success: true });
  cloud.deleteCoreApiSubAgent.mockResolvedValue({ success: true });
  Object.assign(window, {
    desktopApi: {
      workspaceInitializeSubAgent: async () => {},
      workspaceGetSubAgent: async (_: string, id: string) => stored.get(id) ?? null,
      workspaceSaveSubAgent: async (_: string, record: WorkspaceSubAgent) =>
        void stored.set(record.id, record),
      workspaceDeleteSubAgent: async (_: string, id: string) => void stored.delete(id),
    },
  });
});

test('an agent made while the cloud can’t be reached works, and stays without a copy', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  cloud.createCoreApiSubAgent.mockRejectedValue(new Error('offline'));
  const agent = await create();
  // `createSubAgent` doesn't wait for the copy. The warning is the last thing a failed
  // `createCopy` does, so once it is seen nothing is still running that could change the record.
  await vi.waitFor(() => expect(console.warn).toHaveBeenCalled());
  await saveWorkspaceAgent(agent, { name: 'Ranger' });
  expect(stored.get(agent.id)).toMatchObject({
    name: 'Ranger',
    category: 'computer',
    coreApiAgentId: null,
    syncedAt: null,
  });
  await deleteWorkspaceAgent(agent);
  // `coreApiAgentId` stayed null, which makes `updateCopy` return early and `deleteWorkspaceAgent`
  // skip the cloud.
  expect(cloud.updateCoreApiSubAgent).not.toHaveBeenCalled();
  expect(cloud.deleteCoreApiSubAgent).not.toHaveBeenCalled();
});

test('a late answer of the cloud neither undoes an edit nor brings a deleted agent back', async () => {
  // Holds the resolver of the latest create call. `createCopy` makes that call before its first
  // await, so the resolver is in place when `create` returns.
  let answer = (_: unknown) => {};
  cloud.createCoreApiSubAgent.mockImplementation(() => new Promise((done) => (answer = done)));

  const edited = await create();
  // Times are kept to the millisecond, and `createCopy` notices an edit by a changed `updatedAt`.
  // Without the pause both could carry the same time.
  await new Promise((done) => setTimeout(done, 2));
  await saveWorkspaceAgent(edited, { name: 'Ranger' });
  answer({ success: true, data: { id: 'copy-1' } });
  await vi.waitFor(() =>
    expect(cloud.updateCoreApiSubAgent).toHaveBeenCalledWith(
      'copy-1',
      expect.objectContaining({ name: 'Ranger' }),
    ),
  );
  expect(stored.get(edited.id)).toMatchObject({ name: 'Ranger', coreApiAgentId: 'copy-1' });

  const deleted = await create();
  await deleteWorkspaceAgent(deleted);
  // The record is gone by now, so `change` gives null and the copy that was just made is deleted
  // again.
  answer({ success: true, data: { id: 'copy-2' } });
  await vi.waitFor(() => expect(cloud.deleteCoreApiSubAgent).toHaveBeenCalledWith('copy-2'));
  expect(stored.has(deleted.id)).toBe(false);
});
