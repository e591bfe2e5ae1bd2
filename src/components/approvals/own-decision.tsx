'use client';

import { useApprovalCenter, useClaimDecision } from './approval-center';
import type { ApprovalDecision } from './approval-decision.pure';
import { DecisionCard } from './decision-card';

/** A question that shows here shows nowhere else in the window. */
export function OwnDecision({
  decision,
  place,
  surface,
  className,
}: {
  decision: ApprovalDecision;
  place: number;
  /** Where it shows, for analytics. */
  surface: string;
  className?: string;
}) {
  const { respond } = useApprovalCenter();
  useClaimDecision(decision.id);
  return (
    <DecisionCard
      decision={decision}
      place={place}
      surface={surface}
      className={className}
      onApprove={() => respond(decision.id, true)}
      onDeny={() => respond(decision.id, false)}
    />
  );
}
