/*
 * Turns plan usage readings into the short texts, percentages and tones that a meter shows. Each
 * function is pure: the two labels about time take `now` as a parameter, so a fixed clock gives a
 * fixed answer. Null means there is nothing to show, whether the value is missing, unreadable or,
 * for an observation, still fresh.
 */
import type { AgentUsage, UsageWindow } from '@/common/agents/detection';
import { plural } from '@/common/text/title-case.pure';

/** The window that limits the agent first. */
export function headlineWindow(usage: AgentUsage | null | undefined): UsageWindow | null {
  if (usage?.status !== 'ok') return null;
  // On a tie the earlier window stays. An empty list gives null even when the status is ok.
  return usage.windows.reduce<UsageWindow | null>(
    (highest, next) => (highest && highest.usedPercent >= next.usedPercent ? highest : next),
    null,
  );
}

/**
 * Rounded and then held to 0–100, so 103 used gives 0 and not -3.
 */
export function remainingPercent(window: Pick<UsageWindow, 'usedPercent'>): number {
  return Math.min(100, Math.max(0, Math.round(100 - window.usedPercent)));
}

const MINUTE = 60_000;

export function resetLabel(resetsAt: string | null | undefined, now = Date.now()): string | null {
  // A missing date is parsed as an empty string, which gives NaN and so null.
  const left = Date.parse(resetsAt ?? '') - now;
  if (Number.isNaN(left)) return null;
  if (left <= 0) return 'Resets now';
  // Rounding comes before the choice of unit: 59.6 minutes becomes 60 and reads "1 hr", never "60
  // min".
  const minutes = Math.round(left / MINUTE);
  if (minutes < 60) return `Resets in ${minutes} min`;
  if (minutes < 1440) {
    const rest = minutes % 60;
    return `Resets in ${Math.floor(minutes / 60)} hr${rest ? ` ${rest} min` : ''}`;
  }
  const date = new Date(now + left).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
  return `Resets ${date}`;
}

/** How old a reading is; nothing while it is fresh. */
export function observedLabel(observedAt: string | null | undefined, now = Date.now()): string | null {
  // A reading dated ahead of `now` has a negative age and counts as fresh.
  const age = now - Date.parse(observedAt ?? '');
  if (Number.isNaN(age) || age < 10 * MINUTE) return null;
  const minutes = Math.round(age / MINUTE);
  if (minutes < 60) return `as of ${minutes} min ago`;
  const hours = Math.round(minutes / 60);
  if (hours < 24) return `as of ${plural(hours, 'hr')} ago`;
  const days = Math.round(hours / 24);
  return `as of ${plural(days, 'day')} ago`;
}

/** A window's name in six letters at most. */
export function shortWindow({ key, label }: Pick<UsageWindow, 'key' | 'label'>): string {
  // What follows the first colon wins over the kind before it: "weekly:sonnet" gives "SONNET", not
  // "7D".
  const scope = key.includes(':') ? key.slice(key.indexOf(':') + 1).trim() : '';
  if (scope) return scope.slice(0, 6).toUpperCase();
  const name = label.toLowerCase();
  const kind = key.toLowerCase();
  if (kind.startsWith('session') || name.includes('session') || name.startsWith('5-hour')) return '5H';
  if (/^(weekly|seven)/.test(kind) || name.includes('week')) return '7D';
  if (kind.startsWith('month') || name.includes('month')) return 'MO';
  // The tests above come first; a label such as "3-hour" ends here as "3H".
  const span = /(\d+)-(hour|day)/.exec(name);
  return span ? `${span[1]}${span[2] === 'hour' ? 'H' : 'D'}` : label.slice(0, 6).toUpperCase();
}

export function usageTone(usedPercent: number): 'ok' | 'warn' | 'critical' {
  if (usedPercent >= 90) return 'critical';
  return usedPercent >= 75 ? 'warn' : 'ok';
}
