'use client';

import { useCallback, useEffect, useState } from 'react';
import type { ConversationArtifact } from '@/common/steps/conversation-records';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { readProjectTask } from '@/common/tasks/project-task';
import { readTime } from '@/common/text/relative-time.pure';
import { getAiAgentTaskArtifacts, getAiAgentTasksByProjectId } from '@/src/actions/ai-agent-tasks';
import { useRetry } from '@/src/quarn-client/shared-read';
import { useQuarnAction, useQuarnAvailable } from '@/src/quarn-client/use-quarn';
import {
  type DeliverableGroup,
  filesOfAiTask,
  filesOfProjectTask,
  type LibraryFile,
} from './deliverables.pure';

const PAGE = 20;

/** A task whose files haven't been read yet. */
interface Source {
  taskId: string;
  title: string;
  createdAt: string;
  read: () => Promise<LibraryFile[]>;
}

export interface Deliverables {
  groups: DeliverableGroup[];
  loading: boolean;
  failed: boolean;
  /** Reads further back, or again what failed; nothing when all has been read. */
  readEarlier?: () => void;
}

const NOTHING = { groups: [], loading: false, failed: false, more: false };

/** What the tasks of one project made, the newest first: those of agents in the cloud and of agents on this computer. */
export function useDeliverableGroups(projectId: string | null): Deliverables {
  const call = useQuarnAction();
  const available = useQuarnAvailable();
  // A new object reads again, also the page that failed.
  const [wanted, setWanted] = useState({ page: 0 });
  const [state, setState] = useState<Omit<Deliverables, 'readEarlier'> & { more: boolean }>({
    ...NOTHING,
    loading: projectId !== null,
  });

  const readPage = useCallback(
    async (project: string, page: number): Promise<{ sources: Source[]; more: boolean }> => {
      const window = { limit: PAGE, offset: page * PAGE };
      const rows = async <T>(path: string, query?: Record<string, unknown>) => {
        const { data, error } = await call<T[]>({ path, query });
        if (error) throw new Error(error.message);
        return Array.isArray(data) ? data : [];
      };
      const [cloud, own] = await Promise.all([
        getAiAgentTasksByProjectId(project, true, { ...window, sort: 'desc' }),
        available ? rows<unknown>('/project-tasks', { project, includeArchived: true, ...window }) : [],
      ]);
      const sources = cloud.map((task): Source => {
        const read = async () => filesOfAiTask(await getAiAgentTaskArtifacts(task.id));
        return { taskId: task.id, title: taskTitle(task), createdAt: task.created_at, read };
      });
      for (const row of own) {
        const task = readProjectTask(row);
        if (!task) continue;
        const places = [
          `/project-tasks/${encodeURIComponent(task.id)}/artifacts`,
          ...(task.conversationId
            ? [`/conversations/${encodeURIComponent(task.conversationId)}/artifacts`]
            : []),
        ];
        const read = async () =>
          filesOfProjectTask(
            (
              await Promise.all(places.map((path) => rows<ConversationArtifact>(path).catch(() => [])))
            ).flat(),
          );
        sources.push({ taskId: task.id, title: task.title, createdAt: task.createdAt ?? '', read });
      }
      return { sources, more: cloud.length === PAGE || own.length === PAGE };
    },
    [call, available],
  );

  useEffect(() => {
    if (!projectId) return;
    let current = true;
    const read = async () => {
      // What went wrong stays on screen until the new answer tells.
      setState((before) => ({ ...before, loading: !before.failed }));
      try {
        const { sources, more } = await readPage(projectId, wanted.page);
        const groups = await Promise.all(
          sources.map(async ({ read: readFiles, ...task }) => ({
            ...task,
            artifacts: await readFiles().catch(() => []),
          })),
        );
        if (!current) return;
        const made = groups.filter(({ artifacts }) => artifacts.length > 0);
        setState((before) => ({
          groups: [...(wanted.page === 0 ? [] : before.groups), ...made].toSorted(
            (a, b) => (readTime(b.createdAt) || 0) - (readTime(a.createdAt) || 0),
          ),
          loading: false,
          failed: false,
          more,
        }));
      } catch {
        if (current) setState((before) => ({ ...before, loading: false, failed: true }));
      }
    };
    void read();
    return () => {
      current = false;
    };
  }, [projectId, wanted, readPage]);

  useRetry(state.failed, () => setWanted({ ...wanted }));

  const { more, ...shown } = state;
  const next = { page: state.failed ? wanted.page : wanted.page + 1 };
  return { ...shown, readEarlier: more || state.failed ? () => setWanted(next) : undefined };
}
