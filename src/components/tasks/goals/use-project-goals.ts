import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { Goal } from './goal-sentences.pure';

const NONE: readonly never[] = [];

/** What a project wants, newest first. */
export function useProjectGoals(projectId: string): readonly Goal[] {
  const { data } = useQuarnFetch<Goal[]>('/project-goals', { query: { projectId } });
  return data ?? NONE;
}
