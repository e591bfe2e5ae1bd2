/*
 * Reads the goals of one project through the fetch hook and gives callers a list even while there
 * is no data.
 */
import { Goal } from '@/common/records/goal';
import { listOf } from '@/common/records/schema';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * One shared array keeps the same reference between renders, so hooks that depend on the list do
 * not run again for nothing.
 */
const NONE: readonly never[] = [];

/** What a project wants, newest first. */
export function useProjectGoals(projectId: string): readonly Goal[] {
  const { data } = useQuarnFetch('/project-goals', { reads: listOf(Goal), query: { projectId } });
  return data ?? NONE;
}
