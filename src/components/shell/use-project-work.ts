'use client';

import { useMemo } from 'react';
import { to } from '@/common/daemon/routes';
import type { AppRecord } from '@/common/records/app';
import { Conversation } from '@/common/records/conversation';
import { TaskDetail } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { isClosed } from '@/common/tasks/task-status.pure';
import { getTaskHeads } from '@/src/actions/ai-agent-tasks';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { underWay } from '@/src/components/common/under-way.pure';
import { useBoardTasks } from '@/src/components/tasks/use-task-records';
import type { SharedReadOptions } from '@/src/quarn-client/shared-read';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { workEntries } from './palette.pure';

const POLL_MS = 8000;
/** As many as the backend gives at once. */
const PAGE = 500;
const MOST = 10_000;

/** What people call a task, such as "SHO-9". */
const TASK_KEY = /^[a-z]+-\d+$/i;

/** The project's tasks and conversations as the palette lists them for what was written. `apps`: null if they aren't known. */
export function useProjectWork(projectId: string, query = '', apps: readonly AppRecord[] | null = null) {
  const call = useQuarnAction();
  const tasks = useLongList(
    projectId && `ai-agent-tasks/heads?project=${projectId}`,
    (offset) => getTaskHeads(projectId, { limit: PAGE, offset }),
    { kind: 'ai-tasks', of: { projectId } },
  );
  const conversations = useLongList(
    projectId && `conversations/all?project=${projectId}`,
    async (offset) => {
      const query = { project: projectId, limit: PAGE, offset };
      const reply = await call({ path: '/conversations', query, reads: listOf(Conversation) });
      if (!reply.ok) throw new Error(reply.error.message);
      return reply.data;
    },
    { kind: 'conversations', of: { projectId } },
  );
  const board = useBoardTasks(projectId);
  const asked = TASK_KEY.test(query) ? query.toUpperCase() : null;
  const isOnBoard = board.tasks.some(({ key }) => key === asked);
  // What was done long ago is on no board.
  const { data: older, loading } = useQuarnFetch(
    projectId && asked && board.isRead && !isOnBoard && to('/project-tasks/:taskId', { taskId: asked }),
    { reads: TaskDetail },
  );
  const { working, waiting } = underWay(useConsoleFeed(projectId).data);
  const work = useMemo(() => {
    const named = older ? [...board.tasks, older] : board.tasks;
    const keys = new Map(named.flatMap(({ id, key }) => (key ? [[id, key] as const] : [])));
    const open = board.tasks.filter(({ status }) => !isClosed(status));
    const openTasks = board.isRead ? new Set(open.map(({ id }) => id)) : null;
    const known = { keys, openTasks, apps };
    return workEntries(tasks.rows, conversations.rows, projectId, known, { working, waiting });
  }, [tasks.rows, conversations.rows, projectId, board.tasks, board.isRead, older, apps, working, waiting]);
  return {
    work,
    loading: tasks.loading || conversations.loading || loading,
    failed: tasks.failed || conversations.failed,
  };
}

/** Rows that come newest first and by the page: the first page is kept fresh, what lies behind it is read once. */
function useLongList<T extends { id: string }>(
  key: string,
  read: (offset: number) => Promise<T[]>,
  about: SharedReadOptions<T>['about'],
) {
  const first = useCloudRead(key || null, () => read(0), { about, refreshMs: POLL_MS });
  const more = first.data?.length === PAGE;
  const older = useCloudRead(
    more ? `${key} older` : null,
    async () => {
      const rows: T[] = [];
      for (let offset = PAGE; rows.length === offset - PAGE && offset < MOST; offset += PAGE) {
        rows.push(...(await read(offset)));
      }
      return rows;
    },
    { about },
  );
  const rows = useMemo(() => {
    const newest = first.data ?? [];
    const known = new Set(newest.map(({ id }) => id));
    // New rows push others onto the next page, where they may be known from.
    return [...newest, ...(older.data ?? []).filter(({ id }) => !known.has(id))];
  }, [first.data, older.data]);
  return { rows, loading: first.loading || older.loading, failed: first.error !== null };
}
