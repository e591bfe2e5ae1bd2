import type { AgentUsage, UsageCredits, UsageWindow } from '@/common/agents/detection';
import { firstText, recordOf } from '@/common/daemon/json.pure';

/** What the agents say about the used part of a plan, turned into the one record that pages show. */

export function claudeUsageFromResponse(body: unknown, planLabel?: string): AgentUsage {
  const now = new Date().toISOString();
  const usage = recordOf(body);
  const limits = list(usage.limits).flatMap((limit) => claudeWindow(recordOf(limit)));
  const windows = limits.length > 0 ? limits : claudeFlatWindows(usage);
  const credits = claudeCredits(usage.spend);
  const common = { id: 'claude', planLabel, credits, fetchedAt: now };
  return windows.length > 0
    ? { ...common, status: 'ok', windows, observedAt: now }
    : {
        ...common,
        status: 'no_data',
        windows,
        message: "Anthropic didn't report any limits for this account.",
      };
}

function claudeWindow(limit: Record<string, unknown>): UsageWindow[] {
  const percent = number(limit.percent);
  if (percent === undefined) return [];
  const kind = firstText(limit.kind);
  const model = firstText(recordOf(recordOf(limit.scope).model).display_name);
  const label = claudeLabel(kind, model);
  return [
    {
      key: model && kind ? `${kind}:${model}` : (kind ?? label),
      label,
      usedPercent: share(percent),
      resetsAt: firstText(limit.resets_at),
      severity: limit.severity === 'warning' || limit.severity === 'critical' ? limit.severity : 'normal',
      active: Boolean(limit.is_active),
    },
  ];
}

function claudeLabel(kind: string | undefined, model: string | undefined): string {
  if (kind === 'session') return 'Current session';
  if (kind === 'weekly_all') return 'Weekly · all models';
  if (kind === 'weekly_scoped') return `Weekly · ${model ?? 'scoped'}`;
  if (kind === 'monthly') return 'Monthly';
  return model ? `Limit · ${model}` : 'Usage limit';
}

/** The older form of the answer. */
function claudeFlatWindows(usage: Record<string, unknown>): UsageWindow[] {
  const fields = [
    ['five_hour', 'session', 'Current session'],
    ['seven_day', 'weekly_all', 'Weekly · all models'],
  ] as const;
  return fields.flatMap(([field, key, label]) => {
    const { utilization, resets_at } = recordOf(usage[field]);
    const percent = number(utilization);
    if (percent === undefined) return [];
    return [{ key, label, usedPercent: share(percent), resetsAt: firstText(resets_at), severity: 'normal' }];
  });
}

function claudeCredits(value: unknown): UsageCredits | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const spend = recordOf(value);
  const percent = number(spend.percent);
  return {
    enabled: Boolean(spend.enabled),
    balanceLabel: moneyLabel(spend.balance) ?? moneyLabel(spend.used),
    usedPercent: percent === undefined ? undefined : share(percent),
  };
}

function moneyLabel(value: unknown): string | undefined {
  const { amount_minor, exponent, currency } = recordOf(value);
  const minor = number(amount_minor);
  if (minor === undefined) return undefined;
  const decimals = number(exponent) ?? 2;
  const amount = (minor / 10 ** decimals).toFixed(decimals);
  return currency === 'USD' ? `$${amount}` : `${currency ?? ''} ${amount}`.trim();
}

/** The plan by the tiers in Claude Code's settings; the usage answer never names it. */
export function claudePlanLabel(settings: unknown): string | undefined {
  const account = recordOf(recordOf(settings).oauthAccount);
  const tier = (
    firstText(account.organizationRateLimitTier) ??
    firstText(account.userRateLimitTier) ??
    ''
  ).toLowerCase();
  const times = /max_(\d+)x/.exec(tier)?.[1];
  if (times) return `Max (${times}x)`;
  const type = firstText(account.organizationType)?.toLowerCase() ?? '';
  return (
    ['Max', 'Pro', 'Team', 'Enterprise'].find((plan) => tier.includes(plan.toLowerCase())) ??
    ['Max', 'Pro'].find((plan) => type.includes(plan.toLowerCase()))
  );
}

/** One allowance as Codex writes it into its session files. */
export interface CodexRateLimits {
  limit_id?: unknown;
  primary?: unknown;
  secondary?: unknown;
  credits?: unknown;
  plan_type?: unknown;
}

/** Not the allowance of a single model, which says nothing about the account. */
export function isGeneralCodexRateLimits(limits: CodexRateLimits): boolean {
  const id = firstText(limits.limit_id)?.toLowerCase();
  return id === undefined || id === 'codex';
}

