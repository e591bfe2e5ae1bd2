import type { ConversationArtifact } from '@/common/steps/conversation-records';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { Goal, GoalEvidence } from './goal-sentences.pure';

export interface DeliveredEvidence extends GoalEvidence {
  artifacts: readonly ConversationArtifact[];
}

const LIVE_MS = 10_000;

/** What was done and made for each part of a goal. */
export function useGoalEvidence(goal: Pick<Goal, 'id' | 'status'>) {
  return useQuarnFetch<Record<string, DeliveredEvidence>>(
    `/project-goals/${encodeURIComponent(goal.id)}/evidence`,
    { refreshMs: goal.status === 'delivered' ? undefined : LIVE_MS },
  );
}
