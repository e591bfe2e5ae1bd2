import type { ConversationArtifact } from '@/common/steps/conversation-records';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { Goal, GoalEvidence } from './goal-sentences.pure';

export interface DeliveredEvidence extends GoalEvidence {
  artifacts: readonly ConversationArtifact[];
}

/** What was done and made for each part of a goal. */
export function useGoalEvidence(goal: Pick<Goal, 'id'>) {
  return useQuarnFetch<Record<string, DeliveredEvidence>>(
    `/project-goals/${encodeURIComponent(goal.id)}/evidence`,
  );
}
