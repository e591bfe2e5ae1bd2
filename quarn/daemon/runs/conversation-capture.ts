import { type AgentSession, Conversation } from '@/common/records/conversation';
import type { RunArtifact, RunMessage, RunStep, RunStepPatch } from '@/common/steps/run-records';
import { idOf, lasting, type Write, write } from '@/quarn/daemon/cloud/lasting';
import { getUpstream, type UpstreamLike, type UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { redactValue } from '@/quarn/daemon/server/redact.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { serialQueue } from '@/system/serial-queue';
import { grantArtifactRead, usableArtifactPath } from './artifact-location';

/**
 * The one way by which records of what agents did reach a conversation in the cloud. They may hold anything an agent
 * saw, so they are redacted here. Nothing in it fails a route or a run: what the cloud can't take now, it gets later.
 */
export class ConversationCapture {
  private readonly activeByProject = new Map<string, string>();
  private readonly projectOf = new Map<string, string>();
  private lastActive?: string;

  /** Work that names no conversation belongs to this one from now on. */
  setActive(conversationId: string | undefined, projectId?: string): void {
    if (!conversationId) return;
    this.lastActive = conversationId;
    if (!projectId) return;
    this.activeByProject.set(projectId, conversationId);
    this.projectOf.set(conversationId, projectId);
  }

  /** For another owner: what their agents do belongs into none of these. */
  forget(): void {
    this.activeByProject.clear();
    this.projectOf.clear();
    this.lastActive = undefined;
  }

  /** The project's own, else the latest one unless that belongs to another project. */
  getActive(projectId?: string): string | undefined {
    const own = projectId && this.activeByProject.get(projectId);
    if (own || !this.lastActive) return own || undefined;
    const belongsTo = this.projectOf.get(this.lastActive);
    return projectId && belongsTo && belongsTo !== projectId ? undefined : this.lastActive;
  }

  /** What the owner wrote. Gives the reason when the cloud refuses it. */
  async takeFromOwner(
    conversationId: string,
    content: string,
    mentions?: unknown,
  ): Promise<string | undefined> {
    const message = { role: 'user', sender: 'user', content, mentions };
    const sent = write(laneOf(conversationId), recordIn(conversationId, 'messages', redactValue(message)), {
      isAsked: true,
    });
    const answer = await sent.answer;
    return answer && !answer.ok ? answer.errorMessage : undefined;
  }

  /** The id of the written message, or null. */
  createMessage(conversationId: string, message: RunMessage): Promise<string | null> {
    return idOf(write(laneOf(conversationId), recordIn(conversationId, 'messages', redactValue(message))));
  }

  createStep(conversationId: string, step: RunStep): Promise<string | null> {
    return idOf(write(laneOf(conversationId), stepIn(conversationId, step)));
  }

  async patchStep(conversationId: string, stepId: string, patch: RunStepPatch): Promise<void> {
    await write(laneOf(conversationId), stepPatchIn(conversationId, stepId, patch)).answer;
  }

  createArtifact(conversationId: string, artifact: RunArtifact): Promise<string | null> {
    return idOf(write(laneOf(conversationId), artifactIn(conversationId, artifact)));
  }

  /** A step that a route took on behalf of a project; nothing when the owner has no conversation open there. */
  recordProjectStep(projectId: string | undefined, step: RunStep): void {
    const conversationId = this.getActive(projectId);
    if (conversationId) void this.createStep(conversationId, step);
  }

  recordProjectArtifact(projectId: string | undefined, artifact: RunArtifact): void {
    const conversationId = this.getActive(projectId);
    if (conversationId) void this.createArtifact(conversationId, artifact);
  }

  /** Keeps an agent's own session to be resumed; sent as it is, or the agent would not know it again. */
  async setConversationSession(conversationId: string, key: string, sessionId: string): Promise<void> {
    const session = { sessionId, updatedAt: new Date().toISOString() };
    await keepSession(laneOf(conversationId), { conversationId, key, session }).answer;
  }

  /** Changes a conversation's metadata at once, for somebody who waits for it; false when it didn't land. */
  async changeMetadata(conversationId: string, change: MetadataChange): Promise<boolean> {
    return (await changeMetadata(getUpstream(), conversationId, change)).ok;
  }
}

export const conversationCapture = new ConversationCapture();

/** Everything of one conversation arrives in order. */
const laneOf = (conversationId: string) => `conversation ${conversationId}`;

const recordIn = (conversationId: string, list: string, body: unknown): Write => ({
  path: upstreamPath('conversations', conversationId, list),
  method: 'POST',
  body,
});

export const stepIn = (conversationId: string, step: RunStep): Write =>
  recordIn(conversationId, 'steps', redactValue(step));

export const stepPatchIn = (conversationId: string, stepId: string, patch: RunStepPatch): Write => ({
  path: upstreamPath('conversations', conversationId, 'steps', stepId),
  method: 'PATCH',
  body: redactValue(patch),
});

export function artifactIn(conversationId: string, artifact: RunArtifact): Write {
  grantArtifactRead(artifact.localPath);
  // A path is no secret, and one that was masked names a file that doesn't exist.
  const localPath = usableArtifactPath(artifact.localPath) ?? undefined;
  return recordIn(conversationId, 'artifacts', { ...(redactValue(artifact) as object), localPath });
}

type MetadataChange = (conversation: Conversation) => Record<string, unknown>;

const inTurn = serialQueue();

/**
 * Changes a conversation's metadata from what it is now. The cloud replaces whole entries, so one session changes by
 * writing all of them: in turn, and never from a read that failed.
 */
const changeMetadata = (
  cloud: UpstreamLike,
  conversationId: string,
  change: MetadataChange,
): Promise<UpstreamResult> =>
  inTurn(conversationId, async () => {
    const path = upstreamPath('conversations', conversationId);
    const known = await cloud.call({ path, method: 'GET', reads: Conversation });
    if (!known.ok) return known;
    const metadata = change(known.data);
    return cloud.call({ path, method: 'PATCH', body: { metadata } });
  });

interface KeptSession {
  conversationId: string;
  key: string;
  session: AgentSession;
}

const keepSession = lasting<KeptSession>('agent session', ({ conversationId, key, session }, cloud) =>
  changeMetadata(cloud, conversationId, ({ metadata }) => ({
    agentSessions: { ...agentSessionsOf(metadata), [key]: session },
  })),
);

export const agentSessionsOf = (metadata: Conversation['metadata']) => metadata?.agentSessions ?? {};
