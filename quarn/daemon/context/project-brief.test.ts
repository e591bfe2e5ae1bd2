import { expect, it, vi } from 'vitest';
import { fetchProjectBrief, renderProjectBrief } from './project-brief';

it('says where a project stands, and nothing about an empty one', () => {
  expect(renderProjectBrief([], [], [])).toBeUndefined();
  const brief = renderProjectBrief(
    [
      ...['delivered', 'abandoned'].map((status) => ({ title: 'Over', status })),
      { title: 'Open the shop', status: 'proposed', currentPhase: 'Pages', taskDone: 6, taskTotal: 11 },
      { title: ' ' },
    ],
    [
      { key: 'SHO-1', title: 'Prices', status: 'todo', approval_state: 'awaiting' },
      { key: 'SHO-2', title: 'Cart', status: 'working', role: 'web' },
      {
        id: 'down',
        key: 'SHO-9',
        title: 'Down',
        status: 'working',
        category: 'incident',
        created_by_kind: 'system',
        work: { workers: [] },
      },
      { key: 'SHO-3', title: 'Done', status: 'accepted' },
      { key: 'SHO-4', title: 'A step', status: 'working', parent_task_id: 't' },
    ],
    [
      { name: 'Shop', type: 'web', production_url: 'https://shop.io', previewUrl: 'https://p' },
      { name: 'Service', type: 'api', previewUrl: 'https://p' },
      {},
    ],
  );
  expect(brief?.split('\n\n').slice(1, 4)).toEqual([
    'Plans underway:\n  - Open the shop — now on "Pages" (6/11 tasks done)\n  - (untitled plan)',
    'Open work:\n  - SHO-1  Prices  [waiting for the owner]\n  - SHO-2  Cart  [working · web]\n' +
      '  - SHO-9  Down  [open problem, nobody is on it]',
    'Apps in this project:\n  - Shop (web) — live at https://shop.io\n' +
      '  - Service (api) — not live yet; preview at https://p\n  - (unnamed app) — no public address yet',
  ]);
  const many = Array.from({ length: 400 }, (_, i) => ({ key: `T-${i}`, title: 'x', status: 'todo' }));
  const lines = renderProjectBrief([], many, [])?.split('\n') ?? [];
  expect(lines).toContain('  - …and 388 more open tasks.');
  expect(lines.length).toBeLessThan(40);
});

it('loses only what could not be read', async () => {
  const call = vi.fn(async ({ path }: { path: string }) => {
    if (path === '/apps') return { ok: true, status: 200, data: [{ name: 'Shop' }] };
    if (path === '/project-goals') throw new Error('offline');
    return { ok: false, status: 500, data: [{ title: 'x' }] };
  });
  expect(await fetchProjectBrief({ call } as never, undefined)).toBeUndefined();
  expect(call).not.toHaveBeenCalled();
  expect(await fetchProjectBrief({ call } as never, 'p1')).toContain(
    'Apps in this project:\n  - Shop — no public',
  );
});
