import { randomUUID } from 'node:crypto';
import type { ServerResponse } from 'node:http';
import type { ApprovalResolution, PendingApproval } from '@/common/channels/quarn';
import type { GatedActionId } from '@/common/daemon/gated-actions.pure';
import { given } from '@/common/daemon/json.pure';
import { isRecent } from '@/common/time-limit';
import { pageChannels } from '@/system/page-channels';
import { type Autonomy, actionMeta, isGated, sanitizePreview } from './approval-rules.pure';
import { sendAwaitingApproval, untilGone } from './respond';

const DEFAULT_TIMEOUT_MS = 90_000;
/** How long a press counts at most; it ends earlier, with the call it was made for. */
const PRESS_LIFETIME_MS = 5 * 60_000;

export type Decision = ApprovalResolution['decision'];

/** What the owner is told before something is done. A route can name only an action that is described. */
export interface ApprovalInput<Action extends string = GatedActionId>
  extends Partial<Pick<PendingApproval, 'projectId' | 'risk' | 'reversible' | 'destinationLabel'>> {
  action: Action;
  /** One sentence: what happens, to what. Lines below it show what exactly runs, as it is written. */
  summary: string;
  /** The real values. They never leave the daemon. */
  details?: Record<string, unknown>;
  /** What pages may see in place of `details`; both are sanitised. */
  preview?: Record<string, unknown>;
}

/** What to ask of a kind of request, wherever it is about. */
export type GateQuestion = Pick<ApprovalInput, 'action' | 'summary' | 'details'>;

type ApprovalRequest = PendingApproval & Pick<ApprovalInput, 'details'>;

/** Raises and hides the window that asks. */
export interface ApprovalPresenter {
  show(): unknown;
  hide(): unknown;
}

/**
 * Lets a gated action through or asks the owner, and waits. When it gives false the request has been
 * answered, and the route does nothing. A question whose caller has gone is taken back: nobody would act on the answer.
 */
export async function passGate(
  {
    response,
    run,
    internal,
    daemon: { approvals },
  }: {
    response: ServerResponse;
    run?: { autonomy?: Autonomy };
    internal: boolean;
    daemon: { approvals: Approvals };
  },
  input: ApprovalInput & {
    /** The words of the refusal. */
    waiting?: string;
    /** Names what it is about, where the sentence doesn't. Only called when the owner is asked. */
    where?: () => Promise<string | undefined>;
  },
): Promise<boolean> {
  const { waiting, where, ...request } = input;
  if (!isGated(request.action, run?.autonomy)) return true;
  // Only the app's own call can stand on a press of its button, never one that came through the socket.
  if (internal && approvals.consumePreApproval(request.action, request.projectId)) return true;
  const gone = untilGone(response);
  const destinationLabel = where ? await where() : request.destinationLabel;
  const decision = await approvals.requestApproval(
    { ...request, destinationLabel },
    DEFAULT_TIMEOUT_MS,
    gone,
  );
  if (decision === 'allow') return true;
  sendAwaitingApproval(response, waiting);
  return false;
}

interface Pending {
  request: ApprovalRequest;
  settle(decision: Decision): void;
  timer: NodeJS.Timeout;
}

interface Press {
  action: string;
  projectId?: string;
  at: number;
}

/** What waits for the owner, and what they have already said yes to with a button of the app. */
export class Approvals {
  private readonly pending = new Map<string, Pending>();
  /** Those that no route has used yet. Nothing outside the process can add one. */
  private readonly presses = new Set<Press>();

  constructor(private readonly presenter?: ApprovalPresenter) {}

  /** Asks the owner. Nobody answering is a refusal, and so is a caller that is `gone` before the answer. */
  requestApproval(
    input: ApprovalInput<GatedActionId | `tool.${string}`>,
    timeoutMs = DEFAULT_TIMEOUT_MS,
    gone?: AbortSignal,
  ): Promise<Decision> {
    if (gone?.aborted) return Promise.resolve('deny');
    const createdAt = Date.now();
    const request: ApprovalRequest = {
      ...actionMeta(input.action),
      ...(given(input) as ApprovalInput),
      id: randomUUID(),
      createdAt,
      expiresAt: createdAt + timeoutMs,
      preview: sanitizePreview(input.preview ?? input.details),
    };
    return new Promise((settle) => {
      const timer = setTimeout(() => this.finish(request.id, 'deny', 'timeout'), timeoutMs);
      timer.unref();
      this.pending.set(request.id, { request, settle, timer });
      gone?.addEventListener('abort', () => this.finish(request.id, 'deny'), { once: true });
      // The window draws what the push brings, so it is raised after it.
      pageChannels().broadcast('quarn:approval:request', toRendererRequest(request));
      this.present();
    });
  }

  /** The owner's answer. False when nothing of that id waits any more. */
  resolveApproval(id: string, allow: boolean): boolean {
    return this.finish(id, allow ? 'allow' : 'deny');
  }

  /** Takes back whatever waits: nobody is there any more whom it was put to. */
  denyAll(): void {
    for (const id of [...this.pending.keys()]) this.finish(id, 'deny');
  }

  /** What waits for an answer, oldest first. */
  listPendingApprovals(): PendingApproval[] {
    return [...this.pending.values()].map(({ request }) => toRendererRequest(request));
  }

  /**
   * Records that the user pressed the button for this action. The press belongs to one call: drop it with the
   * returned function as soon as that call is over, so that nobody else's passes on it.
   */
  preApprove(action: string, projectId?: string, now = Date.now()): () => void {
    const press = { action, projectId, at: now };
    this.presses.add(press);
    return () => this.presses.delete(press);
  }

  /** Uses up a press for exactly this action and project. */
  consumePreApproval(action: string, projectId?: string, now = Date.now()): boolean {
    for (const press of this.presses) {
      if (press.action !== action || press.projectId !== projectId) continue;
      this.presses.delete(press);
      if (isRecent(press.at, PRESS_LIFETIME_MS, now)) return true;
    }
    return false;
  }

  private finish(id: string, decision: Decision, reason?: 'timeout'): boolean {
    const entry = this.pending.get(id);
    if (!entry) return false;
    this.pending.delete(id);
    clearTimeout(entry.timer);
    pageChannels().broadcast('quarn:approval:resolved', { id, decision, ...(reason && { reason }) });
    this.present();
    entry.settle(decision);
    return true;
  }

  /** A window that can't be shown takes nothing from the approval: pages show it too. */
  private present(): void {
    const { presenter, pending } = this;
    void (async () => (pending.size > 0 ? presenter?.show() : presenter?.hide()))().catch(() => {});
  }
}

function toRendererRequest({ details: _kept, ...request }: ApprovalRequest): PendingApproval {
  return request;
}
