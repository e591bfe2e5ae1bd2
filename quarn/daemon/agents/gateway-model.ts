import {
  either,
  flagOrNull,
  id,
  listOf,
  oneOf,
  optional,
  optionalText,
  type Read,
  record,
  shaped,
  textOr,
} from '@/common/records/schema';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { ttlCache } from '@/system/ttl-cache';

/**
 * The managed models on offer. The cloud curates the list; here it is kept for a few minutes, with a list
 * that ships with the app until the cloud has answered for the first time.
 */
const GatewayModel = record({
  /** As the agent program takes it: gateway, provider and model, joined by slashes. */
  value: id(),
  label: textOr(''),
  tier: optional(oneOf('standard', 'smart')),
  /** The gateway. */
  provider: textOr(''),
  isFree: optional(flagOrNull()),
  priceNote: optionalText(),
});
export type GatewayModel = Read<typeof GatewayModel>;

/** The list came in two shapes over time. An empty one is an answer, too. */
const Offer = either(
  listOf(GatewayModel),
  shaped(record({ models: listOf(GatewayModel) }), ({ models }) => models),
);

const REFRESH_INTERVAL_MS = 5 * 60_000;
/** Rows of other gateways stay in the list unseen. */
const ALLOWED_GATEWAY_PROVIDERS: ReadonlySet<unknown> = new Set(['openrouter']);

const row = (value: string, label: string, tier: GatewayModel['tier']): GatewayModel => ({
  value,
  label,
  tier,
  provider: value.slice(0, value.indexOf('/')),
});

const FALLBACK_MODELS: readonly GatewayModel[] = [
  row('vercel/deepseek/deepseek-v3.2', 'DeepSeek V3.2', 'standard'),
  row('vercel/deepseek/deepseek-v4-flash', 'DeepSeek V4 Flash', 'standard'),
  row('vercel/moonshotai/kimi-k2.7-code', 'Kimi K2.7 Code', 'smart'),
  row('vercel/zai/glm-4.6', 'GLM-4.6', 'smart'),
  row('vercel/anthropic/claude-opus-5', 'Claude Opus 5', 'smart'),
  row('openrouter/deepseek/deepseek-v4-flash-0731', 'DeepSeek V4 Flash 0731', 'standard'),
  row('openrouter/deepseek/deepseek-v4-pro', 'DeepSeek V4 Pro', 'smart'),
  row('openrouter/z-ai/glm-5.2:free', 'GLM-5.2 (Free)', 'standard'),
];

/** Asks the cloud now. */
async function refreshGatewayModels(upstream: UpstreamLike): Promise<readonly GatewayModel[]> {
  const { data: models } = await upstream.call({ path: '/agent-gateway/models', reads: Offer });
  if (!models) throw new Error('The cloud named no models.');
  return models;
}

const kept = ttlCache(REFRESH_INTERVAL_MS, refreshGatewayModels);

/** Never fails: while the cloud doesn't answer, what it said last counts. */
const ensureGatewayModelsFresh = (upstream: UpstreamLike): Promise<readonly GatewayModel[]> =>
  kept.get(upstream).catch(() => kept.peek(upstream) ?? FALLBACK_MODELS);

export async function gatewayModels(upstream: UpstreamLike): Promise<GatewayModel[]> {
  const models = await ensureGatewayModelsFresh(upstream);
  return models.filter(({ provider }) => ALLOWED_GATEWAY_PROVIDERS.has(provider));
}

const tierForGatewayModel = (offered: readonly GatewayModel[], value: string): GatewayModel['tier'] =>
  offered.find((model) => model.value === value)?.tier;

/** Whether a turn may run on it. */
export const isGatewayModel = (offered: readonly GatewayModel[], value: string): boolean =>
  Boolean(tierForGatewayModel(offered, value));

/** For a turn that names no model; nothing when there is none to run. */
export const defaultGatewayModel = (offered: readonly GatewayModel[]): string | undefined =>
  (offered.find(({ tier }) => tier === 'standard') ?? offered[0])?.value;
