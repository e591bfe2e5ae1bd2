'use client';

import { QueryObserver } from '@tanstack/react-query';
import { useCallback, useSyncExternalStore } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { isRecord } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { TaskDetail, withWork } from '@/common/records/project-task';
import { readAs } from '@/common/records/schema';
import { NO_WORK, TaskWork } from '@/common/records/task-work';
import { isClosed, isInProgress } from '@/common/tasks/task-status.pure';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { type ReadMeta, readAgain, readOf, reads } from '@/src/quarn-client/reads';

/** What a surface that shows a task reads; a new object on every change. */
export interface TaskDetailSnapshot<T = TaskDetail> {
  /** The last good answer. An error never wipes it. */
  data: T | null;
  error: { message: string } | null;
  /** There is no such task any more. */
  isGone: boolean;
  loading: boolean;
  refreshing: boolean;
  awaitingApproval: boolean;
}

const IDLE: TaskDetailSnapshot<never> = {
  data: null,
  error: null,
  isGone: false,
  loading: false,
  refreshing: false,
  awaitingApproval: false,
};
const INITIAL: TaskDetailSnapshot<never> & { isEarly?: boolean } = { ...IDLE, loading: true };

const GATHER_MS = 30;
const POLL_MS = 3_000;
/** Others plan and decide too, on their computers. */
const RESTING_MS = 5_000;
/** Then nothing is left to decide. */
const CLOSED_MS = 20_000;

interface Detail {
  id?: string;
  status?: string;
  work?: { workers: readonly unknown[] };
  subtasks?: readonly { id: string }[];
}

const isLive = ({ status, work }: Detail) => isInProgress(status) || (work?.workers.length ?? 0) > 0;

function restOf(task: Detail | null | undefined): number {
  if (task && isLive(task)) return POLL_MS;
  return isClosed(task?.status) ? CLOSED_MS : RESTING_MS;
}

type Fetcher<T> = (key: string) => Promise<Pick<ApiFetchResult<T>, 'ok' | 'status' | 'data' | 'error'>>;

/** What was read of a task; `isEarly`: the page was there before the daemon was signed in. */
type Read<T> = Omit<TaskDetailSnapshot<T>, 'refreshing'> & { isEarly?: boolean };

interface Entry<T> {
  observer: QueryObserver<Read<T>>;
  snapshot: TaskDetailSnapshot<T>;
  readers: Set<() => void>;
}

let stores = 0;

/**
 * The tasks that are on screen, each read once however many surfaces show it. A task is read again every few
 * seconds, when somebody says that it changed, and never while nobody looks.
 */