export function codexUsageFromRateLimits(limits: CodexRateLimits, observedAt?: string): AgentUsage {
  const fetchedAt = new Date().toISOString();
  const windows = (['primary', 'secondary'] as const).flatMap((key): UsageWindow[] => {
    const slot = recordOf(limits[key]);
    const percent = number(slot.used_percent);
    if (percent === undefined) return [];
    const resets = number(slot.resets_at);
    return [
      {
        key,
        label: codexWindowLabel(number(slot.window_minutes)),
        usedPercent: share(percent),
        resetsAt: resets === undefined ? undefined : new Date(resets * 1000).toISOString(),
        severity: 'normal',
        active: key === 'primary',
      },
    ];
  });
  if (windows.length === 0) {
    const message = "Codex hasn't reported a usage limit for this account.";
    return { id: 'codex', status: 'no_data', windows, fetchedAt, message };
  }
  return {
    id: 'codex',
    status: 'ok',
    planLabel: codexPlanLabel(firstText(limits.plan_type)),
    windows,
    credits: codexCredits(limits.credits),
    observedAt,
    fetchedAt,
  };
}

/** The answer of Codex's own server. Nothing when it holds no allowance of the account as a whole. */
export function codexUsageFromAppServerResponse(
  result: unknown,
  observedAt = new Date().toISOString(),
): AgentUsage | undefined {
  const { rateLimitsByLimitId, rateLimits } = recordOf(result);
  const single = recordOf(rateLimits);
  const isGeneral = isGeneralCodexRateLimits({ limit_id: single.limitId });
  const bucket = recordOf(rateLimitsByLimitId).codex ?? (isGeneral ? rateLimits : undefined);
  if (typeof bucket !== 'object' || bucket === null) return undefined;
  const { limitId, primary, secondary, credits, planType } = recordOf(bucket);
  const slot = (value: unknown) => {
    const { usedPercent, windowDurationMins, resetsAt } = recordOf(value);
    return { used_percent: usedPercent, window_minutes: windowDurationMins, resets_at: resetsAt };
  };
  const { hasCredits, unlimited, balance } = recordOf(credits);
  return codexUsageFromRateLimits(
    {
      limit_id: limitId,
      primary: slot(primary),
      secondary: slot(secondary),
      credits: credits ? { has_credits: hasCredits, unlimited, balance } : undefined,
      plan_type: planType,
    },
    observedAt,
  );
}

function codexCredits(value: unknown): UsageCredits | undefined {
  if (typeof value !== 'object' || value === null) return undefined;
  const { has_credits, unlimited, balance } = recordOf(value);
  const known = balance !== undefined && balance !== null && balance !== '';
  return {
    enabled: Boolean(has_credits || unlimited),
    balanceLabel: unlimited ? 'Unlimited' : known ? `$${balance}` : undefined,
  };
}

function codexWindowLabel(minutes: number | undefined): string {
  if (minutes === undefined) return 'Usage limit';
  const hour = 60;
  const day = 24 * hour;
  const week = 7 * day;
  if (minutes <= hour) return `${minutes}-minute limit`;
  if (minutes < day) return `${Math.round(minutes / hour)}-hour limit`;
  if (minutes < week) return `${Math.round(minutes / day)}-day limit`;
  return minutes === week ? 'Weekly limit' : `${Math.round(minutes / week)}-week limit`;
}

const CODEX_PLANS: Record<string, string> = {
  free: 'Free',
  plus: 'Plus',
  pro: 'Pro',
  prolite: 'Pro',
  business: 'Business',
  self_serve_business_prolite: 'Business',
  self_serve_business_usage_based: 'Business',
  team: 'Team',
  enterprise: 'Enterprise',
  edu: 'Edu',
};

function codexPlanLabel(type: string | undefined): string | undefined {
  return type && (CODEX_PLANS[type.toLowerCase()] ?? type);
}

export function cursorUsageFromAbout(about: unknown): AgentUsage {
  return {
    id: 'cursor',
    status: 'unsupported',
    planLabel: firstText(recordOf(about).subscriptionTier),
    windows: [],
    fetchedAt: new Date().toISOString(),
    message:
      'Cursor does not expose remaining plan usage or reset windows to its CLI. Check the Cursor dashboard for the current balance.',
  };
}

const share = (percent: number) => Math.min(100, Math.max(0, percent));
const number = (value: unknown) => (Number.isFinite(value) ? (value as number) : undefined);
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
