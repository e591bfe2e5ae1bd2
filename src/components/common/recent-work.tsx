'use client';

import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef } from 'react';
import {
  appTypeMeta,
  resolveAppIframeUrl,
  resolveAppTypeKey,
  statusBadge,
} from '@/common/apps/app-types.pure';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import type { AppRecord } from '@/common/records/app';
import { jobOf, TASK_STATUS_LABEL, taskTitle, withLatestRuns } from '@/common/tasks/ai-agent-task';
import { readTime, timeAgo } from '@/common/text/relative-time.pure';
import { getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { trackTaskCompleted, trackTaskFailed } from '@/src/analytics/analytics';
import type { Status } from '@/src/components/kit';
import { useConsoleFeed } from '@/src/quarn-client/use-console-feed';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { aiTaskHref, quarnAppHref } from './page-links.pure';
import { stateNow, underWay } from './under-way.pure';
import { useTick } from './use-tick';

export interface RecentItem {
  id: string;
  kind: 'work' | 'build';
  title: string;
  detail: string;
  status: Status;
  href: string;
  sortKey: number;
  imageUrl?: string;
  previewUrl?: string;
  subtitle?: string;
  appType?: string;
  appId?: string;
  taskId?: string;
}

interface RecentWork {
  items: RecentItem[];
  /** Leads to the task that somebody asked for last, which may be older than all items. */
  latestAskedHref?: string;
  apps: AppRecord[];
  loading: boolean;
  /** There may be more than is listed: it couldn't be read. */
  incomplete: boolean;
  /** Nothing is known of the tasks, which isn't the same as none. */
  tasksUnread: boolean;
  quarnAvailable: boolean;
  reloadApps: () => void;
  /** For whoever started a task: it shows up at once. */
  reloadTasks: () => void;
}

const RecentWorkContext = createContext<RecentWork>({
  items: [],
  apps: [],
  loading: false,
  incomplete: false,
  tasksUnread: false,
  quarnAvailable: false,
  reloadApps: () => {},
  reloadTasks: () => {},
});

export const useRecentWork = () => useContext(RecentWorkContext);

const TASK_STATUS: Record<string, Status> = {
  in_progress: 'working',
  completed: 'success',
  failed: 'failed',
  cancelled: 'failed',
  waiting_human: 'waiting',
};

const APP_STATUS: Record<string, Status> = {
  error: 'failed',
  building: 'working',
  live: 'success',
  running: 'success',
};

function workItem(task: AiAgentTask, now?: number): RecentItem {
  const status = TASK_STATUS[task.status] ?? 'idle';
  const age = timeAgo(task.created_at, now);
  return {
    id: `work-${task.id}`,
    kind: 'work',
    title: taskTitle(task),
    // Not everybody tells red from green.
    detail: status === 'failed' ? `${TASK_STATUS_LABEL[task.status]} · ${age}` : age,
    status,
    href: aiTaskHref(task.id),
    sortKey: readTime(task.created_at) || 0,
    taskId: task.id,
  };
}

export function buildItem(app: AppRecord, projectId: string, now?: number): RecentItem {
  const { label } = appTypeMeta(app.type, app.framework);
  return {
    id: `build-${app.id}`,
    kind: 'build',
    title: app.name || 'Untitled app',
    detail: statusBadge(app.status).label,
    subtitle: `${label} · ${timeAgo(app.updatedAt, now)}`,
    status: APP_STATUS[app.status] ?? 'idle',
    href: projectId ? quarnAppHref(app.id, { projectId }) : '/quarn',
    sortKey: readTime(app.updatedAt) || 0,
    imageUrl: app.screenshotUrl,
    previewUrl: resolveAppIframeUrl(app),
    appType: resolveAppTypeKey(app.type, app.framework) ?? undefined,
    appId: app.id,
  };
}

const NO_APPS: AppRecord[] = [];

/** The open project's latest tasks and apps, for the sidebar and whoever else shows them. */
export function RecentWorkProvider({ limit = 6, children }: { limit?: number; children: ReactNode }) {
  const projectId = useProjectStore(({ id }) => id);
  const quarnAvailable = useQuarnAvailable();
  const tasks = useProjectTasks(projectId, limit);
  const known = useProjectApps(projectId);
  const { loading, error, reload } = known;
  // Without a project those of the whole account are known, and none of them can be opened.
  const apps = projectId ? known.apps : NO_APPS;
  const { data: feed } = useConsoleFeed(projectId);
  const { working, waiting } = underWay(feed);
  // Each item says how long ago it was.
  const now = useTick(true, 60_000);

  const value = useMemo(() => {
    const items = [
      ...tasks.rows.map((task) => {
        const item = workItem(task, now);
        return { ...item, status: stateNow({ working, waiting }, task.id) ?? item.status };
      }),
      ...apps.slice(0, limit).map((app) => buildItem(app, projectId, now)),
    ];
    return {
      items: items.toSorted((a, b) => b.sortKey - a.sortKey).slice(0, limit),
      latestAskedHref: tasks.latestAsked && aiTaskHref(tasks.latestAsked.id),
      apps,
      loading: tasks.loading || loading,
      incomplete: tasks.failed || error !== null,
      tasksUnread: tasks.failed && tasks.rows.length === 0,
      quarnAvailable,
      reloadApps: reload,
      reloadTasks: tasks.reload,
    };
  }, [tasks, apps, loading, error, reload, projectId, quarnAvailable, limit, now, working, waiting]);

  return <RecentWorkContext value={value}>{children}</RecentWorkContext>;
}

/** Also those that wait for their agent: nobody tells when it begins. */
const LIVE = ['pending', 'in_progress', 'waiting_human'];

/** More than are shown: on a busy day most are those of automations, which aren't anybody's to continue. */
const MOST_READ = 50;
/** As many as the backend gives at once. */
const MOST_AT_ONCE = 500;

const isAskedFor = (task: AiAgentTask) => !task.trigger_id && !jobOf(task);

/** As far back as to what somebody asked for last: over a weekend, schedules alone fill the list. */
async function readLatestTasks(projectId: string): Promise<AiAgentTask[]> {
  const read = (limit: number) => getAiAgentTasksByProjectId(projectId, true, { limit, sort: 'desc' });
  const latest = await read(MOST_READ);
  return latest.length < MOST_READ || latest.some(isAskedFor) ? latest : read(MOST_AT_ONCE);
}

function useProjectTasks(projectId: string, limit: number) {
  const read = () => readLatestTasks(projectId);
  const key = projectId ? `ai-agent-tasks/latest?project=${projectId}` : null;
  const about = { kind: 'ai-tasks', of: { projectId } } as const;
  const first = useCloudRead(key, read, { about });
  // Only work that goes on can change by itself.
  const live = first.data?.some(({ status }) => LIVE.includes(status)) ?? false;
  useCloudRead(live ? key : null, read, { about, refreshMs: 10_000 });
  useCountedEnds(first.data);
  return useMemo(
    () => ({
      rows: withLatestRuns(
        (first.data ?? []).flatMap((task) => (task.trigger_id ? [] : { ...task, job: jobOf(task) })),
      ).slice(0, limit),
      latestAsked: first.data?.find(isAskedFor),
      loading: first.loading,
      failed: first.error !== null,
      reload: first.reload,
    }),
    [first.data, first.loading, first.error, first.reload, limit],
  );
}

/** Counts how the tasks end that went on while the app was open. */
function useCountedEnds(tasks: readonly AiAgentTask[] | null): void {
  const live = useRef(new Set<string>());
  useEffect(() => {
    for (const { id, status, project_id } of tasks ?? []) {
      if (LIVE.includes(status)) live.current.add(id);
      else if (live.current.delete(id)) {
        if (status === 'completed') trackTaskCompleted({ task_id: id, project_id });
        if (status === 'failed') trackTaskFailed({ task_id: id, project_id });
      }
    }
  }, [tasks]);
}
