import type { Change } from '@/common/daemon/kinds';
import { Reconciliation } from '@/common/records/job-run';
import type { RunStepStatus } from '@/common/steps/run-records';
import { type Handed, idOf, laneOfTask, type Write, writeToCloud } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';

/** The conversation of its task shows what is done for a step. */
const TALK: readonly Change[] = [{ kind: 'talk' }];
/** Its task lists the attempts at each step. */
const ATTEMPTS: readonly Change[] = [{ kind: 'tasks' }];

/**
 * Records one attempt at a step of a plan: what it did, what it made, how it ended. Each attempt is a run of its own in
 * the backend. What it refuses goes where `instead` says, to the conversation.
 */
export class SubtaskTrace {
  constructor(
    private readonly outbox: Outbox,
    /** What is said during the attempt takes it, too: pages lay words and steps out by when they arrived. */
    readonly lane: string,
    private readonly run: Pick<Handed, 'id'>,
  ) {}

  get runId(): string {
    return this.run.id() ?? '';
  }

  /** The id of the step, wherever it went. */
  step(step: TraceStep, instead?: Write): Promise<string | null> {
    return idOf(this.write('POST', '/steps', step, TALK, instead));
  }

  /** Closes a recorded step. */
  async settle(
    stepId: string,
    patch: { status: RunStepStatus; output?: Record<string, unknown>; error?: string | null },
    instead?: Write,
  ): Promise<void> {
    await this.write('PATCH', `/steps/${encodeURIComponent(stepId)}`, patch, TALK, instead).answer;
  }

  async artifact({ promote, ...artifact }: TraceArtifact, instead?: Write): Promise<void> {
    const body = { ...artifact, promote: promote !== undefined, promoteNote: promote?.note };
    await this.write('POST', '/artifacts', body, [{ kind: 'results' }, ...TALK], instead).answer;
  }

  async finish(status: 'passed' | 'failed', resultSummary: string | null = null): Promise<void> {
    await this.write('PATCH', '', { status, resultSummary }, ATTEMPTS).answer;
  }

  private write(
    method: Write['method'],
    place: string,
    body: unknown,
    changes: Write['changes'],
    instead?: Write,
  ): Handed {
    const path = `/project-subtasks/runs/${encodeURIComponent(this.runId)}${place}`;
    return writeToCloud(this.outbox, this.lane, { path, method, body, changes, instead });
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

interface Attempt {
  subtaskId?: string;
  agentType?: string;
  agentModel?: string;
  agentEffort?: string;
  conversationId?: string;
}

/** Opens an attempt. A run without a step has none, and neither has one the backend refused. */
export async function startTrace(
  outbox: Outbox,
  { subtaskId, ...body }: Attempt,
): Promise<SubtaskTrace | null> {
  if (!subtaskId) return null;
  const path = `/project-subtasks/${encodeURIComponent(subtaskId)}/runs`;
  const run = writeToCloud(outbox, laneOfTask(subtaskId), {
    path,
    method: 'POST',
    body,
    changes: ATTEMPTS,
  });
  return (await idOf(run)) ? new SubtaskTrace(outbox, `attempt at ${subtaskId}`, run) : null;
}

/** Closes the attempts a previous process left open; otherwise their steps could never be sent back. */
export async function reconcileOpenRuns(upstream: UpstreamLike): Promise<number> {
  const path = '/project-subtasks/runs/reconcile';
  const answer = await upstream.call({ path, method: 'POST', reads: Reconciliation, changes: ATTEMPTS });
  if (!answer.ok) throw new Error(answer.errorMessage);
  return answer.data.reconciled;
}

/** Deliverables by definition, whatever made them. */
const ALWAYS_PROMOTE = new Set(['report', 'walkthrough', 'document', 'checks', 'before_after']);
const PROMOTE_WHEN_PRODUCED = new Set(['html', 'image', 'markdown', 'pdf', 'sheet', 'video', 'audio']);
const PRODUCED = new Set(['file_edit', 'agent_declared']);

/** Whether an artifact is handed over with the task, so that the owner's list stays short. */
export const shouldPromote = (kind: string, refType?: string | null) =>
  ALWAYS_PROMOTE.has(kind) || (PROMOTE_WHEN_PRODUCED.has(kind) && PRODUCED.has(refType ?? ''));
