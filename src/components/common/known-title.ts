'use client';

import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useProjectStore } from '@/src/stores/project';
import { useRecentWork } from './recent-work';

/** What the lists around a page call a task, for as long as the page itself still reads it. */
export function useKnownTitle(taskId: string): string {
  const { items } = useRecentWork();
  const { data } = useConsoleFeed(useProjectStore(({ id }) => id));
  const { attention = [], activeTasks = [], handedOver = [] } = data ?? {};
  const listed = [...items, ...attention, ...activeTasks, ...handedOver];
  return listed.find((task) => task.taskId === taskId)?.title ?? '';
}
