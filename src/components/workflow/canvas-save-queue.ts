/*
 * Edits enter through `queue`, which restarts a timer; the timer, or a caller in a hurry, runs
 * `flush`, and that hands the waiting list to `sendPending`. `flight` keeps batches one after
 * another, which matters because each is sent with the version the previous reply returned. A
 * failure puts its batch back and sets the timer again with a growing delay. The callbacks report
 * progress and the ids that replace temporary ones.
 */
import type { CanvasSave } from '@/common/records/workflow';
import { updateWorkflowCanvas } from '@/src/actions/workflow-service';
import { personHere } from '@/src/quarn-client/remembered-person';
import { unsavedHolder } from '@/src/quarn-client/unsaved';

export type CanvasOperation =
  | { type: 'UPDATE_NODE'; node_id: string; position_x: number; position_y: number }
  | {
      type: 'CREATE_NODE';
      temp_id: string;
      name: string;
      node_type: string;
      position_x: number;
      position_y: number;
    }
  | { type: 'DELETE_NODE'; node_id: string }
  | {
      type: 'CREATE_CONNECTION';
      temp_id: string;
      source_node_id: string;
      target_node_id: string;
      source_output: string;
      target_input: string;
    }
  | { type: 'DELETE_CONNECTION'; connection_id: string };

type Send = (request: {
  workflowId: string;
  payload: { client_version: string; operations: CanvasOperation[] };
}) => Promise<CanvasSave>;

const QUIET_MS = 2_000;
const FIRST_RETRY_MS = 5_000;
const LAST_RETRY_MS = 60_000;

/**
 * Saves the shape of a workflow while it is drawn: edits are collected and leave as one batch once the person pauses. What
 * couldn't be saved is kept, ahead of newer edits, and sent again.
 */
export class CanvasSaveQueue {
  onSaveStart?: () => void;
  onSaveComplete?: (reply: CanvasSave) => void;
  onSaveError?: (error: unknown) => void;
  onIdReconciled?: (tempId: string, id: string, kind: 'node' | 'connection') => void;

  /** Whose edits they are. */
  readonly person = personHere();
  /** Why what waits wasn't saved. */
  failure: unknown = null;

  /**
   * In the order in which they are to be applied.
   */
  private pendingOps: CanvasOperation[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Set while a batch is under way; it resolves to null if the send fails, so waiting callers go
   * on.
   */
  private flight: Promise<CanvasSave | null> | undefined;
  private retryMs = FIRST_RETRY_MS;
  private destroyed = false;
  /**
   * Told true or false as edits come and go, and given a way to save them.
   */
  private readonly tellUnsaved = unsavedHolder('workflow', () => this.flush());

  constructor(
    readonly workflowId: string,
    private clientVersion = new Date().toISOString(),
    private readonly send: Send = updateWorkflowCanvas,
  ) {}

  get hasPendingOps(): boolean {
    return this.pendingOps.length > 0;
  }

  /** Nothing waits, and nothing is on its way. */
  get isSettled(): boolean {
    return !this.hasPendingOps && !this.flight;
  }

  setClientVersion(version: string): void {
    this.clientVersion = version;
  }

  queue(operation: CanvasOperation): void {
    const moved =
      operation.type === 'UPDATE_NODE'
        ? this.pendingOps.findIndex(
            (known) => known.type === 'UPDATE_NODE' && known.node_id === operation.node_id,
          )
        : -1;
    // A newer move overwrites the waiting one where it stands, so its order relative to creations
    // and deletions is kept. Moves to x 1 and then 3 leave as one with 3.
    if (moved >= 0) this.pendingOps[moved] = operation;
    else this.pendingOps.push(operation);
    this.tellUnsaved(true);
    this.scheduleFlush();
  }

  scheduleFlush(afterMs = QUIET_MS): void {
    // One timer serves both the pause and the retry: a new edit during a retry delay replaces it
    // with the two-second pause.
    clearTimeout(this.timer);
    if (!this.destroyed) this.timer = setTimeout(() => void this.flush(), afterMs);
  }

  /** Sends what waits, also what was added while a batch was under way. Null when nothing was sent or saved. */
  async flush(): Promise<CanvasSave | null> {
    clearTimeout(this.timer);
    if (this.flight) await this.flight;
    // Whoever waited first has sent it.
    if (this.flight) return this.flight;
    // Checked after the wait, since the queue may have been emptied or destroyed meanwhile.
    if (!this.hasPendingOps || this.destroyed) return null;
    // There is no await between the check of `flight` and this line, so two callers can't both
    // start a batch.
    this.flight = this.sendPending();
    const reply = await this.flight;
    return reply;
  }

  destroy(): void {
    // Waiting edits are dropped. A batch already under way isn't called back, but the flag keeps
    // it from being queued or retried if it fails.
    this.destroyed = true;
    clearTimeout(this.timer);
    this.pendingOps = [];
    this.tellUnsaved(false);
  }

  private async sendPending(): Promise<CanvasSave | null> {
    const operations = this.pendingOps;
    // A fresh array, so edits made during the send collect separately and can't change the batch
    // on its way.
    this.pendingOps = [];
    this.onSaveStart?.();
    try {
      const payload = { client_version: this.clientVersion, operations };
      const reply = await this.send({ workflowId: this.workflowId, payload });
      // A reply without a version leaves the known one in use.
      this.clientVersion = reply.version ?? this.clientVersion;
      this.retryMs = FIRST_RETRY_MS;
      this.failure = null;
      // Real ids are passed on before `onSaveComplete`, so its listener can rely on them.
      for (const [tempId, id] of Object.entries(reply.created_nodes ?? {}))
        this.onIdReconciled?.(tempId, id, 'node');
      for (const [tempId, id] of Object.entries(reply.created_connections ?? {}))
        this.onIdReconciled?.(tempId, id, 'connection');
      this.onSaveComplete?.(reply);
      return reply;
    } catch (error) {
      // The failed batch goes in front, because newer edits may build on it, such as a connection
      // to a node it creates.
      if (!this.destroyed) this.pendingOps = [...operations, ...this.pendingOps];
      this.failure = error;
      this.onSaveError?.(error);
      this.scheduleFlush(this.retryMs);
      // Doubled after scheduling, so the waits run 5, 10, 20, 40 and then 60 seconds until a send
      // succeeds.
      this.retryMs = Math.min(this.retryMs * 2, LAST_RETRY_MS);
      return null;
    } finally {
      // Cleared on success and failure alike; otherwise later flushes would keep getting this
      // finished batch.
      this.flight = undefined;
      // Stays true if the batch came back or edits were added during the send.
      this.tellUnsaved(this.hasPendingOps);
    }
  }
}
