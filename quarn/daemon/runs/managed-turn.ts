/*
 * Runs the money side of a turn on managed models. startManaged picks a model, borrows a key for
 * the attempt and opens the account on the turn, or returns a refusal for the owner. While the
 * agent works, each round goes to spend, which adds it up and asks the cloud whether the credit
 * covers more; at the end, settle charges the sum. The account outlives a single attempt, so
 * retries add to the same one.
 */
import { randomUUID } from 'node:crypto';
import type { ParsedUsage } from '@/quarn/daemon/agents/adapter-types';
import {
  buildGatewayConfigContent,
  checkpointGatewayTurn,
  describeGatewayDenial,
  fetchGatewayCredential,
  flushPendingSettlements,
  type GatewayCharge,
  type GatewayCredential,
  noteGatewaySpend,
  settleGatewayTurn,
} from '@/quarn/daemon/agents/gateway-credential';
import { defaultGatewayModel, gatewayModels, isGatewayModel } from '@/quarn/daemon/agents/gateway-model';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { whenAborted } from '@/system/when-aborted';
import { endAgent, isHalted } from './active-runs';
import { chargedTask, type LiveTurn, type ManagedAccount, tellEnd } from './live-turn';
import { errorCardBlock, type FinishReason } from './run-errors.pure';
import { addUsage } from './spend-ledger';

const NO_CREDIT_LEFT =
  "Your organisation's credits can't cover another step of this turn. Nothing it had already done was undone. Add credits from Settings → Credits & Usage → Add Credits, then retry.";

export type ManagedStart = { ok: true; model: string; config: string } | { ok: false; refusal: string };

/** Borrows the key for one attempt on a managed model, and opens the turn's account. */
export async function startManaged(turn: LiveTurn, wanted: string | undefined): Promise<ManagedStart> {
  const { signal } = turn.control.abort;
  const { upstream } = turn.daemon;
  // The list is fetched without the signal, so the race is what lets a stop end the wait.
  const offered = (await Promise.race([gatewayModels(upstream), whenAborted(signal)])) ?? [];
  const model = wanted || defaultGatewayModel(offered);
  if (!model) {
    const refusal =
      'Brimlet has no managed model to offer right now. Pick another agent, or try again later.';
    return { ok: false, refusal };
  }
  if (!isGatewayModel(offered, model)) {
    const refusal = `"${model}" isn't one of Brimlet's managed models. Pick another model for this turn.`;
    return { ok: false, refusal };
  }
  const credential = await fetchGatewayCredential(upstream, model, signal);
  if (!credential.ok) return { ok: false, refusal: describeGatewayDenial(credential) };
  // Not waited for, so the agent's start doesn't hang on it.
  void flushPendingSettlements(upstream);
  // A further attempt gets a key of its own but keeps the account, and with it the turn id and all
  // that was spent before.
  turn.managed ??= new ManagedTurn(upstream, model, chargedTask(turn.opts), credential.owner);
  return { ok: true, model, config: buildGatewayConfigContent(credential, model) };
}

class ManagedTurn implements ManagedAccount {
  private readonly turnId = randomUUID();
  private readonly usage: ParsedUsage = {};
  private modelCalls = 0;
  private latencyMs = 0;
  private ttftMs?: number;
  /**
   * The total that the cloud last gave a verdict on. A round that adds no cost is not asked about
   * again.
   */
  private checked = 0;
  /**
   * Keeps it to one question at a time. Rounds that arrive meanwhile are still added, and the next
   * round that asks covers them.
   */
  private checking = false;

  constructor(
    private readonly upstream: UpstreamLike,
    private readonly model: string,
    private readonly taskId: string | undefined,
    private readonly owner: GatewayCredential['owner'],
  ) {}

  async spend(turn: LiveTurn, usage: ParsedUsage): Promise<void> {
    this.modelCalls++;
    addUsage(this.usage, usage);
    // Noted before the check and at each round, with the sum so far: after 0.25 and 0.5 the note
    // says 0.75. No real finish reason is known yet.
    void noteGatewaySpend(this.charge('cancelled'));
    const total = this.usage.costUsd ?? 0;
    if (this.checking || isHalted(turn.control) || total <= this.checked) return;
    this.checking = true;
    const verdict = await checkpointGatewayTurn(this.upstream, this.model, total);
    this.checking = false;
    // The total that was asked about, not the present one, which may have grown during the wait.
    // At 0.25 asked and 0.75 spent, the next round still asks.
    this.checked = total;
    // The turn may have been stopped during the wait; then it needs neither a second end nor a
    // message about credit.
    if (verdict.continue || isHalted(turn.control)) return;
    // Set before the agent is ended, so whatever reacts to that end can already see the reason.
    turn.control.creditStopped = true;
    void endAgent(turn.control);
    const message = verdict.message || NO_CREDIT_LEFT;
    await tellEnd(turn, `Stopped this turn.${errorCardBlock('Out of credits', message)}`);
  }

  took(latencyMs: number, ttftMs?: number): void {
    this.latencyMs += latencyMs;
    // Only the first measurement counts, while latencies add up: attempts of 1000 and 3000 with
    // first words after 200 and 500 give 4000 and 200.
    this.ttftMs ??= ttftMs;
  }

  settle(finishReason: FinishReason): Promise<void> {
    return settleGatewayTurn(this.upstream, this.charge(finishReason));
  }

  private charge(finishReason: FinishReason): GatewayCharge {
    // Without any reported cost the charge is 0, whereas token counts nobody reported stay
    // undefined.
    const { costUsd = 0, inputTokens, outputTokens, cachedInputTokens, reasoningTokens } = this.usage;
    const { model, taskId, turnId, owner, modelCalls, latencyMs, ttftMs } = this;
    const tokens = { inputTokens, outputTokens, cachedInputTokens, reasoningTokens };
    const what = { model, costUsd, taskId, turnId, owner };
    return { ...what, ...tokens, modelCalls, latencyMs, ttftMs, finishReason };
  }
}
