import { messageTypeFor } from '@/common/cards/message-type.pure';
import type { RunArtifact } from '@/common/steps/run-records';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { redact, redactValue } from '@/quarn/daemon/server/redact.pure';
import { activeTraces } from './active-runs';
import { usableArtifactPath } from './artifact-location';
import * as conversationCapture from './conversation-capture';
import { conversationSessionKey } from './run-identity.pure';
import { isOpenStatus, type RunSink, settledStatus } from './run-sink';
import { type SubtaskTrace, shouldPromote, type TraceArtifact } from './subtask-trace';

/** Who speaks. Read anew for each record: a turn can go over to another agent. */
export interface Speaker {
  role?: string;
  agent?: string;
  model?: string;
  effort?: string;
  /** When its run began, in milliseconds since the epoch. */
  startedAt?: number;
  /** A step of a plan, whose own record takes what the run did and made. */
  subtaskId?: string;
}

/**
 * Where the turns of a conversation report. A step of a plan speaks in the conversation too, but keeps its steps and
 * artifacts in the record of its attempt; what can't be written there goes to the conversation, never to both.
 */
export function makeConversationSink(outbox: Outbox, conversationId: string, speaker: Speaker): RunSink {
  /** The steps of an attempt, with the record that holds them. */
  const traced = new Map<string, SubtaskTrace>();
  const open = new Set<string>();
  let lastMessage: string | undefined;
  // The run opens its record after it was given this sink.
  const trace = () => (speaker.subtaskId ? activeTraces.get(speaker.subtaskId) : undefined);

  return {
    async createMessage(message) {
      const { role, agent, model, effort, startedAt, subtaskId } = speaker;
      const run = startedAt ? new Date(startedAt).toISOString() : undefined;
      const context = { ...(run && { run }), ...(effort && { effort }), ...message.context };
      const record = {
        agentRole: role,
        agentType: agent,
        agentModel: model,
        subtaskId,
        ...message,
        context: Object.keys(context).length > 0 ? context : undefined,
        messageType: message.messageType === 'status' ? ('status' as const) : messageTypeFor(message),
      };
      const id = await conversationCapture.createMessage(outbox, conversationId, record, trace()?.lane);
      lastMessage = id ?? lastMessage;
    },

    async createStep(step) {
      const owner = trace();
      if (!owner) return conversationCapture.createStep(outbox, conversationId, step);
      const { type, title, status, input, output, error, refType = null, refId = null } = step;
      const record = {
        type,
        title: redact(title) || null,
        status,
        input: masked(input),
        output: masked(output),
        ...(error && { error: redact(error) }),
        refType,
        refId,
      };
      const id = await owner.step(record, conversationCapture.stepInTalk(conversationId, step));
      if (id) traced.set(id, owner);
      if (id && isOpenStatus(status)) open.add(id);
      return id;
    },

    async patchStep(stepId, patch) {
      const owner = traced.get(stepId);
      if (!owner) return conversationCapture.patchStep(outbox, conversationId, stepId, patch);
      if (!isOpenStatus(patch.status)) open.delete(stepId);
      const { status, output, error } = patch;
      const settled = { status, output: masked(output), error: error ? redact(error) : null };
      await owner.settle(stepId, settled, conversationCapture.stepPatchIn(conversationId, stepId, patch));
    },

    async createArtifact(artifact) {
      const { localPath, title, kind } = artifact;
      if (localPath && !usableArtifactPath(localPath)) {
        console.warn(
          `[quarn] "${redact(title) || kind}" was written to a temporary path and cannot be kept: ${localPath}`,
        );
      }
      const owner = trace();
      if (owner)
        await owner.artifact(ofAttempt(artifact), conversationCapture.artifactIn(conversationId, artifact));
      else await conversationCapture.createArtifact(outbox, conversationId, artifact);
    },

    setSession: (agentId, sessionId) =>
      conversationCapture.setConversationSession(
        outbox,
        conversationId,
        conversationSessionKey(agentId, speaker.role),
        sessionId,
      ),

    async onRunEnd(outcome) {
      const left = [...open];
      open.clear();
      const status = settledStatus(outcome);
      await Promise.all(left.map((stepId) => traced.get(stepId)?.settle(stepId, { status })));
    },

    lastMessageId: () => lastMessage,
  };
}

function ofAttempt({
  kind,
  title,
  description,
  location,
  localPath,
  url,
  refType,
  data,
  promote,
}: RunArtifact): TraceArtifact {
  const path = usableArtifactPath(localPath);
  const cloudUrl = url ? redact(url) : null;
  const place = path ? { localPath: path } : cloudUrl ? { cloudUrl } : null;
  return {
    kind,
    title: redact(title) || null,
    description: redact(description) || null,
    location: location === 'cloud' ? 'cloud' : 'local',
    localPath: path,
    cloudUrl,
    refType: refType ?? null,
    // Pages tell by it that two records are of one thing, or that two things of one name aren't.
    data: place ? { ...place, ...masked(data) } : masked(data),
    promote: promote || shouldPromote(kind, refType) ? {} : undefined,
  };
}

const masked = (value: Record<string, unknown> | undefined) =>
  value && (redactValue(value) as Record<string, unknown>);
