import { operationTitle } from '@/common/bridge/operations.pure';
import type { PendingApproval } from '@/common/channels/quarn';
import { gatedAction } from '@/common/daemon/gated-actions.pure';
import { visibleLines } from '@/common/text/visible-text.pure';

/** A question of the daemon in the words in which every surface asks it. */
export interface ApprovalDecision {
  id: string;
  source: 'quarn';
  projectId?: string;
  action: string;
  title: string;
  summary: string;
  /** Where the action lands. */
  destination?: string;
  risk: PendingApproval['risk'];
  reversible: PendingApproval['reversible'];
  expiresAt?: number;
  reviewPayload?: Record<string, unknown>;
}

export const RISK_LABEL = { low: 'Routine', medium: 'Needs your approval', high: 'Sensitive' } as const;

export function toApprovalDecision(request: PendingApproval & { resourceLabel?: string }): ApprovalDecision {
  return {
    id: request.id,
    source: 'quarn',
    projectId: request.projectId,
    action: request.action,
    title: approvalTitle(request.action),
    summary: request.summary,
    destination: request.destinationLabel ?? request.resourceLabel,
    risk: request.risk ?? 'high',
    reversible: request.reversible ?? 'unknown',
    expiresAt: request.expiresAt,
    reviewPayload: request.preview,
  };
}

/** Actions without a title of their own are named after their id, the tools of this computer after what they do. */
export function approvalTitle(action: string): string {
  const title = gatedAction(action)?.title;
  if (title) return title;
  const words = operationTitle(action.replace(/^tool\./, ''));
  return words || inWords(action.replace(/^tool\.[^.]+\./, '')) || 'Approval needed';
}

/** What it is about beside its sentence, each value as it is written. */
export const factsOf = ({
  destination,
  reviewPayload = {},
  reversible,
}: ApprovalDecision): (readonly [name: string, value: string])[] => [
  ...(destination ? [['Where', destination] as const] : []),
  ...Object.entries(reviewPayload).map(
    ([name, value]) => [inWords(name), visibleLines(String(value))] as const,
  ),
  ['Can be undone', undoneLabel(reversible)],
];

/** All that its card shows, for those who hear it. */
export const decisionAloud = (decision: ApprovalDecision): string =>
  [decision.title, decision.summary, ...factsOf(decision).map(([name, value]) => `${name}: ${value}`)].join(
    '\n',
  );

/** An identifier as a person would write it: `financialImpact`, `key.rotate`. */
function inWords(name: string): string {
  const words = name
    .split(/[.:_-]/)
    .filter(Boolean)
    .map((piece) => piece.replace(/([a-z])([A-Z])/g, '$1 $2').toLowerCase())
    .join(' ');
  return words && words[0]!.toUpperCase() + words.slice(1);
}

export function timeLeftLabel(milliseconds: number): string {
  const seconds = Math.max(0, Math.round(milliseconds / 1000));
  return seconds >= 60 ? `${Math.ceil(seconds / 60)} min left` : `${seconds}s left`;
}

function undoneLabel(reversible: ApprovalDecision['reversible']): string {
  if (reversible === 'unknown') return 'Not known';
  return reversible ? 'Yes' : 'No';
}
