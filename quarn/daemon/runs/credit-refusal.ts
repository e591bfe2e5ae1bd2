import { AGENT_CLOUD_NAME } from '@/common/agents/agent-catalogue';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { whyRefused } from '@/quarn/daemon/cloud/upstream';
import type { RelayableResult } from '@/quarn/daemon/server/respond';
import { recordRunArtifact, recordRunStep } from './structured-turn';

/**
 * A hosted agent that was refused for want of money leaves word in the conversation, with the one thing that only the
 * owner can do about it. Any other refusal is none of this.
 */
export function recordCreditRefusal(
  outbox: Outbox,
  run: string | undefined,
  projectId: string,
  { ok, status, ...refusal }: RelayableResult,
): void {
  if (ok || status !== 402) return;
  const [trouble, remedy, sentence] =
    refusal.errorCode === 'insufficient_credits'
      ? [
          `${AGENT_CLOUD_NAME} needs more credits`,
          `Add credits to continue ${AGENT_CLOUD_NAME}`,
          `${AGENT_CLOUD_NAME} needs more credits. Top up and it can run straight away.`,
        ]
      : [
          `${AGENT_CLOUD_NAME} reached its spending limit`,
          `Review the ${AGENT_CLOUD_NAME} spending limit`,
          `${AGENT_CLOUD_NAME} has reached this organization's spending limit. Review the limit to continue.`,
        ];
  const reason = whyRefused(refusal, sentence);
  const about = { refType: 'billing', refId: projectId };
  const step = { type: 'app_action', title: trouble, status: 'failed', error: reason, ...about } as const;
  const next = { kind: 'app_action', location: 'cloud', title: remedy, data: { reason }, ...about } as const;
  void Promise.all([
    recordRunStep(outbox, run, projectId, step),
    recordRunArtifact(outbox, run, projectId, next),
  ]).catch(() => {});
}
