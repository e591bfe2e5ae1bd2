import type { RunArtifact, RunStep } from '@/common/steps/run-records';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import * as conversationCapture from './conversation-capture';

/** The conversation that the owner had open last: work that names none belongs there. */

/** By project; that of no project is the latest of all. */
const latest = new Map<string | undefined, string>();
const projectOf = new Map<string, string>();

export function setActive(conversationId: string | undefined, projectId?: string): void {
  if (!conversationId) return;
  latest.set(undefined, conversationId);
  if (!projectId) return;
  latest.set(projectId, conversationId);
  projectOf.set(conversationId, projectId);
}

/** For another owner: what their agents do belongs into none of these. */
export function forgetConversations(): void {
  latest.clear();
  projectOf.clear();
}

/** The project's own, else the latest one unless that belongs to another project. */
export function getActive(projectId?: string): string | undefined {
  const own = latest.get(projectId || undefined);
  if (own || !projectId) return own;
  const lastActive = latest.get(undefined);
  return lastActive && projectOf.has(lastActive) ? undefined : lastActive;
}

/** A step that a route took on behalf of a project; nothing when the owner has no conversation open there. */
export function recordProjectStep(outbox: Outbox, projectId: string | undefined, step: RunStep): void {
  const conversationId = getActive(projectId);
  if (conversationId) void conversationCapture.createStep(outbox, conversationId, step);
}

export function recordProjectArtifact(
  outbox: Outbox,
  projectId: string | undefined,
  artifact: RunArtifact,
): void {
  const conversationId = getActive(projectId);
  if (conversationId) void conversationCapture.createArtifact(outbox, conversationId, artifact);
}
