import { setTimeout as sleep } from 'node:timers/promises';
import { flag, flagOrNull, id, optionalText, record, text } from '@/common/records/schema';
import { timeLimit } from '@/common/time-limit';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { registerSecret } from '@/quarn/daemon/server/redact.pure';
import {
  drainPendingSettlements,
  enqueuePendingSettlement,
  type PendingSettlement,
  removePendingSettlement,
  type SettlementOwner,
} from './pending-settlements';

/**
 * The managed models run on a provider key that the cloud lends for one turn, and the organization pays
 * the real cost from its credit. The key lives in memory and in the environment of the one agent child
 * that uses it: it is never written down and never logged.
 */
export interface GatewayCredential {
  ok: true;
  apiKey: string;
  /** The provider under which the agent program keeps the key. */
  provider: string;
  tier: string;
  unlimited: boolean;
  /** Who the turn is charged to; hand it on with the charge. */
  owner?: SettlementOwner;
}

export interface GatewayDenial {
  ok: false;
  /** `not_connected` when nobody usable answered, else the cloud's own word. */
  code: string;
  message?: string;
}

export interface CheckpointVerdict {
  continue: boolean;
  message?: string;
}

/** Where the agent program publishes the schema of its configuration. */
export const OPENCODE_CONFIG_SCHEMA = 'https://opencode.ai/config.json';

/** The turn's agent waits for its key, and while one check of the credit has no answer there is no other. */
const ANSWER_LIMIT_MS = 30_000;
const SETTLE_RETRY_DELAYS_MS = [0, 2_000, 8_000];

/** The key, or why there is none. */
const Lent = record({
  ok: flag(),
  apiKey: text(),
  provider: text(),
  tier: text(),
  unlimited: flag(),
  code: text(),
  message: optionalText(),
});
const Verdict = record({ continue: flagOrNull(), message: optionalText() });
const Whoami = record({ user: record({ id: id() }), organization: record({ id: id() }) });

/** Asks for one turn's key, until `stop`. A refusal is read only from inside a successful answer. */
export async function fetchGatewayCredential(
  upstream: UpstreamLike,
  model: string,
  stop?: AbortSignal,
): Promise<GatewayCredential | GatewayDenial> {
  const signal = timeLimit(ANSWER_LIMIT_MS, stop);
  const [result, owner] = await Promise.all([
    upstream.call({ path: '/agent-gateway/credential', body: { model }, changes: [], signal, reads: Lent }),
    signedIn(upstream, signal),
  ]);
  if (!result.ok) return { ok: false, code: 'not_connected' };
  const { ok, apiKey, provider, tier, unlimited, code, message } = result.data;
  if (ok && apiKey && provider && tier) {
    registerSecret(apiKey);
    return { ok, apiKey, provider, tier, unlimited, ...(owner && { owner }) };
  }
  return { ok: false, code: code ?? 'not_configured', message };
}

/** Whether the credit still covers the turn. Only a clear no stops it. */
export async function checkpointGatewayTurn(
  upstream: UpstreamLike,
  model: string,
  costUsd: number,
): Promise<CheckpointVerdict> {
  const { data } = await upstream.call({
    path: '/agent-gateway/checkpoint',
    body: { model, costUsd },
    changes: [],
    signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
    reads: Verdict,
  });
  return data?.continue === false ? { continue: false, message: data.message } : { continue: true };
}

async function signedIn(upstream: UpstreamLike, signal?: AbortSignal): Promise<SettlementOwner | undefined> {
  const { data } = await upstream.call({ path: '/whoami', signal, reads: Whoami });
  return data && { userId: data.user.id, organizationId: data.organization.id };
}

/** What a turn has cost, and whose credit pays it. */
export type GatewayCharge = Omit<PendingSettlement, 'spendingIn' | 'at' | 'attempts'>;

/** Writes down what a turn has spent that goes on: it is charged that much if this process doesn't live to its end. */
export async function noteGatewaySpend(charge: GatewayCharge): Promise<void> {
  await enqueuePendingSettlement({ ...charge, spendingIn: process.pid }).catch(() => {});
}

/**
 * Charges a finished turn: once, with the sum of all its attempts. Resolves when the cloud has taken the
 * settlement or it waits in the queue; a failure here never becomes the turn's.
 */
export async function settleGatewayTurn(upstream: UpstreamLike, charge: GatewayCharge): Promise<void> {
  if (!(Number.isFinite(charge.costUsd) && charge.costUsd > 0)) return;
  const item = { ...charge, at: Date.now(), attempts: 0 };
  // In the queue first: whoever quits now loses nothing.
  await enqueuePendingSettlement(item).catch(() => {});
  for (const delay of SETTLE_RETRY_DELAYS_MS) {
    if (delay > 0) await sleep(delay, undefined, { ref: false });
    item.attempts++;
    if (await deliverSettle(upstream, item)) {
      await removePendingSettlement(item.turnId).catch(() => {});
      return;
    }
  }
  await enqueuePendingSettlement(item).catch(() => {});
}

/** The answer's body doesn't matter: charged, known already or refused, the cloud has dealt with it. */
async function deliverSettle(upstream: UpstreamLike, item: PendingSettlement): Promise<boolean> {
  const { owner, spendingIn, at, attempts, ...body } = item;
  if (owner) {
    const now = await signedIn(upstream);
    if (now?.userId !== owner.userId || now.organizationId !== owner.organizationId) return false;
  }
  const result = await upstream.call({
    path: '/agent-gateway/settle',
    body,
    changes: [{ kind: 'usage' }],
    signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
  });
  return result.ok;
}

/** Delivers what earlier turns still owe. Costs one look into a file when there is nothing. */
export function flushPendingSettlements(upstream: UpstreamLike): Promise<{ sent: number; kept: number }> {
  return drainPendingSettlements((item) => deliverSettle(upstream, item)).catch(() => ({ sent: 0, kept: 0 }));
}

/**
 * The agent child's inline configuration: the key, and the one provider it belongs to, whichever the owner has switched on
 * or off for other work. The program's own list often lacks the free form of a model, so that is named. A paid one never
 * is: without a price there it would seem to cost nothing.
 */
export function buildGatewayConfigContent({ provider, apiKey }: GatewayCredential, model: string): string {
  const isFree = model.endsWith(':free');
  const models = isFree ? { [model.slice(provider.length + 1)]: {} } : undefined;
  return JSON.stringify({
    $schema: OPENCODE_CONFIG_SCHEMA,
    enabled_providers: [provider],
    disabled_providers: [],
    provider: { [provider]: { options: { apiKey }, models } },
  });
}

const DENIALS: ReadonlyMap<string, string> = new Map([
  [
    'insufficient_credits',
    'Not enough credits to run this model. Add credits from Settings → Credits & Usage → Add Credits, or switch to a model you provide your own access for.',
  ],
  ['model_too_expensive', "That model costs more than Brimlet's price limit allows. Pick a cheaper model."],
  [
    'not_configured',
    "Brimlet hasn't finished setting up this model on its side — nothing to do with your account or credits. Pick another model, or try again later.",
  ],
]);

/** Why a turn was refused, for the owner. The cloud's own sentence wins. */
export function describeGatewayDenial({ code, message }: Pick<GatewayDenial, 'code' | 'message'>): string {
  return (
    message ||
    (DENIALS.get(code) ?? "Couldn't reach Brimlet to start this turn — check your connection and try again.")
  );
}
