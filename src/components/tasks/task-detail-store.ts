'use client';

import { useCallback, useEffect, useSyncExternalStore } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { isRecord } from '@/common/daemon/json.pure';
import { readTaskDetail, type TaskDetail, withWork } from '@/common/tasks/project-task';
import { readTaskWork } from '@/common/tasks/task-work';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { onTaskChanged } from '@/src/quarn-client/task-changed-bus';

/** What a surface that shows a task reads; a new object on every change. */
export interface TaskDetailSnapshot<T = TaskDetail> {
  /** The last good answer. An error never wipes it. */
  data: T | null;
  error: { message: string } | null;
  loading: boolean;
  refreshing: boolean;
  awaitingApproval: boolean;
}

const IDLE: TaskDetailSnapshot<never> = {
  data: null,
  error: null,
  loading: false,
  refreshing: false,
  awaitingApproval: false,
};
const INITIAL: TaskDetailSnapshot<never> = { ...IDLE, loading: true };

const GATHER_MS = 30;
const POLL_MS = 3_000;
const LIVE: ReadonlySet<string | undefined> = new Set(['working', 'checking']);

interface Detail {
  id?: string;
  status?: string;
  work?: { workers: readonly unknown[] };
  subtasks?: readonly { id: string }[];
}

const isLive = (task: Detail | null) => LIVE.has(task?.status) || (task?.work?.workers.length ?? 0) > 0;

interface Entry<T> {
  snapshot: TaskDetailSnapshot<T>;
  readers: Set<() => void>;
  pending: boolean;
  /** Another read was asked for while one was under way. */
  dirty: boolean;
  poll?: ReturnType<typeof setTimeout>;
  queued?: ReturnType<typeof setTimeout>;
}

type Fetcher<T> = (key: string) => Promise<Pick<ApiFetchResult<T>, 'ok' | 'status' | 'data' | 'error'>>;

/**
 * The tasks that are on screen, each read once however many surfaces show it. A task is read again while it is
 * worked on, when somebody says that it changed, and never while nobody looks.
 */
export function createTaskDetailStore<T extends Detail>(
  fetcher: Fetcher<T>,
  isActive: () => boolean = () => true,
) {
  const entries = new Map<string, Entry<T>>();

  const publish = (entry: Entry<T>, patch: Partial<TaskDetailSnapshot<T>>) => {
    entry.snapshot = { ...entry.snapshot, ...patch };
    for (const reader of [...entry.readers]) reader();
  };

  const queue = (key: string, entry: Entry<T>) => {
    clearTimeout(entry.queued);
    entry.queued = setTimeout(() => read(key, entry), GATHER_MS);
  };

  async function read(key: string, entry: Entry<T>): Promise<void> {
    // A task that was closed and opened again has a new entry, which no late answer of the old one may touch.
    const isCurrent = () => entries.get(key) === entry;
    if (!isCurrent() || !isActive()) return;
    if (entry.pending) {
      entry.dirty = true;
      return;
    }
    clearTimeout(entry.poll);
    entry.pending = true;
    publish(entry, { refreshing: entry.snapshot.data !== null });
    // A page that opens with the app can be there before the daemon is signed in.
    let isEarly = false;
    try {
      const reply = await fetcher(key);
      isEarly = reply.status === 401;
      if (isCurrent()) {
        const held = entry.snapshot.data;
        const next = reply.ok ? (reply.data ?? null) : held;
        publish(entry, {
          data: JSON.stringify(next) === JSON.stringify(held) ? held : next,
          error: reply.ok ? null : (reply.error ?? { message: 'Could not load task' }),
          loading: false,
          refreshing: false,
          awaitingApproval: reply.status === 423,
        });
      }
    } catch (error) {
      const message = (error as Error | null)?.message || 'Could not load task';
      if (isCurrent()) publish(entry, { loading: false, refreshing: false, error: { message } });
    }
    entry.pending = false;
    if (!isCurrent()) return;
    if (entry.dirty) {
      entry.dirty = false;
      queue(key, entry);
    } else if (isEarly || isLive(entry.snapshot.data)) {
      entry.poll = setTimeout(() => read(key, entry), POLL_MS);
    }
  }

  const names = (key: string, { snapshot: { data } }: Entry<T>, target: string) =>
    key === target || data?.id === target || data?.subtasks?.some(({ id }) => id === target);

  return {
    getSnapshot: (key: string | null | undefined): TaskDetailSnapshot<T> =>
      key ? (entries.get(key)?.snapshot ?? INITIAL) : IDLE,

    subscribe(key: string | null | undefined, reader: () => void): () => void {
      if (!key) return () => {};
      let entry = entries.get(key);
      if (!entry) {
        entry = { snapshot: INITIAL, readers: new Set(), pending: false, dirty: false };
        entries.set(key, entry);
        queue(key, entry);
      }
      const { readers } = entry;
      readers.add(reader);
      return () => {
        readers.delete(reader);
        const left = entries.get(key);
        if (readers.size > 0 || left?.readers !== readers) return;
        clearTimeout(left.poll);
        clearTimeout(left.queued);
        entries.delete(key);
      };
    },

    /** `target`: a task, or a step of it; "*" or nothing: all. */
    reload(target?: string): void {
      for (const [key, entry] of entries) {
        if (!target || target === '*' || names(key, entry, target)) queue(key, entry);
      }
    },

    get size() {
      return entries.size;
    },
  };
}

const isVisible = () => typeof document === 'undefined' || !document.hidden;

/** The tasks of this window. */
const tasks: ReturnType<typeof createTaskDetailStore<TaskDetail>> = createTaskDetailStore(async (key) => {
  const api = quarnApi();
  if (!api) {
    const message = 'Open Brimlet Desktop to load task assignments.';
    return { ok: false, status: 0, error: { code: 'not_connected', message } };
  }
  const held = tasks.getSnapshot(key).data;
  const since = held?.detailVersion ? `?since=${encodeURIComponent(held.detailVersion)}` : '';
  const reply = await api.fetch({ path: `/project-tasks/${encodeURIComponent(key)}${since}` });
  if (!reply.ok) return { ...reply, data: undefined };
  const answer = isRecord(reply.data) ? reply.data : {};
  // Somebody may have begun or ended all the same.
  const data =
    answer.unchanged === true && held ? withWork(held, readTaskWork(answer.work)) : readTaskDetail(answer);
  return { ...reply, data };
}, isVisible);

let listeners = 0;
let removeListeners = () => {};

function listen(): () => void {
  if (listeners++ === 0) {
    const reloadVisible = () => isVisible() && tasks.reload();
    const offChanged = onTaskChanged((taskId) => tasks.reload(taskId));
    window.addEventListener('focus', reloadVisible);
    document.addEventListener('visibilitychange', reloadVisible);
    removeListeners = () => {
      offChanged();
      window.removeEventListener('focus', reloadVisible);
      document.removeEventListener('visibilitychange', reloadVisible);
    };
  }
  return () => {
    if (--listeners === 0) removeListeners();
  };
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
  const watches = Boolean(taskId);
  useEffect(() => (watches ? listen() : undefined), [watches]);
  const reload = useCallback(() => {
    if (taskId) tasks.reload(taskId);
  }, [taskId]);
  return { ...snapshot, reload };
}
