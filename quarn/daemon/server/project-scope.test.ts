import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { OrgIndex } from './org-index';
import { OpenProject, readFolderScope, resolveRequestScope } from './project-scope';
import {
  filterProjectsForScope,
  projectIdsInRequest,
  type RequestScope,
  scopeDenial,
  UNSCOPED,
} from './project-scope.pure';

let top: string;
let home: string;
beforeEach(() => {
  top = mkdtempSync(join(tmpdir(), 'scope-'));
  home = join(top, 'home');
  vi.stubEnv('HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  rmSync(top, { recursive: true });
});

function mark(path: string, content: unknown) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content));
}

test('a folder belongs to the project whose marker is nearest, an app’s own marker counts last', () => {
  const project = join(home, 'work/project');
  mark(join(project, '.brimlet-project'), { projectId: 'p1', orgId: 'o1', projectName: null });
  mark(join(project, 'app/.brimlet-app'), { appId: 'a1', projectId: 'other' });
  mark(join(project, 'app/src/deep/.brimlet-project'), 'not json');
  mark(join(home, 'moved/.brimlet-app'), { appId: 'a2', projectId: 'p2' });
  mark(join(home, 'moved/inner/.brimlet-app'), { appId: 'a3' });
  mark(join(home, 'linked/.brimlet-project'), { projectId: 'p1' });
  mark(join(home, 'linked/.brimlet/project.json'), { projectId: 'p3', projectName: 'Three' });
  mark(join(top, '.brimlet-project'), { projectId: 'everything' });

  const inProject = { source: 'folder', projectId: 'p1', orgId: 'o1', projectRoot: project };
  expect(readFolderScope(join(project, 'app/src/deep'))).toEqual(inProject);
  expect(readFolderScope(join(home, 'moved/x'))).toMatchObject({
    projectId: 'p2',
    projectRoot: join(home, 'moved'),
  });
  expect(readFolderScope(join(home, 'linked'))).toMatchObject({ projectId: 'p3', projectName: 'Three' });
  for (const folder of ['elsewhere', 'moved/inner'])
    expect(readFolderScope(join(home, folder))).toEqual(UNSCOPED);

  const open = new OpenProject();
  open.setActiveScope({ projectId: ' p9 ', orgId: '', projectName: 'Nine' });
  expect(resolveRequestScope(project, open)).toEqual(inProject);
  expect(resolveRequestScope(join(home, 'elsewhere'), open)).toEqual({
    source: 'active',
    projectId: 'p9',
    projectName: 'Nine',
  });
  open.setActiveScope({ projectId: null });
  expect(open.getActiveScope()).toEqual({ source: 'none' });
});

test('finds the projects a request names, wherever it names them', () => {
  const query = new URLSearchParams('project=p2&projectId=%20p1%20');
  const ids = projectIdsInRequest({
    segments: ['projects', 'p1', 'deploy'],
    query,
    body: { projectId: 'p3', project: 7, project_id: 'p4' },
  });
  expect(ids).toEqual(['p1', 'p2', 'p3', 'p4']);
  expect(
    projectIdsInRequest({ segments: ['apps', 'p1'], query: new URLSearchParams(), body: ['p1'] }),
  ).toEqual([]);
});

test('a shell stays in its organization, a run on its project', async () => {
  const orgs: Record<string, string> = { p1: 'mine', p2: 'mine', p3: 'theirs' };
  const orgOf = vi.fn(async (id: string) => orgs[id]);
  const folder: RequestScope = { source: 'folder', projectId: 'p1', orgId: 'mine', projectRoot: '/work' };
  const ask = (scope: RequestScope, targets: string[], runProjectId?: string) =>
    scopeDenial({ scope, targets, runProjectId, orgOf });

  expect(await ask(folder, ['p1'])).toBeNull();
  expect(orgOf).not.toHaveBeenCalled();
  expect(await ask(folder, ['p2'])).toBeNull();
  expect(await ask(folder, ['p3', 'unknown'])).toMatch(
    /^This shell works inside one organization — mine, because you are working in \/work\. It asked for p3, unknown, which/,
  );
  expect(await ask({ source: 'active', projectId: 'p1' }, ['p3'])).toContain(
    '— mine, the one open in Brimlet. It',
  );
  expect(await ask(UNSCOPED, ['p3'])).toBeNull();
  expect(await ask({ source: 'active', projectId: 'p3' }, ['p1'], 'p1')).toBeNull();
  expect(await ask(folder, ['p1', 'p2'], 'p1')).toMatch(
    /^This run was started on project p1 .+ asked for p2\.\n\n.+start a run there\.$/,
  );

  const rows = [
    { organization_id: 'mine' },
    { organizationId: 'theirs' },
    {},
    { organization_id: null, organizationId: 'mine' },
  ];
  expect(filterProjectsForScope(folder, rows)).toEqual([rows[0], rows[2], rows[3]]);
  expect(filterProjectsForScope(UNSCOPED, rows)).toEqual(rows);
});

test('one list answers for every project; what it lacks is asked once, what fails is nobody’s', async () => {
  let projects: unknown = [
    { id: 'p1', organization_id: 'o1' },
    { id: 'p2', organizationId: 'o2' },
  ];
  const calls: string[] = [];
  const upstream: UpstreamLike = {
    call: async ({ path }) => {
      calls.push(path);
      if (path === '/projects') return { ok: true, status: 200, data: projects } as never;
      if (path === '/projects/unlisted')
        return { ok: true, status: 200, data: { organization_id: 'o3' } } as never;
      throw new Error('offline');
    },
  };
  const orgIndex = new OrgIndex(upstream);
  const { orgOf } = orgIndex;
  expect(await Promise.all(['p1', 'p2', 'p1'].map(orgOf))).toEqual(['o1', 'o2', 'o1']);
  expect(calls.splice(0)).toEqual(['/projects']);
  expect([await orgOf('unlisted'), await orgOf('unlisted'), await orgOf('nobodys')]).toEqual([
    'o3',
    'o3',
    undefined,
  ]);
  expect(calls.splice(0)).toEqual(['/projects', '/projects/unlisted', '/projects', '/projects/nobodys']);

  vi.useFakeTimers({ now: Date.now() + 6 * 60_000 });
  await orgOf('p1');
  expect(calls.splice(0)).toEqual(['/projects']);

  // Another account signs in while the old one's list is still on its way.
  orgIndex.resetOrgIndex();
  const late = orgOf('p1');
  orgIndex.resetOrgIndex();
  projects = [];
  expect(await late).toBe('o1');
  expect(await orgOf('p1')).toBeUndefined();
});
