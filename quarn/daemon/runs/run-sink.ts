import type { RunArtifact, RunMessage, RunOutcome, RunStep, RunStepPatch } from '@/common/steps/run-records';

/**
 * Where the records of one run go. A turn never writes to the backend itself: it tells its sink, and the sink
 * knows whether that is a conversation, a computer task or a project channel. No operation fails a run.
 */
export interface RunSink {
  createMessage(message: RunMessage): Promise<void>;
  /** The new step's id, or nothing when it wasn't recorded. */
  createStep(step: RunStep): Promise<string | null | undefined>;
  patchStep(stepId: string, patch: RunStepPatch): Promise<void>;
  createArtifact(artifact: RunArtifact): Promise<void>;
  /** Keeps the agent's own session, to be resumed by the next turn. */
  setSession(agentId: string, sessionId: string): Promise<void>;
  /** It has to wait for others. */
  onRunWait?(): Promise<void>;
  onRunStart?(): Promise<void>;
  /** `errorMessage` is the product's own wording of a failure, never an agent's output. */
  onRunEnd?(outcome: RunOutcome, errorMessage?: string): Promise<void>;
  /** The last message this sink wrote. */
  lastMessageId?(): string | undefined;
}

/** What becomes of a step nobody closed: it didn't succeed as far as anybody knows, nor did it fail. */
export const settledStatus = (outcome: RunOutcome) => (outcome === 'completed' ? 'cancelled' : outcome);

const OPEN = new Set(['pending', 'in_progress']);
export const isOpenStatus = (status: string | undefined) => OPEN.has(status ?? '');
