/*
 * Turns the raw values of the usage page into what people read, and holds the choices it offers. A
 * chosen window goes through usageRange to become two ISO times. Numbers go through the format
 * functions, which share one dash for null, and keys go through keyLabel, which picks the wording
 * by dimension. A key, ending or option that the tables don't know still gets a label, made from
 * its own text. Nothing here keeps state, and the clock is read only when usageRange is called
 * without a time.
 */
import { AGENT_CLOUD_NAME } from '@/common/agents/agent-catalogue';
import { formatModelName } from '@/common/agents/model-names.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { titleCase } from '@/common/text/title-case.pure';

const DAY = 86_400_000;

/** The choices of the page, and how it writes numbers, times and names. */
export const WINDOWS = [
  { value: '24h', label: '24 hours', days: 1 },
  { value: '7d', label: '7 days', days: 7 },
  { value: '30d', label: '30 days', days: 30 },
  { value: '90d', label: '90 days', days: 90 },
];

export const DIMENSIONS = [
  { value: 'surface', label: 'Product' },
  { value: 'model', label: 'Model' },
  { value: 'finish_reason', label: 'Ending' },
];

export const METRIC_CHOICES = [
  { value: 'credits', label: 'Credits', kind: 'credits' },
  { value: 'requests', label: 'Requests', kind: 'count' },
  { value: 'input_tokens', label: 'Input tokens', kind: 'count' },
  { value: 'output_tokens', label: 'Output tokens', kind: 'count' },
];

/**
 * A value without an option is shown as itself, and undefined as nothing, unless the caller gives
 * other words for it.
 */
export const labelOf = (
  options: readonly { value: string; label: string }[],
  value: string | undefined,
  otherwise = value ?? '',
): string => options.find((option) => option.value === value)?.label ?? otherwise;

/** The window that ends now. */
export function usageRange(
  window: string,
  otherwise: number,
  now = Date.now(),
): { from: string; to: string } {
  // A window that isn't in WINDOWS takes the caller's number of days.
  const days = WINDOWS.find(({ value }) => value === window)?.days ?? otherwise;
  // Both ends come from the same moment, so '7d' spans exactly 7 × 86,400,000 ms.
  return { from: new Date(now - days * DAY).toISOString(), to: new Date(now).toISOString() };
}

/** For what nobody knows. */
const UNKNOWN = '—';

/** Credits are cents, and one turn may cost a small part of one. */
export function formatCredits(credits: number | null): string {
  if (credits === null) return UNKNOWN;
  // Three digits would turn 0.0004 into 0, as if the turn had cost nothing. A true zero goes on
  // and is written as 0.
  if (credits > 0 && credits < 0.001) return '<0.001';
  // The larger the sum, the fewer the digits: 1234.5 gets none, 12.345 at most two, and 0.1234
  // three, as 0.123.
  const digits = credits >= 1000 ? 0 : credits >= 1 ? 2 : 3;
  return credits.toLocaleString(undefined, { maximumFractionDigits: digits });
}

/**
 * The language is fixed, so 1234 reads 1.2K for everybody, while credits and times follow the
 * reader's locale.
 */
const compact = new Intl.NumberFormat('en', { notation: 'compact', maximumFractionDigits: 1 });
export const formatCount = (count: number | null): string =>
  count === null ? UNKNOWN : compact.format(count);

/**
 * Keeps one decimal, so 0.1234 reads 12.3%, where formatRate rounds it to 12%.
 */
export const formatShare = (fraction: number | null): string =>
  fraction === null ? UNKNOWN : `${(100 * fraction).toFixed(1)}%`;
export const formatRate = (fraction: number | null): string =>
  fraction === null ? UNKNOWN : `${Math.round(100 * fraction)}%`;

/** Days are those of the backend, which counts them in universal time. */
export function bucketLabel(at: string, interval: string): string {
  const date = new Date(readTime(at));
  // Text that holds no valid time is shown as it came, where formatting it would say "Invalid
  // Date".
  if (Number.isNaN(date.getTime())) return at;
  const day = { month: 'short', day: 'numeric' } as const;
  // Hours are told in the reader's own zone. Days must stay in UTC, or one that starts at midnight
  // there would carry the date before it for readers west of it.
  return interval === 'hour'
    ? date.toLocaleString(undefined, { ...day, hour: '2-digit', minute: '2-digit' })
    : date.toLocaleDateString(undefined, { ...day, timeZone: 'UTC' });
}

const PRODUCTS: Readonly<Record<string, string>> = {
  quarn: 'Brimlet Code',
  computer: 'Brimlet’s own agents',
  agent_cloud: AGENT_CLOUD_NAME,
};
/**
 * Asks for own keys only, so that a surface called 'constructor' doesn't find what objects
 * inherit.
 */
export const productLabel = (surface: string): string =>
  Object.hasOwn(PRODUCTS, surface) ? PRODUCTS[surface]! : titleCase(surface);

export interface Ending {
  label: string;
  hint: string;
  tone: string;
}

const ENDINGS: Readonly<Record<string, Ending>> = {
  stop: { label: 'Done', hint: 'The model had said all it wanted to.', tone: 'text-success' },
  length: { label: 'Cut off', hint: 'The answer reached its greatest length.', tone: 'text-warning' },
  content_filter: { label: 'Filtered', hint: 'The provider held the answer back.', tone: 'text-warning' },
  error: { label: 'Failed', hint: 'The turn ended with an error.', tone: 'text-danger' },
  cancelled: { label: 'Stopped', hint: 'Somebody stopped the turn.', tone: 'text-muted-foreground' },
};

export function endingOf(reason: string | null): Ending {
  // An empty reason counts as none, like null.
  if (!reason) return { label: UNKNOWN, hint: "We didn't record how this call ended.", tone: 'text-faint' };
  return Object.hasOwn(ENDINGS, reason)
    ? ENDINGS[reason]!
    : { label: reason, hint: reason, tone: 'text-faint' };
}

/**
 * Follows ENDINGS in its order, so an ending added there can be filtered by as well. 'stop' is
 * left out.
 */
export const ENDING_FILTERS = [
  { value: '', label: 'All', hint: 'Every call' },
  ...Object.entries(ENDINGS)
    .filter(([value]) => value !== 'stop')
    .map(([value, { label, hint }]) => ({ value, label, hint })),
];

/** A value of a dimension as people read it. */
export function keyLabel(key: string, dimension: string | undefined): string {
  if (dimension === 'surface') return productLabel(key);
  if (dimension === 'model') return formatModelName(key);
  return dimension === 'finish_reason' ? endingOf(key).label : key;
}
