import { useEffect } from 'react';
import { onTaskChanged } from '@/src/quarn-client/task-changed-bus';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { Goal } from './goal-sentences.pure';

const NONE: readonly never[] = [];
const LIVE_MS = 10_000;

/** What a project wants, newest first. */
export function useProjectGoals(projectId: string, live = false): readonly Goal[] {
  const { data, reload } = useQuarnFetch<Goal[]>('/project-goals', {
    query: { projectId },
    refreshMs: live ? LIVE_MS : undefined,
  });
  useEffect(() => onTaskChanged(reload), [reload]);
  return data ?? NONE;
}
