// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Project } from '@/common/records/project';
import { rememberActive } from '@/src/actions/account';
import { getProjectsByOrganizationId } from '@/src/actions/projects';
import { enterOrganization, useBrimletOrganizationStore } from './organization';
import { switchActiveProject, switchOrganization, useProjectStore } from './project';

// Vitest hoists these mocks above the imports, so the stores under test already get the mocked
// modules.
vi.mock('@/src/actions/account');
vi.mock('@/src/actions/projects');
vi.mock('@/src/auth/connect-computer');

const organization = (id: string) => ({ id, name: id, description: null, logo_url: null });
const project = (id: string, organization_id: string) => ({ id, name: id, organization_id }) as Project;
const PROJECTS: Record<string, Project[]> = {
  home: [project('new', 'home'), project('old', 'home')],
  work: [project('shop', 'work')],
  empty: [],
};
const choose = (id: string) => switchOrganization(organization(id), 'ada');
const where = () => [useBrimletOrganizationStore.getState().id, useProjectStore.getState().id];

beforeEach(async () => {
  vi.mocked(rememberActive).mockResolvedValue();
  vi.mocked(getProjectsByOrganizationId).mockImplementation(async (id) => {
    const data = PROJECTS[id];
    // An id without an entry, such as 'unread', rejects, while 'empty' succeeds with no projects;
    // `switchOrganization` treats the two differently.
    if (!data) throw new Error('The cloud can’t answer.');
    return { data, total: data.length } as never;
  });
  // The organization goes first: `switchActiveProject` then finds the project's organization
  // already current and needn't load the account.
  enterOrganization(organization('home'));
  await switchActiveProject(project('old', 'home'), 'ada');
});

test('whoever chooses an organization is in a project of it, also at the next start, and comes back to where they were', async () => {
  await choose('work');
  expect(where()).toEqual(['work', 'shop']);
  // 'new' is first in the list, yet 'old' must open, because it was noted as the open project when
  // 'home' was left.
  await choose('home');
  expect(where()).toEqual(['home', 'old']);
  await choose('empty');
  expect(where()).toEqual(['empty', '']);
  expect(vi.mocked(rememberActive).mock.lastCall).toEqual([
    { active_organization_id: 'empty', active_project_id: null },
  ]);
});

test('an organization whose projects can’t be read is not entered, and the last choice counts', async () => {
  await choose('unread');
  expect(where()).toEqual(['home', 'old']);
  // Both calls start before either list arrives. 'home' returns early, as its project is still
  // open; when the answer for 'work' comes, 'work' is no longer current, so it is dropped.
  await Promise.all([choose('work'), choose('home')]);
  expect(where()).toEqual(['home', 'old']);
});
