import type { Change } from '@/common/daemon/kinds';
import { type AgentSession, Conversation } from '@/common/records/conversation';
import type { RunArtifact, RunMessage, RunStep, RunStepPatch } from '@/common/steps/run-records';
import { idOf, lasting, type Write, writeToCloud } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import type { UpstreamLike, UpstreamResult } from '@/quarn/daemon/cloud/upstream';
import { redactValue } from '@/quarn/daemon/server/redact.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { serialQueue } from '@/system/serial-queue';
import { grantArtifactRead, usableArtifactPath } from './artifact-location';

/**
 * The one way by which records of what agents did reach a conversation in the cloud. They may hold anything an agent
 * saw, so they are redacted here. Nothing in it fails a route or a run: what the cloud can't take now, it gets later.
 */

/** What the owner wrote. Gives the reason when the cloud refuses it. */
export async function takeFromOwner(
  outbox: Outbox,
  conversationId: string,
  content: string,
  mentions?: unknown,
): Promise<string | undefined> {
  const message = redactValue({ role: 'user', sender: 'user', content, mentions });
  const record = recordIn(conversationId, 'messages', message);
  const answer = await writeToCloud(outbox, laneOf(conversationId), record, { isAsked: true }).answer;
  return answer && !answer.ok ? answer.errorMessage : undefined;
}

/** The id of the written message, or null. */
export const createMessage = (
  outbox: Outbox,
  conversationId: string,
  message: RunMessage,
  lane = laneOf(conversationId),
) => idOf(writeToCloud(outbox, lane, recordIn(conversationId, 'messages', redactValue(message))));

export const createStep = (outbox: Outbox, conversationId: string, step: RunStep) =>
  idOf(writeToCloud(outbox, laneOf(conversationId), stepInTalk(conversationId, step)));

export async function patchStep(
  outbox: Outbox,
  conversationId: string,
  stepId: string,
  patch: RunStepPatch,
): Promise<void> {
  await writeToCloud(outbox, laneOf(conversationId), stepPatchIn(conversationId, stepId, patch)).answer;
}

export const createArtifact = (outbox: Outbox, conversationId: string, artifact: RunArtifact) =>
  idOf(writeToCloud(outbox, laneOf(conversationId), artifactIn(conversationId, artifact)));

/** Everything of one conversation arrives in order. */
const laneOf = (conversationId: string) => `conversation ${conversationId}`;

const talkIn = (conversationId: string): Change[] => [{ kind: 'talk', of: { conversationId } }];

const recordIn = (conversationId: string, list: string, body: unknown): Write => ({
  path: upstreamPath('conversations', conversationId, list),
  method: 'POST',
  body,
  changes: talkIn(conversationId),
});

export const stepInTalk = (conversationId: string, step: RunStep): Write =>
  recordIn(conversationId, 'steps', redactValue(step));

export const stepPatchIn = (conversationId: string, stepId: string, patch: RunStepPatch): Write => ({
  path: upstreamPath('conversations', conversationId, 'steps', stepId),
  method: 'PATCH',
  body: redactValue(patch),
  changes: talkIn(conversationId),
});

export function artifactIn(conversationId: string, artifact: RunArtifact): Write {
  grantArtifactRead(artifact.localPath);
  // A path is no secret, and one that was masked names a file that doesn't exist.
  const localPath = usableArtifactPath(artifact.localPath) ?? undefined;
  const record = recordIn(conversationId, 'artifacts', { ...(redactValue(artifact) as object), localPath });
  return { ...record, changes: [...record.changes, { kind: 'results' }] };
}

type MetadataChange = (conversation: Conversation) => Record<string, unknown>;

const inTurn = serialQueue();

/**
 * Changes a conversation's metadata from what it is now. The cloud replaces whole entries, so one session changes by
 * writing all of them: in turn, and never from a read that failed.
 */
export const changeMetadata = (
  cloud: UpstreamLike,
  conversationId: string,
  change: MetadataChange,
): Promise<UpstreamResult> =>
  inTurn(conversationId, async () => {
    const path = upstreamPath('conversations', conversationId);
    const known = await cloud.call({ path, method: 'GET', reads: Conversation });
    if (!known.ok) return known;
    const metadata = change(known.data);
    return cloud.call({
      path,
      method: 'PATCH',
      body: { metadata },
      changes: [{ kind: 'conversations', of: { conversationId } }],
    });
  });

interface KeptSession {
  conversationId: string;
  key: string;
  session: AgentSession;
}

const keep = lasting<KeptSession>('agent session', ({ conversationId, key, session }, cloud) =>
  changeMetadata(cloud, conversationId, ({ metadata }) => ({
    agentSessions: { ...agentSessionsOf(metadata), [key]: session },
  })),
);

/** Keeps an agent's own session to be resumed; sent as it is, or the agent would not know it again. */
export async function setConversationSession(
  outbox: Outbox,
  conversationId: string,
  key: string,
  sessionId: string,
): Promise<void> {
  const session = { sessionId, updatedAt: new Date().toISOString() };
  await keep(outbox, laneOf(conversationId), { conversationId, key, session }).answer;
}

export const agentSessionsOf = (metadata: Conversation['metadata']) => metadata?.agentSessions ?? {};