export function createTaskDetailStore<T extends Detail>(
  fetcher: Fetcher<T>,
  isActive: () => boolean = () => true,
) {
  const entries = new Map<string, Entry<T>>();
  const store = ++stores;
  const nameOf = (key: string) => `project-tasks/${key}?store=${store}`;

  async function read(key: string, held: Read<T>): Promise<Read<T>> {
    if (!isActive()) return held;
    const settled = { ...held, loading: false, isEarly: false };
    try {
      const { ok, status, data, error } = await fetcher(key);
      const told = { isGone: status === 404, awaitingApproval: status === 423, isEarly: status === 401 };
      const read = { ...settled, ...told };
      if (ok) return { ...read, data: data ?? null, error: null };
      return { ...read, error: error ?? { message: 'Could not load task' } };
    } catch (error) {
      return { ...settled, error: { message: (error as Error | null)?.message || 'Could not load task' } };
    }
  }

  function open(key: string): Entry<T> {
    const queryKey = [nameOf(key)];
    const meta: ReadMeta = {
      isOldAfter: ({ kind, of: { taskId } = {} }) =>
        // It also says who would do each step.
        kind === 'team' || (kind === 'tasks' && (!taskId || names(key, entry, taskId))),
    };
    const observer = new QueryObserver<Read<T>>(reads, {
      queryKey,
      meta,
      queryFn: () => read(key, reads.getQueryData(queryKey) ?? INITIAL),
      initialData: INITIAL,
      // The first read waits for whatever else asks for the task at the same time.
      refetchOnMount: false,
      refetchInterval: ({ state: { data } }) =>
        !data?.isGone && (data?.isEarly ? POLL_MS : restOf(data?.data)),
    });
    const entry: Entry<T> = { observer, snapshot: INITIAL, readers: new Set() };
    entries.set(key, entry);
    observer.subscribe(({ data = INITIAL, isFetching }) => {
      const { isEarly: _, ...told } = data;
      entry.snapshot = { ...told, refreshing: isFetching && data.data !== null };
      for (const reader of [...entry.readers]) reader();
    });
    return entry;
  }

  const readSoon = (key: string) => void readAgain(readOf(nameOf(key)), GATHER_MS);
  const names = (key: string, { snapshot: { data } }: Entry<T>, target: string) =>
    [key, data?.id, ...(data?.subtasks ?? []).map(({ id }) => id)].includes(target);

  return {
    getSnapshot: (key: string | null | undefined): TaskDetailSnapshot<T> =>
      key ? (entries.get(key)?.snapshot ?? INITIAL) : IDLE,

    subscribe(key: string | null | undefined, reader: () => void): () => void {
      if (!key) return () => {};
      const known = entries.get(key);
      const entry = known ?? open(key);
      if (!known) readSoon(key);
      entry.readers.add(reader);
      return () => {
        entry.readers.delete(reader);
        if (entry.readers.size > 0 || entries.get(key) !== entry) return;
        entries.delete(key);
        entry.observer.destroy();
        // A task that is opened again starts anew, and no late answer may touch it.
        reads.removeQueries({ queryKey: [nameOf(key)] });
      };
    },

    /** `target`: a task, or a step of it; "*" or nothing: all. */
    reload(target?: string): void {
      for (const [key, entry] of entries) {
        if (!target || target === '*' || names(key, entry, target)) readSoon(key);
      }
    },

    get size() {
      return entries.size;
    },
  };
}

const isVisible = () => typeof document === 'undefined' || !document.hidden;

/** How often it has changed who does what. A task says that of its steps, and its own version doesn't know. */
let teamChanges = 0;
const readAt = new Map<string, number>();

/** The tasks of this window. */
const tasks: ReturnType<typeof createTaskDetailStore<TaskDetail>> = createTaskDetailStore(async (key) => {
  if (!quarnApi()) {
    const message = 'Open Brimlet Desktop to load task assignments.';
    return { ok: false, status: 0, error: { code: 'not_connected', message } };
  }
  const team = teamChanges;
  const held = readAt.get(key) === team ? tasks.getSnapshot(key).data : null;
  const reply = await askDaemon({
    path: to('/project-tasks/:taskId', { taskId: key }),
    query: { since: held?.detailVersion },
  });
  if (!reply.ok) return { ...reply, data: undefined };
  const answer = isRecord(reply.data) ? reply.data : {};
  // Somebody may have begun or ended all the same.
  const data =
    answer.unchanged === true && held
      ? withWork(held, readAs(TaskWork, answer.work) ?? NO_WORK)
      : readAs(TaskDetail, answer);
  readAt.set(key, team);
  return { ...reply, data };
}, isVisible);

if (typeof window !== 'undefined') {
  // Others may have changed them, on their computers.
  window.addEventListener('focus', () => tasks.reload());
  quarnApi()?.onChanged(({ kind }) => {
    if (kind === 'team') teamChanges++;
  });
}

/** A task with its plan, shared with everyone in this window who shows it. */
export function useSharedTaskDetail(
  taskId: string | null | undefined,
): TaskDetailSnapshot & { reload: () => void } {
  const subscribe = useCallback((reader: () => void) => tasks.subscribe(taskId, reader), [taskId]);
  const snapshot = useSyncExternalStore(
    subscribe,
    () => tasks.getSnapshot(taskId),
    () => IDLE as TaskDetailSnapshot,
  );
  const reload = useCallback(() => {
    if (taskId) tasks.reload(taskId);
  }, [taskId]);
  return { ...snapshot, reload };
}
