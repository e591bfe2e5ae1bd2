import { expect, it } from 'vitest';
import { TaskRow } from '@/common/records/project-task';
import { readAcceptedTasks, readOpenTasks } from './task-lists';
import type { UpstreamLike } from './upstream';

/** Every tenth of them waits, the oldest one too. */
const TASKS = Array.from({ length: 1_201 }, (_, index) => ({
  id: `t${index}`,
  status: index % 10 === 0 ? 'todo' : 'accepted',
}));

interface Cloud {
  most?: number;
  ignores?: string;
  /** It says how many there are. */
  counts?: boolean;
}

function cloudOf({ most = 500, ignores, counts }: Cloud) {
  const asked: object[] = [];
  const call = async ({ query = {}, reads }: { query?: Record<string, unknown>; reads?: unknown }) => {
    asked.push(query);
    const heeded: Record<string, unknown> = { ...query, ...(ignores && { [ignores]: undefined }) };
    const { status, limit = 100, offset = 0 } = heeded;
    const found = TASKS.filter((task) => !status || String(status).split(',').includes(task.status));
    const items = found.slice(Number(offset), Number(offset) + Math.min(Number(limit), most));
    const { safeParse } = await import('valibot');
    const sent = counts ? { items, total: found.length } : items;
    return { ok: true, status: 200, data: safeParse(reads as never, sent).output };
  };
  return { asked, upstream: { call } as unknown as UpstreamLike };
}

it.each<[string, Cloud, requests: number, total: number | null]>([
  ['knows everything it is asked', { counts: true }, 1, 1_080],
  ['never gives more than a hundred', { counts: true, most: 100 }, 2, 1_080],
  ['doesn’t count', {}, 2, null],
  ['doesn’t know how many are wanted', { ignores: 'limit' }, 2, null],
  ['answers with tasks of every state', { ignores: 'status' }, 4, null],
])('finds all that is open in a cloud that %s', async (_, cloud, requests, total) => {
  const { upstream, asked } = cloudOf(cloud);
  const open = await readOpenTasks(upstream, 'p', TaskRow);
  expect(open.data?.items.map(({ id }) => id)).toEqual(
    TASKS.flatMap(({ id, status }) => (status === 'todo' ? id : [])),
  );
  expect(open.data?.total).toBe(121);
  expect(asked).toHaveLength(requests);
  const accepted = await readAcceptedTasks(upstream, 'p', TaskRow, 150);
  expect([accepted.data?.items.length, accepted.data?.total]).toEqual([150, total]);
});
