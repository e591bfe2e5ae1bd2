// @vitest-environment jsdom
import { act, renderHook, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { getAiAgentTaskHistory, getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import { useDeliverableGroups } from './use-deliverable-groups';

// Drives the hook through a whole history of 130 mocked tasks, of which one made a file. The first
// page yields no groups, one press leads to the task with the file, and a second press reaches the
// end, after which nothing earlier is offered. The automocked actions have no behaviour until the
// test gives them one.
vi.mock('@/src/actions/ai-agent-tasks');

test('whoever looks through earlier tasks is led to those that made files', async () => {
  const tasks = Array.from({ length: 130 }, (_, at) => ({
    id: `${at}`,
    task: `Task ${at}`,
    created_at: new Date(1_700_000_000_000 - at * 60_000).toISOString(),
  }));
  vi.mocked(getAiAgentTasksByProjectId).mockImplementation(
    async (_, __, { limit = 0, offset = 0 } = {}) => tasks.slice(offset, offset + limit) as never,
  );
  vi.mocked(getAiAgentTaskHistory).mockImplementation(async (id) => {
    const file = { id: 'f', name: 'Invoice.pdf', type: 'pdf', url: 'https://example.com/invoice.pdf' };
    return { primary_task: { artifacts: id === '95' ? [file] : [] }, follow_up_tasks: [] } as never;
  });
  const { result } = renderHook(() => useDeliverableGroups('p'));
  await waitFor(() => expect(result.current.readEarlier).toBeDefined());
  expect(result.current.groups).toEqual([]);

  // One press reads pages of 20 from task 20 on and stops at 80–99, where task 95 has its file.
  // Tasks 100–129 are left for the second press.
  act(() => result.current.readEarlier?.());
  await waitFor(() => expect(result.current.groups.map(({ title }) => title)).toEqual(['Task 95']));
  await waitFor(() => expect(result.current.loading).toBe(false));
  act(() => result.current.readEarlier?.());
  await waitFor(() => expect(result.current.readEarlier).toBeUndefined());
});
