// @vitest-environment jsdom
import { cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { Project } from '@/common/records/project';
import { loadAccount, rememberActive } from '@/src/actions/account';
import { CloudError } from '@/src/actions/cloud-error';
import { getProject } from '@/src/actions/projects';
import { useProjectStore } from '@/src/stores/project';
import { useRenewedProject } from './use-renewed-project';

// Without a factory, vitest replaces the functions of these modules with stubs, so nothing here
// reaches a server. The answers are set inside the test.
vi.mock('@/src/actions/account');
vi.mock('@/src/actions/projects');
vi.mock('@/src/auth/connect-computer');
const replace = vi.fn();
// vitest moves this call above the line that defines replace. That works because replace is read
// only once useRouter is called. The path follows the store, so the user is on a page of whichever
// project is open.
vi.mock('next/navigation', () => ({
  useRouter: () => ({ replace }),
  usePathname: () => `/projects/${useProjectStore.getState().id}/home`,
}));
afterEach(cleanup);

const project = (id: string, name: string) => ({ id, name, organization_id: 'o' }) as Project;

test('the frame follows what another computer does to the open project', async () => {
  vi.mocked(rememberActive).mockResolvedValue(undefined);
  // Names the project that is to be open after the deleted one.
  vi.mocked(loadAccount).mockResolvedValue({ project: project('next', 'Events') } as never);
  vi.mocked(getProject).mockImplementation(async (id) => {
    if (id === 'gone') throw new CloudError('There is no such project.', 404);
    return project(id, id === 'shop' ? 'Cake house' : 'Events');
  });
  const open = () => useProjectStore.getState();

  // Opened under its old name before the hook runs, so that the new name can only come from the
  // read.
  open().updateProjectStore(project('shop', 'My first project'));
  renderHook(() => useRenewedProject());
  await waitFor(() => expect(open().name).toBe('Cake house'));
  // A new name must not lead the user away from the page.
  expect(replace).not.toHaveBeenCalled();

  // Another id makes the hook read again, and this time the answer is a 404.
  open().updateProjectStore(project('gone', 'Old shop'));
  await waitFor(() => expect(open()).toMatchObject({ id: 'next', name: 'Events' }));
  // Compares the full list of calls, so a second redirect would fail the test as well.
  expect(replace.mock.calls).toEqual([['/projects']]);
});
