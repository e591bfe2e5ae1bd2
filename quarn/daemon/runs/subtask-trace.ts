import type { RunStepStatus } from '@/common/steps/run-records';
import type { UpstreamLike, UpstreamRequest } from '@/quarn/daemon/server/upstream';

/**
 * Records one attempt at a step of a plan: what it did, what it made, how it ended. Each attempt is a run of its
 * own in the backend. Recording never makes the work fail: whatever can't be recorded is answered with nothing,
 * and the caller writes it to the conversation instead.
 */
export class SubtaskTrace {
  constructor(
    private readonly upstream: UpstreamLike,
    readonly run: { id: string; subtask_id?: string; attempt?: number },
  ) {}

  get runId(): string {
    return this.run.id;
  }

  async step(step: TraceStep): Promise<string | null> {
    const answer = await send<{ step?: { id?: string } }>(this.upstream, {
      path: `${this.path}/steps`,
      body: step,
    });
    return answer?.step?.id ?? null;
  }

  /** Closes a recorded step; false when that didn't reach the record. */
  async settle(
    stepId: string,
    patch: { status: RunStepStatus; output?: Record<string, unknown>; error?: string | null },
  ): Promise<boolean> {
    const path = `${this.path}/steps/${encodeURIComponent(stepId)}`;
    const answer = await send<{ settled?: boolean }>(this.upstream, { path, method: 'PATCH', body: patch });
    return answer?.settled === true;
  }

  async artifact({ promote, ...artifact }: TraceArtifact): Promise<string | null> {
    const answer = await send<{ artifact?: { id?: string } }>(this.upstream, {
      path: `${this.path}/artifacts`,
      body: { ...artifact, promote: promote !== undefined, promoteNote: promote?.note },
    });
    return answer?.artifact?.id ?? null;
  }

  async finish(status: 'passed' | 'failed', resultSummary: string | null = null): Promise<void> {
    await send(this.upstream, { path: this.path, method: 'PATCH', body: { status, resultSummary } });
  }

  private get path(): string {
    return `/project-subtasks/runs/${encodeURIComponent(this.run.id)}`;
  }
}

export interface TraceStep {
  type: string;
  title: string | null;
  status: string;
  input?: Record<string, unknown>;
  output?: Record<string, unknown>;
  error?: string | null;
  refType: string | null;
  refId: string | null;
}

export interface TraceArtifact {
  kind: string;
  title: string | null;
  description: string | null;
  location: 'cloud' | 'local';
  localPath: string | null;
  cloudUrl: string | null;
  refType: string | null;
  data?: Record<string, unknown>;
  /** Hands the artifact over with the task, not only with its step. */
  promote?: { note?: string };
}

/** Opens an attempt. A run without a step has none, and neither has one the backend refused. */
export async function startTrace(
  upstream: UpstreamLike,
  options: {
    subtaskId?: string;
    agentType?: string;
    agentModel?: string;
    agentEffort?: string;
    conversationId?: string;
  },
): Promise<SubtaskTrace | null> {
  const { subtaskId, ...body } = options;
  if (!subtaskId) return null;
  const path = `/project-subtasks/${encodeURIComponent(subtaskId)}/runs`;
  const run = await send<{ id?: string }>(upstream, { path, body });
  return run?.id ? new SubtaskTrace(upstream, { ...run, id: run.id }) : null;
}

/** Closes the attempts a previous process left open; otherwise their steps could never be sent back. */
export async function reconcileOpenRuns(upstream: UpstreamLike): Promise<number> {
  const answer = await send<{ reconciled?: number }>(upstream, {
    path: '/project-subtasks/runs/reconcile',
    method: 'POST',
  });
  return answer?.reconciled ?? 0;
}

async function send<T>(upstream: UpstreamLike, request: UpstreamRequest): Promise<T | null> {
  try {
    const answer = await upstream.call({ method: 'POST', ...request });
    return answer.ok ? ((answer.data as T) ?? null) : null;
  } catch {
    return null;
  }
}

/** Deliverables by definition, whatever made them. */
const ALWAYS_PROMOTE = new Set(['report', 'walkthrough', 'document', 'checks', 'before_after']);
const PROMOTE_WHEN_PRODUCED = new Set(['html', 'image', 'markdown', 'pdf', 'sheet', 'video', 'audio']);
const PRODUCED = new Set(['file_edit', 'agent_declared']);

/** Whether an artifact is handed over with the task, so that the owner's list stays short. */
export const shouldPromote = (kind: string, refType?: string | null) =>
  ALWAYS_PROMOTE.has(kind) || (PROMOTE_WHEN_PRODUCED.has(kind) && PRODUCED.has(refType ?? ''));
