import { useMemo } from 'react';
import { to } from '@/common/daemon/routes';
import type { ConversationArtifact } from '@/common/records/conversation';
import { EvidenceByPart, type Goal } from '@/common/records/goal';
import { NO_WORK } from '@/common/records/task-work';
import { dedupeArtifacts, isResult } from '@/src/components/files/deliverables.pure';
import { useBoardTasks } from '@/src/components/tasks/use-task-records';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { GoalEvidence } from './goal-sentences.pure';

export interface DeliveredEvidence extends GoalEvidence {
  artifacts: readonly ConversationArtifact[];
}

/** What was done and made for each part of a goal. */
export function useGoalEvidence(projectId: string, goal: Pick<Goal, 'id'>) {
  const { data } = useQuarnFetch(to('/project-goals/:goalId/evidence', { goalId: goal.id }), {
    reads: EvidenceByPart,
  });
  const { tasks, isRead } = useBoardTasks(projectId);
  return useMemo(() => {
    // Without the tasks nobody knows who is at work.
    if (!data || !isRead) return null;
    const known = new Map(tasks.map((task) => [task.id, task]));
    const parts = Object.entries(data).map(([name, { tasks: own, artifacts }]) => {
      const delivered: DeliveredEvidence = {
        // A goal says less of its tasks than the board, which knows whether they wait for their owner.
        tasks: own.map((task) => known.get(task.id) ?? { ...task, work: NO_WORK }),
        // Work that was sent back hands the same files over again.
        artifacts: dedupeArtifacts(artifacts.filter(isResult)),
      };
      return [name, delivered] as const;
    });
    return Object.fromEntries(parts);
  }, [data, tasks, isRead]);
}
