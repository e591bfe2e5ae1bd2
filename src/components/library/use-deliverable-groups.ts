'use client';

import { useMemo, useState } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { ConversationArtifact } from '@/common/records/conversation';
import { ProjectTask } from '@/common/records/project-task';
import { listOf } from '@/common/records/schema';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { readTime } from '@/common/text/relative-time.pure';
import { getAiAgentTaskHistory, getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import { unlessMissing } from '@/src/actions/cloud-error';
import { madeFilesNow } from '@/src/components/files/made-files';
import { filesOfTask } from '@/src/components/files/merge-artifacts.pure';
import { askDaemon, dataOf } from '@/src/quarn-client/ask-daemon';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { useRetry } from '@/src/quarn-client/shared-read';
import { type Log, useLog } from '@/src/quarn-client/use-log';
import { type DeliverableGroup, filesOfProjectTask, mergedGroups } from './deliverables.pure';

const PAGE = 20;
/** Most tasks make no files: so many pages without any are looked through at once. */
const EMPTY_PAGES = 10;

export interface LibraryDeliverables {
  groups: readonly DeliverableGroup[];
  loading: boolean;
  failed: boolean;
  /** Some are missing, which couldn't be read. */
  partial: boolean;
  /** Reads further back, or again what failed; nothing when all has been read. */
  readEarlier?: () => void;
}

interface Known {
  groups: readonly DeliverableGroup[];
  /** Some files of the newest tasks couldn't be read. */
  partial: boolean;
  /** The same of those that were looked through last: they are read again before any others. */
  isShort?: boolean;
  pages: number;
  hasMore: boolean;
}

const NOTHING: readonly never[] = [];

/** What the tasks of one project made, the newest first: those of agents in the cloud and of agents on this computer. */
export function useDeliverableGroups(projectId: string | null): LibraryDeliverables {
  const log = useMemo(() => (projectId === null ? null : deliverablesOf(projectId)), [projectId]);
  const key = projectId && `artifacts?project=${encodeURIComponent(projectId)}`;
  const { data, error, loading, reload, loadEarlier } = useLog(key, log, {
    about: { kind: 'results', of: { projectId } },
  });
  const [earlier, setEarlier] = useState<'none' | 'loading' | 'failed'>('none');
  const readEarlier = () => {
    setEarlier('loading');
    loadEarlier().then(
      () => setEarlier('none'),
      () => setEarlier('failed'),
    );
  };
  useRetry(earlier === 'failed', readEarlier);
  const partial = data?.partial ?? false;
  const again = error || partial ? () => void reload() : undefined;
  return {
    groups: data?.groups ?? NOTHING,
    loading: loading || earlier === 'loading',
    failed: error !== null || earlier === 'failed' || (partial && data?.groups.length === 0),
    partial: partial || data?.isShort === true,
    readEarlier: again ?? (data?.hasMore ? readEarlier : undefined),
  };
}

function deliverablesOf(projectId: string): Log<Known> {
  const read = (page: number) => readPage(projectId, page);
  return {
    async open() {
      return { ...(await read(0)), pages: 1 };
    },
    async news() {
      const page = await read(0);
      const isKnown = ({ taskId }: DeliverableGroup) => page.groups.some((group) => group.taskId === taskId);
      // Where the page doesn't reach what is known, something may lie between them.
      return {
        add: (known) =>
          page.partial || known.groups.some(isKnown)
            ? {
                ...known,
                partial: page.partial,
                groups: mergedGroups(known.groups, page.groups, page.partial ? undefined : page.since),
              }
            : { ...page, pages: 1 },
      };
    },
    async earlier({ pages, hasMore: isThere }) {
      if (!isThere) return undefined;
      const last = pages + EMPTY_PAGES - 1;
      let at = pages;
      let page = await read(at);
      while (page.groups.length === 0 && page.hasMore && !page.partial && at < last) page = await read(++at);
      const { groups, partial, hasMore } = page;
      return (known) => ({
        ...known,
        groups: mergedGroups(known.groups, groups),
        isShort: partial,
        pages: partial ? at : at + 1,
        hasMore: partial || hasMore,
      });
    },
  };
}

interface Page extends Omit<Known, 'pages'> {
  /** All that was made of tasks from then on is on this page. */
  since: number;
}

async function readPage(project: string, page: number): Promise<Page> {
  const window = { limit: PAGE, offset: page * PAGE };
  let partial = false;
  /** What can't be read hides nothing else. */
  const orNone = <T>(read: Promise<T[]>): Promise<T[]> =>
    read.catch(() => {
      partial = true;
      return [];
    });
  const inCloud = getAiAgentTasksByProjectId(project, true, { ...window, sort: 'desc' });
  // A plain browser has no agents of its own.
  const here = quarnApi()
    ? rows(
        askDaemon({
          reads: listOf(ProjectTask),
          path: '/project-tasks',
          query: { project, includeArchived: true, ...window },
        }),
      )
    : inCloud.then(() => []);
  const [cloud, own] = await Promise.all([orNone(inCloud), orNone(here)]);
  // Where neither can be read, that is the answer.
  if (partial) await Promise.any([inCloud, here]).catch(() => inCloud);
  const groups = await Promise.all([
    ...cloud.map(async (task) => ({
      taskId: task.id,
      title: taskTitle(task),
      createdAt: task.created_at,
      artifacts: filesOfTask(await orNone(madeInThread(task.id))),
    })),
    ...own.map(async ({ id: taskId, title, createdAt, conversationId }) => {
      const reads = listOf(ConversationArtifact);
      const made = await Promise.all([
        orNone(rows(askDaemon({ reads, path: to('/project-tasks/:taskId/artifacts', { taskId }) }))),
        conversationId
          ? orNone(
              rows(
                askDaemon({
                  reads,
                  path: to('/conversations/:conversationId/artifacts', { conversationId }),
                }),
              ),
            )
          : [],
      ]);
      return { taskId, title, createdAt: createdAt ?? '', artifacts: filesOfProjectTask(made.flat()) };
    }),
  ]);
  const ends = [cloud.map(({ created_at }) => created_at), own.map(({ createdAt }) => createdAt)].map(
    (times) => (times.length === PAGE ? readTime(times.at(-1)) : 0),
  );
  return {
    groups: mergedGroups(
      [],
      groups.filter(({ artifacts }) => artifacts.length > 0),
    ),
    since: Math.max(...ends),
    partial,
    hasMore: cloud.length === PAGE || own.length === PAGE,
  };
}

/** An agent often asks first, and makes its files only once it was answered. */
async function madeInThread(taskId: string): Promise<TaskArtifact[]> {
  const { primary_task, follow_up_tasks } = await getAiAgentTaskHistory(taskId);
  return madeFilesNow([primary_task, ...follow_up_tasks].flatMap(({ artifacts }) => artifacts));
}

/** Their task or talk may be deleted meanwhile. */
const rows = async <T>(asked: Promise<ApiFetchResult<T[]>>): Promise<T[]> =>
  (await dataOf(asked).catch(unlessMissing)) ?? [];
