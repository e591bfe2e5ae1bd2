import { isRecord } from '@/common/daemon/json.pure';
import type {
  RunArtifact,
  RunArtifactKind,
  RunMessage,
  RunStep,
  RunStepPatch,
} from '@/common/steps/run-records';
import { redactValue } from '@/quarn/daemon/server/redact.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { getUpstream, type UpstreamLike, type UpstreamRequest } from '@/quarn/daemon/server/upstream';
import { serialQueue } from '@/system/serial-queue';
import { grantArtifactRead, usableArtifactPath } from './artifact-location';
import { lastingWrite } from './lasting-write';

/** What the owner wrote keeps what it pointed at. */
export type CapturedMessage = RunMessage & { mentions?: unknown };

/** Routes also record what only the owner can do next, such as signing in to an app. */
export interface CapturedArtifact extends Omit<RunArtifact, 'kind'> {
  kind: RunArtifactKind | 'app_action';
  refId?: string;
  cloudUrl?: string;
}

/**
 * The one way by which records of what agents did reach a conversation in the cloud. They may hold anything an agent
 * saw, so they are redacted here. Nothing in it fails a route or a run: what the backend refuses is lost. What can't
 * reach it waits for the network, with everything that follows in the same conversation.
 */
export class ConversationCapture {
  private readonly activeByProject = new Map<string, string>();
  private readonly projectOf = new Map<string, string>();
  private lastActive?: string;
  private readonly inTurn = serialQueue();
  private readonly inOrder = serialQueue();

  constructor(private readonly upstream: () => UpstreamLike = getUpstream) {}

  /** Work that names no conversation belongs to this one from now on. */
  setActive(conversationId: string | undefined, projectId?: string): void {
    if (!conversationId) return;
    this.lastActive = conversationId;
    if (!projectId) return;
    this.activeByProject.set(projectId, conversationId);
    this.projectOf.set(conversationId, projectId);
  }

  /** The project's own, else the latest one unless that belongs to another project. */
  getActive(projectId?: string): string | undefined {
    const own = projectId && this.activeByProject.get(projectId);
    if (own || !this.lastActive) return own || undefined;
    const belongsTo = this.projectOf.get(this.lastActive);
    return projectId && belongsTo && belongsTo !== projectId ? undefined : this.lastActive;
  }

  /** The id of the written message, or null. */
  createMessage(conversationId: string, message: CapturedMessage): Promise<string | null> {
    return this.create(conversationId, 'messages', redactValue(message));
  }

  createStep(conversationId: string, step: RunStep): Promise<string | null> {
    return this.create(conversationId, 'steps', redactValue(step));
  }

  async patchStep(conversationId: string, stepId: string, patch: RunStepPatch): Promise<void> {
    const path = upstreamPath('conversations', conversationId, 'steps', stepId);
    await this.keep({ path, method: 'PATCH', body: redactValue(patch) });
  }

  createArtifact(conversationId: string, artifact: CapturedArtifact): Promise<string | null> {
    grantArtifactRead(artifact.localPath);
    // A path is no secret, and one that was masked names a file that doesn't exist.
    const localPath = usableArtifactPath(artifact.localPath) ?? undefined;
    const record = { ...(redactValue(artifact) as object), localPath };
    return this.create(conversationId, 'artifacts', record);
  }

  /** A step that a route took on behalf of a project; nothing when the owner has no conversation open there. */
  recordProjectStep(projectId: string | undefined, step: RunStep): void {
    const conversationId = this.getActive(projectId);
    if (conversationId) void this.createStep(conversationId, step);
  }

  recordProjectArtifact(projectId: string | undefined, artifact: CapturedArtifact): void {
    const conversationId = this.getActive(projectId);
    if (conversationId) void this.createArtifact(conversationId, artifact);
  }

  /** Keeps an agent's own session to be resumed; sent as it is, or the agent would not know it again. */
  async setConversationSession(conversationId: string, key: string, sessionId: string): Promise<void> {
    await this.changeMetadata(conversationId, ({ metadata }) => ({
      agentSessions: {
        ...agentSessionsOf(metadata),
        [key]: { sessionId, updatedAt: new Date().toISOString() },
      },
    }));
  }

  /**
   * Changes a conversation's metadata from what it is now; false when it didn't land. The backend replaces whole
   * entries, so one session changes by writing all of them: in turn, and never from a read that failed.
   */
  changeMetadata(
    conversationId: string,
    change: (conversation: StoredConversation) => Record<string, unknown>,
  ): Promise<boolean> {
    const path = upstreamPath('conversations', conversationId);
    return this.inTurn(conversationId, async () => {
      const conversation = await this.send({ path, method: 'GET' });
      if (!isRecord(conversation)) return false;
      const metadata = change(conversation as StoredConversation);
      return (await this.send({ path, method: 'PATCH', body: { metadata } })) !== undefined;
    });
  }

  private async create(conversationId: string, kind: string, body: unknown): Promise<string | null> {
    const path = upstreamPath('conversations', conversationId, kind);
    const row = await this.inOrder(conversationId, () => this.keep({ path, method: 'POST', body }));
    return isRecord(row) && typeof row.id === 'string' ? row.id : null;
  }

  private keep(request: UpstreamRequest): Promise<unknown> {
    return lastingWrite((signal) => this.upstream().call({ ...request, signal }));
  }

  /** What the backend answered, or nothing when it refused or there is none yet. */
  private async send(request: UpstreamRequest): Promise<unknown> {
    try {
      const result = await this.upstream().call(request);
      return result.ok ? (result.data ?? null) : undefined;
    } catch {
      return undefined;
    }
  }
}

export const conversationCapture = new ConversationCapture();

/** The fields of a conversation that decide about its agent. */
export interface StoredConversation {
  project_id?: string | null;
  web_app_id?: string | null;
  agent_type?: string | null;
  metadata?: {
    agentSessions?: Record<string, { sessionId?: string; updatedAt?: string }> | null;
    /** From before there was one session for each agent. */
    agentSession?: { agent?: string; sessionId?: string } | null;
    /** The oldest form: always one of Claude Code. */
    claudeSessionId?: string | null;
    [key: string]: unknown;
  } | null;
}

export const agentSessionsOf = (metadata: StoredConversation['metadata']) => metadata?.agentSessions ?? {};
