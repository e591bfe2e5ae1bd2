/*
 * Checks the summary of a project's goals, tasks and apps, first as rendered text and then as
 * fetched from the cloud. Raw objects pass through the record schemas before rendering, so the
 * cases also cover how missing fields are filled in. The fetching case makes two of the three
 * sources fail in different ways and expects the third to come through.
 */
import { expect, it, vi } from 'vitest';
import { AppList } from '@/common/records/app';
import { Goal } from '@/common/records/goal';
import { ProjectTask } from '@/common/records/project-task';
import { listOf, readAs } from '@/common/records/schema';
import { answeringCloud } from '@/test/answering-cloud';
import { fetchProjectBrief, renderProjectBrief } from './project-brief';

/** The brief of what the cloud answers. */
const rendered = (goals: object[], tasks: object[], apps: object[]) =>
  renderProjectBrief(
    readAs(listOf(Goal), goals)!,
    readAs(listOf(ProjectTask), tasks)!,
    readAs(AppList, apps)!,
  );

it('says where a project stands, and nothing about an empty one', () => {
  expect(renderProjectBrief([], [], [])).toBeUndefined();
  const brief = rendered(
    [
      ...['delivered', 'abandoned'].map((status) => ({ id: status, title: 'Over', status })),
      {
        id: 'open',
        title: 'Open the shop',
        status: 'proposed',
        currentPhase: 'Pages',
        taskDone: 6,
        taskTotal: 11,
      },
      { id: 'new' },
    ],
    [
      { id: '1', key: 'SHO-1', title: 'Prices', status: 'todo', approval_state: 'awaiting' },
      { id: '2', key: 'SHO-2', title: 'Cart', status: 'working', role: 'web', work: { workers: [{}] } },
      {
        id: 'down',
        key: 'SHO-9',
        title: 'Down',
        status: 'working',
        category: 'incident',
        created_by_kind: 'system',
        work: { workers: [] },
      },
      { id: 'later', key: 'SHO-8', title: 'Coupons', status: 'todo', approval_state: 'declined' },
      { id: '3', key: 'SHO-3', title: 'Done', status: 'accepted' },
      { id: '4', key: 'SHO-4', title: 'A step', status: 'working', parent_task_id: 't' },
    ],
    [
      { id: 'shop', name: 'Shop', type: 'web', production_url: 'https://shop.io', previewUrl: 'https://p' },
      { id: 'service', name: 'Service', type: 'api', previewUrl: 'https://p' },
      { id: 'new' },
    ],
  );
  // The first block is skipped and the next three are compared whole, so whatever is absent here
  // must have been left out: the delivered and abandoned goals, the accepted task, and the step
  // that has a parent task. A goal with only an id still counts as underway, an app without a type
  // reads as web, and a production address wins over a preview.
  expect(brief?.split('\n\n').slice(1, 4)).toEqual([
    'Plans underway:\n  - Open the shop — now on "Pages" (6/11 tasks done)\n  - Untitled',
    'Open work:\n  - SHO-1  Prices  [waiting for the owner]\n  - SHO-2  Cart  [working · web]\n' +
      '  - SHO-9  Down  [open problem, nobody is on it]\n  - SHO-8  Coupons  [put off by the owner]',
    'Apps in this project:\n  - Shop (web) — live at https://shop.io\n' +
      '  - Service (api) — not live yet; preview at https://p\n  - Untitled app (web) — no public address yet',
  ]);
  const many = Array.from({ length: 400 }, (_, i) => ({
    id: `${i}`,
    key: `T-${i}`,
    title: 'x',
    status: 'todo',
  }));
  const lines = rendered([], many, [])?.split('\n') ?? [];
  // Of 400 open tasks 12 are listed and the other 388 only counted, which keeps the brief short
  // however long the backlog is.
  expect(lines).toContain('  - …and 388 more open tasks.');
  expect(lines.length).toBeLessThan(40);
});

it('loses only what could not be read', async () => {
  // Goals fail by throwing and tasks by a 500 that still carries rows; only the apps answer
  // properly.
  const call = vi.fn(async ({ path }: { path: string }) => {
    if (path === '/apps') return { ok: true, status: 200, data: [{ id: 'shop', name: 'Shop' }] };
    if (path === '/project-goals') throw new Error('offline');
    return { ok: false, status: 500, data: [{ title: 'x' }] };
  });
  const withWork = async (tasks: ProjectTask[]) => tasks;
  // Without a project there is nothing to ask for, so the cloud must not be called at all.
  expect(await fetchProjectBrief(answeringCloud(call), undefined, withWork)).toBeUndefined();
  expect(call).not.toHaveBeenCalled();
  expect(await fetchProjectBrief(answeringCloud(call), 'p1', withWork)).toContain(
    'Apps in this project:\n  - Shop (web) — no public',
  );
});
