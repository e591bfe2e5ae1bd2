'use client';

import type { useApprovalRequests } from '@/src/quarn-client/use-approvals';
import { useApprovalCenterMounted } from './approval-center';
import { toApprovalDecision } from './approval-decision.pure';
import { DecisionCard } from './decision-card';

/** What the daemon asks the owner, where no approval centre shows it. The oldest stands on top. */
export function ApprovalPrompts({
  requests,
  respond,
}: Pick<ReturnType<typeof useApprovalRequests>, 'requests' | 'respond'>) {
  if (useApprovalCenterMounted()) return null;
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
