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

const PATIENCE_MS = 30_000;
/** Until the cloud answers again: a run with a hundred records would else wait an hour for a network that stands still. */
const NO_PATIENCE_MS = 1_000;
let patienceMs = PATIENCE_MS;

/** The same sink, whose operations neither fail a run nor hold it up for ever. */
export function steadySink(sink: RunSink): RunSink {
  const { onRunStart, onRunEnd, lastMessageId } = sink;
  return {
    createMessage: (message) => patiently(() => sink.createMessage(message)),
    createStep: (step) => patiently(() => sink.createStep(step)),
    patchStep: (stepId, patch) => patiently(() => sink.patchStep(stepId, patch)),
    createArtifact: (artifact) => patiently(() => sink.createArtifact(artifact)),
    setSession: (agentId, sessionId) => patiently(() => sink.setSession(agentId, sessionId)),
    onRunStart: () => patiently(async () => onRunStart?.call(sink)),
    onRunEnd: (outcome, errorMessage) => patiently(async () => onRunEnd?.call(sink, outcome, errorMessage)),
    lastMessageId: () => lastMessageId?.call(sink),
  };
}

/** The result, or nothing when it failed or isn't there in time. What is late still goes on. */
export function patiently<T>(work: () => Promise<T>, limitMs = PATIENCE_MS): Promise<T | undefined> {
  return new Promise((done) => {
    const timer = setTimeout(
      () => {
        patienceMs = NO_PATIENCE_MS;
        done(undefined);
      },
      Math.min(limitMs, patienceMs),
    );
    const finish = (value?: T) => {
      clearTimeout(timer);
      patienceMs = PATIENCE_MS;
      done(value);
    };
    Promise.resolve()
      .then(work)
      .then(finish, () => finish());
  });
}
