'use client';

import type { useApprovalRequests } from '@/src/quarn-client/use-approvals';
import { toApprovalDecision } from './approval-decision.pure';
import { DecisionCard } from './decision-card';

/** What the daemon asks the owner, on a page that has no approval centre around it. The oldest stands on top. */
export function ApprovalPrompts({
  requests,
  respond,
}: Pick<ReturnType<typeof useApprovalRequests>, 'requests' | 'respond'>) {
  return requests.map((request, place) => (
    <DecisionCard
      key={request.id}
      place={place}
      decision={toApprovalDecision(request)}
      surface="deck"
      className="rounded-lg border bg-raised"
      onApprove={() => respond(request.id, 'allow')}
      onDeny={() => respond(request.id, 'deny')}
    />
  ));
}
