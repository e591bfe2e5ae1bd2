/*
 * Shows a record's status as a coloured pill and offers a table column that does so. The tone is
 * looked up by the raw status; only the label has its underscores turned into spaces.
 */
import { StatusPill, type Tone } from '@/src/components/kit';

const TONES: Record<Tone, string> = {
  success: 'active paid completed delivered fulfilled published sent won',
  warning: 'pending processing scheduled partially_paid',
  danger: 'cancelled failed lost refunded',
  accent: 'open confirmed shipped',
  neutral: '',
};

/**
 * The match is exact and case-sensitive; a status in none of the lists is neutral.
 */
const toneOf = (status: string) =>
  (Object.keys(TONES) as Tone[]).find((tone) => TONES[tone].split(' ').includes(status)) ?? 'neutral';

/** The state of a record, coloured by what it means for the business. */
export function StatusBadge({ status }: { status: unknown }) {
  if (typeof status !== 'string' || !status) return <span className="text-faint">—</span>;
  return <StatusPill tone={toneOf(status)} label={status.replaceAll('_', ' ')} />;
}

export const statusColumn = (key = 'status', label?: string) => ({
  key,
  label,
  render: (row: object) => <StatusBadge status={(row as Record<string, unknown>)[key]} />,
});
