import { isRecord } from '@/common/daemon/json.pure';
import { getUpstream } from '@/quarn/daemon/cloud/upstream';

/**
 * The managed models on offer. The cloud curates the list; here it is kept for a few minutes, with a list
 * that ships with the app until the cloud has answered for the first time.
 */
export interface GatewayModel {
  /** As the agent program takes it: gateway, provider and model, joined by slashes. */
  value: string;
  label: string;
  tier?: 'standard' | 'smart';
  /** The gateway. */
  provider: string;
  isFree?: boolean;
  priceNote?: string;
}

/** Every managed model runs on this tool, which can address any provider's. */
export const GATEWAY_MODEL_AGENT = 'opencode';

const REFRESH_INTERVAL_MS = 5 * 60_000;
/** Rows of other gateways stay in the list unseen. */
const ALLOWED_GATEWAY_PROVIDERS: ReadonlySet<unknown> = new Set(['openrouter']);

const row = (value: string, label: string, tier: GatewayModel['tier']): GatewayModel => ({
  value,
  label,
  tier,
  provider: value.slice(0, value.indexOf('/')),
});

export const FALLBACK_MODELS: readonly GatewayModel[] = [
  row('vercel/deepseek/deepseek-v3.2', 'DeepSeek V3.2', 'standard'),
  row('vercel/deepseek/deepseek-v4-flash', 'DeepSeek V4 Flash', 'standard'),
  row('vercel/moonshotai/kimi-k2.7-code', 'Kimi K2.7 Code', 'smart'),
  row('vercel/zai/glm-4.6', 'GLM-4.6', 'smart'),
  row('vercel/anthropic/claude-opus-5', 'Claude Opus 5', 'smart'),
  row('openrouter/deepseek/deepseek-v4-flash-0731', 'DeepSeek V4 Flash 0731', 'standard'),
  row('openrouter/deepseek/deepseek-v4-pro', 'DeepSeek V4 Pro', 'smart'),
  row('openrouter/z-ai/glm-5.2:free', 'GLM-5.2 (Free)', 'standard'),
];

let models: readonly GatewayModel[] = FALLBACK_MODELS;
let fetchedAt = 0;
let refreshing: Promise<void> | undefined;

/** What is known now; never waits. */
export const gatewayModels = (): GatewayModel[] =>
  models.filter((model) => ALLOWED_GATEWAY_PROVIDERS.has(model?.provider));

/** Await it before a decision about a model. */
export async function ensureGatewayModelsFresh(): Promise<void> {
  if (fetchedAt === 0 || Date.now() - fetchedAt >= REFRESH_INTERVAL_MS) await refreshGatewayModels();
}

/** Asks the cloud now. What doesn't answer with a list changes nothing; an empty list is an answer. */
export function refreshGatewayModels(): Promise<void> {
  refreshing ??= refresh().finally(() => {
    refreshing = undefined;
  });
  return refreshing;
}

async function refresh(): Promise<void> {
  try {
    const result = await getUpstream().call({ path: '/agent-gateway/models', method: 'GET' });
    const list = result.ok && isRecord(result.data) ? result.data.models : result.data;
    if (!result.ok || !Array.isArray(list)) return;
    models = list;
    fetchedAt = Date.now();
  } catch {
    // Not signed in yet.
  }
}

export const tierForGatewayModel = (value: string | null | undefined): GatewayModel['tier'] | null =>
  (value && gatewayModels().find((model) => model.value === value)?.tier) || null;

export const isGatewayModel = (value: string | null | undefined): boolean =>
  tierForGatewayModel(value) !== null;

/** For a turn that names no model; null when there is nothing to run. */
export function defaultGatewayModel(): string | null {
  const offered = gatewayModels();
  return (offered.find(({ tier }) => tier === 'standard') ?? offered[0])?.value ?? null;
}
