import { expect, test, vi } from 'vitest';
import { partsWith } from '@/test/daemon-parts';
import { closeIncident, deployIncident, isIncidentOpen, openIncident } from './incidents';

const down = {
  source: 'health',
  key: 'a1:production',
  projectId: 'p1',
  title: 'Shop is not responding',
  summary: 'Nobody answers at https://me:hunter22@shop.example.',
} as const;

test('a problem becomes one task for as long as it lasts, and a refused one is filed again', async () => {
  const call = vi.fn().mockResolvedValueOnce({ ok: false, status: 400 });
  call.mockResolvedValue({ ok: true, data: { id: 't1' } });
  const { outbox } = partsWith({ call });
  const open = (changes = {}) => openIncident(outbox, { ...down, ...changes });

  expect([await open(), isIncidentOpen('health', down.key)]).toEqual([false, false]);
  // Two reports of one outage at the same moment.
  expect(await Promise.all([open(), open()])).toEqual([true, false]);
  expect(call).toHaveBeenCalledTimes(2);
  expect(call.mock.lastCall?.[0]).toMatchObject({
    path: '/project-tasks',
    method: 'POST',
    query: { project: 'p1' },
    body: {
      title: down.title,
      summary: expect.not.stringContaining('hunter22'),
      category: 'incident',
      createdByKind: 'system',
    },
  });

  expect(await open({ source: 'deploy', appId: 'a1' })).toBe(true);
  expect(call.mock.lastCall?.[0].body.targets).toEqual([{ kind: 'app', appId: 'a1' }]);
  closeIncident('health', down.key);
  expect([await open(), isIncidentOpen('deploy', down.key)]).toEqual([true, true]);
});

test('a failed build is told by what it means for customers', () => {
  const live = deployIncident('Shop', 'production', 'Module not found');
  expect(live.title).toBe('Shop could not be updated');
  expect(live.summary).toMatch(
    /previous version\. The build said: Module not found\. This .* nobody has looked at it yet\.$/,
  );
  const preview = deployIncident('Shop', 'preview');
  expect(preview.title).toBe('Shop failed to build');
  expect(preview.summary).toMatch(/Customers are not affected\. This was opened/);
});
